/*
 * Checks that colours are repeatable and evenly spread, and that initials cope with accents,
 * quotes, extra spaces and empty names.
 */
import { expect, it } from 'vitest';
import { initials, personColour } from './person';

it('always gives a person the same colour, and uses all colours about equally often', () => {
  const people = Array.from({ length: 900 }, (_, at) => ({ userAccountId: at + 1 }));
  const colours = people.map(personColour);
  expect(people.map(personColour)).toEqual(colours);

  const counts = [...new Set(colours)].map((colour) => colours.filter((other) => other === colour).length);
  expect(counts.length).toBe(9);
  // An even spread would give each of the 9 colours 100 of the 900 people.
  expect(Math.min(...counts)).toBeGreaterThan(60);
});

it.each([
  ['Ann Lee', 'AL'],
  ['íñigo de la Etxeberria', 'ÍE'],
  ['  Li ', 'L'],
  ['"Jo" O\'Neill', 'JO'],
  ['', ''],
])('shortens %s to %s', (name, short) => {
  expect(initials(name)).toBe(short);
});
