/*
 * Checks how the calendar, its invited people, teamsheets, competitions and venues behave when the
 * server is slow, refuses, can't be reached or has newer data than the device. Tests sign in
 * through `open`, which returns helpers that look up the shown events afresh at each call. They
 * then arrange the server's side, through `device.trouble`, `setOnline` or the maps of
 * `calendarOf`, and start requests. Time is faked, so delayed replies and timers only proceed when
 * a test advances the clock. What is checked before that is the app's immediate reaction, and what
 * is checked afterwards is the outcome.
 */
import { TestBed } from '@angular/core/testing';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isDraftSelected, isSelected } from '@common/events';
import { mergeChanges } from '@common/merge-changes';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { Competition, EventFixture } from '@common/wire/events';
import { type BehaviorSubject, firstValueFrom } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { calendarOf, type StoredEvent } from '../../../../../server/src/events/state';
import { signIn } from '../../../../../server/src/testing/device';
import { CompetitionsService } from './competitions.service';
import { EventFixtureService } from './event-fixture.service';
import { SingleEventService } from './single-event.service';
import { isDraft, TeamsheetService } from './teamsheet.service';

// This has to run before `open`, which already advances the fake clock while the club loads.
beforeEach(() => vi.useFakeTimers());

/**
 * Signs a person in and enters the club. The helpers it returns share this one device and service,
 * so call it once per test.
 */
async function open(name: string) {
  const device = await signIn(name);
  const service = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  // Gives the club's first requests time to finish, because `next` and `shown` only search the
  // events that the service already has.
  await vi.advanceTimersByTimeAsync(7000);
  const next = (title: RegExp, eventType = 'Fixture') => {
    // The margin of two days keeps the event in the future, even though tests move the clock on by
    // seconds or minutes.
    const isNext = (event: EventFixture) =>
      event.eventType === eventType && title.test(event.title) && event.startDate > Date.now() + 2 * DAY_MS;
    // A `cancelledDate` of -1 means that the event takes place. If no event fits, the ID is 0, and
    // `shown` then finds nothing.
    const { eventFixtureId = 0 } =
      service.events.find((event) => isNext(event) && event.cancelledDate === -1) ?? {};
    return eventFixtureId;
  };
  // Searches again at each call, because an event object that was read earlier may not contain
  // later changes.
  const shown = (id: number) =>
    service.events.find(({ eventFixtureId }) => eventFixtureId === id) as EventFixture;
  // An event holds the person's answer twice: in their own status and in the list of invited
  // people. Returning both shows whether they agree. `null` means that there is no answer yet,
  // while `undefined` means that the place itself is missing.
  const own = (id: number) => {
    const { eventUserStatus, eventUsersData } = shown(id);
    const invited = eventUsersData?.data.find(({ userAccountId }) => userAccountId === device.userAccountId);
    return [eventUserStatus?.responseType, invited?.responseType];
  };
  return { device, service, next, shown, own };
}

it('shows an answer at once, and removes it if the server refuses', async () => {
  const { device, service, next, shown, own } = await open('Noor Haddad');
  const id = next(/./);
  await service.getInviteData(id);
  const place = shown(id).eventUserStatus;
  if (!place) throw new Error('Noor is not invited');

  // This applies to one request only. The second answer below is accepted without any further
  // setup.
  device.trouble('respondToEvent', { delay: 1000, refuse: 'Too late' });
  const refused = service.saveResponseToEvent({ ...place, responseType: 'Yes' });
  // The clock hasn't moved since the answer was sent, so this can't come from the server's reply.
  expect(own(id)).toEqual(['Yes', 'Yes']);
  // Just past the delay of 1000 ms, so the refusal has arrived.
  await vi.advanceTimersByTimeAsync(1100);
  // A refusal resolves to `null` instead of throwing, and both copies return to the state before
  // the answer.
  expect(await refused).toBeNull();
  expect(own(id)).toEqual([null, null]);
  expect(device.toasts).toHaveBeenCalledWith('Too late', undefined);

  expect(await service.saveResponseToEvent({ ...place, responseType: 'No' })).toMatchObject({
    responseType: 'No',
  });
  expect(own(id)).toEqual(['No', 'No']);
});

