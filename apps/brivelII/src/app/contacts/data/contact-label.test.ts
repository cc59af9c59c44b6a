/*
 * Runs the app's contact services against a simulated club server in the same process, and checks
 * both the values they emit and the requests they send. The `open` helper signs a person in,
 * enters the demo club and lets the simulated time pass until the labels are there. Handing the
 * same `world` to a later call keeps the server's state, and handing over `store` as well keeps
 * what the device has stored. That is how a test plays a second start of the app, or two people
 * who work in one club. Time moves only when a test advances it, so each delayed or repeated load
 * has to be given its time before the result is read.
 */
import { TestBed } from '@angular/core/testing';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { firstDefinedValue } from '@common/loadable';
import { MINUTE_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { firstValueFrom, type Observable, skip, take } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { directoryOf } from '../../../../../server/src/contacts/state';
import { clubRecordForMembers } from '../../../../../server/src/session/clubs';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { AddressBookService } from './address-book.service';
import { ClubRolesService } from './club-roles.service';
import { ContactLabelUtilsService } from './contact-label-utils.service';
import { ContactLabelService } from './contact-label.service';
import { ContactsListService } from './contacts-list.service';
import { MembersService } from './members.service';

beforeEach(() => vi.useFakeTimers());

/**
 * `current` is a snapshot, and `labelNamed` searches only that. A label that is renamed afterwards
 * is found under its new name only through another call of `open`. A name that isn't there gives
 * undefined in spite of the cast.
 */
async function open(name: string, options = {}) {
  const device = await signIn(name, options);
  const labels = TestBed.inject(ContactLabelService);
  const roles = TestBed.inject(ClubRolesService);
  const list = TestBed.inject(ContactsListService);
  device.enter('saltmarsh');
  // Stale labels are fetched only after a debounce of 500 ms, so the labels must not be read
  // straight after entering the club.
  await vi.advanceTimersByTimeAsync(6000);
  const current = await firstDefinedValue(labels.currentContactLabels);
  const labelNamed = (wanted: string) => current.find(({ name: known }) => known === wanted) as ContactLabel;
  return { device, labels, roles, list, labelNamed, current };
}

const names = async (labels: Observable<ContactLabel[]>) =>
  (await firstValueFrom(labels)).map(({ name }) => name);

it('stores the teams on the device, and loads them again only after the club has changed', async () => {
  const { device, labels } = await open('Noor Haddad');
  expect(device.asked('getContactLabels')).toHaveLength(1);
  expect(
    (await firstDefinedValue(labels.allContactLabels)).some(({ archiveSeasonId }) => archiveSeasonId),
  ).toBe(true);
  const { world, store } = device;

  // The stored sync time isn't older than the club's last edit, so `areLabelsStale` returns false
  // and the labels come from the device alone.
  const again = await open('Noor Haddad', { world, store });
  expect(again.device.asked('getContactLabels')).toHaveLength(0);
  expect(again.current.length).toBeGreaterThan(8);

  // Only the world is shared here. The rename reaches the server, while the labels in Noor's store
  // keep the old name until her device loads them again.
  const administrator = await open('Gwenllian Prys-Abercrombie', { world });
  const { contactLabelId } = administrator.labelNamed('Veterans');
  await administrator.labels.updateContactLabel({ contactLabelId, name: 'Masters' });
  // This minute separates the time of the edit from the time of Noor's next fetch. The last part
  // of this test needs that gap.
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  const { labelNamed } = await open('Noor Haddad', { world, store });
  expect(labelNamed('Masters')).toBeDefined();

  // The device's clock may be fast.
  const later = await open('Gwenllian Prys-Abercrombie', { world });
  await later.labels.updateContactLabel({ contactLabelId, name: 'Old Masters' });
  // Say Noor's last fetch was at second 60 and the club's edit time was then 0. `fetchLabels`
  // stored the smaller value, 0. Two sign-ins of 6 seconds later it is second 72, and this line
  // sets the edit time to 42. As 42 is greater than 0, the labels are loaded again. Had the
  // device's own 60 been stored, the new name would be missed.
  world.clubs.get('saltmarsh')!.lastEditedTimestamp = Date.now() - 30_000;
  const last = await open('Noor Haddad', { world, store });
  expect(last.labelNamed('Old Masters')).toBeDefined();
});

it('knows what a member manages, directly or through a section', async () => {
  const { labels, labelNamed, device } = await open('Oluwaseun Adébáyò-Fairweather');
  const { addressLabels, ...member } = device.user.value;
  expect(await names(labels.getTeamsIManage(addressLabels))).toEqual(['Under 12 Otters']);

  const juniors = labelNamed('Juniors');
  const role = { clubRoleId: 2, name: 'Manager', isManager: true, isPlayer: false };
  const [place] = addressLabels ?? [];
  // Moves his own place up to the section and makes him a manager there. Without a place to copy,
  // the list would be empty and the expectations below would fail.
  const above = place ? [{ ...place, contactLabelId: juniors.contactLabelId, clubRole: role }] : [];
  const managed = ['Under 12 Otters', 'Under 14 Herons', 'Under 10 Sprats'];
  expect(await names(labels.getTeamsIManage(above))).toEqual(managed);
  // The section itself counts as a managed label but not as a managed team, so the two lists
  // differ only by "Juniors".
  expect(await names(labels.getLabelsIManage(above))).toEqual(['Juniors', ...managed]);

  const herons = labelNamed('Under 14 Herons').contactLabelId;
  const manages = (places: typeof above | undefined, strict: boolean) =>
    firstValueFrom(labels.amIManagerOfThis(places, member, undefined, herons, strict));
  expect(labels.isContactLabelManager(above, [herons], member)).toBe(true);
  expect(labels.isContactLabelManager(addressLabels, [herons], member)).toBe(false);
  expect([await manages(above, true), await manages(addressLabels, true)]).toEqual([true, false]);
  const noDetails = { clubAccesses: { access: { noUserDetails: true } } } as never;
  const officer = { ...member, voucherAdministrator: true, address: noDetails };
  // With an empty list of places the strict check has to say no, whatever the other fields of the
  // record contain.
  expect(await firstValueFrom(labels.amIManagerOfThis([], officer, undefined, herons, true))).toBe(false);
});

it('shows waiting people only to members who may accept them', async () => {
  const { labels, device } = await open('Oluwaseun Adébáyò-Fairweather');
  // He manages a team but no section, so nothing is requested: an empty list of sections would return everybody.
  expect(await firstValueFrom(labels.getWaitingRoomUsers(device.user.value))).toEqual([]);
  expect(device.asked('waitingUsers')).toEqual([]);

  const administrator = await open('Gwenllian Prys-Abercrombie');
  const { world } = administrator.device;
  const waiting = { since: 1, teamId: 0, message: '' };
  // Returns the account's id so that one call can supply the guardian of the next. In `join('Leo',
  // [join('Ana')])` the inner call runs first, so Ana exists before Leo names her, and Leo is the
  // last to join.
  const join = (firstName: string, guardianIds: number[] = []) => {
    const { userAccountId } = world.addAccount({ firstName, lastName: 'Ruiz', email: '' });
    world.joinClub('saltmarsh', userAccountId, { waiting, namedGuardianIds: guardianIds });
    return userAccountId;
  };
  join('Leo', [join('Ana')]);
  const asks = () =>
    firstValueFrom(administrator.labels.getWaitingRoomUsers(administrator.device.user.value));
  // Ana joined with the same waiting data, but only Leo, who names her as guardian, is expected in
  // the list.
  expect((await asks()).map(({ firstName }) => firstName)).toEqual(['Laila', 'Íñigo', 'Priyanka', 'Leo']);
  await asks();
  // The second call must be answered from the list that is already loaded.
  expect(administrator.device.asked('waitingUsers')).toHaveLength(1);

  // Relies on Leo having joined last.
  const leo = world.members('saltmarsh').at(-1)!;
  // Changes the server's data directly, so the app learns of it only through the reload that
  // follows.
  directoryOf(world).addresses.set(leo.addressId, { waitingData: { declinedById: 1 } });
  administrator.labels.reloadWaitingList();
  // The first value is the list from before the reload, still with Leo, so it is skipped.
  const openApplicants = await firstValueFrom(administrator.labels.waitingMembers.pipe(skip(1)));
  expect(openApplicants.map(({ firstName }) => firstName)).toEqual(['Laila', 'Íñigo', 'Priyanka']);
  const club = administrator.device.world.clubs.get('saltmarsh');
  const unplaced =
    club && (await firstValueFrom(administrator.labels.getUnAllocated(clubRecordForMembers(club))));
  expect(unplaced?.map(({ firstName }) => firstName)).toEqual(['Kitty', 'Ravi']);
});

it('knows that nobody is waiting in a club with one member, even if the server refuses to answer', async () => {
  const world = new World();
  const name = 'Gwenllian Prys-Abercrombie';
  const founder = world.personNamed(name).userAccountId;
  // This call creates the other members of the demo club.
  directoryOf(world);
  for (const { userAccountId } of world.members('saltmarsh')) {
    if (userAccountId !== founder) {
      world.leaveClub('saltmarsh', userAccountId);
    }
  }
  const { device, labels } = await open(name, { world });
  device.trouble('waitingUsers', { refuse: 'Not today' });
  // One spy serves both streams. Each should call it once with an empty list, which gives two
  // calls with one argument each: `[[[]], [[]]]`. A stream that never emits shows up as a missing
  // call instead of blocking the test.
  const found = vi.fn();
  labels.getWaitingRoomUsers(device.user.value).pipe(take(1)).subscribe(found);
  labels
    .getUnAllocated(clubRecordForMembers(world.clubs.get('saltmarsh')!))
    .pipe(take(1))
    .subscribe(found);
  await vi.advanceTimersByTimeAsync(6000);
  expect(found.mock.calls).toEqual([[[]], [[]]]);
});

it('lists the person’s own teams, their children’s and the club’s, and sorts members by last name', async () => {
  const { labels, current, device, list } = await open('Noor Haddad');
  const entries = TestBed.inject(ContactLabelUtilsService).buildUserTeamList(
    labels,
    current,
    device.user.value,
  );
  // Headings have a `label`, and the other entries are teams. A child's team starts with the
  // child's first name. For the person's own team that name is empty, and `trim` removes the
  // leading space.
  const texts = entries.map((entry) =>
    'label' in entry ? entry.label : `${entry.theContact?.firstName ?? ''} ${entry.contactLabel.name}`.trim(),
  );
  expect(texts.slice(0, 5)).toEqual([
    'teamsPage.myTeams',
    'Women’s 2nds',
    'Sami Under 12 Otters',
    'Laila Under 12 Otters',
    'teamsPage.allTeams',
  ]);

  const members = await firstDefinedValue(list.viewContacts);
  const lastNames = members.map(({ lastName }) => lastName);
  // Sorts a copy, because `sort` changes its array in place and the list would otherwise be
  // compared with itself.
  expect(lastNames).toEqual([...lastNames].sort(new Intl.Collator().compare));
  expect(members.some(({ firstName }) => firstName === 'Laila')).toBe(false);
  device.enter('tern');
  // No time has passed since the switch, so the list must already be undefined and not still show
  // the previous club's members.
  expect(await firstValueFrom(list.viewContacts)).toBeUndefined();
});

it('finds the members who would be in no team without this one', async () => {
  const { current, labelNamed } = await open('Gwenllian Prys-Abercrombie');
  const utils = TestBed.inject(ContactLabelUtilsService);
  const alone = await utils.checkEmpty(labelNamed('Veterans').contactLabelId, current);
  const names = alone && alone.map(({ firstName }) => firstName);
  expect(names).not.toContain('Mateusz');
  // Makes sure that the check above didn't pass merely because the list was empty.
  expect(names && names.length).toBeGreaterThan(3);

  const members = TestBed.inject(MembersService);
  const known = (await members.getMembers()) || [];
  // Gives everybody a second place in each of their teams, under another `addressLabelId`. Two
  // roles in one team are still one team, so the result must have the same length as before.
  const twice = known.map((member) => ({
    ...member,
    addressLabels: member.addressLabels.flatMap((place) => [place, { ...place, addressLabelId: 99_999 }]),
  }));
  vi.spyOn(members, 'getMembers').mockResolvedValue(twice);
  expect(await utils.checkEmpty(labelNamed('Veterans').contactLabelId, current)).toHaveLength(
    alone ? alone.length : -1,
  );
});

it('adds members to teams, and removes only the role that was meant', async () => {
  const { roles, labelNamed, device } = await open('Gwenllian Prys-Abercrombie');
  const { userAccountId } = device.world.personNamed('Wren Ito');
  const { contactLabelId } = labelNamed('Veterans');
  const book = TestBed.inject(AddressBookService);
  // Reads the address book anew on each call, so it shows the state after the latest change.
  const placesOf = () =>
    book
      .getContactSync(userAccountId)
      ?.addressLabels.filter((place) => place.contactLabelId === contactLabelId)
      .map(({ clubRole }) => clubRole.name);

  const place = await roles.addLabel(userAccountId, contactLabelId, -1, { name: 'Kit washer' });
  expect(placesOf()).toEqual(['Kit washer']);
  expect(await firstDefinedValue(roles.watchClubRoles())).toContainEqual(
    expect.objectContaining({ name: 'Kit washer', isPlayer: false }),
  );
  const contact = book.getContactSync(userAccountId);
  if (!place || !contact) throw new Error('Nobody was put on the team');
  const second = { ...place, addressLabelId: 99_999, clubRole: { ...place.clubRole, name: 'Player' } };
  // The second role goes first in the list. A removal that looked only at the team, and took the
  // first match or all of them, would delete "Player" too.
  await book.updateContact({ ...contact, addressLabels: [second, ...contact.addressLabels] });
  await roles.unLabelUser(userAccountId, contactLabelId, place.addressLabelId);
  expect(placesOf()).toEqual(['Player']);

  const teams = ['Men’s 1sts', 'Under 14 Herons', 'Under 12 Otters'].map(
    (name) => labelNamed(name).contactLabelId,
  );
  // The three calls overlap. Each result has to be merged into the latest contact, or one answer
  // would overwrite the teams that another has just added.
  await Promise.all(teams.map((id) => roles.addLabel(userAccountId, id, -1, { name: 'Kit washer' })));
  const ids = book.getContactSync(userAccountId)?.addressLabels.map((other) => other.contactLabelId);
  expect(ids).toEqual(expect.arrayContaining(teams));

  device.trouble('labelUser', { refuse: 'No' });
  // A refusal doesn't reject the promise. The caller gets false, and the server's text appears as
  // a toast.
  expect(await roles.addLabel(userAccountId, contactLabelId, 1)).toBe(false);
  expect(device.toasts).toHaveBeenCalledWith('No');
});

it('keeps the role of a member who accepts an invitation to their own team', async () => {
  const name = 'Maëlle Kowalczyk';
  const { roles, labelNamed, device } = await open(name);
  const { userAccountId } = device.world.personNamed(name);
  const label = labelNamed('Women’s 2nds');
  // Reads the role from the server's membership, so the test doesn't depend on what the app has
  // cached.
  const place = () =>
    device.world
      .membership('saltmarsh', userAccountId)
      ?.roles.find(({ teamId }) => teamId === label.contactLabelId)?.name;
  const member = TestBed.inject(AddressBookService).getContactSync(userAccountId) as Contact;
  const club = clubRecordForMembers(device.world.clubs.get('saltmarsh')!);
  expect(await roles.assignRole(member, label, club, true)).toBe(true);
  expect(place()).toBe('Manager');
});

it('reports that the teams could not be loaded, and loads them again on request', async () => {
  // `open` can't be used here. The refusal must be in place before the club is entered, and `open`
  // would wait for labels that don't arrive.
  const device = await signIn('Noor Haddad');
  device.trouble('getContactLabels', { refuse: 'Not today' });
  const labels = TestBed.inject(ContactLabelService);
  const basics = TestBed.inject(ClubBasicsService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(1000);
  // With no labels to fall back on, the failed request sets `labelsLoaded` to false. The family is
  // loaded separately and isn't affected.
  expect([basics.labelsLoaded.value, basics.familyLoaded.value]).toEqual([false, true]);
  expect(await firstValueFrom(labels.currentContactLabels)).toBeUndefined();

  basics.retry.next();
  // A retry calls `fetchLabels` directly, without the 500 ms debounce, so 100 ms are enough.
  await vi.advanceTimersByTimeAsync(100);
  expect(await firstValueFrom(basics.hasFailed)).toBe(false);
  expect(await firstValueFrom(labels.currentContactLabels)).not.toHaveLength(0);
});
