/*
 * Runs the calendar's client services against the server's own code in one process, and checks the
 * calendar, the requests that were sent and the stored events. Tests alter the server's calendar
 * directly, push an event or send a request as somebody else, then let fake time pass so that
 * syncs and delayed loading can run. What counts is read afterwards from the service or collected
 * by subscriptions made beforehand. Signing in again with the `world` and `store` of an earlier
 * device stands for a restart: the server and the stored data stay, and the services have to load
 * from them.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { isExistingEvent } from '@common/events';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import type { Method } from '@common/wire/wire';
import { beforeEach, expect, it, vi } from 'vitest';
import { rolesOf } from '../../../../../server/src/contacts/records';
import { removeFromFutureEvents } from '../../../../../server/src/events/leaving-team';
import { calendarOf, sendableEvent, type StoredEvent } from '../../../../../server/src/events/state';
import { RequestDispatcher } from '../../../../../server/src/request-dispatcher';
import { signIn } from '../../../../../server/src/testing/device';
import { CalendarSyncService } from './calendar-sync.service';
import { EventFixtureService } from './event-fixture.service';
import { EventUserMapService } from './event-user-map.service';
import { answerOrTicket } from './invited';
import { TeamsheetService } from './teamsheet.service';

const manager = 'Maëlle Kowalczyk';

// With fake timers the clock stands still too, so `Date.now()` changes only when a test advances
// or sets the time. Waits such as the sync's delay of 2 seconds before preloading take no real
// time.
beforeEach(() => vi.useFakeTimers());

type Device = Awaited<ReturnType<typeof signIn>>;

/**
 * Enters the club and lets 7 seconds pass, which is enough for the stored events, the first sync
 * and the preloading that starts 2 seconds after it. The service comes from the `TestBed` and not
 * from `device`, so this has to be called for the device that signed in last.
 */
async function open(device: Device, club = 'saltmarsh') {
  const service = TestBed.inject(EventFixtureService);
  device.enter(club);
  await vi.advanceTimersByTimeAsync(7000);
  return service;
}

/** The next match that is more than three days away. */
function nextMatch(service: EventFixtureService): EventFixture {
  // A `cancelledDate` of -1 stands for a match that hasn't been cancelled.
  const isNext = ({ eventType, startDate, cancelledDate }: EventFixture) =>
    eventType === 'Fixture' && startDate > Date.now() + 3 * DAY_MS && cancelledDate === -1;
  // This takes the first hit in the order of `service.events`, so it is the earliest match only
  // while that list is sorted by start. The cast hides the case without a hit, where callers would
  // get undefined.
  return service.events.find(isNext) as EventFixture;
}

/** Changes an event on the server, as another member would do it. */
function change(
  { world }: Device,
  event: Pick<EventFixture, 'eventFixtureId'>,
  fields: Partial<StoredEvent>,
): StoredEvent {
  // Writes straight into the server's calendar and pushes nothing, so the device learns of the
  // change only from a sync, unless the test pushes the returned event itself. The event has to
  // exist there already.
  const { events } = calendarOf(world, 'saltmarsh');
  // A new object replaces the old one, so whoever still holds the earlier version keeps its
  // values. `editedDate` comes before `fields`, so a test can set another date.
  const changed = {
    ...events.get(event.eventFixtureId)!,
    editedDate: Date.now(),
    ...fields,
  };
  events.set(event.eventFixtureId, changed);
  return changed;
}

const titles = (events: EventFixture[]) => events.map(({ title }) => title);

