import { expect, it } from 'vitest';
import { MessageFormatCompiler } from './message-format';

it.each([
  ['en', 'Write to {count}', 'Write to 4,998'],
  ['en', '{count, plural, one {# player} other {# players}}', '4,998 players'],
  ['es', 'Escribir a {count}', 'Escribir a 4998'],
])('writes a count with the separators of the language "%s"', (language, text, filled) => {
  const compiled = new MessageFormatCompiler().compile(text, language) as (values: object) => string;
  expect(compiled({ count: 4998 })).toBe(filled);
});
