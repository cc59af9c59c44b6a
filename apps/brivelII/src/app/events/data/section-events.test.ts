/*
 * Checks a section's calendar against a simulated club, with a fake clock that starts at noon on
 * 11 March 2026. Before each test, a member signs in and enters the club, and a new service gets
 * the Seniors label as its only choice. The tests then alter the club's stored events, send a
 * push, cut the network or make a request fail, and compare the loaded range and the events shown.
 * Timers fire only when a test advances the clock, so these steps depend on their order. The last
 * cases check the month arithmetic alone.
 */
import { TestBed } from '@angular/core/testing';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { calendarOf, type StoredEvent } from '../../../../../server/src/events/state';
import { signIn } from '../../../../../server/src/testing/device';
import { SHOW_ALL_EVENTS } from './calendar-filter';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { SectionEventsService } from './section-events.service';
import { earlierRangeStart, laterRangeEnd } from './section-window';
import { SingleEventService } from './single-event.service';

describe('the calendar of a section', () => {
  let device: Awaited<ReturnType<typeof signIn>>;
  let section: SectionEventsService;
  const team = (name: string) => device.world.teamsOf('saltmarsh').find((one) => one.name === name)!.teamId;
  // While no range is loaded, the argument is undefined and becomes 0, so a failed check shows a
  // date around 1970 instead of throwing.
  const day = (time = 0) => TestBed.inject(DateTimeService).toFormat(time, 'yyyy-MM-dd');
  const loaded = () => [day(section.loadedRange()?.from), day(section.loadedRange()?.to)];

  beforeEach(async () => {
    vi.useFakeTimers({ now: new Date('2026-03-11T12:00') });
    device = await signIn('Noor Haddad');
    // The constructor runs in an injection context so that it can use inject(), and every test
    // gets an instance without loaded events.
    section = TestBed.runInInjectionContext(() => new SectionEventsService());
    device.enter('saltmarsh');
    await vi.advanceTimersByTimeAsync(7000);
    section.contactLabelIds.set([team('Seniors')]);
  });

  it('contains what its teams plan, whoever is invited, and follows changes', async () => {
    expect(section.viewEvents()).toBeUndefined();
    expect(await section.reloadEvents()).toBe(true);
    expect(loaded()).toEqual(['2026-02-01', '2026-04-30']);
    const events = section.viewEvents() as EventFixture[];
    const teams = new Set(events.flatMap(({ contactLabelIds }) => contactLabelIds));
    // Only Seniors was chosen, so finding this team shows that the choice reaches beyond events
    // labelled Seniors itself.
    expect(teams).toContain(team('Men’s 1sts'));
    expect(teams).not.toContain(team('Under 12 Otters'));

    const match = events.find(({ contactLabelIds }) => contactLabelIds.includes(team('Women’s 2nds')))!;
    const known = calendarOf(device.world, 'saltmarsh').events.get(match.eventFixtureId)!;
    // Spreading into a new object leaves the stored event with its old title here; the new title
    // travels in the push.
    const eventFixture = { ...known, title: 'Moved', editedDate: Date.now() };
    device.world.sendPush({ method: 'saveEvent', club: 'saltmarsh', data: { eventFixture } });
    await vi.advanceTimersByTimeAsync(100);
    expect(section.viewEvents()?.map(({ title }) => title)).toContain('Moved');
  });

  // Each function returns the fields to overwrite. Even an event on 1 February lands on 20 August
  // after 200 days, well past the loaded end of 30 April.
  it.each([
    ['moved elsewhere', (known: StoredEvent) => ({ startDate: known.startDate + 200 * DAY_MS })],
    ['taken back as a draft', () => ({ publishOptions: { draftEvent: true } })],
  ])('removes an event that was %s without a push, once it is loaded again', async (_, change) => {
    await section.reloadEvents();
    const ofOthers = ({ contactLabelIds }: EventFixture) => contactLabelIds.includes(team('Men’s 1sts'));
    const match = section.viewEvents()!.filter(ofOthers).at(-1)!;
    const { events } = calendarOf(device.world, 'saltmarsh');
    const known = events.get(match.eventFixtureId)!;
    // Writing straight into the club's map sends no push, so the device can learn of the change
    // only by loading again.
    events.set(known.eventFixtureId, { ...known, ...change(known), editedDate: Date.now() });
    // The spy still calls the real method. It is set after the first load, so that only requests
    // caused by the change count.
    const asked = vi.spyOn(TestBed.inject(SingleEventService), 'loadEvent');
    const look = async () => {
      await vi.advanceTimersByTimeAsync(MINUTE_MS);
      await section.reloadEvents();
      await vi.advanceTimersByTimeAsync(1000);
    };
    await look();
    // The second round shows that the event stays away and isn't requested again, which is why one
    // call is expected in total.
    await look();
    expect(section.viewEvents()?.map(({ eventFixtureId }) => eventFixtureId)).not.toContain(
      known.eventFixtureId,
    );
    expect(asked).toHaveBeenCalledOnce();
  });

  it('shows the events on the device while there is no network, and all once it is back', async () => {
    const loader = TestBed.inject(LoaderService);
    loader.isConnected = () => Promise.resolve(false);
    device.setOnline(false);
    // Not awaited yet, because anything in it that waits for a timer can't finish until the clock
    // is advanced below.
    const loading = section.reloadEvents();
    await vi.advanceTimersByTimeAsync(2000);
    expect(await loading).toBe(true);
    const own = section.rows().length;
    expect([own > 0, section.hasOnlyStoredEvents()]).toEqual([true, true]);

    device.setOnline(true);
    // Nothing calls reloadEvents here: the service has to fetch the remaining events by itself
    // once the device is online.
    await vi.advanceTimersByTimeAsync(5000);
    expect(section.hasOnlyStoredEvents()).toBe(false);
    expect(section.rows().length).toBeGreaterThan(own);
  });

  it('loads month by month, counts the new events, and stays as it is when the server refuses', async () => {
    await section.reloadEvents();
    const before = section.rows().length;
    const more = await section.loadFuture();
    expect(loaded()).toEqual(['2026-02-01', '2026-05-31']);
    // The count may also be false after a failure, which Number turns into 0; the range check
    // above already rules that out.
    expect(section.rows()).toHaveLength(before + Number(more));

    device.trouble('clubEvents', { refuse: 'Not today' });
    expect(await section.loadEarlier()).toBe(false);
    expect(loaded()).toEqual(['2026-02-01', '2026-05-31']);

    // Hides these three event types, so that the next load can widen the range without adding a
    // visible event.
    TestBed.inject(EventFixtureUtilsService).filterEventsSubject.next({
      ...SHOW_ALL_EVENTS,
      eventTypesExcluded: ['Fixture', 'Training', 'Social'],
    });
    // 0 means loaded with nothing new to show, unlike the false of a refusal. 20 November isn't
    // within the first nine days, so the range starts on 1 November.
    expect(await section.loadEarlier(new Date('2025-11-20').getTime())).toBe(0);
    expect(loaded()).toEqual(['2025-11-01', '2026-05-31']);
    section.usesFilter.set(false);
    expect(section.rows().length).toBeGreaterThan(before);
  });

  // Pairs on both sides of each limit: the 9th goes back another month but the 10th doesn't, and
  // the 19th goes on to the next month's end but the 18th doesn't.
  it.each([
    ['2026-03-09', '2026-02-01', '2026-03-31'],
    ['2026-03-10', '2026-03-01', '2026-03-31'],
    ['2026-03-18', '2026-03-01', '2026-03-31'],
    ['2026-03-19', '2026-03-01', '2026-04-30'],
  ])('extends a calendar from %s back to %s and forward to %s', (from, earlier, later) => {
    const dates = TestBed.inject(DateTimeService);
    const time = dates.fromISO(from).toMillis();
    expect([day(earlierRangeStart(time, dates)), day(laterRangeEnd(time, dates))]).toEqual([earlier, later]);
  });
});