it('keeps an answer when an older request returns later', async () => {
  const { service, next, shown, own } = await open('Noor Haddad');
  const id = next(/./);
  await Promise.all([
    service.getInviteData(id),
    TestBed.inject(SingleEventService).loadEvent(id, { validFor: 0 }),
  ]);
  const place = shown(id).eventUserStatus!;
  // Makes the answer clearly later than both loads, so that their replies count as older.
  await vi.advanceTimersByTimeAsync(1000);
  await service.saveResponseToEvent({ ...place, responseType: 'Yes' });
  // Another screen gets the reply to an earlier request, which is older than the answer.
  await service.getEventFixture(id);
  expect(own(id)).toEqual(['Yes', 'Yes']);
  // Only a second has passed since the first load, less than the 3000 ms of `INVITED_VALID_MS`. A
  // list from before the answer may therefore be used again, and the answer must survive that too.
  await service.getInviteData(id);
  expect(own(id)).toEqual(['Yes', 'Yes']);
});

it('shows selected players at once without a network, and removes them if the server refuses', async () => {
  const { device, service, next, shown } = await open('Maëlle Kowalczyk');
  const id = next(/./);
  await service.getInviteData(id);
  const team = () => shown(id).eventUsersData!.data.filter(isSelected).length;
  const before = team();
  const free = shown(id).eventUsersData!.data.filter((user) => !isSelected(user));
  const [first, second] = free.map(({ userAccountId }) => userAccountId);

  // The two troubles are used in the order of the requests: the first selection is refused, and
  // the second is only delayed.
  device.trouble('selectForEvent', { delay: 1000, refuse: 'Already in another team' });
  device.trouble('selectForEvent', { delay: 1000 });
  const picks = [first, second].map((who) =>
    service.selectForEvent(id, who!, false, '', { persisted: true }),
  );
  // Both players count before any reply. After the replies, only the refused one is taken back, so
  // the team ends at `before + 1` and not at `before`.
  expect(team()).toBe(before + 2);
  await vi.advanceTimersByTimeAsync(5000);
  expect((await Promise.all(picks)).map(Boolean)).toEqual([false, true]);
  expect(team()).toBe(before + 1);
});

it('lists invited members at once without a network, so that they can already be selected', async () => {
  const { device, service, next, shown } = await open('Maëlle Kowalczyk');
  const id = next(/./);
  await service.getInviteData(id);
  const guest = device.world.personNamed('Oluwaseun Adébáyò-Fairweather').userAccountId;
  const place = () => shown(id).eventUsersData!.data.find(({ userAccountId }) => userAccountId === guest);
  // Makes sure that the guest isn't invited yet. Otherwise the test would pass without the
  // invitation having any effect.
  expect(place()).toBeUndefined();

  device.setOnline(false);
  // Neither call is awaited here, because they can't finish while the device is offline. The
  // selection builds on an invitation that the server hasn't seen.
  const invited = service.addEventFixtureUser(id, guest, true);
  const picked = service.selectForEvent(id, guest, false, '', { persisted: true });
  // `unsent` marks a place that so far exists only on this device. It disappears once the server
  // has confirmed it.
  expect([isSelected(place()), place()?.unsent]).toEqual([true, true]);
  device.setOnline(true);
  await vi.advanceTimersByTimeAsync(5000);
  expect((await Promise.all([invited, picked])).map(Boolean)).toEqual([true, true]);
  expect([isSelected(place()), place()?.unsent]).toEqual([true, undefined]);
});

