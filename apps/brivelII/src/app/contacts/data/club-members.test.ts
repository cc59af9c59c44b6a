/*
 * Checks that the address book and the table of all club members stay in step when a person is
 * edited, accepted, moved between teams or deleted. The tests share `open()`, which signs in and
 * fills both lists, then make a change through one of the services and read the lists again.
 * Timers are fake, so delayed work and timeouts run only when a test advances the clock.
 */
import { TestBed } from '@angular/core/testing';
import { firstDefinedValue } from '@common/loadable';
import { isLive } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { AddressBookService } from './address-book.service';
import { ClubMembersService } from './club-members.service';
import { ClubRolesService } from './club-roles.service';
import { ContactLabelService } from './contact-label.service';

beforeEach(() => vi.useFakeTimers());

/** Signs in an administrator, and opens the address book and the table of all members. */
async function open() {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const book = TestBed.inject(AddressBookService);
  const members = TestBed.inject(ClubMembersService);
  const labels = TestBed.inject(ContactLabelService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  // `getMembers()` itself starts the request. Until the answer arrives, `members.list` is
  // undefined and `ClubMembersService` ignores changes to the table, so the clock has to move on
  // before the test continues.
  members.getMembers().subscribe();
  await vi.advanceTimersByTimeAsync(10);
  const { userAccountId } = device.world.personNamed('Wren Ito');
  const inBoth = () => {
    const isAsked = (one: Contact) => one.userAccountId === userAccountId;
    // The address book comes first and the table second, so `[false, true]` would mean that only
    // the table has changed.
    return [book.getViewAddressBook().find(isAsked), members.list?.find(isAsked)];
  };
  return { ...device, userAccountId, book, members, labels, inBoth };
}

it('shows a change to a member in the address book and in the table of all members at once', async () => {
  const { world, userAccountId, book, members, labels, inBoth, asked } = await open();
  const label = (await firstDefinedValue(labels.currentContactLabels)).find(
    ({ name }) => name === 'Veterans',
  );
  if (!label) throw new Error('The team is gone');
  const { contactLabelId } = label;
  // Only live places count, so a removed place that is still in `addressLabels` reads as not on
  // the team.
  const isOnTeam = () =>
    inBoth().map((one) =>
      one?.addressLabels.filter(isLive).some((place) => place.contactLabelId === contactLabelId),
    );
  expect(isOnTeam()).toEqual([false, false]);
  const roles = TestBed.inject(ClubRolesService);
  const place = await roles.addLabel(userAccountId, contactLabelId, -1, { name: 'Kit washer' });
  expect(isOnTeam()).toEqual([true, true]);
  await roles.unLabelUser(userAccountId, contactLabelId, (place && place.addressLabelId) || 0);
  expect(isOnTeam()).toEqual([false, false]);

  const names = () => inBoth().map((one) => one?.lastName);
  const [known] = inBoth() as [Contact, Contact];
  await book.updateContact({ ...known, lastName: 'Ito-Haddad' });
  expect(names()).toEqual(['Ito-Haddad', 'Ito-Haddad']);
  await members.mergeMembers({ ...known, lastName: 'Ito' });
  expect(names()).toEqual(['Ito', 'Ito']);

  // A colleague changes a name. The next sync updates both lists.
  world.personNamed('Wren Ito').lastName = 'Li';
  // The edit time lies one second ahead of the fake clock, which makes it later than all changes
  // above. After the five seconds below, it is in the past.
  const member = world.membership('saltmarsh', userAccountId);
  if (member) {
    member.edited = Date.now() + 1000;
  }
  await vi.advanceTimersByTimeAsync(5000);
  await book.wsSyncAddressBook(true);
  expect(names()).toEqual(['Li', 'Li']);
  // A single request shows that the table took over these changes without loading the whole list
  // again.
  expect(asked('getMembers')).toHaveLength(1);
});

it('does not add an accepted person to an address book that doesn’t contain them', async () => {
  const { members, inBoth, book } = await open();
  const [wren] = inBoth() as [Contact, Contact];
  // The copy keeps Wren's `addressBookId`. With another one, `showMembers()` would leave the new
  // id out of the table.
  const newcomer = { ...wren, userAccountId: 99_999, firstName: 'Ana' };
  await members.updateAcceptedMember(newcomer);
  const isThere = (list: readonly Contact[] = []) => list.some(({ firstName }) => firstName === 'Ana');
  expect([isThere(book.getViewAddressBook()), isThere(members.list)]).toEqual([false, true]);
  // Unlike `updateAcceptedMember()`, this merges into the stored contacts without first checking
  // that the person is there.
  await members.mergeMembers(newcomer);
  expect([isThere(book.getViewAddressBook()), isThere(members.list)]).toEqual([true, true]);
});

it('removes parents from a team together with their child, and marks a deleted member in the table', async () => {
  const { world, book, members } = await open();
  const [mother, child] = ['Noor Haddad', 'Sami Haddad'].map((name) => world.personNamed(name).userAccountId);
  const placesOf = (id = 0) => book.getContactSync(id)?.addressLabels ?? [];
  const team = placesOf(child)[0]!;
  const isThere = () => placesOf(mother).some(({ contactLabelId }) => contactLabelId === team.contactLabelId);
  expect(isThere()).toBe(true);
  await TestBed.inject(ClubRolesService).unLabelUser(child!, team.contactLabelId, team.addressLabelId);
  // Only the child was passed to `unLabelUser()`, so the mother's place is checked after some time
  // has passed.
  await vi.advanceTimersByTimeAsync(3000);
  expect(isThere()).toBe(false);

  await book.markAsDeleted(child!);
  const gone = members.list?.find(({ userAccountId }) => userAccountId === child);
  // A deleted member stays in the table with a deletion time. If the record were gone, the value
  // would be undefined and this would fail.
  expect(gone?.address.deleted).toBeGreaterThan(0);
});
