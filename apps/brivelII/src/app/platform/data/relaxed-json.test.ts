/*
 * Runs a table of texts through the parser and compares each result, where undefined stands for a
 * rejected text.
 */
import { expect, it } from 'vitest';
import { parseRelaxedJson } from './relaxed-json';

// Number turns -2.5e1 into -25, and the empty text fails because no word matches.
it.each([
  ['{"a": [1, -2.5e1, true, null], "b": {"c": "\\u00e9\\n"}}', { a: [1, -25, true, null], b: { c: 'é\n' } }],
  [`{'source':'brivel1', data: {it: 'It\\'s "on"',},}`, { source: 'brivel1', data: { it: 'It\'s "on"' } }],
  ['[]', []],
  ['{a: alert(1)}', undefined],
  ['{a: 1} alert(1)', undefined],
  ['{a: `x`}', undefined],
  ['{"__proto__": {"admin": true}}', undefined],
  ['{a: 1', undefined],
  ['{a 1}', undefined],
  ['', undefined],
])('parses %s', (text, value) => expect(parseRelaxedJson(text)).toEqual(value));
