/*
 * Runs the batch and change services against a simulated server, to check what is saved, asked and
 * reported when many events are created or changed. A test signs a device in, enters a club and
 * lets the fake clock run, so that the data can load. It then starts an operation without awaiting
 * it, advances the clock and looks at the result. Requests can be refused, dropped or delayed
 * through the device, while dialogs and the progress display are replaced by spies. Several checks
 * read the server's own state instead of the app's copy.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { TimeOutError } from '@app/platform/data/loader.service';
import { CropDeliveryService } from '@app/shared/data/images/crop-delivery.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { isCancelled } from '@common/events';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { EventFixture, MatchStatistic } from '@common/wire/events';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { labelsOf } from '../../../../../server/src/contacts/records';
import { directoryOf } from '../../../../../server/src/contacts/state';
import { eventsOf } from '../../../../../server/src/events/state';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { SHOW_ALL_EVENTS } from './calendar-filter';
import { EventBatchesService } from './event-batches.service';
import { EventChangesService } from './event-changes.service';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';

// Has to come before signing in, so that pauses and timeouts pass only when a test advances the
// clock. `Date.now()` stands still in between, which keeps computed dates exact.
beforeEach(() => vi.useFakeTimers());

describe('a series that is interrupted', () => {
  // Prepares three weekly trainings without creating them. Confirmations are answered with yes, so
  // `createMultiple` gets past its questions and starts saving.
  async function begin() {
    const device = await signIn('Maëlle Kowalczyk');
    device.enter('saltmarsh');
    await vi.advanceTimersByTimeAsync(6000);
    vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
    const team = device.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds');
    const dates = [20, 27, 34].map((days) => Date.now() + days * DAY_MS);
    const series = {
      eventFixtureId: -1,
      eventType: 'Training',
      title: 'Corner kicks',
      startDate: dates[0],
      dates,
      contactLabelIds: [team?.teamId],
      matchTime: -1,
      meetTime: -1,
      endDate: -1,
    } as EventFixture;
    // A function, because the server's events have to be read again after each step. The title
    // tells the new events from those that the club already had.
    const made = () =>
      [...eventsOf(device.world)('saltmarsh').values()].filter(({ title }) => title === series.title);
    return { device, dates, series, made, left: vi.fn<(dates: number[]) => void>() };
  }

  // The refused second event makes `forEachEvent` throw `BatchStopped`, so the third is never
  // sent. The result is undefined, and the dates left are the second and the third.
  it('returns the dates that still have no event', async () => {
    const { device, dates, series, made, left } = await begin();
    // The real service shows its progress in a modal, which needs a page.
    vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(
      async (_, items, work) => {
        // One item has to be finished before the next begins, as the order of the prepared answers
        // depends on it. An error from `work` must get out of the loop, because this is how a
        // batch stops.
        for (const item of items) {
          await work(item);
        }
        return true;
      },
    );
    // The answers are used up in order: the empty one lets the first event through, and the next
    // refuses the second.
    device.trouble('saveEvent', {});
    device.trouble('saveEvent', { refuse: 'Not now' });
    const making = TestBed.inject(EventBatchesService).createMultiple(series, false, left);
    // The clock has to advance before the promise is awaited. Otherwise the test would wait for
    // timers that never fire.
    await vi.advanceTimersByTimeAsync(5000);
    expect(await making).toBeUndefined();
    expect(left).toHaveBeenCalledExactlyOnceWith(dates.slice(1));
    expect(made()).toHaveLength(1);
  });

  it('notifies people at once of events for which a first reminder would come too late', async () => {
    const { device, series } = await begin();
    vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(
      async (_, items, work) => {
        for (const item of items) {
          await work(item);
        }
        return true;
      },
    );
    // The events start in 20, 27 and 34 days, so their first reminders fall 5 days ago, in 2 days
    // and in 9 days. Only the first event has missed its reminder.
    const season = { ...series, firstPromptDuration: 25 * DAY_MS };
    const making = TestBed.inject(EventBatchesService).createMultiple(season, 'late');
    await vi.advanceTimersByTimeAsync(5000);
    await making;
    const told = device.asked('saveEvent').map(({ fields }) => fields['sendPrompts']);
    expect(told).toEqual([true, false, false]);
  });

  // The first event moves from day 20 to day 29, which is between the others on days 27 and 34.
  // Judged by its new date, only one event would follow it.
  it('also changes the events that followed the first, although the first has moved behind them', async () => {
    const { series, made } = await begin();
    vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(
      async (_, items, work) => {
        for (const item of items) {
          await work(item);
        }
        return true;
      },
    );
    const making = TestBed.inject(EventBatchesService).createMultiple({ ...series, series: 'Corners' });
    await vi.advanceTimersByTimeAsync(5000);
    await making;
    const events = TestBed.inject(EventFixtureService);
    // Taken before the merge below, because `chooseOtherEvents` needs the old start date to find
    // out which events followed.
    const before = events.findEvent(made()[0]!.eventFixtureId)!;
    const moved = { ...before, startDate: before.startDate + 9 * DAY_MS, editedDate: Date.now() };
    await events.mergeEvents([moved]);
    const choose = vi.spyOn(TestBed.inject(AlertsService), 'choose').mockResolvedValue(undefined);
    const edits = { startDate: moved.startDate, kit: 'Bibs' };
    const choosing = TestBed.inject(EventChangesService).chooseOtherEvents(moved, edits, undefined, before);
    await vi.advanceTimersByTimeAsync(100);
    await choosing;
    // The value of each choice is the list of other events to change, so the lengths show what
    // each choice covers: no other event, or both.
    const counts = choose.mock.calls[0]?.[2].map(({ value }) => (value as EventFixture[]).length);
    expect(counts).toEqual([0, 2]);
  });

  it('uploads a new photo once, and uses it for the other events, too', async () => {
    const { series, made } = await begin();
    vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(
      async (_, items, work) => {
        for (const item of items) {
          await work(item);
        }
        return true;
      },
    );
    const making = TestBed.inject(EventBatchesService).createMultiple({ ...series, series: 'Corners' });
    await vi.advanceTimersByTimeAsync(5000);
    await making;
    const [first, ...others] = made().map(({ eventFixtureId }) =>
      TestBed.inject(EventFixtureService).findEvent(eventFixtureId)!,
    );
    // Answers the question with the two other events, as if the person had chosen to change the
    // whole series.
    const choose = vi.spyOn(TestBed.inject(AlertsService), 'choose').mockResolvedValue(others);
    const sent = vi.spyOn(TestBed.inject(CropDeliveryService), 'uploadEventImage');
    // The upload is replaced, so the picture's address is known in advance and nothing is sent to
    // the server for it.
    sent.mockResolvedValue('/storage/corner.png');
    const edits = { imageData: 'data:image/png;base64,AA' };
    const changes = TestBed.inject(EventChangesService);
    // The saving depends on the chosen events, so both steps are chained and the clock can run
    // once for the two of them.
    const saving = changes
      .chooseOtherEvents(first!, edits)
      .then((chosen) => changes.saveForSeveralEvents({ ...first!, ...edits }, edits, chosen!));
    await vi.advanceTimersByTimeAsync(5000);
    expect(await saving).toBe(true);
    expect([choose.mock.calls.length, sent.mock.calls.length]).toEqual([1, 1]);
    const pictures = made().map(({ imageUrl }) => imageUrl);
    // The first event is left out: its address is merged into the app's events after the upload,
    // while `made` reads the server. The others get the address with their own changes.
    expect(pictures.slice(1)).toEqual(['/storage/corner.png', '/storage/corner.png']);
  });

  it('says why when the server doesn’t answer', async () => {
    const { device, series } = await begin();
    vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(
      async (_, items, work) => {
        for (const item of items) {
          await work(item);
        }
        return true;
      },
    );
    // Two requests get no answer, so that a second attempt at the first event would fail like the
    // first one.
    for (const drop of [true, true]) {
      device.trouble('saveEvent', { drop });
    }
    const making = TestBed.inject(EventBatchesService).createMultiple(series);
    await vi.advanceTimersByTimeAsync(30_000);
    // An unanswered save ends the batch in the same way as a refused one, with undefined and not
    // with an error.
    expect(await making).toBeUndefined();
    expect(device.toasts).toHaveBeenCalledWith('No answer', 'event.errorSaving');
  });

  // `createMultiple` may fail while requests are still on their way. Each event that is saved
  // afterwards has to be taken off the dates left, or the next try would create it again.
  it('keeps these dates up to date when events are saved after a timeout, and creates none twice', async () => {
    const { dates, series, made, left } = await begin();
    vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(
      async (_, items, work) => {
        // Waits for the first event, starts the others without waiting and then gives up, like a
        // progress display that times out during the saving.
        const [first, ...others] = items;
        await work(first!);
        for (const item of others) {
          void work(item);
        }
        // Not a `BatchStopped`, so `forEachEvent` passes it on and `createMultiple` rejects.
        throw new TimeOutError();
      },
    );
    const making = TestBed.inject(EventBatchesService).createMultiple(series, false, left);
    // The expectation is attached before the clock advances, because the promise rejects during
    // that time and would otherwise count as an unhandled rejection.
    const end = expect(making).rejects.toThrow(TimeOutError);
    await vi.advanceTimersByTimeAsync(5000);
    await end;
    // The first call comes from the `finally` block, when only one event is saved. Each of the two
    // late events then causes another call, until no date is left.
    expect(left.mock.calls).toEqual([[dates.slice(1)], [dates.slice(2)], [[]]]);
    expect(made()).toHaveLength(3);
  });
});

// Unlike the creation of a series, a move to the new season goes on after a refusal, so the
// message must count the successful saves and not the attempts.
it('counts the saved events if one of those that move to a new season is refused', async () => {
  const world = new World();
  const manager = world.personNamed('Maëlle Kowalczyk');
  world.membership('saltmarsh', manager.userAccountId)!.isAdministrator = true;
  const device = await signIn('Maëlle Kowalczyk', { world });
  const label = (name: string) => labelsOf(world, 'saltmarsh').find((one) => one.name === name)!;
  const [team, next] = [label('Women’s 2nds'), label('Women’s 1sts')];
  // The old team's label is archived and names the label that replaces it. This gives the team's
  // events somewhere to move to.
  const archived = { ...team, archiveSeasonId: 1, newSeasonId: next.contactLabelId };
  directoryOf(world).labels.set(team.contactLabelId, archived);
  const batches = TestBed.inject(EventBatchesService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(async (_, items, work) => {
    for (const item of items) {
      await work(item);
    }
    return true;
  });
  // The spy still calls the real method. It is there to see the text of the final message, which
  // is the last one to be looked up.
  const say = vi.spyOn(TestBed.inject(LanguageService), 'text');
  device.trouble('saveEvent', {});
  device.trouble('saveEvent', { refuse: 'Not now' });
  const moving = batches.updateEventContactLabels();
  await vi.advanceTimersByTimeAsync(20_000);
  await moving;
  const count = device.asked('saveEvent').length;
  // More than two requests prove that the batch went on after the refused second one. With 5
  // requests, the message has to say 4.
  expect(count).toBeGreaterThan(2);
  expect(say).toHaveBeenLastCalledWith('events.batch.saved', { count: count - 1 });
});

it('resets the calendar’s filter if it hides a new event, but not otherwise', async () => {
  const device = await signIn('Maëlle Kowalczyk');
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  const { filterEventsSubject } = TestBed.inject(EventFixtureUtilsService);
  const team = device.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds');
  const event = {
    eventFixtureId: -1,
    eventType: 'Training',
    title: 'Corner kicks',
    startDate: Date.now(),
    contactLabelIds: [team?.teamId],
    matchTime: -1,
    meetTime: -1,
    endDate: -1,
    notificationText: 'Bring a torch',
  } as EventFixture;
  // Sets a filter that hides one type of event, saves a training and returns the types that are
  // still hidden afterwards.
  const filterAfter = async (eventType: 'Training' | 'Social') => {
    filterEventsSubject.next({ ...SHOW_ALL_EVENTS, eventTypesExcluded: [eventType] });
    const telling = { sendPrompts: false, onlyNonResponders: false, notificationText: '' };
    expect(await TestBed.inject(EventChangesService).save(event, [], telling)).toBe(true);
    return filterEventsSubject.value?.eventTypesExcluded;
  };
  // The calls run one after the other, as they share the filter. Hiding social events doesn't
  // affect a training, so that filter stays, but one that hides trainings is given up.
  expect([await filterAfter('Social'), await filterAfter('Training')]).toEqual([['Social'], undefined]);
  // The copy doesn't repeat the notification text of the first event.
  const [asked] = device.asked('saveEvent');
  expect(asked?.fields).toMatchObject({ updateFields: { title: event.title, notificationText: '' } });
});

it('offers to change only matches of the same team, and only where the change makes sense', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  const startDate = Date.now() + 30 * DAY_MS;
  // The id is also added to the start in milliseconds, so that matches with higher ids come later
  // and follow the first.
  const match = (eventFixtureId: number, teamId: number, homeFixture: 'Home' | 'Away') =>
    ({
      ...{ eventFixtureId, batchId: 1, eventType: 'Fixture', homeFixture, contactLabelIds: [teamId] },
      ...{ startDate: startDate + eventFixtureId, matchTime: -1, deletedDate: -1, cancelledDate: -1 },
    }) as EventFixture;
  const first = match(1, 12, 'Home');
  // Match 3 belongs to another team and is never offered. Match 4 is away, so it can share a new
  // kit but not a pitch at home.
  const others = [match(2, 12, 'Home'), match(3, 40, 'Home'), match(4, 12, 'Away')];
  vi.spyOn(TestBed.inject(EventFixtureService), 'getBatchEvents').mockResolvedValue([first, ...others]);
  const choose = vi.spyOn(TestBed.inject(AlertsService), 'choose').mockResolvedValue(undefined);
  const changes = TestBed.inject(EventChangesService);
  const asked = async (edits?: Partial<EventFixture>) => {
    await changes.chooseOtherEvents({ ...first, ...edits }, edits, undefined, first);
    // The second choice holds the events that follow. `lastCall` is needed because the same spy
    // serves several questions.
    const [, following] = choose.mock.lastCall?.[2] ?? [];
    return (following?.value as EventFixture[]).map(({ eventFixtureId }) => eventFixtureId);
  };
  expect(await asked({ kit: 'Red' })).toEqual([2, 4]);
  expect(await asked({ matchLocation: 'Pitch 3' })).toEqual([2]);
  expect(await asked()).toEqual([2, 4]);
});

it('keeps the goals that a colleague enters while somebody changes a whole series', async () => {
  const device = await signIn('Maëlle Kowalczyk');
  const events = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(async (_, items, work) => {
    for (const item of items) {
      await work(item);
    }
    return true;
  });
  const calendar = eventsOf(device.world)('saltmarsh');
  const [match, other] = events.events.filter(
    ({ eventType, startDate }) => eventType === 'Fixture' && startDate > Date.now(),
  );
  const goal = (time: number): MatchStatistic => ({ time, opposition: 'Hillside Rovers' });
  const { eventFixtureId } = match!;
  // Changes the server's copy directly. The `match` taken above doesn't have this goal, just as if
  // a colleague had entered it in the meantime.
  calendar.set(eventFixtureId, { ...calendar.get(eventFixtureId)!, statistics: [goal(12)] });
  const edits = { kit: 'Red', statistics: [goal(30)] };
  const saving = TestBed.inject(EventChangesService).saveForSeveralEvents({ ...match!, ...edits }, edits, [
    other!,
  ]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(await saving).toBe(true);
  // The edits contain only the goal of minute 30, so saving them must add to the server's list and
  // not replace it.
  expect(calendar.get(eventFixtureId)?.statistics).toEqual([goal(12), goal(30)]);
});

// The reason travels in a save that takes a minute. The cancellation must neither wait for it nor
// be undone when it arrives.
it('cancels a match although its reason is still being sent on a slow connection', async () => {
  const device = await signIn('Maëlle Kowalczyk');
  const events = TestBed.inject(EventFixtureService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  const match = events.events.find(
    ({ eventType, startDate, cancelledDate }) =>
      eventType === 'Fixture' && startDate > Date.now() && cancelledDate === -1,
  )!;
  // Reads the event anew on each call, since the server may replace the stored object when it
  // saves.
  const stored = () => eventsOf(device.world)('saltmarsh').get(match.eventFixtureId)!;
  device.trouble('saveEvent', { delay: 60_000 });
  const cancelling = TestBed.inject(EventChangesService).cancelWithReason(match, 'Frozen pitch');
  // The loading screen is shown for this time.
  await vi.advanceTimersByTimeAsync(20_000);
  // After 20 of the 60 seconds, the delayed save can't have arrived yet, so the match was
  // cancelled without it.
  expect(isCancelled(stored())).toBe(true);
  expect(await cancelling).toBe(true);
  // Now 80 seconds have passed, and the late save has brought the reason while the match is still
  // cancelled.
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect([isCancelled(stored()), stored().responseOptions?.cancelledMessage]).toEqual([true, 'Frozen pitch']);
});
