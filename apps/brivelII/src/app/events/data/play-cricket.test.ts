/*
 * Checks how matches linked to a league's platform are compared with it, updated and scored, with
 * the app's services talking to a server world held in this process. In the first suite, `open`
 * signs in, routes HTTP calls to the server's own path handlers and scripts the alerts; it must
 * run first in each test, because it fills the variables that the helpers share. Tests then queue
 * answers, run a check and read back the questions, saved fields and toasts. The clock is faked
 * there, so work that waits for a timer goes on when a test advances it. The second suite feeds
 * platform data straight into the functions that work out changed fields.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { HttpService } from '@app/platform/data/http.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { parseCricketScore } from '@common/scores';
import { HOUR_MS } from '@common/time';
import type { EventFixture, EventVenue, PlatformData } from '@common/wire/events';
import type { CricketScorecard } from '@common/wire/scorecards';
import { defer, delay, NEVER, throwError } from 'rxjs';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { paths as eventPaths } from '../../../../../server/src/events/paths';
import { platformMatches } from '../../../../../server/src/events/platform-matches';
import { type FileResponse, type PathRequest, Session } from '../../../../../server/src/handlers';
import { clubRecordForMembers } from '../../../../../server/src/session/clubs';
import { signIn } from '../../../../../server/src/testing/device';
import { paths as sitePaths } from '../../../../../server/src/website/handlers';
import type { World } from '../../../../../server/src/world';
import { EventFixtureService } from './event-fixture.service';
import { EventPickersService } from './event-pickers.service';
import { EventRightsService } from './event-rights.service';
import { differencesOnPlatform, fieldsForNewDay, fieldsForNewTime } from './platform-changes';
import { changedResultFields } from './platform-result';
import { PlayCricketService, type Scorecards } from './play-cricket.service';

/** Answers the app's HTTP requests with a local server in this process. */
function serve(world: World) {
  // If both sets had the same key, the handler spread last would win.
  const paths = { ...eventPaths(world), ...sitePaths(world) };
  const http = TestBed.inject(HttpService);
  // Logs method and path without the query. The same array is returned to the caller, so it grows
  // as further requests come in.
  const asked: string[] = [];
  // Finds the account behind a credential by comparing it with that of each account. If none
  // matches, the id is 0, the same as the default of `answer`.
  const ownerOf = (credential?: string) =>
    [...world.accounts.keys()].find((id) => world.sharedCredentialOf(id) === credential) ?? 0;
  // `defer` runs the handler on subscription, not when the request is created, so a second
  // subscription asks and logs again.
  const answer = (method: string, address: string, fields = {}, userId = 0) =>
    defer(async () => {
      // The base serves relative addresses. An absolute address keeps its own host, but as just
      // the path and query are read, requests to an outside site reach the local handlers too.
      const { pathname, searchParams: query } = new URL(address, 'http://local');
      asked.push(`${method} ${pathname}`);
      const folder = '/brivel/websites/';
      // All website files share the one handler registered for the folder, which gets the rest of
      // the path as `subpath`: `/brivel/websites/a/b.json` is looked up as the folder, with
      // subpath `a/b.json`.
      const path = pathname.startsWith(folder) ? folder : pathname;
      const handler = paths[`${method} ${path}` as keyof typeof paths];
      try {
        // For an unknown path there is no handler and `given` is undefined. Reading its content
        // below then throws, so the request fails instead of returning an empty text.
        const given = handler?.({
          query,
          fields,
          userId,
          sessionIn: (club) => new Session(world, userId, club),
          subpath: pathname.slice(folder.length),
        } as PathRequest);
        // The app expects text: a file gives its content, a string stays as it is, and other
        // values become JSON. The result isn't awaited, so handlers have to answer synchronously.
        return String(
          (given as FileResponse).content ?? (typeof given === 'string' ? given : JSON.stringify(given)),
        );
      } catch (error) {
        // Passes on the bare message, so subscribers get a string as the failure and not an Error
        // object.
        throw (error as Error).message;
      }
    });
  vi.spyOn(http, 'absoluteGetText').mockImplementation((address, credential) =>
    answer('GET', address, {}, ownerOf(credential)),
  );
  vi.spyOn(http, 'brivelPostEscape').mockImplementation((address, fields, credential) =>
    answer('POST', address, fields, ownerOf(credential)),
  );
  return asked;
}

