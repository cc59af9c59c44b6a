/*
 * Runs the app's address book against a `World` from the server's code, and checks what a person
 * sees, what their device stores and which requests it sends. Most tests sign a device in, enter a
 * club through `open`, and advance the fake clock until syncs and requests are done. Changes by
 * other people are made in the world's records, sent as requests or pushed to the device, while
 * `device.trouble` refuses or delays a coming request. Signing in again with the same `world` and
 * `store` acts as a restart of the app.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { isDeletedMember, isInAddressBook } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { Contact, ContactLabel, NewContact } from '@common/wire/contacts';
import { beforeEach, expect, it, vi } from 'vitest';
import { directoryOf } from '../../../../../server/src/contacts/state';
import { requestSender } from '../../../../../server/src/testing/asking';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';
import { StoredContactsService } from './stored-contacts.service';

/** The first complete sync begins after five seconds. */
const SYNCED = 6000;

// The fake clock must run before a device signs in, because the waiting times and `Date.now()` in
// the tests depend on it. Without it, advancing the timers would fail.
beforeEach(() => vi.useFakeTimers());

/** Opens a club with its address book, and gives it time to sync. */
async function open(device: Awaited<ReturnType<typeof signIn>>, club = 'saltmarsh', time = SYNCED) {
  // The service is created before the club is entered, so that it is already there when the club
  // changes.
  const book = TestBed.inject(AddressBookService);
  device.enter(club);
  // The default of 6000 ms leaves one second for the sync that begins after 5000 ms. A test that
  // passes 100 sees the state before this sync.
  await vi.advanceTimersByTimeAsync(time);
  return book;
}

const named = (contacts: Contact[], firstName: string) =>
  contacts.find((contact) => contact.firstName === firstName);

/**
 * Returns the world's own records, not copies. Tests change `account` (the person) or `place`
 * (their membership of this club), and the next sync reads the changed values.
 */
function member(world: World, name: string) {
  const account = world.personNamed(name);
  const place = world.membership('saltmarsh', account.userAccountId);
  // Stops the test during its setup if the person belongs to another club. After this line,
  // TypeScript also knows that `place` is defined.
  if (!place) throw new Error(`${name} is not in the club`);
  return { account, place };
}

it('can be used at once on a new device, and stores only what an ordinary member may see', async () => {
  const device = await signIn('Noor Haddad');
  const ready: boolean[] = [];
  const book = await open(device, 'saltmarsh', 100);
  book.fullAddressBookReady.subscribe((value) => ready.push(value));
  // The value arrives during `subscribe`, without any further time passing, so the app needn't
  // wait for the sync to be usable.
  expect(ready).toEqual([true]);
  expect(book.getViewAddressBook().map(({ firstName }) => firstName)).toEqual(['Noor']);
  expect(device.user.value.addressLabels).toHaveLength(2);
  expect(device.asked('syncAddressBook')).toHaveLength(0);

  await vi.advanceTimersByTimeAsync(SYNCED);
  const contacts = book.getViewAddressBook();
  expect(contacts.length).toBeGreaterThan(100);
  expect(contacts.filter(isDeletedMember)).toEqual([]);
  const stored = await device.store.getCollectionData(StoreCollection.CONTACTS);
  expect(stored).toHaveLength(contacts.length);
  // Looks at the stored rows and not at the displayed ones, because details that are merely hidden
  // on the screen would still be on the device. One filled detail is enough to count a member
  // here.
  const private_ = stored.filter(
    ({ email, mobiles, address }) => email || mobiles.length || address.postCode || address.hasMedicalData,
  );
  expect(private_.map(({ firstName }) => firstName).sort()).toEqual(['Laila', 'Noor', 'Sami']);
  // Priyanka is waiting to be accepted. Only her family may know this.
  expect(named(contacts, 'Priyanka')).toBeUndefined();
});

