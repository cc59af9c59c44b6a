import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { HttpService } from '@app/platform/data/http.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SaveJsonService } from '@app/website/data/save-json.service';
import { isMissing, SiteFilesReader } from '@app/website/data/site-files';
import { Environment } from '@common/environment';
import { hasStarted, isCancelled, isExistingEvent, isUpcoming } from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import { isScore } from '@common/scores';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '@common/time';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CricketScorecard, ScorecardFile } from '@common/wire/scorecards';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { firstValueFrom, timeout } from 'rxjs';
import { countMatch, type CricketPlayerStats, playerStats, PlayerTally } from './cricket-stats';
import { EventChangesService } from './event-changes.service';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService, type SaveManner } from './event-fixture.service';
import { EventPickersService } from './event-pickers.service';
import { EventRightsService } from './event-rights.service';
import { type Change, wholesOf } from './event-saving';
import { fullTimeAddress, type FullTimeFixtureDetail, readFullTimePage } from './full-time-page';
import { platformKey } from './import/imported-fixture';
import {
  atTime,
  camelCaseToCapitalizedHyphenated,
  changesOf,
  onDay,
  type PlatformChange,
} from './platform-changes';
import { newResult, offWords } from './platform-result';
import { cleanVenue } from './venue-fields';

/** The page on which somebody looks at the event. */
export interface CheckingPage {
  isManager: () => boolean;
  /** Set once the platform was asked, until the page is shown again. */
  checkedPlatform: { set(isChecked: boolean): void };
  /** Loads the event again. */
  doRefresh?: () => unknown;
  /** Shows the map of another venue. */
  setMap?: (address: string) => void;
}

/** Scorecards by the ids of their matches. */
export interface Scorecards {
  cards: ReadonlyMap<number, CricketScorecard>;
  /** So many of the matches have one at the platform. */
  of: number;
  /** While the platform is slow: whether more have come in the end. */
  late?: Promise<boolean>;
}

/** So many scorecards are fetched together. */
const AT_ONCE = 4;
const PATIENCE = 4000;
const PLATFORM_TIMEOUT_MS = 15_000;

/**
 * Matches that a league's platform knows, too: their date, time, result, and in cricket the scorecard. What can't be
 * read answers false, and the person was told.
 */
@Injectable({ providedIn: 'root' })
export class PlayCricketService {
  private readonly http = inject(HttpService);
  private readonly events = inject(EventFixtureService);
  private readonly changes = inject(EventChangesService);
  private readonly eventRights = inject(EventRightsService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly pickers = inject(EventPickersService);
  private readonly files = inject(SiteFilesReader);
  private readonly saveJson = inject(SaveJsonService);
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);
  private readonly alerts = inject(AlertsService);
  private readonly loader = inject(LoaderService);

  readonly camelCaseToCapitalizedHyphenated = camelCaseToCapitalizedHyphenated;
  /** The matches that are being compared with their platform. */
  private readonly checking = new Set<number>();

  get runningCheck(): boolean {
    return this.checking.size > 0;
  }

  /** Compares the match with its platform now, or without `force` when it is time to. */
  async checkPlatform(
    page: CheckingPage,
    event: EventFixture,
    club: ClubRecord,
    user: CurrentUser,
    noRefresh = false,
    force = false,
  ): Promise<void> {
    const { eventFixtureId } = event;
    if (this.checking.has(eventFixtureId)) return;
    this.checking.add(eventFixtureId);
    try {
      if (event.platformData?.platformName === 'playCricket') {
        await this.playCricketCheck(page, event, force);
      } else {
        await this.fullTimeCheck(page, event, club, user, noRefresh, force);
      }
    } finally {
      this.checking.delete(eventFixtureId);
    }
  }

