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
import { addMatchToTallies, type CricketPlayerStats, playerStats, PlayerTally } from './cricket-stats';
import { EventChangesService } from './event-changes.service';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService, type SaveOptions } from './event-fixture.service';
import { EventPickersService } from './event-pickers.service';
import { EventRightsService } from './event-rights.service';
import { type EventChange, previousValues } from './event-saving';
import { type FullTimeFixtureDetail, fullTimeProxyAddress, parseFullTimePage } from './full-time-page';
import { platformKey } from './import/imported-fixture';
import {
  camelCaseToCapitalizedHyphenated,
  differencesOnPlatform,
  fieldsForNewDay,
  fieldsForNewTime,
  type PlatformChange,
} from './platform-changes';
import { cancellationText, changedResultFields } from './platform-result';
import { cleanVenue } from './venue-fields';

/** The page on which somebody views the event. */
export interface CheckingPage {
  isManager: () => boolean;
  /** Whether the platform was checked since the page was last opened. */
  checkedPlatform: { set(isChecked: boolean): void };
  /** Loads the event again. */
  doRefresh?: () => unknown;
  /** Shows a map of the new venue. */
  setMap?: (address: string) => void;
}

/** The scorecards of several matches, by the event's id. */
export interface Scorecards {
  cards: ReadonlyMap<number, CricketScorecard>;
  /** The number of matches that have a scorecard on the platform. */
  availableCount: number;
  /**
   * Exists only if the platform is slow. The promise resolves when loading has finished, and says if there are more
   * scorecards.
   */
  remainingLoad?: Promise<boolean>;
}

/** The number of scorecards that are loaded at the same time. */
const PARALLEL_REQUESTS = 4;
const NEXT_SCORECARD_TIMEOUT_MS = 4000;
const PLATFORM_TIMEOUT_MS = 15_000;