describe('a match on a league’s platform', () => {
  let device: Awaited<ReturnType<typeof signIn>>;
  let asked: string[];
  let service: PlayCricketService;
  let questions: string[];
  let answers: string[];
  // Stands in for the page that starts a check. It is made once for the suite, so a test that
  // counts refreshes has to clear `doRefresh` first.
  const page = { isManager: () => true, checkedPlatform: { set: vi.fn() }, doRefresh: vi.fn() };

  // The order matters: the clock is set before anything reads it, `serve` needs the world of the
  // signed-in device, and the spies must be in place before `enter` starts to load the club.
  async function open(name: string, club: string) {
    vi.useFakeTimers({ now: new Date('2026-03-11T12:00') });
    device = await signIn(name);
    asked = serve(device.world);
    service = TestBed.inject(PlayCricketService);
    // Runs the work directly, so that no loading indicator has to open and close under the fake
    // clock.
    TestBed.inject(LoaderService).withLoader = (work) => work();
    questions = [];
    answers = [];
    // Records each question and dismisses the alert with the next queued role. Once the queue is
    // empty the role is `cancel`, so a test that queues nothing declines everything.
    vi.spyOn(TestBed.inject(AlertsService), 'create').mockImplementation(async ({ message }) => {
      questions.push(String(message));
      const onDidDismiss = async () => ({ role: answers.shift() ?? 'cancel' });
      return { present: async () => undefined, onDidDismiss } as unknown as HTMLIonAlertElement;
    });
    device.enter(club);
    await vi.advanceTimersByTimeAsync(7000);
  }
  // Reads the current list on each call, so a search after a check sees the updated event, while a
  // variable filled earlier keeps the copy from before. The cast hides that nothing may be found.
  const find = (isIt: (event: EventFixture) => boolean) =>
    TestBed.inject(EventFixtureService).events.find(isIt) as EventFixture;
  // Forces the check unless told otherwise. The check is awaited before the clock moves, so it
  // mustn't itself depend on a timer; the 100 ms afterwards let follow-up work run.
  const check = async (event: EventFixture, force = true) => {
    const { currentUser } = { currentUser: device.user.value };
    const [club] = device.world.clubsOf(device.userAccountId);
    await service.checkPlatform(page, event, clubRecordForMembers(club!), currentUser, false, force);
    await vi.advanceTimersByTimeAsync(100);
  };
  // Lists the changed fields of each save request, so index 0 is the first save and `at(-1)` the
  // latest.
  const saved = () =>
    device.asked('saveEvent').map(({ fields }) => fields['updateFields'] as Partial<EventFixture>);
  const toasts = () => device.toasts.mock.calls.map(([text]: unknown[]) => text);

  /** An upcoming match that has another time on Full-Time. */
  const moved = () =>
    find(({ startDate, matchTime, platformData }) => {
      // Matches are keyed by text, hence the conversion of the id. An event without platform data
      // looks up the text `undefined`.
      const there = platformMatches(device.world).get(String(platformData?.fixtureId));
      return startDate > Date.now() && !!there?.goals && there.start !== matchTime;
    });

  describe('of football', () => {
    beforeEach(() => open('Gwenllian Prys-Abercrombie', 'saltmarsh'));

    it('takes over the changes that its manager accepts, and stores the time of the check', async () => {
      const event = moved();
      // One answer for each of the two differences that the check asks about.
      answers = ['confirm', 'confirm'];
      await check(event);
      expect(questions).toHaveLength(2);
      const there = platformMatches(device.world).get(String(event.platformData?.fixtureId));
      // The time between meeting and start is kept. If a match at 14:00 with a meeting at 13:15
      // moves to 15:00, the new meeting time is 14:15.
      expect(saved()[0]).toMatchObject({
        matchTime: there?.start,
        meetTime: (there?.start ?? 0) - (event.matchTime - event.meetTime),
        platformData: { lastChecked: expect.any(Number) },
      });
      expect(toasts()).toContain('event.platform.updated');
      expect(find(({ eventFixtureId }) => eventFixtureId === event.eventFixtureId).matchTime).toBe(
        there?.start,
      );
      // People who have planned for the old day are notified.
      expect(device.asked('saveEvent')[0]?.fields['sendPrompts']).toBe(true);
    });

    it('notifies nobody again of a change that a colleague has just accepted', async () => {
      const event = moved();
      const events = TestBed.inject(EventFixtureService);
      answers = ['confirm', 'confirm'];
      await check(event);
      const now = find(({ eventFixtureId }) => eventFixtureId === event.eventFixtureId);
      // The queue was used up by the first check, so it has to be filled again.
      answers = ['confirm', 'confirm'];
      // This person was asked before the colleague accepted.
      await check(event);
      // The outdated copy still leads to a second save, but without prompts, since the stored
      // event already has these values.
      expect(device.asked('saveEvent').map(({ fields }) => fields['sendPrompts'])).toEqual([true, false]);
      expect(events.findEvent(event.eventFixtureId)).toMatchObject({
        startDate: now.startDate,
        matchTime: now.matchTime,
      });
    });

    // Each row has the words for the title, the answer to the third question and the expected
    // number of requests to reinstate the match.
    it.each([
      ['on again', 'confirm', 1],
      ['still off', 'cancel', 0],
    ])('that was cancelled and has a new day is %s, as its manager decides', async (_, answer, times) => {
      const event = moved();
      await TestBed.inject(EventFixtureService).cancelEvent(event.eventFixtureId);
      // Accepts the first change and declines the second. The third answer decides whether the
      // match is on again.
      answers = ['confirm', 'cancel', answer];
      // Looks the event up again, so that the check gets the list's current copy and not the one
      // read before the cancellation.
      await check(find(({ eventFixtureId }) => eventFixtureId === event.eventFixtureId));
      expect(questions).toHaveLength(3);
      // The match is still cancelled when its new day is saved, so nobody is prompted by that
      // save.
      expect(device.asked('saveEvent')[0]?.fields['sendPrompts']).toBe(false);
      expect(device.asked('reinstateEventFixture')).toHaveLength(times);
    });

    it('says that its league has postponed it', async () => {
      const event = find(
        ({ platformData }) =>
          !!platformMatches(device.world).get(String(platformData?.fixtureId))?.isPostponed,
      );
      // The toast shows just the key, so the values put into the text have to be observed here.
      // The spy still calls the real method.
      const said = vi.spyOn(TestBed.inject(LanguageService), 'text');
      await check(event);
      expect(toasts()).toEqual(['event.platform.off']);
      expect(said).toHaveBeenCalledWith('event.platform.off', { platform: 'FullTime', says: 'Postponed' });
    });

    it('stays as it is when every change is declined', async () => {
      await check(moved());
      expect(questions).toHaveLength(2);
      // Even with nothing accepted, one save goes out. It holds the platform data with the time of
      // the check and no other field.
      expect(saved()).toEqual([
        { platformData: expect.objectContaining({ lastChecked: expect.any(Number) }) },
      ]);
      expect(toasts()).toContain('event.platform.same');
    });

    it('shows no success message if the server refuses the update', async () => {
      // The refusal has to be set up before the check, which sends the save as soon as the changes
      // are accepted.
      device.trouble('saveEvent', { refuse: 'Not today' });
      answers = ['confirm', 'confirm'];
      await check(moved());
      expect(toasts()).not.toContain('event.platform.updated');
    });

    it('gets a corrected result', async () => {
      // A score of `0` is non-empty text and so counts as a result; an empty score doesn't.
      const event = find(({ platformData, homeScore }) => {
        const there = platformMatches(device.world).get(String(platformData?.fixtureId));
        return !!there?.goals && !!homeScore && String(there.goals[0]) !== homeScore;
      });
      await check(event);
      // The platform is one goal ahead of the stored score, so a stored 2 must be saved as 3.
      expect(saved().at(-1)).toMatchObject({ homeScore: String(Number(event.homeScore) + 1) });
      expect(toasts()).toContain('event.platform.updated');
      expect(toasts()).not.toContain('event.platform.same');
    });

    it('keeps the notes that a colleague writes during the check', async () => {
      const event = moved();
      // Puts a newer copy into the list while `event` keeps the old notes, as on a page opened
      // before the colleague saved.
      const changed = { ...event, notes: '<p>Bring both kits</p>', editedDate: Date.now() };
      await TestBed.inject(EventFixtureService).mergeEvents([changed]);
      // The promise is awaited after the clock has moved, because awaiting it at once could block
      // on a timer that never fires.
      const saving = service.updateAndSaveEvent({ scoreText: 'In Progress' }, event);
      await vi.advanceTimersByTimeAsync(100);
      await saving;
      // The state of the match goes in front as its own paragraph, and the colleague's text
      // follows it unchanged.
      expect(saved().at(-1)?.notes).toBe('<p>In Progress</p><p>Bring both kits</p>');
    });

    it('stays as it is if its page can’t be loaded', async () => {
      const event = find(({ platformData }) => platformData?.fixtureId === '404');
      await check(event);
      // Unlike a check whose changes are declined, a failed one doesn't even store its time.
      expect(saved()).toEqual([]);
      expect(toasts()).toContain('event.platform.noFullTime');
    });

    // The rows give the title, extra platform data, the notes and the expected number of
    // refreshes. The -1 is a mark that the test replaces, as the table is built before the fake
    // clock is set.
    it.each<[string, Partial<PlatformData>, string, number]>([
      ['never checked', {}, '', 1],
      ['checked an hour ago', { lastChecked: -1 }, '', 0],
      ['deleted there', { status: 'Deleted' }, '', 0],
      ['conceded', {}, '<p>Conceded</p>', 0],
    ])('that was %s is loaded again or not', async (_, more, notes, times) => {
      const past = find(({ startDate, platformData }) => startDate < Date.now() && !!platformData);
      // Turns the mark into a time one hour ago. Without a mark it stays undefined, and being
      // spread last below, it also removes a time that the event already had.
      const lastChecked = more.lastChecked && Date.now() - HOUR_MS;
      const platformData = { ...past.platformData, ...more, lastChecked };
      page.doRefresh.mockClear();
      // An empty score makes the past match look as if its result were still awaited. Without
      // force, the check itself decides whether to load the page again.
      await check({ ...past, homeScore: '', notes, platformData }, false);
      expect(page.doRefresh).toHaveBeenCalledTimes(times);
    });
  });

  it('of cricket moves to the venue that the person chooses', async () => {
    await open('Wren Ito', 'tern');
    const pickers = TestBed.inject(EventPickersService);
    const venue = { addressId: 7, venueName: 'Port Ellery', deleted: -1, inactive: -1 } as EventVenue;
    const choose = vi.spyOn(pickers, 'selectLocation').mockResolvedValue({ venue });
    const event = find(
      ({ startDate, platformData }) => startDate > Date.now() && platformData?.platformName === 'playCricket',
    );
    // Declines the first change and accepts the second, the venue. The save must therefore hold an
    // address but no new day.
    answers = ['cancel', 'confirm'];
    await check(event);
    // The platform's name for the venue is merely a suggestion to the picker; the venue that the
    // person picks is what gets saved.
    expect(choose.mock.calls[0]?.[2]).toEqual({ suggestion: { value: 'Port Ellery Leisure Centre' } });
    expect(saved()[0]).toMatchObject({ locationAddress: { addressId: 7, venueName: 'Port Ellery' } });
    expect(saved()[0]?.locationAddress).not.toHaveProperty('inactive');
    expect(saved()[0]).not.toHaveProperty('startDate');
  });

  it('of cricket counts for its players after a manager has viewed their season', async () => {
    await open('Wren Ito', 'tern');
    const club = device.world.clubs.get('tern')!;
    const season = TestBed.inject(EventFixtureService).events.filter(
      ({ platformData }) => platformData?.platformName === 'playCricket',
    );
    const played = season.filter(({ homeScore }) => !!homeScore).length;
    const manages = vi.spyOn(TestBed.inject(EventRightsService), 'canManage').mockReturnValue(false);
    // Returns the number of scorecards loaded next to the number that could exist, so a gap shows
    // that some are still to be fetched.
    const counts = async () => {
      const { cards, availableCount } = await service.loadScorecards(season, club);
      return [cards.size, availableCount];
    };
    // Nobody has loaded a card yet, so a person without the right gets none, though all played
    // matches count as available.
    expect(await counts()).toEqual([0, played]);
    manages.mockReturnValue(true);
    expect(await counts()).toEqual([played, played]);
    manages.mockReturnValue(false);
    // The right is gone again, yet the cards remain, because the manager's visit has stored them.
    expect(await counts()).toEqual([played, played]);
    // Guards the comparisons above, which would also hold with no played matches at all.
    expect(played).toBeGreaterThan(1);

    const players = TestBed.inject(AddressBookService).getViewAddressBook();
    const stats = await service.totalPlayerStatsWithOrginal(season, players, club);
    expect(stats.filter((member) => member.stats.batting.runs > 0).length).toBeGreaterThan(5);
  });

  it('of cricket delays no figures while its platform hangs', async () => {
    await open('Wren Ito', 'tern');
    const season = TestBed.inject(EventFixtureService).events.filter(
      ({ platformData }) => platformData?.platformName === 'playCricket',
    );
    vi.spyOn(TestBed.inject(EventRightsService), 'canManage').mockReturnValue(true);
    const site = vi.mocked(TestBed.inject(HttpService).absoluteGetText);
    // Keeps the answers set up by `serve`. They must be read before the mock is replaced, or the
    // new one would call itself.
    const answer = site.getMockImplementation()!;
    const found = vi.fn<(found: Scorecards) => void>();
    // Loads the season while `trouble` alters the responses for match details; other requests are
    // answered as usual. The result is caught by `found` instead of awaited, since the clock has
    // to move meanwhile.
    const look = async (trouble: (slow: ReturnType<typeof answer>) => ReturnType<typeof answer>) => {
      site.mockImplementation((address, ...more) =>
        address.includes('match-detail') ? trouble(answer(address, ...more)) : answer(address, ...more),
      );
      void service.loadScorecards(season, device.world.clubs.get('tern')!).then(found);
      await vi.advanceTimersByTimeAsync(6000);
      return found.mock.lastCall![0];
    };
    // `NEVER` neither emits nor completes, so this passes only if loading stops waiting by itself
    // within the six seconds.
    expect((await look(() => NEVER)).cards.size).toBe(0);
    // If the platform is only slow, all scorecards arrive in the end.
    const { cards, remainingLoad } = await look((slow) => slow.pipe(delay(5000)));
    expect(cards.size).toBe(0);
    await vi.advanceTimersByTimeAsync(30_000);
    expect(await remainingLoad).toBe(true);
  });

  it('of cricket has a scorecard, which its first reader saves for everybody', async () => {
    await open('Wren Ito', 'tern');
    const isPlayed = ({ platformData, homeScore }: EventFixture) =>
      platformData?.platformName === 'playCricket' && !!homeScore;
    const event = find(isPlayed);
    const club = device.world.clubs.get('tern')!;
    // Without the event there is nothing to fetch by, so an unsaved card gives false, and no toast
    // appears.
    expect(await service.getScorecardJSON(event.eventFixtureId, club)).toBe(false);
    expect(toasts()).toEqual([]);

    const fresh = await service.getScorecardJSON(event.eventFixtureId, club, event);
    expect(fresh).toMatchObject({
      justCalledAPI: true,
      result_description: expect.stringContaining('Won by'),
    });
    // Empties the log in place, because `serve` goes on adding to this same array.
    asked.length = 0;
    const kept = await service.getScorecardJSON(event.eventFixtureId, club, event);
    // The flag tells a fetched card from a stored one, so it is set to the same value before the
    // rest is compared.
    expect({ ...kept, justCalledAPI: true }).toEqual(fresh);
    expect(asked).toHaveLength(1);

    // The search above returned the first played match, so skipping one gives a match whose card
    // hasn't been loaded.
    const [other] = TestBed.inject(EventFixtureService).events.filter(isPlayed).slice(1) as [EventFixture];
    // 600,000 ms is ten minutes, so the event counts as checked a short while ago.
    const platformData = { ...other.platformData, lastChecked: Date.now() - 600_000 };
    expect(await service.getScorecardJSON(other.eventFixtureId, club, { ...other, platformData })).toBe(
      false,
    );
    expect(toasts()).toEqual(['event.platform.noScorecard']);

    // If a scorecard can't be loaded, the sums would be too low.
    vi.spyOn(TestBed.inject(HttpService), 'absoluteGetText').mockReturnValue(
      throwError(() => 'Unknown Error'),
    );
    await expect(service.totalPlayerStatsWithOrginal([other], [], club)).rejects.toBe('Unknown Error');
  });
});