it.each([
  ['Noor Haddad', 'Sami Haddad'],
  ['Maëlle Kowalczyk', 'Wren Ito'],
])('shows %s, who opens a link, everything that they may see of %s', async (reader, name) => {
  const device = await signIn(reader);
  const book = TestBed.inject(AddressBookService);
  const { userAccountId, dob } = device.world.personNamed(name);
  // Removes what the sign-in already told the app about family and labels. Otherwise, the rights
  // would be known before the member arrives, and the order under test wouldn't occur.
  device.user.next({ ...device.user.value, dependants: {}, addressLabels: [] });
  // The roles of the signed-in person arrive later than this member.
  device.trouble('getContacts', {});
  // Troubles are used up in order, one for each request. The empty one lets the first
  // `getContacts` pass unchanged, and this one holds back the second by 50 ms.
  device.trouble('getContacts', { delay: 50 });
  device.enter('saltmarsh');
  // Not awaited, because the clock only moves in the next line.
  void book.requestContact(userAccountId);
  await vi.advanceTimersByTimeAsync(2000);
  // "Male" and "female" both contain "ale", so any visible gender passes, but an empty one
  // doesn't.
  expect(book.getContactSync(userAccountId)).toMatchObject({ dob, gender: expect.stringMatching('ale') });
});

it.each(['Noor Haddad', 'Gwenllian Prys-Abercrombie'])(
  'shows %s the club’s treasurers, even if their last team belongs to an old season',
  async (name) => {
    const world = new World();
    const labels = [...directoryOf(world).labels.values()];
    const old = labels.find((label) => label.archiveSeasonId && label.addressBookId === 101)!;
    // One millisecond after the start of 1970, so the team is older than any season that could
    // count as current.
    old.createdDateTimestamp = 1;
    // Tess and Pia differ in nothing but their first name and `isTreasurer`. So if one is visible
    // and the other isn't, the role is the reason.
    for (const [firstName, treasurer] of Object.entries({ Tess: true, Pia: false })) {
      const { userAccountId } = world.addAccount({ firstName, lastName: 'Webb', email: '' });
      const place = world.joinClub('saltmarsh', userAccountId, { isTreasurer: treasurer });
      world.assignToTeam(place, old.contactLabelId, 'Player');
    }
    const device = await signIn(name, { world });
    // The result isn't used. Injecting the service creates it, so that it works alongside the
    // address book.
    TestBed.inject(ContactLabelService);
    const contacts = (await open(device)).getViewAddressBook();
    // Pia is the counter-check: if everybody in old teams were shown, Tess alone would still pass.
    expect([named(contacts, 'Tess')?.lastName, named(contacts, 'Pia')]).toEqual(['Webb', undefined]);
  },
);

it('loads only the changes after a restart, and removes people who have left', async () => {
  const first = await signIn('Noor Haddad');
  await open(first);
  const { world, store } = first;
  const { account } = member(world, 'Wren Ito');
  // A sync finds changes by their time, so a new name without a new `edited` wouldn't reach a
  // device that asks for changes only.
  Object.assign(account, { lastName: 'Ito-Marsh', edited: Date.now() });
  const bo = member(world, 'Bo Li');
  const administrator = await signIn('Gwenllian Prys-Abercrombie', { world });
  const admins = await open(administrator);
  // Bo is removed with a real request, so the server's own handling decides what Noor's next sync
  // hears about him.
  await admins.markAsDeleted(bo.account.userAccountId);

  const device = await signIn('Noor Haddad', { world, store });
  const book = await open(device, 'saltmarsh', 100);
  // Home only needs the person's family, so they are loaded before the long list.
  const child = member(world, 'Sami Haddad').account.userAccountId;
  expect(book.getContactSync(child)?.firstName).toBe('Sami');
  expect(book.getViewAddressBook()).toEqual([]);
  // Only 1100 ms have passed since the club was entered. After a restart, the sync therefore comes
  // sooner than the five seconds of a first complete sync.
  await vi.advanceTimersByTimeAsync(1000);
  const [sync] = device.asked('syncAddressBook');
  expect(sync?.fields['syncTimestamp']).toBeGreaterThan(0);
  expect(book.getContactSync(account.userAccountId)?.lastName).toBe('Ito-Marsh');
  expect(named(book.getViewAddressBook(), 'Bo')).toBeUndefined();
  // The stored row has to go too. If it stayed, Bo would come back when the contacts are next read
  // from the device.
  expect(await store.getCollectionRowPk(StoreCollection.CONTACTS, bo.account.userAccountId)).toBeUndefined();
});

