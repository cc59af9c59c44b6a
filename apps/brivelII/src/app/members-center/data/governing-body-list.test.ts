/*
 * Checks how rows of a pasted list are matched to five members who are hard to tell apart: two
 * share an address, and two have the same name once accents are ignored. Each case gives the rows
 * and the expected pairs of member id and number.
 */
import type { Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { matchRegistrations } from './governing-body-list';

const member = (userAccountId: number, firstName: string, lastName: string, email = '', dob = '') =>
  ({ userAccountId, firstName, lastName, email, dob }) as Contact;
const members = [
  member(1, 'Noor', 'Haddad', 'family@club.example'),
  member(2, 'Sami', 'Haddad', 'family@club.example'),
  member(3, 'José', 'Núñez', '', '3/4/2012'),
  member(4, 'Jose', 'Nunez', '', '09/10/1980'),
  member(5, 'Wren', 'Ito', 'wren@club.example'),
];

it.each([
  [
    'with a heading',
    [
      ['Surname', 'Forename', 'Membership No.'],
      ['Haddad', 'Sami', '77'],
    ],
    [[2, '77']],
  ],
  ['by an address that a family shares', [['family@club.example', 'Noor Haddad']], [[1, '']]],
  ['not by that address alone', [['family@club.example']], []],
  ['by the birthday where two have a name', [['Nunez, Jose', '03/04/2012']], [[3, '']]],
  ['not by such a name alone', [['Jose Nunez']], []],
  ['by an address under another name', [['WREN@club.example', 'W. Ito-Smith']], [[5, '']]],
])('finds members %s', (_, rows, expected) => {
  // The extra row matches nobody. Where a case has a single unmatched row, that row is taken for
  // the heading and skipped, so only this one reaches the unknown rows.
  const { found, unknown } = matchRegistrations([...rows, ['Nobody Known']], members);
  expect(found.map(({ member: { userAccountId }, number }) => [userAccountId, number])).toEqual(expected);
  expect(unknown.at(-1)).toEqual(['Nobody Known']);
});
