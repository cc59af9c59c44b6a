/*
 * Compiles message texts and checks what the resulting functions return for given values. Parsing
 * is covered too, since the compiler puts it off until the first call of such a function. Texts
 * that can't be parsed or filled in must come back unchanged, with one error in the console.
 */
import { expect, it, vi } from 'vitest';
import { MessageFormatCompiler } from './message-format';

// Spanish separates thousands only from five digits on, so 4998 stays as it is.
it.each([
  ['en', 'Write to {count}', 'Write to 4,998'],
  ['en', '{count, plural, one {# player} other {# players}}', '4,998 players'],
  ['es', 'Escribir a {count}', 'Escribir a 4998'],
])('writes a count with the separators of the language "%s"', (language, text, filled) => {
  const compiled = new MessageFormatCompiler().compile(text, language) as (values: object) => string;
  expect(compiled({ count: 4998 })).toBe(filled);
});

/**
 * `offset:1` leaves out the person who is named: for 1002, "#" becomes 1,001. The choices "=0" and
 * "=1" are compared with the value before this subtraction.
 */
const joined =
  '{count, plural, offset:1 =0 {Nobody joined} =1 {{name} joined {team}} one {{name} and # other joined {team}} other {{name} and # others joined {team}}}';

it.each([
  [joined, { count: 0 }, 'Nobody joined'],
  [joined, { count: 1, name: 'Ana', team: 'the #1s' }, 'Ana joined the #1s'],
  [joined, { count: 2, name: 'Ana', team: 'us' }, 'Ana and 1 other joined us'],
  [joined, { count: 1002, name: 'Ana', team: 'us' }, 'Ana and 1,001 others joined us'],
  ['{place, selectordinal, one {#st} two {#nd} few {#rd} other {#th}} place', { place: 22 }, '22nd place'],
  ['Every {day, select, sábado {Saturday} other {{day}}} in May', { day: 'sábado' }, 'Every Saturday in May'],
  ['Every {day, select, sábado {Saturday} other {{day}}} in May', { day: 'Monday' }, 'Every Monday in May'],
  ['Hello {name}', { name: undefined }, 'Hello '],
  ["Write '{'name'}' for {name}", { name: 'Ana' }, 'Write {name} for Ana'],
])('fills in "%s" with %o', (text, values, filled) => {
  const compiled = new MessageFormatCompiler().compile(text, 'en') as (values: object) => string;
  expect(compiled(values)).toBe(filled);
});

// Only the first text can be parsed. It fails later, because `name` isn't among the values.
it.each(['Hello {name}', 'Hello {name', 'Hello {} you', 'Hello {count, plural, one {you}'])(
  'shows "%s" as it is if it can’t be filled in',
  (text) => {
    const report = vi.spyOn(console, 'error').mockReturnValue();
    const compiled = new MessageFormatCompiler().compile(text, 'en') as (values: object) => string;
    expect(compiled({ count: 1 })).toBe(text);
    expect(report).toHaveBeenCalledOnce();
  },
);