describe('a change on a platform', () => {
  beforeEach(async () => {
    await signIn('Wren Ito');
    TestBed.inject(DateTimeService).setTimeZone('Europe/London');
  });
  // Reads the text in the zone set above, so it has to be called inside a test and not while the
  // suite is being defined.
  const time = (text: string) => TestBed.inject(DateTimeService).fromISO(text).toMillis();
  // Builds an event with no times; -1 stands for a time that isn't set.
  const event = (fields: Partial<EventFixture>) =>
    ({ startDate: time('2026-03-21'), matchTime: -1, meetTime: -1, ...fields }) as EventFixture;

  it('keeps the hour when the clocks change, and the time between meeting and start', () => {
    const dates = TestBed.inject(DateTimeService);
    const match = event({
      matchTime: time('2026-03-21T14:00'),
      meetTime: time('2026-03-21T13:15'),
      firstPrompt: time('2026-03-18'),
      finalPrompt: -1,
    });
    // British clocks go forward on 29 March 2026, so eight days on is 191 hours and not 192.
    // Adding whole days in milliseconds would move the start from 14:00 to 15:00.
    const sunday = { ...match, ...fieldsForNewDay(match, time('2026-03-29'), dates) };
    // The reminder is still sent three days before the match.
    expect(sunday).toMatchObject({ firstPrompt: time('2026-03-26'), finalPrompt: -1 });
    expect(sunday).toMatchObject({ matchTime: time('2026-03-29T14:00'), meetTime: time('2026-03-29T13:15') });
    // The start moves two and a half hours earlier, and the meeting and the end move with it:
    // 13:15 becomes 10:45 and 16:00 becomes 13:30.
    expect(fieldsForNewTime({ ...sunday, endDate: time('2026-03-29T16:00') }, '11:30', dates)).toEqual({
      matchTime: time('2026-03-29T11:30'),
      meetTime: time('2026-03-29T10:45'),
      endDate: time('2026-03-29T13:30'),
    });
  });

  it.each([-1, null])('leaves the meeting time as it is if the match had no time yet (%s)', (matchTime) => {
    const dates = TestBed.inject(DateTimeService);
    const match = event({ matchTime: matchTime as number, meetTime: time('2026-03-21T13:15') });
    // The platform writes the day first, and it is the event's own day, so just the time differs.
    expect(differencesOnPlatform(match, { date: '21/03/2026', time: '14:00' }, dates)).toEqual([
      { type: 'time', previous: undefined, update: '14:00' },
    ]);
    // With no earlier start there is no interval to keep, and calculating one from -1 or null
    // would give a senseless meeting time.
    expect(fieldsForNewTime(match, '14:00', dates)).toEqual({
      matchTime: time('2026-03-21T14:00'),
      meetTime: time('2026-03-21T13:15'),
    });
    // A text that isn't a time must not be offered as a change.
    expect(differencesOnPlatform(match, { time: 'TBC' }, dates)).toEqual([]);
  });

  it('is shown with the name of the platform', () => {
    // The method is taken off its service and called by `map`, so it must not depend on the object
    // it is called on.
    const { camelCaseToCapitalizedHyphenated: name } = TestBed.inject(PlayCricketService);
    expect(['fullTime', 'playCricket'].map(name)).toEqual(['Full--time', 'Play--cricket']);
  });

  it('includes the result and the state of the match', () => {
    const match = event({ homeScore: '1', awayScore: '0', notes: '<p>In Progress</p><p>Bring oranges</p>' });
    const notes = '<p>Bring oranges</p>';
    // The score is equal and so left out. The finished match loses its progress paragraph, while
    // the other note stays.
    expect(changedResultFields(match, { homeScore: '1', awayScore: '0', scoreText: 'Full time' })).toEqual({
      notes,
    });
    // Dashes mean no score and must not overwrite 1–0. The state is already in the notes, and its
    // different capitals don't count as a change.
    expect(changedResultFields(match, { homeScore: '-', awayScore: '-', scoreText: 'in progress' })).toEqual(
      {},
    );
    // Ids come as numbers or as text, so they have to be compared regardless of type. The home
    // side has no innings here.
    const card = {
      home_team_id: 1,
      away_team_id: '2',
      result_description: 'Oxley - Conceded',
      innings: [{ team_batting_id: '2', runs: '88', wickets: '10', overs: '17.4' }],
    } as CricketScorecard;
    // A side without innings gets an empty object. Runs and wickets become numbers, but overs stay
    // text, since 17.4 means 17 overs and 4 balls and isn't a decimal.
    expect(changedResultFields(match, card)).toEqual({
      homeScore: '{}',
      awayScore: '{"runs":88,"wickets":10,"overs":"17.4"}',
      notes: `<p>Conceded</p>${notes}`,
    });
  });

  // One club's name begins with the other's and both teams have the same name, so a loose
  // comparison would credit the wrong side.
  const card = (result_description: string, [home, away] = [120, 95]) =>
    ({
      home_team_id: 1,
      away_team_id: 2,
      home_club_name: 'Oxley',
      away_club_name: 'Oxley Park',
      home_team_name: 'Firsts',
      away_team_name: 'Firsts',
      result_description,
      innings: [
        { team_batting_id: 1, runs: home, wickets: 5, overs: '20' },
        { team_batting_id: 2, runs: away, wickets: 6, overs: '18' },
      ],
    }) as CricketScorecard;
  // The override is kept in the home score, whichever side the club played on.
  const overrideIn = (fields: Partial<EventFixture>) => parseCricketScore(fields.homeScore)?.override;

  // An override is expected where the runs don't tell the outcome. With 120 to 95, a home win by
  // 25 runs needs none, but an away win under DLS contradicts the runs and is worded from the
  // club's own side.
  it.each<[string, 'Home' | 'Away', string | undefined, string?]>([
    ['Oxley - Won by 25 runs', 'Home', undefined],
    ['Oxley Park - Won by 4 wickets (DLS)', 'Home', 'lose', 'Lost by 4 wickets (DLS)'],
    ['Oxley Park, Firsts - Won by 4 wickets (DLS)', 'Away', 'win', 'Won by 4 wickets (DLS)'],
    ['Match Abandoned', 'Home', 'draw', 'Match Abandoned'],
    ['Match Drawn', 'Away', 'draw', 'Match Drawn'],
    ['Match Tied', 'Home', 'tie', 'Match Tied'],
    ['Oxley - Conceded', 'Home', undefined],
  ])(
    'is how cricket ended by the words “%s” for the side that played %s',
    (words, homeFixture, result, sentence) => {
      const found = overrideIn(changedResultFields(event({ homeFixture }), card(words)));
      // For rows without a result this expects undefined, so no override at all.
      expect(found).toEqual(result && { result, sentence, byPlatform: true });
    },
  );

  it('corrects what the platform itself had said, but nothing that a person has entered', () => {
    const first = event({ homeFixture: 'Home', ...changedResultFields(event({}), card('Match Abandoned')) });
    expect(overrideIn(first)?.result).toBe('draw');
    // The new words agree with 120 to 95, so the earlier draw, marked as set by the platform, has
    // to disappear.
    const corrected = changedResultFields(first, card('Oxley - Won by 25 runs'));
    expect(overrideIn({ ...first, ...corrected })).toBeUndefined();

    // Lacks the `byPlatform` mark, which is how an override entered by a person is told apart.
    const override = { result: 'win', sentence: 'DLS' } as const;
    const byHand = event({ homeScore: JSON.stringify({ runs: 90, override }) });
    // The runs change from 90 to 95, so the home score is among the changed fields and must carry
    // the person's override along.
    expect(overrideIn(changedResultFields(byHand, card('Oxley Park - Won', [95, 120])))).toEqual(override);
  });
});