it('receives the changes with the next sync if an answer was lost', async () => {
  const device = await signIn('Noor Haddad');
  const book = await open(device);
  const { account } = member(device.world, 'Wren Ito');
  Object.assign(account, { lastName: 'Ito-Marsh', edited: Date.now() + 1 });
  device.trouble('syncAddressBook', { refuse: 'The server is tired' });
  // `undefined` means that the sync failed, whereas an empty list, as at the end of this test,
  // means that nothing has changed.
  expect(await book.wsSyncAddressBook(true)).toBeUndefined();

  await vi.advanceTimersByTimeAsync(3000);
  // The edit still arrives, so the failed sync can't have moved the stored sync time past it.
  expect(await book.wsSyncAddressBook(true)).toMatchObject([{ lastName: 'Ito-Marsh' }]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(await book.wsSyncAddressBook(true)).toEqual([]);
});

it('receives changes even if the device’s clock is fast', async () => {
  const device = await signIn('Noor Haddad');
  const book = await open(device);
  const { account } = member(device.world, 'Wren Ito');
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(await book.wsSyncAddressBook(true)).toEqual([]);
  // The last sync ran about 66 seconds after the club was entered by the device's clock, but this
  // edit is stamped at about 36 seconds. If the app remembered its own time instead of the
  // server's, it would ask for changes after 66 and never receive this one.
  const serverTime = Date.now() - 30_000;
  Object.assign(account, { lastName: 'Ito-Marsh', edited: serverTime });
  await vi.advanceTimersByTimeAsync(3000);
  expect(await book.wsSyncAddressBook(true)).toMatchObject([{ lastName: 'Ito-Marsh' }]);
});

it('receives what has changed while there was no connection', async () => {
  const device = await signIn('Noor Haddad');
  const book = await open(device);
  device.setOnline(false);
  const { account } = member(device.world, 'Wren Ito');
  await vi.advanceTimersByTimeAsync(3000);
  Object.assign(account, { lastName: 'Ito-Marsh', edited: Date.now() });
  device.setOnline(true);
  // The test doesn't start a sync here. Getting the connection back has to be enough.
  await vi.advanceTimersByTimeAsync(5000);
  expect(book.getContactSync(account.userAccountId)?.lastName).toBe('Ito-Marsh');
});

it('recognises in any language that the person was removed from the club', async () => {
  const device = await signIn('Noor Haddad');
  const book = await open(device);
  const words = ['No hay ningún enlace activo a esta dirección', 'There is no active address link'] as const;
  // The first text is the translated one for the person, and the last is the server's own wording.
  // Only the latter is the same in every language, so the app has to recognise the removal by it.
  const refusal = new RequestError(words[0], 'refused', undefined, words[1]);
  vi.spyOn(TestBed.inject(WebsocketService), 'request').mockRejectedValue(refusal);
  // This must already be a mock after `signIn`, because `toHaveBeenCalled` throws for an ordinary
  // function.
  const renewed = TestBed.inject(UserAccountService).getFreshUserDetails;
  expect(renewed).not.toHaveBeenCalled();
  await book.wsSyncAddressBook(true);
  expect(renewed).toHaveBeenCalledOnce();
});

it('knows members without an address record, whether the server or the device has left it out', async () => {
  const device = await signIn('Noor Haddad');
  const socket = TestBed.inject(WebsocketService);
  // Taken before the spy is installed. If the replacement called `socket.request`, it would call
  // itself without end.
  const { request } = socket;
  // Takes the address from Bo and leaves it with everybody else, so that Noor can serve as the
  // comparison.
  const withoutAddress = ({ address, ...contact }: Contact) =>
    ({ ...contact, ...(contact.firstName !== 'Bo' && { address }) }) as Contact;
  vi.spyOn(socket, 'request').mockImplementation(async (...asked) => {
    const answer = (await request(...asked)) as { contacts?: Contact[] };
    return { ...answer, ...(answer.contacts && { contacts: answer.contacts.map(withoutAddress) }) } as never;
  });
  const book = await open(device);
  expect(book.getViewAddressBook().length).toBeGreaterThan(100);
  const found = ['Bo', 'Noor'].map((name) => named(book.getViewAddressBook(), name)!);
  // Bo is found in the list, but doesn't count as being in the address book. A member without an
  // address is kept, not dropped.
  expect(found.map(isInAddressBook)).toEqual([false, true]);

  const stored = await device.store.getCollectionData(StoreCollection.CONTACTS);
  await device.store.updateStore({
    collectionName: StoreCollection.CONTACTS,
    row: stored.map(withoutAddress),
  });
  await TestBed.inject(StoredContactsService).loadContacts();
  // Loading fills the gap with an address whose `deleted` is -1, so code can read
  // `address.deleted` without first checking that there is an address.
  expect(named(book.getViewAddressBook(), 'Bo')?.address.deleted).toBe(-1);
});

it('repeats the first sync until it succeeds', async () => {
  const device = await signIn('Noor Haddad');
  device.trouble('syncAddressBook', { refuse: 'The server is tired' });
  device.trouble('syncAddressBook', { refuse: 'The server is tired' });
  const book = await open(device);
  expect(book.getViewAddressBook()).toHaveLength(1);
  // Both refusals have to be used up first, so the members can only come from the third attempt.
  await vi.advanceTimersByTimeAsync(25_000);
  expect(book.getViewAddressBook().length).toBeGreaterThan(100);
});

it('shows each club’s own members, even if the person changes clubs quickly', async () => {
  const device = await signIn('Noor Haddad');
  // Stops 100 ms after the first sync has begun, so the change of clubs follows closely behind it.
  const book = await open(device, 'saltmarsh', 5100);
  device.trouble('syncAddressBook', { delay: 1000 });
  device.enter('tern');
  expect(book.getViewAddressBook()).toEqual([]);
  await vi.advanceTimersByTimeAsync(SYNCED);
  const { addressBookId } = book.currentClub;
  expect(book.getViewAddressBook().length).toBeGreaterThan(50);
  // Members of the previous club would appear here if a late answer were merged into the wrong
  // list.
  expect(book.getViewAddressBook().filter((contact) => contact.addressBookId !== addressBookId)).toEqual([]);

  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(SYNCED);
  expect(named(book.getViewAddressBook(), 'Gwenllian')).toBeDefined();
});

it('shows or hides members’ details when the person’s rights change', async () => {
  const device = await signIn('Wren Ito');
  const book = await open(device);
  const { place } = member(device.world, 'Wren Ito');
  const jo = member(device.world, 'Jó Baptista').account.userAccountId;
  const teamId = place.roles[0]?.teamId as number;
  expect(book.getContactSync(jo)?.email).toBe('');

  const change = async (role: 'Manager' | 'Player') => {
    await vi.advanceTimersByTimeAsync(3000);
    device.world.assignToTeam(place, teamId, role);
    // The role belongs to the membership, so it is `place` and not the account that needs a new
    // time for the sync to report it.
    place.edited = Date.now();
    await book.wsSyncAddressBook(true);
    await vi.advanceTimersByTimeAsync(1000);
  };
  await change('Manager');
  expect(book.getContactSync(jo)?.email).toContain('@');
  await change('Player');
  expect(book.getContactSync(jo)?.email).toBe('');
  // Losing the right must also empty the email in the store, not just on the screen.
  expect(await device.store.getCollectionRowPk(StoreCollection.CONTACTS, jo)).toMatchObject({ email: '' });
});

it('shows a section’s treasurer who pays by AutoPay, even if the device had loaded all members before', async () => {
  const world = new World();
  const [wren, jo] = [member(world, 'Wren Ito'), member(world, 'Jó Baptista')];
  const { addresses, labels } = directoryOf(world);
  const { userAccountId: autoPayerId } = jo.account;
  const { addressId } = jo.place;
  addresses.set(addressId, { ...addresses.get(addressId)!, autoPayerId });
  const device = await signIn('Wren Ito', { world });
  const book = await open(device);
  const known = () => book.getContactSync(autoPayerId)?.address.autoPayerId;
  expect(known()).toBeUndefined();
  // Finds the section above Jó's team: a displayed label that is the parent of one of the teams in
  // which Jó has a role.
  const isTop = ({ displayAddressBook, contactLabelId }: ContactLabel) =>
    displayAddressBook &&
    jo.place.roles.some(({ teamId }) => labels.get(teamId)?.parentContactLabelId === contactLabelId);
  await vi.advanceTimersByTimeAsync(3000);
  // `assignToTeam` returns the new role, which is then renamed. Wren joins as an ordinary
  // 'Member', and the name 'Treasurer' is what gives the right.
  world.assignToTeam(wren.place, [...labels.values()].find(isTop)!.contactLabelId, 'Member').name =
    'Treasurer';
  wren.place.edited = Date.now();
  await book.wsSyncAddressBook(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(known()).toBe(autoPayerId);

  // Store the member in the way in which an earlier version of the app did.
  const { store } = device;
  const row = (await store.getCollectionRowPk(StoreCollection.CONTACTS, autoPayerId))!;
  const address = { ...row.address, autoPayerId: undefined };
  await store.updateStore({ collectionName: StoreCollection.CONTACTS, row: { ...row, address } });
  await store.storeClubSyncTime(SyncTimeKey.wholeAddressBookTime, undefined);
  const next = await signIn('Wren Ito', { world, store });
  const reopened = await open(next);
  expect(reopened.getContactSync(autoPayerId)?.address.autoPayerId).toBe(autoPayerId);
  // The cleared time causes one sync more than usual. The last device needs only one again, which
  // shows that the extra load isn't repeated at every start.
  expect(next.asked('syncAddressBook')).toHaveLength(2);
  const last = await signIn('Wren Ito', { world, store });
  await open(last);
  expect(last.asked('syncAddressBook')).toHaveLength(1);
});

it('removes a child’s details from the device of a parent who is no longer their guardian', async () => {
  const device = await signIn('Harriet Fitzgerald');
  const book = await open(device);
  const child = member(device.world, 'Umar Fitzgerald').account.userAccountId;
  expect(book.getContactSync(child)?.address.postCode).toBeTruthy();

  const link = { guardianUserId: device.userAccountId, dependantUserId: child };
  await vi.advanceTimersByTimeAsync(3000);
  // Sent as a request by an administrator, so that the server can tell the parent's device. The
  // test starts no sync itself.
  await requestSender(device.world)('Gwenllian Prys-Abercrombie', 'addUserRelation', {
    ...link,
    guardian: false,
    relationshipType: 'Mother',
  });
  await vi.advanceTimersByTimeAsync(1000);
  // Umar is still a member, so his name stays while his private details go.
  expect(book.getContactSync(child)).toMatchObject({ firstName: 'Umar', dob: null });
  expect(book.getContactSync(child)?.address.postCode).toBeUndefined();
});

it('loads the whole club when a waiting person is accepted', async () => {
  const device = await signIn('Priyanka Venkataraghavan');
  const book = await open(device);
  expect(book.getViewAddressBook()).toHaveLength(1);

  const { place } = member(device.world, 'Priyanka Venkataraghavan');
  // The server's record has to change before the push. Otherwise, the load that follows would
  // still treat her as waiting.
  delete place.waiting;
  const [own] = book.getViewAddressBook() as [Contact];
  const contact = { ...own, address: { ...own.address, acceptedById: 7 } };
  device.world.push('acceptedUser', 'saltmarsh', { contact }, [device.userAccountId]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(book.getViewAddressBook().length).toBeGreaterThan(100);
});

it('merges several updates together, and keeps the latest one of each member', async () => {
  const device = await signIn('Noor Haddad');
  const book = await open(device);
  const contact = named(book.getViewAddressBook(), 'Wren') as Contact;
  const changes: unknown[] = [];
  book.viewAddressBook.subscribe((contacts) => changes.push(contacts));

  for (const lastName of ['One', 'Two', 'Three']) {
    book.pushContactsToMerge([{ ...contact, lastName }]);
  }
  await vi.advanceTimersByTimeAsync(600);
  expect(book.getContactSync(contact.userAccountId)?.lastName).toBe('Three');
  // If the list emits once on subscribing, a separate merge for each of the three updates would
  // make four emissions.
  expect(changes.length).toBeLessThanOrEqual(3);

  // The same new id occurs twice in a single call. The later entry has to win, without the member
  // being listed twice.
  const twice = ['Four', 'Five'].map((lastName) => ({ ...contact, userAccountId: 99_999, lastName }));
  await TestBed.inject(StoredContactsService).mergeContacts(twice);
  const added = book.getViewAddressBook().filter(({ userAccountId }) => userAccountId === 99_999);
  expect(added.map(({ lastName }) => lastName)).toEqual(['Five']);
});

it('updates people who are accepted, and requests unknown people together and only once', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const book = await open(device);
  const contact = named(book.getViewAddressBook(), 'Íñigo') as Contact;
  device.world.push('acceptedUser', 'saltmarsh', {
    contact: { ...contact, address: { ...contact.address, acceptedById: 7 } },
  });
  await vi.advanceTimersByTimeAsync(600);
  expect(book.getContactSync(contact.userAccountId)?.address.acceptedById).toBe(7);

  const before = device.asked('getContacts').length;
  // Six calls for two unknown ids have to end in a single request, hence `before + 1` below.
  for (let turn = 0; turn < 3; turn++) {
    for (const id of [9001, 9002]) {
      book.getContactSync(id);
    }
  }
  await vi.advanceTimersByTimeAsync(600);
  book.getContactSync(9001);
  expect(device.asked('getContacts')).toHaveLength(before + 1);
});

it('blocks all members whom a person blocks in a row', async () => {
  const device = await signIn('Noor Haddad');
  const book = await open(device);
  const ids = ['Wren Ito', 'Maëlle Kowalczyk'].map((name) => device.world.personNamed(name).userAccountId);
  // Both calls start from the same empty list, because blocking isn't shown before it is saved.
  // One request sends the first id, the other sends the second, and both name the empty list as
  // `before`. Both ids survive only because the changes are merged.
  const saved = Promise.all(ids.map((id) => book.blockUser(id)));
  await vi.advanceTimersByTimeAsync(1000);
  expect(await saved).toEqual([true, true]);
  const blocked = device.user.value.brivelSettings?.contactsFilter?.blockedUserAccountIds;
  // Compared as sets, because the order depends on how the two changes were merged.
  expect(new Set(blocked)).toEqual(new Set(ids));

  // This device saves a search, while another one has blocked somebody.
  const account = device.world.personNamed('Noor Haddad');
  const contactsFilter = { ...account.brivelSettings?.contactsFilter, blockedUserAccountIds: [7] };
  account.brivelSettings = { ...account.brivelSettings, contactsFilter } as typeof account.brivelSettings;
  // The device sends its whole settings, including its outdated list of two blocked members. As
  // this list is the same in `before`, it doesn't count as a change, and the server's `[7]` stays.
  const kept = book.changeSettings((before) => ({ ...before, recentSearches: {} }));
  await vi.advanceTimersByTimeAsync(100);
  expect(await kept).toBe(true);
  expect(account.brivelSettings).toMatchObject({ contactsFilter, recentSearches: {} });
});

it('signs nobody out because a change of a profile is refused, unless their session has ended', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const book = await open(device);
  // The explanation is awaited before the app signs out, so the mock has to resolve for `logout`
  // to be reached.
  vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue();
  const logout = vi.spyOn(TestBed.inject(LogOutService), 'logout').mockResolvedValue();
  const { userAccountId, firstName, lastName } = device.world.personNamed('Wren Ito');
  const { email } = device.world.personNamed('Noor Haddad');
  const save = async () => {
    const names = { firstName, lastName, gender: '', occupation: '', dob: null };
    const fields = { ...names, email, sendConfirmationEmail: false };
    const saving = book.updateProfile({ ...fields, targetUserAccountId: userAccountId });
    await vi.advanceTimersByTimeAsync(1000);
    return saving;
  };
  // The refusal names no `existing` account, so `updateProfile` can't offer a password prompt and
  // reports an unknown error.
  expect(await save()).toBe('unknownError');
  expect(device.toasts).toHaveBeenCalledWith('Noor is already part of this club');
  expect(logout).not.toHaveBeenCalled();

  // This wording is what `explainProfileRefusal` looks for. The result stays 'unknownError', and
  // the sign-out is the difference.
  device.trouble('updateProfile', { refuse: 'Requested Address is not owned' });
  expect(await save()).toBe('unknownError');
  expect(logout).toHaveBeenCalledOnce();
});

it('emits the record of support staff even in clubs where they are not members', async () => {
  const device = await signIn('Brivel Support');
  const book = TestBed.inject(AddressBookService);
  const names: string[] = [];
  book.getCurrentUserAddressLabels().subscribe(({ firstName }) => names.push(firstName));
  device.enter('saltmarsh');
  device.user.next({ ...device.user.value, firstName: 'Brim' });
  // Exactly two entries: entering the club neither silences the record nor repeats it.
  expect(names).toEqual(['Brivel', 'Brim']);
});

it('says that somebody is waiting to be accepted, and not that they are already a member', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const book = await open(device);
  const said = async (name: string) => {
    const { firstName, lastName, email } = device.world.personNamed(name);
    // Takes the place of the usual toast, so that the test can read the message, which is the
    // first argument.
    const tell = vi.fn();
    const invited = book.inviteUser({ firstName, lastName, email } as NewContact, 0, 0, tell);
    await vi.advanceTimersByTimeAsync(SYNCED);
    expect(await invited).toBe(false);
    return tell.mock.calls[0]?.[0] as string;
  };
  // Texts appear as their keys here. The server's "is waiting" has to be checked before "already
  // part", or a waiting person could be called a member.
  expect(await said('Priyanka Venkataraghavan')).toContain('isWaiting');
  expect(await said('Wren Ito')).toContain('alreadyMember');
});