it('doesn’t select members who have left the draft or answered “No” in the meantime', async () => {
  const { device, service, next, shown } = await open('Maëlle Kowalczyk');
  const id = next(/./);
  await service.getInviteData(id);
  // Leaves out people who are already selected, drafted or unavailable, so that the three differ
  // only in what this test changes.
  const free = shown(id).eventUsersData!.data.filter(
    (user) => !isSelected(user) && !isDraftSelected(user) && user.responseType !== 'No',
  );
  const people = free.slice(0, 3).map(({ userAccountId }) => userAccountId);
  const [stays, leaves, declines] = people as [number, number, number];
  await Promise.all(people.map((who) => service.draftForEvent(id, who, false, false, 'Wing')));
  // This list is read before the server's data changes below, and it is later passed on as it is.
  // It stands for a teamsheet that has been open for a while.
  const team = shown(id).eventUsersData!.data.filter(isDraft);
  expect(team.map(({ userAccountId }) => userAccountId)).toEqual(expect.arrayContaining(people));

  await vi.advanceTimersByTimeAsync(5000);
  const calendar = calendarOf(device.world, 'saltmarsh');
  // This is the server's own map, so the device doesn't learn of the changes that are made to it
  // here.
  const places = calendar.inviteesOf(calendar.events.get(id)!);
  places.set(stays, { ...places.get(stays)!, position: 'Keeper' });
  places.set(leaves, { ...places.get(leaves)!, draftSelection: -1 });
  places.set(declines, { ...places.get(declines)!, responseType: 'No', respondedDate: Date.now() });
  expect(await TestBed.inject(TeamsheetService).setTeamsheetList(false, team, shown(id))).toBe(true);
  // Only the person who is still drafted and hasn't declined is selected. The call still returns
  // true, although two of the three were left out.
  expect(people.map((who) => isSelected(places.get(who)))).toEqual([true, false, false]);
  // The newer position on the server wins over the one in the older list.
  expect(places.get(stays)?.position).toBe('Keeper');
  // Someone who declines isn't selected, but they do stay in the draft.
  expect(isDraftSelected(places.get(declines))).toBe(true);
});

it('shows answers that still wait from before a restart, and loads their results', async () => {
  const { device, shown, next, own } = await open('Noor Haddad');
  const id = next(/./);
  // The cast gives access to `next`, so that the test can fill the queue as if it had been
  // restored after a restart.
  const kept = TestBed.inject(WebsocketService).persistedQueue as BehaviorSubject<unknown[]>;
  const fields = { eventFixtureId: id, targetUserAccountId: device.userAccountId, responseType: 'Maybe' };
  const wsSendData = { method: 'respondToEvent', club: 'saltmarsh', metadata: { uuid: 'kept' }, ...fields };
  kept.next([
    { uuid: 'kept', time: 1, running: -1, runNumber: 1, userAccountId: device.userAccountId, wsSendData },
  ]);
  expect(own(id)[0]).toBe('Maybe');

  // The server has refused the answer, but the restarted app doesn't know that yet.
  kept.next([]);
  // An empty queue only says that the request is finished, not how it ended. The answer stays
  // visible until the event has been loaded again.
  expect(own(id)[0]).toBe('Maybe');
  await vi.advanceTimersByTimeAsync(6000);
  expect(own(id)[0]).toBeNull();
  // One request is enough to replace the outdated answer.
  expect(device.asked('getEventFixture')).toHaveLength(1);
  expect(shown(id).eventUsersData?.data.length).toBeGreaterThan(5);
});

it('offers the invited people that the device knows when there is no network', async () => {
  const { device, service, next, shown } = await open('Noor Haddad');
  const [id, other] = [next(/./), service.events[0]?.eventFixtureId ?? 0];
  await service.getInviteData(id);
  device.setOnline(false);
  const known = service.loadInvitedOrStored(id);
  // The people of this event were never requested, so there is no stored list and the result is
  // empty rather than an error.
  const unknown = service.loadInvitedOrStored(other);
  await vi.advanceTimersByTimeAsync(5000);
  expect(await known).toEqual(shown(id).eventUsersData?.data);
  expect(await unknown).toEqual([]);
});