it('loads half a year at first, and after a restart only what has changed', async () => {
  const first = await signIn(manager);
  const service = await open(first);
  expect(service.events.length).toBeGreaterThan(20);
  // The first request has no stored events to build on and therefore goes back by the whole past
  // range of the calendar. The limit below, 15,770,000,000 ms, is about 182.5 days.
  const [whole] = first.asked('syncEvents');
  expect(Date.now() - Number(whole?.fields['syncTimestamp'])).toBeGreaterThan(15_770_000_000);

  const { world, store } = first;
  // Has to be read before the change below, which gives the server's copy a later date that this
  // device hasn't seen yet.
  const newest = Math.max(...service.events.map(({ editedDate }) => editedDate));
  const asked = ({ asked }: typeof first) => asked('syncEvents').map(({ fields }) => fields['syncTimestamp']);
  const { editedDate } = change(first, service.events.at(-1)!, { title: 'Moved' });
  const soon = await signIn(manager, { world, store });
  expect(titles((await open(soon)).events)).toContain('Moved');
  // The restarted device asks from its newest stored change, not from the time of its last sync,
  // because that change is the earlier of the two.
  expect(asked(soon)).toEqual([newest]);

  // The phone's clock was two days ahead, and somebody has corrected it.
  vi.setSystemTime(Date.now() - 2 * DAY_MS);
  // The last sync was stored under the clock that ran ahead. The sync takes the smaller of that
  // time and the newest stored change, which is now the date of the moved event, so setting the
  // clock back doesn't alter what it asks for.
  const corrected = await signIn(manager, { world, store });
  await open(corrected);
  expect(asked(corrected)).toEqual([editedDate]);
});

it('shows at once what changed during a quick restart, and doesn’t sync the previous club', async () => {
  const first = await signIn(manager);
  // Only coming events in which the person has a place are taken, since these are the ones
  // expected to appear early.
  const near = (await open(first)).events
    .filter(({ eventUserStatus, startDate }) => eventUserStatus && startDate > Date.now())
    .slice(0, 2);
  for (const event of near) {
    change(first, event, { kit: 'Bibs' });
  }
  const { world, store } = first;
  const device = await signIn(manager, { world, store });
  // A set keeps each different count once, in the order of appearance. `[0, 2]` therefore also
  // proves that both changes arrived in one update: had they come one by one, there would be a 1
  // in between.
  const moved = new Set<number>();
  TestBed.inject(EventFixtureService).viewEvents.subscribe((events = []) =>
    moved.add(events.filter(({ kit }) => kit === 'Bibs').length),
  );
  await open(device);
  expect([...moved]).toEqual([0, 2]);

  await open(device, 'tern');
  // Counted after the second club's own first sync, so that any further request in the next six
  // minutes would have to come from something that is still running.
  const { length } = device.asked('syncEvents');
  await vi.advanceTimersByTimeAsync(6 * MINUTE_MS);
  expect(device.asked('syncEvents')).toHaveLength(length);
});

it('keeps a change that arrives before the device’s calendar is read', async () => {
  const first = await signIn(manager);
  const last = (await open(first)).events.at(-1)!;
  // Without advancing the time after `enter`, the stored events are still unread when the change
  // is merged.
  const soon = await signIn(manager, first);
  const service = TestBed.inject(EventFixtureService);
  soon.enter('saltmarsh');
  // The server never hears of this title, so if it shows up later, it can only come from this
  // merge. The list is still empty right after it, because the event has to wait for the stored
  // calendar.
  await service.mergeEvents([{ ...last, title: 'Moved', editedDate: Date.now() }], { knownOnly: true });
  expect(service.events).toEqual([]);
  await vi.advanceTimersByTimeAsync(7000);
  expect(titles(service.events)).toContain('Moved');
});

it('removes the events of a team once the person has left it', async () => {
  const device = await signIn('Wren Ito');
  const service = await open(device);
  const { world, userAccountId } = device;
  const member = world.membership('saltmarsh', userAccountId)!;
  // The team has to be remembered now, because the roles are emptied further down.
  const { teamId } = member.roles[0]!;
  const planned = () =>
    service.events.filter(
      ({ contactLabelIds, startDate }) => contactLabelIds.includes(teamId) && startDate > Date.now(),
    );
  // Without this check, the empty list expected at the end could also mean that the team never had
  // any events.
  expect(planned().length).toBeGreaterThan(3);

  await vi.advanceTimersByTimeAsync(3000);
  Object.assign(member, { roles: [], edited: Date.now() });
  removeFromFutureEvents(world, 'saltmarsh', [member], teamId);
  // The test asks only for the address book. That the calendar follows is what it checks, so there
  // is no call for a calendar sync here.
  await TestBed.inject(AddressBookService).wsSyncAddressBook(true);
  await vi.advanceTimersByTimeAsync(3000);
  expect(planned()).toEqual([]);
});