it('says who was asked about a new email address, also to somebody who isn’t signed in as the member', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const book = await open(device);
  const saveNewEmail = async (name: string) => {
    const { userAccountId, firstName, lastName } = device.world.personNamed(name);
    const details = {
      firstName,
      lastName,
      gender: '',
      occupation: '',
      dob: null,
      sendConfirmationEmail: false,
    };
    const saving = book.updateProfile({
      ...details,
      email: 'new@club.example',
      targetUserAccountId: userAccountId,
    });
    await vi.advanceTimersByTimeAsync(1000);
    await saving;
    // Turning the list of arguments into a string gives the bare key if the toast had a single
    // argument.
    return String(device.toasts.mock.lastCall);
  };
  expect(await saveNewEmail('Wren Ito')).toBe('contacts.consent.member');
  // The server sent no `consent` for her own change, so the text about the new address itself is
  // used.
  expect(await saveNewEmail('Gwenllian Prys-Abercrombie')).toBe('contacts.toConfirmOwn');

  // An administrator's QR code has opened the app for this member.
  const consent = { from: 'member', address: 'old@club.example' };
  // Replaces one request only. The answer carries the signed-in person's id, so `updateProfile`
  // treats it as their own profile, and the `consent` then selects the text for "own" instead of
  // "member".
  vi.spyOn(TestBed.inject(WebsocketService), 'request').mockResolvedValueOnce({
    userAccountId: device.world.personNamed('Gwenllian Prys-Abercrombie').userAccountId,
    toConfirm: true,
    consent,
  } as never);
  expect(await saveNewEmail('Gwenllian Prys-Abercrombie')).toBe('contacts.consent.own');
});
