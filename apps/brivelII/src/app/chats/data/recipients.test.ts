import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import { expect, test } from 'vitest';
import { membersReached } from './recipients';

const label = (contactLabelId: number, parentSectionContactLabelId = -1) =>
  ({ contactLabelId, parentSectionContactLabelId }) as ContactLabel;
const member = (userAccountId: number, labelId: number, more: object = {}, place: object = {}) =>
  ({
    ...{ userAccountId, deleted: -1, ...more },
    addressLabels: [{ contactLabelId: labelId, deletedTimestamp: -1, ...place } as AddressLabel],
  }) as unknown as Contact;

test('a section reaches all who are on its teams, and nobody who waits or has left', () => {
  const labels = [label(1), label(2, 1), label(3, 1), label(4)];
  const members = [
    member(20, 2),
    member(30, 3),
    member(40, 4),
    member(21, 2, { deleted: 5 }),
    member(22, 2, {}, { deletedTimestamp: 5 }),
    member(23, 2, { address: { waitingData: {}, acceptedById: -1 } }),
  ];
  const reached = (...chosen: ContactLabel[]) =>
    membersReached(members, chosen, labels).map(({ userAccountId }) => userAccountId);
  expect(reached(label(1))).toEqual([20, 30]);
  expect(reached(label(3), label(4))).toEqual([30, 40]);
});
