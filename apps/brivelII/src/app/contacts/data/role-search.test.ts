/*
 * Runs the role search on three members who share a surname, first alone and then as the
 * `findByRole` of the member picker. Both tests use the same `find`, which keeps the texts it has
 * built for each contact object, so changing a member after the first search would have no effect.
 */
import { searchWordsOf } from '@app/shared/data/search-text';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { expect, test } from 'vitest';
import { searchMembers } from './member-picker';
import { createRoleSearch } from './role-search';

const labels = [
  { contactLabelId: 1, name: 'Under 12 Otters', deletedDate: -1 },
  { contactLabelId: 2, name: 'Herons', deletedDate: -1 },
] as ContactLabel[];

const member = (userAccountId: number, firstName: string, contactLabelId: number, isManager = false) =>
  ({
    userAccountId,
    firstName,
    lastName: 'Łuczak',
    addressLabels: [{ contactLabelId, deletedTimestamp: -1, clubRole: { name: 'Coach', isManager } }],
  }) as unknown as Contact;
const people = [member(1, 'Jó', 1, true), member(2, 'Ann', 1), member(3, 'Mateusz', 2, true)];
/**
 * Only managers get the word "Manager", so "otters manager" finds member 1 but not member 2, who
 * is in the same team.
 */
const find = createRoleSearch(labels, ({ isManager }) => `Entrenador/a ${isManager ? 'Manager' : ''}`);

test.each([
  ['jo luczak', [1]],
  ['otters manager', [1]],
  ['otters, entrenador', [1, 2]],
  ['otters herons', []],
  // Only the beginning of a word counts, so that "men" doesn't find "women".
  ['tters', []],
  ['?', []],
])('“%s” finds members by name, or by team and role together', (text, expectedIds) => {
  expect(find(people, searchWordsOf(text)).map(({ userAccountId }) => userAccountId)).toEqual(expectedIds);
});

test('the member picker finds managers, unless the text is a part of somebody’s name', () => {
  const names = (text: string) =>
    searchMembers(text, people, { findByRole: find }).map(
      (entry) => 'contact' in entry && entry.contact.firstName,
    );
  expect(names('manager')).toEqual(['Jó', 'Mateusz']);
  // Jó is a manager too, but "ma" begins the name Mateusz, so matches by role are left out.
  expect(names('ma')).toEqual(['Mateusz']);
});