  async fullTimeCheck(
    page: CheckingPage,
    event: EventFixture,
    _club: ClubRecord,
    _user: CurrentUser,
    noRefresh = false,
    force = false,
  ): Promise<void> {
    const { platformName, fieldName } = event.platformData ?? {};
    if (platformName === 'fullTime' || fieldName === 'fixtureId') {
      const isDue = force || (page.isManager() && platformName === 'fullTime' && this.isDateDue(event));
      const checked = isDue ? await this.checkDateAndTime(page, event, force) : event;
      if (force) {
        // What couldn't be read a moment ago can't be now.
        const detail = checked !== event && (await this.getFAFixtureDetail(checked));
        if (detail) {
          await this.updateAndSaveEvent(detail, checked);
        }
      } else if (this.isScoreDue(checked) && !noRefresh) {
        await page.doRefresh?.();
      }
    }
  }

  async getFAFixtureDetail({ platformData }: EventFixture): Promise<FullTimeFixtureDetail | false> {
    try {
      const page = await this.readPlatform(fullTimeAddress(platformData?.fixtureId ?? ''));
      return readFullTimePage(page, this.dates) ?? false;
    } catch (error) {
      console.warn('Full-Time could not be read', error);
      return this.fail('event.platform.noFullTime');
    }
  }

  /** Asks the person about one change after another, and gives what the event is to take over. */
  async pcChangesAlert(
    changes: readonly PlatformChange[],
    event: EventFixture,
    page: Pick<CheckingPage, 'setMap'>,
    showTitle = false,
  ): Promise<Partial<EventFixture>> {
    let accepted: Partial<EventFixture> = {};
    for (const change of changes) {
      if (!(await this.ask(change, event, showTitle))) continue;
      const { type, update } = change;
      const now = { ...event, ...accepted };
      if (type === 'date') {
        accepted = { ...accepted, ...onDay(now, Number(update), this.dates) };
      } else if (type === 'time') {
        accepted = { ...accepted, ...atTime(now, String(update), this.dates) };
      } else {
        accepted = { ...accepted, ...(await this.chooseVenue(now, String(update), page)) };
      }
    }
    return accepted;
  }

  /**
   * The club's copy of the scorecard. With the event, one that isn't there yet comes from the platform. Without it the card is
   * one of many: then false says that the club has none, and it fails when nobody can tell, since sums would lack it.
   */
  async getScorecardJSON(
    eventFixtureId: number,
    club: Pick<ClubRecord, 'dravoVoucherId'>,
    event?: EventFixture,
  ): Promise<CricketScorecard | false> {
    let text: string;
    try {
      text = await this.files.readText(club, scorecardFile(eventFixtureId));
    } catch (failure) {
      if (event?.platformData && isMissing(failure) && isOlder(event, HOUR_MS / 2)) {
        const fresh = await this.getScoredcardAPI(event);
        return fresh && { ...fresh, justCalledAPI: true };
      }
      if (!event && !isMissing(failure)) throw failure;
      return event ? this.fail('event.platform.noScorecard') : false;
    }
    const card = scorecardIn(text);
    if (card) return card;
    return event ? this.fail('event.platform.noScorecard') : false;
  }

  /** The scorecard as it is at the platform now. Of a match that is over, managers keep it as the club's copy. */
  async getScoredcardAPI(event: EventFixture, noSave = false): Promise<CricketScorecard | false> {
    const scorecard = await this.fetchScorecard(event, noSave);
    return scorecard ?? this.fail('event.platform.noPlayCricket');
  }

  private readPlatform(address: string): Promise<string> {
    return firstValueFrom(this.http.absoluteGetText(address).pipe(timeout(PLATFORM_TIMEOUT_MS)));
  }

  /** Undefined when the platform has none, or doesn't answer. */
  private async fetchScorecard(event: EventFixture, noSave = false): Promise<CricketScorecard | undefined> {
    const matchId = encodeURIComponent(event.platformData?.fixtureId ?? '');
    const address = `${Environment.webHost}/brivel/data/play-cricket/match-detail.jsp?matchId=${matchId}`;
    try {
      const answer = JSON.parse(await this.readPlatform(address)) as {
        match_details?: CricketScorecard[];
      };
      const scorecard = answer.match_details?.[0];
      if (!noSave && scorecard?.result_description && this.eventRights.manages(event)) {
        await this.saveMatchDetail(scorecard, event.eventFixtureId);
      }
      return scorecard;
    } catch {
      return undefined;
    }
  }