it('shows members who were moved to another team the events of that team', async () => {
  const device = await signIn('Wren Ito');
  const service = await open(device);
  TestBed.inject(AddressBookService);
  const { world, userAccountId: targetUserId } = device;
  const { teamId: from, addressLabelId } = world.membership('saltmarsh', targetUserId)!.roles[0]!;
  const to = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 1sts')!.teamId;
  // Sends the request through the server's dispatcher in an administrator's name, so that the
  // server makes all changes that belong to it. The 3 seconds afterwards exceed the one second in
  // which syncs share a result, so each step can bring a sync of its own.
  const ask = async (method: Method, fields: object) => {
    const administrator = { userId: world.personNamed('Gwenllian Prys-Abercrombie').userAccountId };
    const request = { method, club: 'saltmarsh', metadata: { uuid: method }, targetUserId, ...fields };
    expect(await new RequestDispatcher(world).answer(request, administrator)).toContain('success');
    await vi.advanceTimersByTimeAsync(3000);
  };
  const { clubRoleId } = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Player')!;
  // The person joins the new team before leaving the old one, so both teams' events can be in the
  // calendar for a while.
  await ask('labelUser', { contactLabelId: to, clubRoleId, sendNotifications: false });
  await ask('unLabelUser', { contactLabelId: from, addressLabelId });
  // Events of both teams are collected on purpose. The last check then fails for an event left
  // over from the old team as well as for one of the new team in which the person has no place.
  const planned = service.events.filter(
    ({ contactLabelIds: [team], startDate }) => (team === from || team === to) && startDate > Date.now(),
  );
  expect(planned.length).toBeGreaterThan(3);
  expect(planned.filter((event) => event.contactLabelIds[0] !== to || !event.eventUserStatus)).toEqual([]);
});

it('shows home the next events before it reads the whole calendar', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  const { length } = service.events;
  // Going to another club and back makes the calendar load again from the device, where the first
  // visit has stored it.
  await open(device, 'tern');
  const seen: (number | undefined)[] = [];
  let known: EventFixture[] | undefined;
  service.viewEvents.subscribe((events) => (known = events));
  // Counts that arrive once `viewEvents` has delivered a calendar are recorded as -1, so that they
  // can't pass for early ones. For example, undefined, 6 and -1 become 0, 6 and -1 below, and
  // `early` is 6.
  service.comingEvents.subscribe((events) => seen.push(known ? -1 : events?.length));
  await open(device);
  const early = Math.max(...seen.map((count) => count ?? 0));
  expect(early).toBeGreaterThan(0);
  expect(early).toBeLessThan(length);
  expect(known).toHaveLength(length);
});

it('misses no change that happened before a later one was pushed', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  const match = nextMatch(service);
  const training = service.events.find(({ eventType }) => eventType === 'Training') as EventFixture;
  // The order matters: first sync, then the training a minute later, then the match another minute
  // later. After the push, the newest change on the device is the match's, at two minutes. Asking
  // from there would skip the training, so the sync has to use the earlier time of the last sync.
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  change(device, training, { kit: 'Bibs' });
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  device.world.push('saveEvent', 'saltmarsh', {
    eventFixture: sendableEvent(change(device, match, { kit: 'Socks' })),
  });
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  const kits = () =>
    [match, training].map(
      (event) => service.events.find((one) => one.eventFixtureId === event.eventFixtureId)?.kit,
    );
  // The training still has its old kit, which shows that no sync has run so far and that the next
  // one does the work.
  expect(kits()).toEqual(['Socks', '']);
  await service.wsEventFixtures();
  expect(kits()).toEqual(['Socks', 'Bibs']);
});