it('names the other teams for which a player is selected that day, as plain text', async () => {
  const { device, service, next, shown } = await open('Maëlle Kowalczyk');
  const id = next(/./);
  const calendar = calendarOf(device.world, 'saltmarsh');
  const event = calendar.events.get(id)!;
  const jo = device.world.personNamed('Jó Baptista').userAccountId;
  // Only matches on the same day count as other teams for this selection. The test needs at least
  // two of them.
  const others = [...calendar.events.values()].filter(
    (other) => other !== event && other.eventType === 'Fixture' && other.startDate === event.startDate,
  );
  const [drafted, selected] = others as [StoredEvent, StoredEvent];
  for (const [other, place] of [
    [drafted, { draftSelection: 5, selected: -1 }],
    [selected, { draftSelection: -1, selected: 5 }],
  ] as const) {
    const places = calendar.inviteesOf(other);
    const [known] = places.values();
    // Copies any existing place to get a complete one, then gives it the player's ID and
    // selection.
    places.set(jo, { ...known!, ...place, userAccountId: jo });
  }
  calendar.events.set(selected.eventFixtureId, { ...selected, opponent: '<b>Oxley Town' });
  await service.getInviteData(id);
  const { eventUsersData } = (await service.getPlayerSelectionData(shown(id), [])) || {};
  // The selected match comes before the drafted one, which has a symbol in front. Names are cut to
  // ten characters before they are escaped: `<b>Oxley Town` becomes `<b>Oxley T`, and then
  // `&lt;b&gt;Oxley T`. In the other order, the cut could split an escaped character.
  expect(eventUsersData?.otherSelectionData?.[jo]).toEqual([
    expect.stringMatching(/^&lt;b&gt;Oxley T v {2}@ \d:\d\d PM$/),
    expect.stringMatching(/^<i>\u{1F4DD}<\/i> .{1,10} v {2}@ /u),
  ]);
});

it('loads the paid tickets together with the invited people', async () => {
  const { device, service, next, shown } = await open('Gwenllian Prys-Abercrombie');
  const [ball, match] = [next(/ball/, 'Social'), next(/./)];
  await Promise.all([ball, match].map((id) => service.getInviteData(id)));
  // Both events load their invited people, but only the one that sells tickets asks for invoices.
  expect(device.asked('getEventInvoiceSummary')).toMatchObject([{ fields: { eventFixtureId: ball } }]);
  const paid = shown(ball).eventUsersData?.data.filter((user) => user.paid);
  expect(paid?.length).toBeGreaterThan(3);
  expect(paid?.filter(({ responseType }) => responseType !== 'Yes')).toEqual([]);
});

it('stores the competitions for a day, and knows when a club has none', async () => {
  const { device } = await open('Maëlle Kowalczyk');
  const competitions = TestBed.inject(CompetitionsService);
  await vi.advanceTimersByTimeAsync(100);
  const [first] = await competitions.getAllComps();
  expect(first && (await competitions.deleteCompetition(first.competitionId))).toBe(false);
  expect(device.asked('allCompetitions')).toHaveLength(1);

  device.enter('tern');
  // The competitions of the previous club must not be found here, even before those of the new
  // club have loaded.
  expect(competitions.getCompetitionById(first?.competitionId ?? 0)).toBe(false);
  await vi.advanceTimersByTimeAsync(7000);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(100);
  expect((await competitions.allCompetitionsAsMap()).size).toBe(8);
  // Returning to the first club causes no third request, because its list is still stored.
  expect(device.asked('allCompetitions').map(({ club }) => club)).toEqual(['saltmarsh', 'tern']);
});

it('loads the competitions again when a match is in a league that a colleague has just added', async () => {
  const { device, service, next } = await open('Maëlle Kowalczyk');
  const competitions = TestBed.inject(CompetitionsService);
  await vi.advanceTimersByTimeAsync(4000);
  const [known] = await competitions.getAllComps();
  const { competitions: kept } = calendarOf(device.world, 'saltmarsh');
  kept.set(9001, { ...known!, competitionId: 9001, title: 'Harbour Cup' });
  // The device still has its earlier list, so it can't know the new competition.
  expect(competitions.getCompetitionById(9001)).toBe(false);

  const event = service.events.find(({ eventFixtureId }) => eventFixtureId === next(/./))!;
  // An event with an unknown competition is what triggers the reload. Nothing in the test asks for
  // it directly.
  await service.mergeEvents([{ ...event, competitionId: 9001 }]);
  await vi.advanceTimersByTimeAsync(4000);
  expect(competitions.getCompetitionById(9001)).toMatchObject({ title: 'Harbour Cup' });

  // This competition doesn't exist, and it is requested only once.
  await service.mergeEvents([{ ...event, competitionId: 9002 }]);
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  await service.mergeEvents([{ ...event, competitionId: 9002, title: 'Cup' }]);
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  // One request is for entering the club, one for 9001 and one for 9002. The second event with
  // 9002 adds none, even a minute later.
  expect(device.asked('allCompetitions')).toHaveLength(3);
});