  async saveMatchDetail(matchDetails: CricketScorecard, eventFixtureId: number): Promise<string | false> {
    const { userAccountId, address } = await firstValueFrom(this.account.currentUser);
    if (!address) return false;
    const file: ScorecardFile = { lastSavedTimestamp: Date.now(), matchDetails };
    const name = `/${scorecardFile(eventFixtureId)}`;
    return firstValueFrom(this.saveJson.save(userAccountId, address.addressBookId, file, name)).catch<false>(
      () => false,
    );
  }

  /**
   * The scorecards that the club has of these matches. Those that nobody has looked at yet are fetched for who manages the
   * match, and are there for the others from then on.
   */
  async scorecardsOf(
    fixtures: readonly EventFixture[],
    club: Pick<ClubRecord, 'dravoVoucherId'>,
  ): Promise<Scorecards> {
    const cards = new Map<number, CricketScorecard>();
    const read = async ({ eventFixtureId }: EventFixture) => {
      const card = await this.getScorecardJSON(eventFixtureId, club);
      if (card) {
        cards.set(eventFixtureId, card);
      }
    };
    await Promise.all(fixtures.map(read));
    const missing = fixtures.filter((event) => !cards.has(event.eventFixtureId) && hasScorecard(event));
    const open = missing.filter((event) => this.eventRights.manages(event));
    let answers = 0;
    const fetch = async (event: EventFixture) => {
      const card = await this.fetchScorecard(event);
      answers++;
      if (card?.result_description) {
        cards.set(event.eventFixtureId, card);
      }
    };
    // The platform answers each club only so often at once.
    const fetchAll = async () => {
      while (open.length) {
        await Promise.all(open.splice(0, AT_ONCE).map(fetch));
      }
      return true;
    };
    // Nobody waits for one that hangs.
    const fetching = fetchAll();
    let isDone: boolean | undefined;
    for (let before = -1; !isDone && answers > before;) {
      before = answers;
      isDone = await withTimeout(fetching, PATIENCE);
    }
    const shown = new Map(cards);
    return {
      cards: shown,
      of: shown.size + missing.filter(({ eventFixtureId }) => !shown.has(eventFixtureId)).length,
      ...(!isDone && { late: fetching.then(() => cards.size > shown.size) }),
    };
  }

  /** What one player did, by their id at Play-Cricket. */
  readonly getIndividualStats = playerStats;

  /**
   * The members with what they did in these matches, as far as the club has their scorecards. Of the overs, the part
   * after the point is one of a whole.
   */
  async totalPlayerStatsWithOrginal<Member extends Pick<Contact, 'address'>>(
    fixtures: readonly EventFixture[],
    members: readonly Member[],
    club: Pick<ClubRecord, 'dravoVoucherId'>,
    known?: Scorecards,
  ): Promise<(Member & { stats: CricketPlayerStats })[]> {
    const rows = members.map((member) => ({ member, tally: new PlayerTally() }));
    const tallies = new Map(
      rows.flatMap(({ member, tally }) => {
        const id = Number(member.address.clubData?.playCricket?.memberId);
        return id ? [[id, tally] as const] : [];
      }),
    );
    const { cards } = known ?? (await this.scorecardsOf(fixtures, club));
    for (const fixture of fixtures) {
      const card = cards.get(fixture.eventFixtureId);
      if (card) {
        countMatch(card, fixture, tallies);
      }
    }
    return rows.map(({ member, tally }) => ({ ...member, stats: tally.result(true) }));
  }