/**
 * Matches that are also on a league's platform: compares their date, time and result, and loads the scorecards of
 * cricket matches. If something can't be read, tells the person and returns false.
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
  /** The matches that are being compared at the moment. */
  private readonly matchIdsBeingChecked = new Set<number>();

  get runningCheck(): boolean {
    return this.matchIdsBeingChecked.size > 0;
  }

  /** Compares a match with its platform. Without `force`, only if the last check was some time ago. */
  async checkPlatform(
    page: CheckingPage,
    event: EventFixture,
    club: ClubRecord,
    user: CurrentUser,
    noRefresh = false,
    force = false,
  ): Promise<void> {
    const { eventFixtureId } = event;
    if (this.matchIdsBeingChecked.has(eventFixtureId)) return;
    this.matchIdsBeingChecked.add(eventFixtureId);
    try {
      if (event.platformData?.platformName === 'playCricket') {
        await this.playCricketCheck(page, event, force);
      } else {
        await this.fullTimeCheck(page, event, club, user, noRefresh, force);
      }
    } finally {
      this.matchIdsBeingChecked.delete(eventFixtureId);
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
      const isDue = force || (page.isManager() && platformName === 'fullTime' && this.isDateCheckDue(event));
      const checked = isDue ? await this.checkDateAndTime(page, event, force) : event;
      if (force) {
        // If the page couldn't be read for the date and time, it can't be read now either.
        const detail = checked !== event && (await this.getFAFixtureDetail(checked));
        if (detail) {
          await this.updateAndSaveEvent(detail, checked);
        }
      } else if (this.isResultCheckDue(checked) && !noRefresh) {
        await page.doRefresh?.();
      }
    }
  }

  async getFAFixtureDetail({ platformData }: EventFixture): Promise<FullTimeFixtureDetail | false> {
    try {
      const page = await this.loadPlatformPage(fullTimeProxyAddress(platformData?.fixtureId ?? ''));
      return parseFullTimePage(page, this.dates) ?? false;
    } catch (error) {
      console.warn('Full-Time could not be read', error);
      return this.showError('event.platform.noFullTime');
    }
  }

  /** Asks the person about each change, and returns what they have accepted. */
  async pcChangesAlert(
    changes: readonly PlatformChange[],
    event: EventFixture,
    page: Pick<CheckingPage, 'setMap'>,
    showTitle = false,
  ): Promise<Partial<EventFixture>> {
    let accepted: Partial<EventFixture> = {};
    for (const change of changes) {
      if (!(await this.confirmChange(change, event, showTitle))) continue;
      const { type, update } = change;
      const now = { ...event, ...accepted };
      if (type === 'date') {
        accepted = { ...accepted, ...fieldsForNewDay(now, Number(update), this.dates) };
      } else if (type === 'time') {
        accepted = { ...accepted, ...fieldsForNewTime(now, String(update), this.dates) };
      } else {
        accepted = { ...accepted, ...(await this.chooseVenue(now, String(update), page)) };
      }
    }
    return accepted;
  }

  /**
   * Loads the club's copy of a scorecard. If `event` is given and there is no copy yet, loads it from the platform.
   * Without `event`, returns false if there is no copy, and fails if that can't be found out, because sums would lack
   * the match.
   */
  async getScorecardJSON(
    eventFixtureId: number,
    club: Pick<ClubRecord, 'dravoVoucherId'>,
    event?: EventFixture,
  ): Promise<CricketScorecard | false> {
    let text: string;
    try {
      text = await this.files.readText(club, scorecardPath(eventFixtureId));
    } catch (failure) {
      if (event?.platformData && isMissing(failure) && isLastCheckOlderThan(event, HOUR_MS / 2)) {
        const fresh = await this.getScoredcardAPI(event);
        return fresh && { ...fresh, justCalledAPI: true };
      }
      if (!event && !isMissing(failure)) throw failure;
      return event ? this.showError('event.platform.noScorecard') : false;
    }
    const card = parseScorecard(text);
    if (card) return card;
    return event ? this.showError('event.platform.noScorecard') : false;
  }

  /**
   * Loads the scorecard from the platform. If the match is over and the person manages it, this also saves the club's
   * copy.
   */
  async getScoredcardAPI(event: EventFixture, noSave = false): Promise<CricketScorecard | false> {
    const scorecard = await this.fetchScorecard(event, noSave);
    return scorecard ?? this.showError('event.platform.noPlayCricket');
  }

  private loadPlatformPage(address: string): Promise<string> {
    return firstValueFrom(this.http.absoluteGetText(address).pipe(timeout(PLATFORM_TIMEOUT_MS)));
  }

  /** Loads a scorecard from the platform. Returns undefined if there is none, or the platform doesn't answer. */
  private async fetchScorecard(event: EventFixture, noSave = false): Promise<CricketScorecard | undefined> {
    const matchId = encodeURIComponent(event.platformData?.fixtureId ?? '');
    const address = `${Environment.webHost}/brivel/data/play-cricket/match-detail.jsp?matchId=${matchId}`;
    try {
      const answer = JSON.parse(await this.loadPlatformPage(address)) as {
        match_details?: CricketScorecard[];
      };
      const scorecard = answer.match_details?.[0];
      if (!noSave && scorecard?.result_description && this.eventRights.canManage(event)) {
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
    const name = `/${scorecardPath(eventFixtureId)}`;
    return firstValueFrom(this.saveJson.save(userAccountId, address.addressBookId, file, name)).catch<false>(
      () => false,
    );
  }

  /**
   * The club's scorecards of these matches. If the person manages a match, a missing scorecard is loaded from the
   * platform, and saved for everybody.
   */
  async loadScorecards(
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
    const missing = fixtures.filter((event) => !cards.has(event.eventFixtureId) && canHaveScorecard(event));
    const open = missing.filter((event) => this.eventRights.canManage(event));
    let answers = 0;
    const fetch = async (event: EventFixture) => {
      const card = await this.fetchScorecard(event);
      answers++;
      if (card?.result_description) {
        cards.set(event.eventFixtureId, card);
      }
    };
    // The platform answers only a few requests of a club at once.
    const fetchAll = async () => {
      while (open.length) {
        await Promise.all(open.splice(0, PARALLEL_REQUESTS).map(fetch));
      }
      return true;
    };
    // Stop waiting when no further scorecard has arrived for a while.
    const fetching = fetchAll();
    let isDone: boolean | undefined;
    for (let before = -1; !isDone && answers > before;) {
      before = answers;
      isDone = await withTimeout(fetching, NEXT_SCORECARD_TIMEOUT_MS);
    }
    const shown = new Map(cards);
    return {
      cards: shown,
      availableCount: shown.size + missing.filter(({ eventFixtureId }) => !shown.has(eventFixtureId)).length,
      ...(!isDone && { remainingLoad: fetching.then(() => cards.size > shown.size) }),
    };
  }

  /** The figures of one player, by their id at Play-Cricket. */
  readonly getIndividualStats = playerStats;

  /**
   * The members with their figures from these matches, as far as the club has the scorecards. Overs are decimal: four
   * and a half are 4.5.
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
    const { cards } = known ?? (await this.loadScorecards(fixtures, club));
    for (const fixture of fixtures) {
      const card = cards.get(fixture.eventFixtureId);
      if (card) {
        addMatchToTallies(card, fixture, tallies);
      }
    }
    return rows.map(({ member, tally }) => ({ ...member, stats: tally.totals(true) }));
  }

  /** Saves the result that the platform has. Only the event's managers do this. */
  async updateAndSaveEvent(
    fetched: CricketScorecard | FullTimeFixtureDetail,
    event: EventFixture,
  ): Promise<void> {
    if (!this.eventRights.canManage(event)) return;

    // Others may have changed the notes while the person was answering questions.
    const known = this.events.findEvent(event.eventFixtureId) ?? event;
    const result = changedResultFields(known, fetched);
    const wasJustChecked = !isLastCheckOlderThan(event, MINUTE_MS);
    if (!Object.keys(result).length && wasJustChecked) return;

    const platformData = { ...event.platformData, lastChecked: Date.now() };
    const names = Object.keys(result);
    await this.saveFields(event, { ...result, platformData }, false, undefined, previousValues(known, names));
  }

  /** Whether to check the day and time of an upcoming match. This is due five days after the last check. */
  private isDateCheckDue(event: EventFixture): boolean {
    const { startDate, platformData } = event;
    const isAhead = +this.dates.fromMillis(startDate).startOf('day') > Date.now();
    return platformData?.status !== 'Deleted' && isAhead && isLastCheckOlderThan(event, 5 * DAY_MS);
  }

  /** Whether to check the result. On the day of the match this is due often, and later only for corrections. */
  private isResultCheckDue(event: EventFixture): boolean {
    const { startDate, matchTime, homeScore, platformData } = event;
    const notes = event.notes ?? '';
    const isOpen = (!isScore(homeScore) || notes.includes('In Progress')) && !notes.includes('Conceded');
    const hasBegun = matchTime < Date.now() && startDate < Date.now();
    const isToday = this.dates.fromMillis(startDate).hasSame(this.dates.getLocal(), 'day');
    const pause = isToday ? HOUR_MS / 2 : 6 * HOUR_MS;
    return isOpen && hasBegun && platformData?.status !== 'Deleted' && isLastCheckOlderThan(event, pause);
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
    const changes = differencesOnPlatform(event, { date, time }, this.dates);
    return this.applyPlatformChanges(page, event, changes, force, {
      name: 'FullTime',
      says: cancellationText(scoreText),
    });
  }

  private async playCricketCheck(page: CheckingPage, event: EventFixture, force: boolean): Promise<void> {
    const isDue = page.isManager() && (this.isDateCheckDue(event) || this.isResultCheckDue(event));
    if (!force && !isDue) return;

    page.checkedPlatform.set(true);
    const scorecard = await this.getScoredcardAPI(event);
    if (!scorecard) return;

    const { match_date: date, ground_name: ground, result_description } = scorecard;
    const changes = differencesOnPlatform(event, { date, ground }, this.dates);
    const platform = { name: 'Play Cricket', says: cancellationText(result_description) };
    const checked = await this.applyPlatformChanges(page, event, changes, force, platform);
    await this.updateAndSaveEvent(scorecard, checked);
  }

  /**
   * Saves the changes that the person accepts, and the time of this check. Invited people are notified of the changes.
   * Returns the changed event, without waiting until it is saved.
   */
  private async applyPlatformChanges(
    page: CheckingPage,
    event: EventFixture,
    changes: PlatformChange[],
    showTitle: boolean,
    { name: platform, says }: { name: string; says: string | undefined },
  ): Promise<EventFixture> {
    const news = this.isReplacedByOtherEvent(event) ? [] : changes;
    const accepted = await this.pcChangesAlert(news, event, page, showTitle);
    const platformData = { ...event.platformData, lastChecked: Date.now() };
    // A colleague may have accepted the same change in the meantime, and people were notified then.
    const known = this.events.findEvent(event.eventFixtureId) ?? event;
    await this.events.mergeEvents([{ ...known, platformData }], { knownOnly: true, persist: false });
    const hasChanged = Object.keys(accepted).length > 0;
    const next = { ...known, ...accepted, platformData };
    const isOff = isCancelled(known);
    const isToCome = !isDeepEqual({ ...known, ...accepted }, known) && isUpcoming(next);
    // If the match takes place after all, people are notified of that and of the new day.
    const isBack =
      isOff && isToCome && 'startDate' in accepted && (await this.changes.askToRestore(next, true));
    const save = async () => {
      const fields = { ...accepted, platformData };
      // The toast below replaces the usual message.
      const saved = await this.saveFields(event, fields, isToCome && !isOff, { isOneOfMany: true });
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
    // Don't wait for this, so that the result can be loaded at the same time.
    const loader = { message: 'event.platform.updating', spinner: 'bubbles' } as const;
    (hasChanged ? this.loader.withLoader(save, undefined, loader) : save()).catch((error) => {
      if (!(error instanceof TimeOutError)) {
        console.error('The match was not updated', error);
      }
    });
    return next;
  }

  /** Whether this match was cancelled, and another event in the calendar has replaced it. */
  private isReplacedByOtherEvent(event: EventFixture): boolean {
    const key = platformKey(event);
    const isNewer = (other: EventFixture) =>
      platformKey(other) === key && isExistingEvent(other) && !isCancelled(other);
    return isCancelled(event) && !!key && this.events.events.some(isNewer);
  }

  private saveFields(
    { eventFixtureId }: EventFixture,
    updateFields: Partial<EventFixture>,
    sendPrompts = false,
    manner?: SaveOptions,
    before: Pick<EventChange, 'before'> = {},
  ) {
    const change = { eventFixtureId, localId: Date.now(), updateFields, sendPrompts, ...before };
    return this.events.saveEvent(change, manner);
  }

  /** Lets the person choose the venue, because the club may know it by another name. */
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

  private confirmChange(change: PlatformChange, event: EventFixture, showTitle: boolean): Promise<boolean> {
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

  private showError(message: string): false {
    void this.toasts.presentToast(message);
    return false;
  }
}

function parseScorecard(text: string): CricketScorecard | undefined {
  try {
    return (JSON.parse(text) as ScorecardFile).matchDetails;
  } catch {
    return undefined;
  }
}

const scorecardPath = (eventFixtureId: number) => `events/${Number(eventFixtureId)}/scorecard.json`;

/** Whether a match was played, and is on the platform. */
function canHaveScorecard(event: EventFixture): boolean {
  const { platformName, fixtureId, status } = event.platformData ?? {};
  const isLinked = platformName === 'playCricket' && !!fixtureId && status !== 'Deleted';
  return isLinked && hasStarted(event) && !isCancelled(event) && !event.notes?.includes('Conceded');
}

/** Whether the last check was longer ago than `time`, or there was none. */
function isLastCheckOlderThan({ platformData }: EventFixture, time: number): boolean {
  const lastChecked = platformData?.lastChecked;
  return !lastChecked || Date.now() - lastChecked > time;
}
