/*
 * These tests run the attendance register against the server's own test code: a signed-in device
 * enters a club, and `device.world` gives direct access to the state on the server's side. They
 * follow a mark from the register, from a queue of waiting requests or from a check-in at the
 * venue until it shows in the register's rows, also when answers come late or the network is gone.
 * Time is faked, so a request moves on only when a test advances the clock. Setting `ids` takes
 * effect through `TestBed.tick()`, which therefore comes before a test reads or loads the
 * register.
 */
import { createEnvironmentInjector, EnvironmentInjector } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { WebsocketService } from '@app/session/data/websocket.service';
import { GetInitialsPipe } from '@app/shared/pipes/get-initials.pipe';
import { isSelected } from '@common/events';
import { HOUR_MS } from '@common/time';
import type { CheckInReportRow } from '@common/wire/check-in';
import type { EventFixture } from '@common/wire/events';
import type { Request } from '@common/wire/wire';
import type { BehaviorSubject } from 'rxjs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { calendarOf, eventsOf } from '../../../../../server/src/events/state';
import { requestSender } from '../../../../../server/src/testing/asking';
import { signIn } from '../../../../../server/src/testing/device';
import { AttendanceRegisterService } from './attendance-register.service';
import { EventFixtureService } from './event-fixture.service';
import { KestroCheckInsService } from './kestro-check-ins.service';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * Provides the register in a child injector, so each call builds a new one. What isn't listed here
 * comes from TestBed's injector, so the register and the test share the same event and queue
 * services.
 */
const openRegister = () =>
  createEnvironmentInjector(
    [AttendanceRegisterService, GetInitialsPipe],
    TestBed.inject(EnvironmentInjector),
  ).get(AttendanceRegisterService);

it('checks in the players of a match, and leaves them in the team', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const events = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  // The reload isn't awaited on its own, because it could wait for a timer that only the next line
  // moves. An event that isn't known counts as 0.
  const inTeam = async (id: number) => {
    void events.getInviteData(id, { forceReload: true });
    await vi.advanceTimersByTimeAsync(20_000);
    return events.findEvent(id)?.eventUsersData?.data.filter(isSelected).length ?? 0;
  };
  let match = 0;
  for (const { eventFixtureId, eventType, cancelledDate } of eventsOf(device.world)('saltmarsh').values()) {
    if (eventType !== 'Fixture' || cancelledDate > -1 || !events.findEvent(eventFixtureId)) continue;
    // At least two selected players are needed, and a `cancelledDate` of -1 marks a match that
    // still takes place.
    if ((await inTeam(eventFixtureId)) > 1) {
      match = eventFixtureId;
    }
    if (match) break;
  }
  const team = await inTeam(match);

  const register = openRegister();
  register.ids.set([match]);
  TestBed.tick();
  expect(register.isReady()).toBe(false);
  await register.getCheckInData();
  expect(register.isReady()).toBe(true);
  const before = register.presentCount();
  // Somebody must still be absent, or the search for a row to mark would find nothing.
  expect(before).toBeLessThan(team);

  const id = register.rows().find(({ isPresent }) => !isPresent)!.key;
  // Looks the row up again at each call, so the checks read the current state and not the row that
  // was found first.
  const row = () => register.rows().find(({ key }) => key === id)!;
  // A request that was sent before the mark may be answered after it.
  let answer: (rows: CheckInReportRow[]) => void = () => undefined;
  // The promise stays open until `answer` is called. Its executor runs at once, so `answer` is
  // already the real resolver on the next line.
  const late = new Promise<CheckInReportRow[]>((resolve) => (answer = resolve));
  // Just one call gets the open promise. Later calls reach the real method again.
  vi.spyOn(TestBed.inject(KestroCheckInsService), 'getCheckInData').mockReturnValueOnce(late);
  const look = register.getCheckInData();
  const there = register.kestroData()!;
  // Two toggles in the same moment must count as one mark. If the second undid the first, the
  // person would be absent below.
  await Promise.all([register.toggleAttendance(row()), register.toggleAttendance(row())]);
  answer(there.map((known) => ({ ...known })));
  await look;
  expect(row().isPresent).toBe(true);
  // Toggling somebody who is already present doesn't take the mark away: the count stays one above
  // `before`.
  await register.toggleAttendance(row());
  expect(register.presentCount()).toBe(before + 1);
  expect(await inTeam(match)).toBe(team);

  // The search ignores accents.
  row().eventUser.contact!.lastName = 'Núñez';
  // The text also differs from the name in case and has a space at the end, and neither may
  // prevent the match.
  register.search.set('nunez ');
  expect(register.visibleRows()).toEqual([row()]);
});

it('can mark people as present while the sign-outs are shown', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const calendar = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const isNext = ({ eventType, startDate }: EventFixture) =>
    eventType === 'Training' && startDate > Date.now();
  const { eventFixtureId } = calendar.events.find(isNext)!;
  const register = openRegister();
  register.ids.set([eventFixtureId]);
  TestBed.tick();
  void register.loadInvitees();
  await vi.advanceTimersByTimeAsync(1000);
  register.isSignOuts.set(true);
  const [row] = register.rows().filter(({ isPresent }) => !isPresent);
  // The option goes against the register's own `isSignOuts`, which is true here. The option must
  // win, so the person ends up present and not signed out.
  register.markAll([row!], { isSignOut: false });
  await vi.advanceTimersByTimeAsync(1000);
  const marked = register.rows().find(({ key }) => key === row?.key);
  expect(marked).toMatchObject({ isPresent: true, isSignedOut: false });
});