  /** Gives the event the result that its platform tells. Only its managers do. */
  async updateAndSaveEvent(
    fetched: CricketScorecard | FullTimeFixtureDetail,
    event: EventFixture,
  ): Promise<void> {
    if (!this.eventRights.manages(event)) return;

    // The person may have been asked about changes for a while, and others have written notes.
    const known = this.events.find(event.eventFixtureId) ?? event;
    const result = newResult(known, fetched);
    const wasJustChecked = !isOlder(event, MINUTE_MS);
    if (!Object.keys(result).length && wasJustChecked) return;

    const platformData = { ...event.platformData, lastChecked: Date.now() };
    const names = Object.keys(result);
    await this.save(event, { ...result, platformData }, false, undefined, wholesOf(known, names));
  }

  /** Managers hear of another day or time from five days after they last did. */
  private isDateDue(event: EventFixture): boolean {
    const { startDate, platformData } = event;
    const isAhead = +this.dates.fromMillis(startDate).startOf('day') > Date.now();
    return platformData?.status !== 'Deleted' && isAhead && isOlder(event, 5 * DAY_MS);
  }

  /** On the day results come soon, and later they are only corrected. */
  private isScoreDue(event: EventFixture): boolean {
    const { startDate, matchTime, homeScore, platformData } = event;
    const notes = event.notes ?? '';
    const isOpen = (!isScore(homeScore) || notes.includes('In Progress')) && !notes.includes('Conceded');
    const hasBegun = matchTime < Date.now() && startDate < Date.now();
    const isToday = this.dates.fromMillis(startDate).hasSame(this.dates.getLocal(), 'day');
    const pause = isToday ? HOUR_MS / 2 : 6 * HOUR_MS;
    return isOpen && hasBegun && platformData?.status !== 'Deleted' && isOlder(event, pause);
  }

  private async checkDateAndTime(
    page: CheckingPage,
    event: EventFixture,
    force: boolean,
  ): Promise<EventFixture> {
    page.checkedPlatform.set(true);
    const detail = await this.getFAFixtureDetail(event);
    if (!detail) return event;

    const { match_date: date, match_time: time, scoreText } = detail;
    const changes = changesOf(event, { date, time }, this.dates);
    return this.takeOver(page, event, changes, force, { name: 'FullTime', says: offWords(scoreText) });
  }

  private async playCricketCheck(page: CheckingPage, event: EventFixture, force: boolean): Promise<void> {
    const isDue = page.isManager() && (this.isDateDue(event) || this.isScoreDue(event));
    if (!force && !isDue) return;

    page.checkedPlatform.set(true);
    const scorecard = await this.getScoredcardAPI(event);
    if (!scorecard) return;

    const { match_date: date, ground_name: ground, result_description } = scorecard;
    const changes = changesOf(event, { date, ground }, this.dates);
    const platform = { name: 'Play Cricket', says: offWords(result_description) };
    const checked = await this.takeOver(page, event, changes, force, platform);
    await this.updateAndSaveEvent(scorecard, checked);
  }

  /**
   * Saves what the person accepts, of which its people hear, and that the match was looked at. Gives the event as it will
   * be.
   */
  private async takeOver(
    page: CheckingPage,
    event: EventFixture,
    changes: PlatformChange[],
    showTitle: boolean,
    { name: platform, says }: { name: string; says: string | undefined },
  ): Promise<EventFixture> {
    const news = this.isReplaced(event) ? [] : changes;
    const accepted = await this.pcChangesAlert(news, event, page, showTitle);
    const platformData = { ...event.platformData, lastChecked: Date.now() };
    // A colleague may have answered the same question meanwhile, and their people have heard of it.
    const known = this.events.find(event.eventFixtureId) ?? event;
    await this.events.mergeEvents([{ ...known, platformData }], { knownOnly: true, persist: false });
    const hasChanged = Object.keys(accepted).length > 0;
    const next = { ...known, ...accepted, platformData };
    const isOff = isCancelled(known);
    const isToCome = !isDeepEqual({ ...known, ...accepted }, known) && isUpcoming(next);
    // Then its people hear that it is on again, and when.
    const isBack =
      isOff && isToCome && 'startDate' in accepted && (await this.changes.askToRestore(next, true));
    const save = async () => {
      const fields = { ...accepted, platformData };
      // What was found is said below.
      const saved = await this.save(event, fields, isToCome && !isOff, { isOneOfMany: true });
      if (!saved || (isBack && !(await this.changes.reinstate(next)))) return;
      if (says) {
        void this.toasts.presentToastWithOptions(
          this.language.text('event.platform.off', { platform, says }),
        );
        return;
      }

      const text = hasChanged ? 'event.platform.updated' : 'event.platform.same';
      void this.toasts.presentToast(this.language.text(text, { platform }));
    };
    // The result is looked up meanwhile.
    const loader = { message: 'event.platform.updating', spinner: 'bubbles' } as const;
    (hasChanged ? this.loader.withLoader(save, undefined, loader) : save()).catch((error) => {
      if (!(error instanceof TimeOutError)) {
        console.error('The match was not updated', error);
      }
    });
    return next;
  }

