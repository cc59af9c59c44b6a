import { expect, it } from 'vitest';
import { buildShortCode } from './new-club';

it.each([
  ['St Brannoc’s School', 'stbrannocsschool'],
  ['Peña Ciclista', 'penaciclista'],
  ['100% Rugby', '100rugby'],
  ['Riverside%20Rovers', 'riversiderovers'],
])('gives %s the code %s', (title, code) => {
  expect(buildShortCode(title)).toBe(code);
});
