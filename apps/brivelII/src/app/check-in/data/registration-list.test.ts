/*
 * Checks how the rows of a pasted or imported table are paired with members, and how panels are
 * written into a member's notes. The rows come with or without a heading, and names, email
 * addresses and birthdays serve as evidence. Several cases expect no match, because a wrong member
 * would be worse than none.
 */
import type { Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { findMembersOnList, replacePanels } from './registration-list';

const member = (userAccountId: number, firstName: string, lastName: string, email = '', dob = '') =>
  ({ userAccountId, firstName, lastName, email, dob }) as Contact;
/**
 * The members are chosen to be confused: 1 and 2 share an address, and 3 and 4 have the same name
 * apart from the accents, so that only the birthday separates them. Member 5 has an address of her
 * own.
 */
const members = [
  member(1, 'Noor', 'Haddad', 'family@club.example'),
  member(2, 'Sami', 'Haddad', 'family@club.example'),
  member(3, 'José', 'Núñez', '', '3/4/2012'),
  member(4, 'Jose', 'Nunez', '', '09/10/1980'),
  member(5, 'Wren', 'Ito', 'wren@club.example'),
];

// Each expected pair is a member's id and the membership number, which is empty if the list has
// none. "03/04/2012" has to equal the stored "3/4/2012", and upper case in an address must not
// matter.
it.each([
  [
    'with a heading',
    [
      ['Surname', 'Forename', 'Membership No.'],
      ['Haddad', 'Sami', '77'],
    ],
    [[2, '77']],
  ],
  [
    'whose names stand apart',
    [
      ['Forename', 'Middle name', 'Surname'],
      ['Noor', 'Amal', 'Haddad'],
    ],
    [[1, '']],
  ],
  ['by an address that a family shares', [['family@club.example', 'Noor Haddad']], [[1, '']]],
  ['not by that address alone', [['family@club.example']], []],
  ['by the birthday where two have a name', [['Nunez, Jose', '03/04/2012']], [[3, '']]],
  ['not by such a name alone', [['Jose Nunez']], []],
  ['by an address under another name', [['WREN@club.example', 'W. Ito-Smith']], [[5, '']]],
])('finds members %s', (_, rows, expected) => {
  // The added row belongs to no member. It must stay in the result as unmatched instead of being
  // dropped.
  const names = findMembersOnList([...rows, ['Nobody Known']], members, () => false);
  const found = names.filter(({ match }) => match);
  expect(found.map(({ member: one, memNum }) => [one?.userAccountId, memNum])).toEqual(expected);
  expect(names).toContainEqual(
    expect.objectContaining({ match: false, lastName: expect.stringContaining('Known') }),
  );
});

// The parents are members too, so reading the wrong columns would find Noor or Wren. The number
// has to come from "Member ID" and not from "Club ID". Wilma isn't a member, so her row gives no
// match even though her parent's does exist.
it.each([
  [
    'beside their parent, by their own number',
    [
      [
        'Parent first name',
        'Parent last name',
        'Parent email',
        'First name',
        'Last name',
        'Club ID',
        'Member ID',
      ],
      ['Noor', 'Haddad', 'family@club.example', 'Sami', 'Haddad', '4', '77'],
      ['Wren', 'Ito', 'wren@club.example', 'Wilma', 'Ito', '4', '78'],
    ],
    [[2, '77']],
  ],
  [
    'whose single name stands behind the mother’s',
    [
      ['Mother', 'Name', 'Club membership number', 'Date of birth', 'Registered'],
      ['Noor Haddad', 'Haddad, Sami', '77', '', '01/09/2026'],
      ['Noor Haddad', 'Núñez, José', '78', '3/4/2012', '01/09/2026'],
    ],
    [
      [2, '77'],
      [3, '78'],
    ],
  ],
])('registers the child, %s', (_, rows, expected) => {
  const found = findMembersOnList(rows, members, () => false).filter(({ match }) => match);
  expect(found.map(({ member: one, memNum }) => [one?.userAccountId, memNum])).toEqual(expected);
});

// An address that only one member has is normally enough, even under another name. Here the member
// has a dependant, so the address alone no longer decides, and Wilma stays unmatched. In the
// second list the birthday agrees as well, which identifies the mother despite her different name.
it('doesn’t take an unknown child for its mother, whose email address it has, but finds the mother herself', () => {
  const mother = {
    ...members[4]!,
    dob: '1/2/1980',
    addressBookId: 1,
    dependants: { 1: { 6: { guardian: true } } },
  } as unknown as Contact;
  const rows = [
    ['First name', 'Last name', 'Email'],
    ['Wilma', 'Ito', 'wren@club.example'],
  ];
  expect(findMembersOnList(rows, [mother], () => false)).toMatchObject([{ first: 'Wilma', match: false }]);
  const own = [
    ['First name', 'Last name', 'Email', 'Date of birth'],
    ['Winnie', 'Ito-Reed', 'wren@club.example', '01/02/1980'],
  ];
  expect(findMembersOnList(own, [mother], () => false)).toMatchObject([{ first: 'Winnie', match: true }]);
});

// The callback returns true for Wren, which puts her after Noor, and Zoe comes last because she
// has no match. Noor's two rows become one, joined by a semicolon since a panel's own name can
// contain a comma.
it('lists people who have to be marked first, and a member with several panels once', () => {
  const rows = [
    ['Name', 'Panels', 'Gender'],
    ['Zed, Zoe', 'Umpire', 'F'],
    ['Ito, Wren', 'Coach', 'F'],
    ['Haddad, Noor', 'Coach', 'F'],
    ['Haddad, Noor', 'Umpire, level 2', 'F'],
  ];
  const names = findMembersOnList(rows, members, ({ userAccountId }) => userAccountId === 5);
  expect(names.map(({ first, panels, match }) => [first, panels, match])).toEqual([
    ['Noor', 'Coach; Umpire, level 2', true],
    ['Wren', 'Coach', true],
    ['Zoe', 'Umpire', false],
  ]);
});

// Text before and after the old panels has to survive, and the new panels go to the end. The comma
// in "Coach, level 2" must not leave "level 2" behind, and an empty list removes the panels
// altogether.
it('keeps a member’s other notes, no matter how often the panels are updated', () => {
  const first = replacePanels('Has a dog', 'Coach, level 2');
  expect(replacePanels(`${first} And a cat`, 'Umpire')).toBe('Has a dog And a cat - GMS Panel(s): Umpire,');
  expect(replacePanels(first, '')).toBe('Has a dog');
});