it('keeps what others change in an event while somebody answers a question about it', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  // This version is kept and passed to both calls below, although the server's options change in
  // the meantime. It stands for a page that still holds older data.
  const seen = nextMatch(service);
  const changed = change(device, seen, {
    publishOptions: {
      ...seen.publishOptions,
      confirmSelection: true,
      reportUrl: 'https://saltmarsh.example',
    },
    responseOptions: { ...seen.responseOptions, availabilityDeadline: 7_200_000 },
  });
  device.world.push('saveEvent', 'saltmarsh', { eventFixture: sendableEvent(changed) });
  await vi.advanceTimersByTimeAsync(100);

  expect(await TestBed.inject(TeamsheetService).setHidden(seen, true)).toBe(true);
  await service.changeOptions(seen, { responseOptions: { cancelledMessage: 'Frost' } });
  // Only the option that each call is about may differ from the server's version. If the outdated
  // options were sent as a whole, the confirmation, the report address and the deadline would be
  // lost.
  expect(calendarOf(device.world, 'saltmarsh').events.get(seen.eventFixtureId)).toMatchObject({
    publishOptions: { ...changed.publishOptions, draftEvent: true },
    responseOptions: { ...changed.responseOptions, cancelledMessage: 'Frost' },
  });
});

it('ignores answers for the old day once the person has moved a match themselves', async () => {
  const service = await open(await signIn(manager));
  const { eventFixtureId, startDate } = nextMatch(service);
  await service.getInviteData(eventFixtureId);
  // Looks the event up anew each time, because saving may replace it. The result is undefined when
  // no invited people are loaded, so the 0 at the end means that the list is there but none of its
  // answers count.
  const answered = () => {
    const event = service.findEvent(eventFixtureId);
    return event?.eventUsersData?.data.filter((user) => answerOrTicket(event, user)).length;
  };
  expect(answered()).toBeGreaterThan(0);
  const updateFields = { startDate: startDate + 7 * DAY_MS };
  await service.saveEvent({ eventFixtureId, localId: 1, sendPrompts: false, updateFields });
  await vi.advanceTimersByTimeAsync(1000);
  expect(answered()).toBe(0);
});

it('finds events from before the calendar’s start, and shows them until the app is closed', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  // At 300 days, the event lies before the calendar's start but within the extra year that
  // `loadEarlierEvents` asks for. Its `editedDate` has to be just as old, since a sync selects by
  // change and would otherwise bring it as something new.
  const old = { startDate: Date.now() - 300 * DAY_MS, editedDate: Date.now() - 300 * DAY_MS };
  const { events } = calendarOf(device.world, 'saltmarsh');
  events.set(9999, {
    ...nextMatch(service),
    ...old,
    unseen: true,
    eventFixtureId: 9999,
    matchTime: -1,
    title: 'Last season',
  });
  const sync = TestBed.inject(CalendarSyncService);
  expect(await sync.loadEarlierEvents()).toBeGreaterThan(0);
  // The second call gets the same answer from the server, but leaves out events that are already
  // known.
  expect(await sync.loadEarlierEvents()).toBe(0);
  await vi.advanceTimersByTimeAsync(2 * MINUTE_MS);
  change(device, nextMatch(service), { kit: 'Bibs' });
  // An ordinary sync with a real change mustn't drop the earlier events.
  await service.wsEventFixtures();
  expect(service.events[0]?.title).toBe('Last season');
  // They are held in memory only, so the stored calendar doesn't contain them.
  const stored = await device.store.getCollectionData(StoreCollection.EVENT_FIXTURES);
  expect(stored.some(({ eventFixtureId }) => eventFixtureId === 9999)).toBe(false);
});

it('keeps the calendar when a sync fails, and while it is loaded again', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  const before = service.events.length;
  const lengths = new Set<number | undefined>();
  service.viewEvents.subscribe((events) => lengths.add(events?.length));

  // The refusal is set up anew for each way of loading. The 2 seconds in between exceed the one
  // second in which a sync shares the previous result, so each call really asks the server.
  for (const fetch of [() => service.wsEventFixtures(), () => service.reSyncAll()]) {
    device.trouble('syncEvents', { refuse: 'The server is tired' });
    await vi.advanceTimersByTimeAsync(2000);
    expect(await fetch()).toBe(false);
  }
  // Events that the device shouldn't have any more disappear when the answer arrives.
  calendarOf(device.world, 'saltmarsh').events.delete(nextMatch(service).eventFixtureId);
  // The event was taken out of the server's calendar without a trace, so a sync that asks for
  // changes couldn't notice. Only a reload that replaces all stored events makes it disappear.
  expect(await service.reSyncAll()).toBe(true);
  // The set would also contain undefined or 0 if the calendar had been emptied at any moment,
  // during the failures or the reload.
  expect([...lengths]).toEqual([before, before - 1]);
  expect(await device.store.getCollectionData(StoreCollection.EVENT_FIXTURES)).toHaveLength(before - 1);
});