it('says when the competitions couldn’t be loaded, and loads them at the next try', async () => {
  const { device } = await open('Gwenllian Prys-Abercrombie');
  const competitions = TestBed.inject(CompetitionsService);
  const listed = () => firstValueFrom(competitions.competitionsOrFailure);
  // Set before the club is entered, so that it meets the first request for that club's list.
  device.trouble('allCompetitions', { refuse: 'Not today' });
  device.enter('tern');
  await vi.advanceTimersByTimeAsync(100);
  expect(await listed()).toBe(false);
  // A competition that is added now must not look like the complete list.
  device.trouble('allCompetitions', { refuse: 'Not today' });
  const competition = { ...(competitions.getCompetitionById(-1) as Competition), title: 'Harbour Cup' };
  expect(await competitions.saveCompetition(competition)).toMatchObject({ title: 'Harbour Cup' });
  await vi.advanceTimersByTimeAsync(100);
  // Saving worked, but the list as a whole is still unknown. It must remain a failure instead of
  // becoming a list with one entry.
  expect(await listed()).toBe(false);
  // No trouble is left for this request, so the list loads, including the competition that was
  // saved in between.
  await competitions.reloadCompetitions();
  expect((await listed()) || []).toContainEqual(expect.objectContaining({ title: 'Harbour Cup' }));
});

it('saves the changes to a venue or competition, and keeps what others have changed', async () => {
  const { device, service } = await open('Gwenllian Prys-Abercrombie');
  const { venues, competitions: kept } = calendarOf(device.world, 'saltmarsh');
  const found = (await service.getEventFixtureAddresses()) || [];
  const venue = found[0]!;
  // A colleague's change, which the `venue` object on the device doesn't contain.
  venues.set(venue.addressId, { ...venue, postCode: 'SM1 2AB' });
  // Only the changed field is passed along with the old venue, so the colleague's post code isn't
  // overwritten.
  const renamed = await service.saveAddress(venue, { venueName: 'Harbour Field' });
  expect(renamed).toMatchObject({ venueName: 'Harbour Field', postCode: 'SM1 2AB' });

  await service.saveAddress(venue, { deleted: Date.now() });
  // A deleted venue can't be changed, only restored by setting `deleted` to -1. The rejected name
  // isn't kept for later either.
  expect(await service.saveAddress(venue, { venueName: 'Too late' })).toBe(false);
  expect(await service.saveAddress(venue, { deleted: -1 })).toMatchObject({ deleted: -1 });
  expect(venues.get(venue.addressId)).toMatchObject({ venueName: 'Harbour Field', deleted: -1 });

  const competitions = TestBed.inject(CompetitionsService);
  const [before] = await competitions.getAllComps();
  const { competitionId, competitionLabels = [] } = before!;
  const teams = [...competitionLabels, { contactLabelId: 1 }];
  kept.set(competitionId, { ...before!, description: 'Twelve sides', competitionLabels: teams });
  const latest = (await competitions.loadLatestVersion(before!)) as Competition;
  // Compares both versions with `before`. Only the title differs in the person's version, so it is
  // taken from there, while the description and teams come from the latest version.
  expect(mergeChanges(before!, { ...before!, title: 'Premier' }, latest)).toMatchObject({
    title: 'Premier',
    description: 'Twelve sides',
    competitionLabels: teams,
  });
});
