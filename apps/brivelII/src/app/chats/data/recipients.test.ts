/*
 * Checks which members a choice of teams reaches, and when recipients share one search term. The
 * builders cast partial objects to the full types, so any other field is undefined here.
 */
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import { expect, test } from 'vitest';
import { commonSearchQuery, findMembersOfTeams, personRecipient } from './recipients';

const label = (contactLabelId: number, parentSectionContactLabelId = -1) =>
  ({ contactLabelId, parentSectionContactLabelId }) as ContactLabel;
const member = (userAccountId: number, labelId: number, more: object = {}, place: object = {}) =>
  ({
    userAccountId,
    deleted: -1,
    ...more,
    addressLabels: [{ contactLabelId: labelId, deletedTimestamp: -1, ...place } as AddressLabel],
  }) as unknown as Contact;

test('a section includes everybody on its teams, except people who wait to be accepted or have left', () => {
  const labels = [label(1), label(2, 1), label(3, 1), label(4)];
  // Members 21 to 23 are on team 2 like member 20, so each drops out for a single reason: deleted,
  // off the team, or waiting.
  const members = [
    member(20, 2),
    member(30, 3),
    member(40, 4),
    member(21, 2, { deleted: 5 }),
    member(22, 2, {}, { deletedTimestamp: 5 }),
    member(23, 2, { address: { waitingData: {}, acceptedById: -1 } }),
  ];
  const reached = (...chosen: ContactLabel[]) =>
    findMembersOfTeams(members, chosen, labels).map(({ userAccountId }) => userAccountId);
  // No member carries label 1 itself; 20 and 30 match through the parent of teams 2 and 3.
  expect(reached(label(1))).toEqual([20, 30]);
  expect(reached(label(3), label(4))).toEqual([30, 40]);
});

test('shows one search for all recipients only if it found all of them', () => {
  // Without the empty objects, reading address.position or the name of a clubRole would throw.
  const found = [1, 2].map((id) =>
    personRecipient(member(id, 1, { address: {} }, { clubRole: {} }), 'otters, coach'),
  );
  expect(commonSearchQuery(found)).toBe('otters, coach');
  expect(
    commonSearchQuery([...found, personRecipient(member(3, 1, { address: {} }, { clubRole: {} }))]),
  ).toBe('');
  // A label counts as an empty search term, which differs from the first one.
  expect(commonSearchQuery([...found, label(4)])).toBe('');
  expect(commonSearchQuery([])).toBe('');
});