// An undefined length means that no calendar has been loaded, while 0 means one that is loaded and
// empty. Only the first case counts as a failure.
it.each([
  ['a member, whose calendar could not be loaded', 'Noor Haddad', undefined, true],
  ['somebody who waits to be let in, who has none', 'Priyanka Venkataraghavan', 0, undefined],
])('tells a refused first sync from an empty calendar: %s', async (_, name, length, hasFailed) => {
  const device = await signIn(name);
  device.trouble('syncEvents', { refuse: 'Not today' });
  const service = TestBed.inject(EventFixtureService);
  const seen: Record<string, unknown> = {};
  service.viewEvents.subscribe((events) => (seen['length'] = events?.length));
  service.hasFailed.subscribe((state) => (seen['hasFailed'] = state || undefined));
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  expect(seen).toEqual({ length, hasFailed });

  // Every new sync clears the failure before it asks the server, so the message goes away when the
  // person tries again.
  await service.wsEventFixtures();
  expect(seen['hasFailed']).toBeUndefined();
});

it('applies what others change in an event, but no older version, and keeps the person’s own place', async () => {
  const device = await signIn('Noor Haddad');
  const service = await open(device);
  const { eventFixtureId, editedDate } = nextMatch(service);
  const shown = () => service.events.find((event) => event.eventFixtureId === eventFixtureId);
  // Starts from the server's unchanged event each time, so a push carries only the fields given
  // here and nothing from the push before.
  const push = (fields: Partial<EventFixture>, originUuid = 'another') => {
    const eventFixture = {
      ...sendableEvent(calendarOf(device.world, 'saltmarsh').events.get(eventFixtureId)!),
      ...fields,
    };
    device.world.push('saveEvent', 'saltmarsh', { eventFixture, originUuid });
  };
  push({ kit: 'New', editedDate: editedDate + 2, imageUrl: null });
  push({ kit: 'Old', editedDate: editedDate + 1 });
  // This push and the next are newer than the first, at +3 against +2. Their date is thus no
  // reason to ignore them, only their origin or their club is.
  push({ kit: 'My own', editedDate: editedDate + 3 }, 'this device');
  push({ kit: 'Another club’s', editedDate: editedDate + 3, addressBookId: 7 });
  await vi.advanceTimersByTimeAsync(100);
  expect(shown()).toMatchObject({
    kit: 'New',
    imageUrl: '',
    eventUserStatus: { userAccountId: device.userAccountId },
  });

  // The cast is needed because the type doesn't allow a number here. Like null above, -1 has to
  // end up as an empty address.
  push({ editedDate: editedDate + 4, imageUrl: -1 as unknown as string });
  await vi.advanceTimersByTimeAsync(100);
  expect(shown()).toMatchObject({ editedDate: editedDate + 4, imageUrl: '' });
});