it('shows marks that still wait from before a restart, and loads their results once', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const events = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const training = events.events.find(
    ({ eventType, startDate }) => eventType === 'Training' && startDate > Date.now(),
  )!;
  const register = openRegister();
  const id = training.eventFixtureId;
  register.ids.set([id]);
  TestBed.tick();
  await register.loadInvitees();
  await vi.advanceTimersByTimeAsync(4000);
  // Three absent people are needed: two with waiting marks of this account, and a third whose mark
  // belongs to another account.
  const [one, other, third] = register.rows().filter(({ isPresent }) => !isPresent);
  const people = [one!, other!].map(({ eventUser }) => eventUser.userAccountId);

  const queue = TestBed.inject(WebsocketService).persistedQueue as BehaviorSubject<unknown[]>;
  // `userAccountId` is the account that sends the request, and `targetUserAccountId` is the person
  // being marked.
  const row = (userAccountId: number, targetUserAccountId: number, club = 'saltmarsh') => ({
    uuid: `${targetUserAccountId}`,
    time: Date.now(),
    userAccountId,
    wsSendData: { method: 'selectForEvent', club, eventFixtureId: id, targetUserAccountId },
  });
  const [first, second] = people.map((person) => row(device.userAccountId, person));
  // Same event and club, but another sender. This mark stays in the queue to the end and must
  // never make the third person present.
  const strangers = row(device.userAccountId + 1, third!.eventUser.userAccountId);
  // The tick lets effects react to the new queue before the rows are read.
  const marked = () => {
    TestBed.tick();
    const rows = register.rows().filter(({ key }) => [one, other, third].some((each) => each!.key === key));
    return rows.filter(({ isPresent }) => isPresent).map(({ eventUser }) => eventUser.userAccountId);
  };
  queue.next([first, second, strangers]);
  expect(marked()).toEqual(people);

  // The server accepted one mark and refused the other.
  const asked = device.asked('eventFixtureUsers').length;
  const calendar = calendarOf(device.world, 'saltmarsh');
  // Writes the result straight into the server's state. Nothing changes for the second person,
  // which stands for the refusal.
  calendar.inviteesOf(calendar.events.get(id)!).get(people[0]!)!.selected = 1;
  // A mark that has left the queue stays visible until its result is loaded, so nobody flickers to
  // absent in between.
  queue.next([second, strangers]);
  expect(marked()).toEqual(people);
  queue.next([strangers]);
  expect(marked()).toEqual(people);
  await vi.advanceTimersByTimeAsync(6000);
  expect(marked()).toEqual(people.slice(0, 1));
  // The two marks left the queue one after the other, yet they cause one request together, not
  // two.
  expect(device.asked('eventFixtureUsers')).toHaveLength(asked + 1);
});

it('shows people who check in at the venue while the register is open, also without a network', async () => {
  const device = await signIn('Maëlle Kowalczyk');
  const { world } = device;
  const calendar = calendarOf(world, 'saltmarsh');
  const player = world.personNamed('Noor Haddad').userAccountId;
  const training = [...calendar.events.values()].find(
    (event) =>
      event.eventType === 'Training' &&
      event.startDate > Date.now() &&
      calendar.inviteesOf(event).has(player),
  )!;
  const today = Date.now() + HOUR_MS;
  // The training is moved to an hour from now before the device enters the club, so the app loads
  // it with the new time.
  calendar.events.set(training.eventFixtureId, { ...training, startDate: today, matchTime: today });
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const register = openRegister();
  register.ids.set([training.eventFixtureId]);
  TestBed.tick();
  await register.getCheckInData();
  expect(register.checkedIn().has(player)).toBe(false);

  const { eventFixtureId } = training;
  // Sends the check-in to the server in the person's own name, not through the signed-in device.
  // The register can learn of it only from the server.
  const checkIn = (userAccountId: number, name: string) => {
    const checkInData = { userAccountId, eventFixtureId, name, number: '' };
    return requestSender(world)(name, 'kestroCheckIn', { checkInData } as Request<'kestroCheckIn'>);
  };
  await checkIn(player, 'Noor Haddad');
  await vi.advanceTimersByTimeAsync(100);
  expect(register.checkedIn().has(player)).toBe(true);

  const other = world.personNamed('Wren Ito').userAccountId;
  device.setOnline(false);
  await checkIn(other, 'Wren Ito');
  await vi.advanceTimersByTimeAsync(100);
  expect(register.checkedIn().has(other)).toBe(false);
  // The check-in made while offline appears after the connection returns, without another call of
  // `getCheckInData` by the test.
  device.setOnline(true);
  await vi.advanceTimersByTimeAsync(100);
  expect(register.checkedIn().has(other)).toBe(true);
});

it('says that an event can’t be found, and finds it at the next try', async () => {
  const device = await signIn('Noor Haddad');
  const events = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  // Picks an event that the server has but the app hasn't loaded, so the register must ask for it.
  const other = [...eventsOf(device.world)('saltmarsh').values()].find(
    ({ eventFixtureId }) => !events.findEvent(eventFixtureId),
  )!;
  device.trouble('getEventFixture', { refuse: 'Not now' });
  const register = openRegister();
  register.ids.set([other.eventFixtureId]);
  // The tick comes first because it runs the effects that react to the ids. The six seconds then
  // give the requests time to end.
  const settle = async () => {
    TestBed.tick();
    await vi.advanceTimersByTimeAsync(6000);
  };
  await settle();
  expect([register.isMissing(), register.registerEvents()]).toEqual([true, []]);
  void register.loadInvitees();
  await settle();
  expect([register.isMissing(), register.registerEvents().length]).toEqual([false, 1]);
});
