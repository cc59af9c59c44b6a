/*
 * Checks the texts that a row shows for a person: the name with its markup, and the number or role
 * beside it. The cases share one person and override just the fields that matter. Names are
 * trimmed before the comparison, because the separating spaces are written even where a part of
 * the name is missing.
 */
import { expect, it } from 'vitest';
import { formatName, formatNumberOrRole } from './player-rows';

const noor = { firstName: 'Noor', lastName: 'Haddad' };

it.each([
  [{ nameFormat: 'fullNames' }, 'Noor Haddad'],
  [{ nameFormat: 'fullNames', highlightSurname: true }, '[weight 300]Noor[/weight] Haddad'],
  [{ nameFormat: 'forenames', showInitials: true }, 'Noor H'],
  [{ nameFormat: 'surnames', showInitials: true }, 'N Haddad'],
  [{ nameFormat: 'surnames' }, 'Haddad'],
] as const)('writes a name as %o', (settings, name) => {
  expect(formatName(noor, settings, 'C').trim()).toBe(name);
});

// A sole name has to survive each format, whichever field holds it, and stay free of light markup
// although the surname is highlighted.
it.each(['fullNames', 'forenames', 'surnames'] as const)('names who has one name with %s', (nameFormat) => {
  const settings = { nameFormat, highlightSurname: true };
  for (const one of [
    { firstName: 'Pelé', lastName: '' },
    { firstName: '', lastName: 'Pelé' },
  ]) {
    expect(formatName(one, settings, 'C').trim()).toBe('Pelé');
  }
});

it('marks the captain, in light letters if the surname is highlighted', () => {
  const settings = { nameFormat: 'surnames', highlightSurname: true } as const;
  expect(formatName({ ...noor, isCaptain: true }, settings, 'C').trim()).toBe(
    'Haddad [weight 300](C)[/weight]',
  );
});

// A visible staff role replaces the shirt number, whereas a hidden position leaves a space.
it.each([
  [{ shirtNumber: '9', position: 'Striker' }, 'shirtNo', '9'],
  [{ shirtNumber: '9', position: 'Striker' }, 'position', 'STRIKER'],
  [{ position: '!hidden' }, 'position', ' '],
  [{ position: 'Coach', isStaff: true }, 'shirtNo', 'COACH'],
  [{ position: '!hidden', isStaff: true, shirtNumber: '4' }, 'blank', ' '],
] as const)('gives %o the number for %s', (person, column, number) => {
  expect(formatNumberOrRole({ ...noor, ...person }, column)).toBe(number);
});