it('finds any event of the club by its id, and says when there is none', async () => {
  const device = await signIn('Noor Haddad');
  const service = await open(device);
  const mine = new Set(service.events.map(({ eventFixtureId }) => eventFixtureId));
  const others = [...calendarOf(device.world, 'saltmarsh').events.keys()].find(
    (id) => !mine.has(id),
  ) as number;
  const found: unknown[] = [];
  service.getEvent(others).subscribe((event) => found.push(event && event.eventFixtureId));
  service.getEvent(999_999).subscribe((event) => found.push(event));
  await vi.advanceTimersByTimeAsync(100);
  // Both subscriptions first get undefined while the answer is pending. Then the known id brings
  // its event, and the unknown one brings false.
  expect(found).toEqual([undefined, undefined, others, false]);
  // Looking up somebody else's event mustn't add it to the person's own calendar.
  expect(service.events).toHaveLength(mine.size);

  service.getEvent(others).subscribe();
  await vi.advanceTimersByTimeAsync(6000);
  // One request for each of the two ids. The later subscription reuses the event that was already
  // found.
  expect(device.asked('getEventFixture')).toHaveLength(2);
  device.enter('tern');
  // Checked without letting any time pass: the events of the previous club have to be gone as soon
  // as another is entered.
  expect(TestBed.inject(EventUserMapService).clubCalendarEvents.size).toBe(0);
});

it('reuses the invited people for three seconds, but not after somebody has changed them', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  const { eventFixtureId } = nextMatch(service);
  const invited = () =>
    service.events.find((event) => event.eventFixtureId === eventFixtureId)?.eventUsersData?.data;
  await service.getInviteData(eventFixtureId);
  await service.getInviteData(eventFixtureId);
  expect(device.asked('eventFixtureUsers')).toHaveLength(1);
  const [someone] = invited() ?? [];

  const calendar = calendarOf(device.world, 'saltmarsh');
  const event = calendar.events.get(eventFixtureId)!;
  // The event itself keeps its `editedDate`, so the push is the only sign that its invited people
  // have changed. The test doesn't ask for them again, so the device has to do that by itself.
  calendar.inviteesOf(event).delete(someone?.userAccountId ?? 0);
  device.world.push('pushEventUpdate', 'saltmarsh', { eventFixture: sendableEvent(event) });
  await vi.advanceTimersByTimeAsync(4000);
  expect(invited()?.some(({ userAccountId }) => userAccountId === someone?.userAccountId)).toBe(false);
});

it('keeps the invited people of an older event for a day after somebody has viewed it, in a long calendar', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  const isOld = ({ startDate }: EventFixture) => startDate < Date.now() - 8 * DAY_MS;
  const { eventFixtureId } = service.events.filter(isOld).at(-1) as EventFixture;
  // Fifty extra events make the calendar long, with ids from 9000 to 9049.
  const copies = Array.from({ length: 50 }, (_, at) => ({
    ...nextMatch(service),
    eventFixtureId: 9000 + at,
  }));
  await service.mergeEvents(copies);
  // Lets two minutes pass, merges a small change, and tells whether the older event still has its
  // invited people.
  const clear = async () => {
    await vi.advanceTimersByTimeAsync(2 * MINUTE_MS);
    await service.mergeEvents([{ ...copies[0]!, editedDate: Date.now() }]);
    return !!service.findEvent(eventFixtureId)?.eventUsersData;
  };
  await service.getInviteData(eventFixtureId);
  expect(await clear()).toBe(true);
  // Moves the clock without running any timers. Together with the minutes in `clear`, a little
  // more than a day has then passed since the viewing.
  vi.setSystemTime(Date.now() + DAY_MS);
  expect(await clear()).toBe(false);
});

it('loads the invited people of many events together', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  const ids = service.events.slice(0, 4).map(({ eventFixtureId }) => eventFixtureId);
  // Opening the calendar may already have loaded invited people, so only requests after this point
  // count.
  const before = device.asked('eventFixturesUsers').length;
  device.trouble('eventFixturesUsers', { refuse: 'The server is tired' });
  for (const again of [1, 2, 3]) {
    for (const id of ids) {
      service.getEventUserStats(id);
    }
    await vi.advanceTimersByTimeAsync(600 * again);
  }
  const asked = device.asked('eventFixturesUsers').slice(before);
  // Twelve calls lead to two requests: the refused one and one more for the same four events.
  // Calls made together share a request, and events whose people are loaded aren't asked for
  // again.
  expect(asked.map(({ fields }) => fields['eventFixtureIds'])).toEqual([ids, ids]);
  expect(service.events.slice(0, 4).every(({ eventUsersData }) => eventUsersData?.data.length)).toBe(true);
});