  /** It was called off, and its new day has a match of its own. */
  private isReplaced(event: EventFixture): boolean {
    const key = platformKey(event);
    const isNewer = (other: EventFixture) =>
      platformKey(other) === key && isExistingEvent(other) && !isCancelled(other);
    return isCancelled(event) && !!key && this.events.events.some(isNewer);
  }

  private save(
    { eventFixtureId }: EventFixture,
    updateFields: Partial<EventFixture>,
    sendPrompts = false,
    manner?: SaveManner,
    before: Pick<Change, 'before'> = {},
  ) {
    const change = { eventFixtureId, localId: Date.now(), updateFields, sendPrompts, ...before };
    return this.events.saveEvent(change, manner);
  }

  /** The club may know the place by another name. */
  private async chooseVenue(
    event: EventFixture,
    value: string,
    page: Pick<CheckingPage, 'setMap'>,
  ): Promise<Partial<EventFixture>> {
    const choice = await this.pickers.selectLocation(undefined, event, { suggestion: { value } });
    if (!choice) return {};
    const locationAddress = cleanVenue(choice.venue);
    page.setMap?.(this.eventUtils.setUpTheMap(locationAddress));
    return { locationAddress };
  }

  private ask(change: PlatformChange, event: EventFixture, showTitle: boolean): Promise<boolean> {
    const { type, previous, update } = change;
    const shown = (value: PlatformChange['previous']) =>
      type === 'date' ? this.dates.toFormat(Number(value), 'dd/MM/yyyy') : String(value);
    const unknown = type === 'time' ? 'event.timeTBC' : 'event.platform.noVenue';
    const question = this.language.text('event.platform.question', {
      type: this.language.text(`event.platform.${type}`),
      platform: camelCaseToCapitalizedHyphenated(event.platformData?.platformName ?? ''),
      previous: previous === undefined ? this.language.text(unknown) : shown(previous),
      update: shown(update),
    });
    return this.alerts.confirm('event.platform.changed', question, 'event.Yes', 'event.No', {
      subHeader: showTitle ? event.title : undefined,
    });
  }

  private fail(message: string): false {
    void this.toasts.presentToast(message);
    return false;
  }
}

function scorecardIn(text: string): CricketScorecard | undefined {
  try {
    return (JSON.parse(text) as ScorecardFile).matchDetails;
  } catch {
    return undefined;
  }
}

const scorecardFile = (eventFixtureId: number) => `events/${Number(eventFixtureId)}/scorecard.json`;

/** A match that its league has had played. */
function hasScorecard(event: EventFixture): boolean {
  const { platformName, fixtureId, status } = event.platformData ?? {};
  const isLinked = platformName === 'playCricket' && !!fixtureId && status !== 'Deleted';
  return isLinked && hasStarted(event) && !isCancelled(event) && !event.notes?.includes('Conceded');
}

/** Whether the platform was last asked before that time, or never. */
function isOlder({ platformData }: EventFixture, time: number): boolean {
  const lastChecked = platformData?.lastChecked;
  return !lastChecked || Date.now() - lastChecked > time;
}
