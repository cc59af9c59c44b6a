/*
 * Compares the menu of a club administrator with that of somebody who manages only a section,
 * using a stub table that answers just the calls made by the tools' conditions.
 */
import type { Contact } from '@common/wire/contacts';
import { expect, test } from 'vitest';
import { availableToolsFor } from './member-tools';
import type { MembersTableService } from './members-table.service';

const tableOf = (clubAdmin: boolean) =>
  ({
    rights: () => ({ clubAdmin }),
    governingBodies: () => ({ hockey: false, cricket: false }),
    // Above zero, because `sendSeasonOptIn` is otherwise withheld from administrators too.
    optInSeasonId: () => 7,
    allMembers: () => [{ address: { contactAccount: true } } as Contact],
    viewMembers: () => [],
  }) as unknown as MembersTableService;

test('offers no tools that the server would refuse to people who only manage a section', () => {
  const [all, some] = [true, false].map((isAdministrator) =>
    availableToolsFor(tableOf(isAdministrator)).map(({ action }) => action),
  );
  // Keeps the menu's order, so reordering `memberTools` can break the comparison below.
  const left = all?.filter((action) => !some?.includes(action));
  expect(left).toEqual([
    'sendSeasonOptIn',
    'reviewGuardianTeams',
    'chaseRegForms',
    'sendInvites',
    'membershipNumbers',
  ]);
  expect(some).toEqual(expect.arrayContaining(['squadAllocator', 'editShirtNumbers', 'ngbUpload']));
});