it('loads the invited people of visible cards again when a slow connection brought no answer', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  const [{ eventFixtureId } = nextMatch(service)] = service.events;
  // Two answers in a row get lost, while the test asks only once. The device has to repeat the
  // request by itself within the 25 seconds.
  device.trouble('eventFixturesUsers', { drop: true });
  device.trouble('eventFixturesUsers', { drop: true });
  service.getEventUserStats(eventFixtureId);
  await vi.advanceTimersByTimeAsync(25_000);
  expect(service.findEvent(eventFixtureId)?.eventUsersData?.data.length).toBeGreaterThan(0);
});

it('knows who is invited to the next events before the network is lost, from the first start on', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  const isOwn = ({ eventUserStatus, startDate }: EventFixture) => eventUserStatus && startDate > Date.now();
  const [next] = service.events.filter(isOwn);
  // Nothing here has asked for invited people, so they come from the preloading that the sync
  // starts after 2 seconds.
  expect(next?.eventUsersData?.data.length).toBeGreaterThan(5);
});

it('adds a new event to its creator’s calendar, unless it is only for others', async () => {
  const device = await signIn(manager);
  const service = await open(device);
  const [training] = service.events.filter(({ eventType }) => eventType === 'Training');
  const { contactLabelIds = [] } = training ?? {};
  const updateFields = { title: 'Throw-ins', startDate: Date.now() };
  // An id of -1 creates a new event. Without `linkCreator` the creator gets a place in it, and
  // with false they don't.
  const save = (linkCreator?: boolean) =>
    service.saveEvent({
      eventFixtureId: -1,
      localId: 1,
      sendPrompts: false,
      contactLabelIds,
      updateFields,
      linkCreator,
    });
  const before = service.events.length;
  const saved = await save();
  await save(false);
  expect(service.events).toHaveLength(before + 1);
  // The club's events grow by both new ones, while the person's own list above grows by one.
  expect(TestBed.inject(EventUserMapService).clubCalendarEvents.size).toBe(before + 2);

  expect(saved && (await service.deleteEvent(saved.eventFixtureId))).toMatchObject({
    eventFixtureId: expect.any(Number),
  });
  const gone = service.events.find((event) => saved && event.eventFixtureId === saved.eventFixtureId);
  // A deleted event stays in the list and is marked by its `deletedDate`, so code that wants
  // existing events has to filter.
  expect(gone?.deletedDate).toBeGreaterThan(0);
});

it.each([
  ['goes on showing', true],
  ['opens', false],
])(
  '%s a match that now belongs to another team, and removes it from the person’s calendar',
  async (_, isOpen) => {
    const device = await signIn('Noor Haddad');
    const service = await open(device);
    const { eventFixtureId } = nextMatch(service);
    const shown = vi.fn();
    // Subscribing before the change stands for a page that is already open, and subscribing after
    // it for one that is opened later. Both have to end with the same event.
    const look = () => service.getEvent(eventFixtureId).subscribe(shown);
    if (isOpen) {
      look();
    }
    const { world } = device;
    const other = world.teamsOf('saltmarsh').find(({ name }) => name === 'Men’s 1sts')!;
    const change = { eventFixtureId, localId: 1, sendPrompts: false, contactLabelIds: [other.teamId] };
    const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
    const request = {
      method: 'saveEvent',
      club: 'saltmarsh',
      metadata: { uuid: 'another device' },
      ...change,
    };
    await new RequestDispatcher(world).answer(request, { userId: userAccountId });
    await vi.advanceTimersByTimeAsync(100);
    if (!isOpen) {
      look();
    }
    await vi.advanceTimersByTimeAsync(10_000);
    const event = { eventFixtureId, contactLabelIds: [other.teamId], deletedDate: -1 };
    // The match still exists for the club, so the page has to show it with its new team and not as
    // deleted.
    expect(shown).toHaveBeenLastCalledWith(expect.objectContaining(event));
    // The filter is needed because the list can still hold events that are marked as deleted.
    const own = service.events.filter(isExistingEvent).map((one) => one.eventFixtureId);
    expect(own).not.toContain(eventFixtureId);
  },
);
