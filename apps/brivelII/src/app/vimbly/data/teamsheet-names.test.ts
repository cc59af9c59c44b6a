/*
 * Checks that an unchanged name keeps a surname of several words, while a changed one is split
 * before its last word.
 */
import { expect, it } from 'vitest';
import { renamePerson } from './teamsheet-names';

it('splits a name into parts only if it was changed', () => {
  const anna = { firstName: 'Anna', lastName: 'van der Berg' };
  expect(renamePerson(anna, 'Anna van der Berg')).toMatchObject(anna);
  expect(renamePerson(anna, ' Ann  Marie Smith ')).toMatchObject({
    firstName: 'Ann Marie',
    lastName: 'Smith',
  });
  // A single word becomes the surname, and the old first name must not remain.
  expect(renamePerson(anna, 'Zico')).toMatchObject({ firstName: '', lastName: 'Zico', fullName: 'Zico' });
});
