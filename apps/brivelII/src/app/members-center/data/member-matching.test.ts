/*
 * Checks how imported rows are matched to members, which rows and members qualify, and what is
 * stored when a number is removed. The contacts are partial objects with just the fields that
 * matter here, and matches are compared with these same objects, so the tests show which of two
 * namesakes was taken.
 */
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { expect, test } from 'vitest';
import {
  clubDataWithNumber,
  createMembershipRows,
  findInvalidNumber,
  matchNames,
  membersToMatch,
} from './member-matching';

/**
 * A number of -1 stands for one that was removed. Without a number, clubData is undefined.
 */
const member = (firstName: string, lastName: string, number?: string | -1, expiry?: string) =>
  ({
    firstName,
    lastName,
    deleted: -1,
    address: { deleted: -1, clubData: number && { clubMembership: { number, expiry } } },
    addressLabels: [{ contactLabelId: 1, deletedTimestamp: -1, clubRole: { isPlayer: false } }],
  }) as unknown as Contact;

test('assigns a number to the member who already has it, before comparing names', () => {
  const twin = member('Joan', 'Bloggs');
  const owner = member('Joan', 'Bloggs', '20');
  // The row without a number is dropped. Row 20 takes its owner first, which leaves the twin for
  // Joanna, as both names start with "joa". "Jo" is too short to equal "joa", so it finds nobody
  // and sorts first.
  const rows = createMembershipRows([
    ['Joanne Bloggs', '20'],
    ['Jo Bloggs', '21', '31/08/2027'],
    ['Joan Bloggs', ''],
    ['Joanna Bloggs', '22'],
  ]);
  const matched = matchNames(rows, [twin, owner, member('Cher', '', -1)], true);
  expect(matched.map(({ name, member: found, alreadyMatched }) => [name, found, !!alreadyMatched])).toEqual([
    ['Jo Bloggs', undefined, false],
    ['Joanna Bloggs', twin, false],
    ['Joanne Bloggs', owner, true],
  ]);
});

test('keeps a number that is shared by a family, and recognises a new expiry date', () => {
  const family = [member('Ana', 'Gómez', '7', '31/08/2026'), member('Leo', 'Gomez', '7', '31/08/2026')];
  // Ana is the first candidate with number 7, but Leo's row comes first and must still get Leo.
  const rows = createMembershipRows([
    ['Leo Gómez', '7', '31/08/2027'],
    ['Ana Gomez', '7', '31/08/2026'],
  ]);
  expect(matchNames(rows, family, true)).toMatchObject([
    { member: family[1], alreadyMatched: true, isRenewed: true },
    { member: family[0], alreadyMatched: true, isRenewed: false },
  ]);
});

test('names the line with an invalid number', () => {
  expect(
    findInvalidNumber([
      ['A', '1'],
      ['B', ''],
      ['C', '12a'],
    ]),
  ).toEqual({ line: 3, value: '12a' });
  expect(findInvalidNumber([['A', '1']])).toBeUndefined();
});

test('matches only players of this season with Play-Cricket', () => {
  const labels = [{ contactLabelId: 1, deletedDate: -1, archiveSeasonId: 0 } as ContactLabel];
  expect(membersToMatch([member('A', 'B')], labels, true)).toHaveLength(1);
  expect(membersToMatch([member('A', 'B')], labels, false)).toEqual([]);
});

test('keeps the member’s other club data', () => {
  const clubData = { autoPay: { paymentMethod: 'STRIPE' }, clubMembership: { number: '20', expiry: 'x' } };
  expect(clubDataWithNumber(clubData, true)).toEqual({
    ...clubData,
    clubMembership: { number: -1, expiry: -1 },
  });
});
