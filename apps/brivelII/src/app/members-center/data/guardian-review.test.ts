/*
 * Builds one small club in memory and checks the four lists that the guardian review returns for
 * it. The helpers fill in only a few fields and cast the result, so a review that reads further
 * fields needs them added here.
 */
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { expect, test } from 'vitest';
import { reviewGuardians } from './guardian-review';

const BOOK = 1;
const team = (contactLabelId: number, more: Partial<ContactLabel> = {}) =>
  ({ contactLabelId, deletedDate: -1, archiveSeasonId: 0, displayTeam: true, ...more }) as ContactLabel;
/**
 * Physio has the same flags as Guardian, so only the name tells these two roles apart.
 */
const roles = {
  Player: { name: 'Player', isPlayer: true, isManager: false },
  Guardian: { name: 'Guardian', isPlayer: false, isManager: false },
  Coach: { name: 'Coach', isPlayer: false, isManager: true },
  Physio: { name: 'Physio', isPlayer: false, isManager: false },
};
const person = (
  userAccountId: number,
  dob: string,
  places: [number, keyof typeof roles][],
  more: object = {},
) =>
  ({
    userAccountId,
    dob,
    deleted: -1,
    guardians: {},
    dependants: {},
    address: { deleted: -1 },
    addressLabels: places.map(([contactLabelId, role]) => ({
      contactLabelId,
      deletedTimestamp: -1,
      clubRole: roles[role],
    })),
    ...more,
  }) as unknown as Contact;
const link = (id: number, guardian = true) => ({ [BOOK]: { [id]: { userAccountId: id, guardian } } });
/**
 * The year is relative to today, so the child stays ten years old or about to be, whenever the
 * test runs.
 */
const junior = `01/01/${new Date().getFullYear() - 10}`;

test('finds guardians who aren’t on the team of their child, and children without a guardian', () => {
  const members = [
    person(
      1,
      '',
      [
        [20, 'Guardian'],
        [30, 'Coach'],
        [40, 'Guardian'],
        [50, 'Physio'],
      ],
      { dependants: link(2) },
    ),
    person(
      2,
      junior,
      [
        [10, 'Player'],
        [40, 'Player'],
      ],
      { guardians: link(1) },
    ),
    person(3, junior, [[10, 'Player']], { guardians: link(4, false) }),
    person(4, '', [], { dependants: link(3, false) }),
    person(5, junior, [[10, 'Player']], { deleted: 99 }),
  ];
  // Team 40 is archived. The guardian and the child are both on it, yet it must not count as a
  // team they share.
  const labels = [team(10), team(20), team(30), team(40, { archiveSeasonId: 7 }), team(50)];
  const found = reviewGuardians(members, labels, BOOK);
  expect(found.guardians.map(({ userAccountId }) => userAccountId)).toEqual([1]);
  // The child plays in team 10, where the guardian has no place. toMatchObject ignores extra
  // fields, but an extra entry in the array would fail.
  expect(found.guardiansNotLinked).toMatchObject([
    { dependant: { userAccountId: 2 }, contactLabel: labels[0] },
  ]);
  expect(found.guardiansLinksNoDep).toMatchObject([{ contactLabel: labels[1], childTeam: labels[0] }]);
  // Person 3 has a link, but its guardian flag is false. Person 5 has none and is left out as
  // deleted.
  expect(found.depWithNoGuardian.map(({ userAccountId }) => userAccountId)).toEqual([3]);
});
