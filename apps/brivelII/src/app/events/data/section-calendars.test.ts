/*
 * Checks which calendars a member is offered, using a small tree of sections and teams. The same
 * person is tested with and without administrator rights, so the difference comes from those
 * rights alone.
 */
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { expect, it } from 'vitest';
import { calendarsFor } from './section-calendars';

it('gives administrators a way to the calendar of each team', () => {
  const label = (contactLabelId: number, parentId: number, more: Partial<ContactLabel> = {}) =>
    ({
      contactLabelId,
      parentContactLabelId: parentId,
      parentSectionContactLabelId: parentId,
      displayTeam: true,
      deletedDate: -1,
      archiveSeasonId: 0,
      ...more,
    }) as ContactLabel;
  const labels = [
    label(1, 0, { displayTeam: false, displayAddressBook: true }),
    ...[label(2, 1), label(3, 1), label(4, 0), label(5, 0, { displayTeam: false })],
    // The section of this team was deleted.
    ...[label(6, 0, { displayAddressBook: true, deletedDate: 9 }), label(7, 6)],
  ];
  const coached = { contactLabelId: 3, deletedTimestamp: -1, clubRole: { isManager: true } };
  const person = { addressLabels: [coached], voucherAdministrator: true } as unknown as CurrentUser;
  const ids = (user: CurrentUser) => calendarsFor(user, labels).map(({ contactLabelId }) => contactLabelId);
  // Section 1 stands in for team 2, while 3 is listed as the person's own team. Teams 4 and 7 have
  // no live section to cover them. Label 5 has no calendar and 6 is deleted.
  expect(ids(person)).toEqual([1, 3, 4, 7]);
  // Without the rights, only the coached team remains.
  expect(ids({ ...person, voucherAdministrator: false })).toEqual([3]);
});
