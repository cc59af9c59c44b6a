import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { HttpService } from '@app/platform/data/http.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SaveJsonService } from '@app/shared/data/files/save-json.service';
import { isFileMissingError, SiteFilesReader } from '@app/shared/data/files/site-files';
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
import { EventFixtureService } from './event-fixture.service';
import { EventPickersService } from './event-pickers.service';
import { EventRightsService } from './event-rights.service';
import { previousValues } from './event-saving';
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
const HALF_HOUR_MS = HOUR_MS / 2;

interface CheckedPlatform {
  name: string;
  /** The platform's own words if the match was postponed, cancelled or abandoned. */
  cancellation: string | undefined;
  hasNewResult: boolean;
}

/**
 * Matches that are also on a league's platform: compares their date, time and result, and loads the scorecards of
 * cricket matches. If something can't be read, tells the person and returns false.
 */
@Service()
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

  private async playCricketCheck(page: CheckingPage, event: EventFixture, force: boolean): Promise<void> {
    const isDue = page.isManager() && (this.isDateCheckDue(event) || this.isResultCheckDue(event));
    if (!force && !isDue) return;

    page.checkedPlatform.set(true);
    const scorecard = await this.getScoredcardAPI(event);
    if (!scorecard) return;

    const { match_date: date, ground_name: ground, result_description } = scorecard;
    const changes = differencesOnPlatform(event, { date, ground }, this.dates);
    const platform = {
      name: 'Play Cricket',
      cancellation: cancellationText(result_description),
      hasNewResult: this.hasNewResult(event, scorecard),
    };
    const checkedEvent = await this.applyPlatformChanges(page, event, changes, force, platform);
    await this.updateAndSaveEvent(scorecard, checkedEvent);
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
    const isLinked = platformName === 'fullTime';
    if (!isLinked && fieldName !== 'fixtureId') return;

    const isDateDue = force || (page.isManager() && isLinked && this.isDateCheckDue(event));
    const checkedEvent = isDateDue ? await this.checkDateAndTime(page, event, force) : event;
    if (force) {
      // If the page couldn't be read for the date and time, it can't be read now either.
      const couldReadPage = checkedEvent !== event;
      if (couldReadPage) {
        await this.updateResultFromFullTime(checkedEvent);
      }
    } else if (this.isResultCheckDue(checkedEvent) && !noRefresh) {
      await page.doRefresh?.();
    }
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
    const platform = {
      name: 'FullTime',
      cancellation: cancellationText(scoreText),
      hasNewResult: this.hasNewResult(event, detail),
    };
    return this.applyPlatformChanges(page, event, changes, force, platform);
  }

  private async updateResultFromFullTime(event: EventFixture): Promise<void> {
    const detail = await this.getFAFixtureDetail(event);
    if (detail) {
      await this.updateAndSaveEvent(detail, event);
    }
  }

  async getFAFixtureDetail({ platformData }: EventFixture): Promise<FullTimeFixtureDetail | false> {
    try {
      const html = await this.loadPlatformPage(fullTimeProxyAddress(platformData?.fixtureId ?? ''));
      return parseFullTimePage(html, this.dates) ?? false;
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
    let acceptedFields: Partial<EventFixture> = {};
    for (const change of changes) {
      const isAccepted = await this.confirmChange(change, event, showTitle);
      if (!isAccepted) continue;

      const changedEvent = { ...event, ...acceptedFields };
      const newFields = await this.fieldsForChange(change, changedEvent, page);
      acceptedFields = { ...acceptedFields, ...newFields };
    }
    return acceptedFields;
  }

  private confirmChange(change: PlatformChange, event: EventFixture, showTitle: boolean): Promise<boolean> {
    const { type, previous, update } = change;
    const valueText = (value: string | number) =>
      type === 'date' ? this.dates.toFormat(Number(value), 'dd/MM/yyyy') : String(value);
    const unknownText = this.language.text(type === 'time' ? 'event.timeTBC' : 'event.platform.noVenue');
    const question = this.language.text('event.platform.question', {
      type: this.language.text(`event.platform.${type}`),
      platform: camelCaseToCapitalizedHyphenated(event.platformData?.platformName ?? ''),
      previous: previous === undefined ? unknownText : valueText(previous),
      update: valueText(update),
    });
    return this.alerts.confirm('event.platform.changed', question, 'event.Yes', 'event.No', {
      subHeader: showTitle ? event.title : undefined,
    });
  }

  private async fieldsForChange(
    { type, update }: PlatformChange,
    event: EventFixture,
    page: Pick<CheckingPage, 'setMap'>,
  ): Promise<Partial<EventFixture>> {
    if (type === 'date') return fieldsForNewDay(event, Number(update), this.dates);
    if (type === 'time') return fieldsForNewTime(event, String(update), this.dates);
    return this.chooseVenue(event, String(update), page);
  }

  /** Lets the person choose the venue, because the club may know it by another name. */
  private async chooseVenue(
    event: EventFixture,
    suggestedName: string,
    page: Pick<CheckingPage, 'setMap'>,
  ): Promise<Partial<EventFixture>> {
    const suggestion = { value: suggestedName };
    const choice = await this.pickers.selectLocation(undefined, event, { suggestion });
    if (!choice) return {};

    const locationAddress = cleanVenue(choice.venue);
    page.setMap?.(this.eventUtils.setUpTheMap(locationAddress));
    return { locationAddress };
  }

  /**
   * Loads the club's copy of a scorecard. If there is no copy yet, loads the scorecard of the `event` from the
   * platform. Without `event`, returns false if there is no copy. Fails if the copy can't be loaded, because the totals
   * of a season would lack this match.
   */
  async getScorecardJSON(
    eventFixtureId: number,
    club: Pick<ClubRecord, 'dravoVoucherId'>,
    event?: EventFixture,
  ): Promise<CricketScorecard | false> {
    let json: string;
    try {
      json = await this.files.readText(club, scorecardPath(eventFixtureId));
    } catch (error) {
      return this.replaceUnreadableScorecard(error, event);
    }
    const scorecard = parseScorecard(json);
    if (scorecard) return scorecard;
    return event ? this.showError('event.platform.noScorecard') : false;
  }

  private async replaceUnreadableScorecard(
    error: unknown,
    event: EventFixture | undefined,
  ): Promise<CricketScorecard | false> {
    const hasNoCopy = isFileMissingError(error);
    if (!event) {
      if (hasNoCopy) return false;
      throw error;
    }

    const canLoadFromPlatform = !!event.platformData && isLastCheckOlderThan(event, HALF_HOUR_MS);
    if (!hasNoCopy || !canLoadFromPlatform) return this.showError('event.platform.noScorecard');

    const scorecard = await this.getScoredcardAPI(event);
    return scorecard && { ...scorecard, justCalledAPI: true };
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
      const json = await this.loadPlatformPage(address);
      const { match_details: matches } = JSON.parse(json) as { match_details?: CricketScorecard[] };
      const scorecard = matches?.[0];
      const isMatchOver = !!scorecard?.result_description;
      if (isMatchOver && !noSave && this.eventRights.canManage(event)) {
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
    const path = `/${scorecardPath(eventFixtureId)}`;
    const saving = firstValueFrom(this.saveJson.save(userAccountId, address.addressBookId, file, path));
    return saving.catch<false>(() => false);
  }

  /**
   * The club's scorecards of these matches. If the person manages a match, a missing scorecard is loaded from the
   * platform, and saved for everybody.
   */
  async loadScorecards(
    fixtures: readonly EventFixture[],
    club: Pick<ClubRecord, 'dravoVoucherId'>,
  ): Promise<Scorecards> {
    const allCards = await this.loadStoredScorecards(fixtures, club);
    const missingMatches = fixtures.filter(
      (event) => !allCards.has(event.eventFixtureId) && canHaveScorecard(event),
    );
    const matchesToFetch = missingMatches.filter((event) => this.eventRights.canManage(event));
    let answerCount = 0;
    const fetchCard = async (event: EventFixture) => {
      const card = await this.fetchScorecard(event);
      answerCount++;
      if (card?.result_description) {
        allCards.set(event.eventFixtureId, card);
      }
    };
    const fetching = fetchInGroups(matchesToFetch, fetchCard);
    const isDone = await waitWhileAnswersArrive(fetching, () => answerCount);

    const cards = new Map(allCards);
    const stillMissing = missingMatches.filter(({ eventFixtureId }) => !cards.has(eventFixtureId));
    const scorecards: Scorecards = { cards, availableCount: cards.size + stillMissing.length };
    if (!isDone) {
      scorecards.remainingLoad = fetching.then(() => allCards.size > cards.size);
    }
    return scorecards;
  }

  private async loadStoredScorecards(
    fixtures: readonly EventFixture[],
    club: Pick<ClubRecord, 'dravoVoucherId'>,
  ): Promise<Map<number, CricketScorecard>> {
    const cards = new Map<number, CricketScorecard>();
    const loadCard = async ({ eventFixtureId }: EventFixture) => {
      const card = await this.getScorecardJSON(eventFixtureId, club);
      if (card) {
        cards.set(eventFixtureId, card);
      }
    };
    await Promise.all(fixtures.map(loadCard));
    return cards;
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
    loadedScorecards?: Scorecards,
  ): Promise<(Member & { stats: CricketPlayerStats })[]> {
    const membersWithTally = members.map((member) => ({ member, tally: new PlayerTally() }));
    const talliesById = new Map<number, PlayerTally>();
    for (const { member, tally } of membersWithTally) {
      const playCricketId = Number(member.address.clubData?.playCricket?.memberId);
      if (playCricketId) {
        talliesById.set(playCricketId, tally);
      }
    }
    const { cards } = loadedScorecards ?? (await this.loadScorecards(fixtures, club));
    for (const fixture of fixtures) {
      const card = cards.get(fixture.eventFixtureId);
      if (card) {
        addMatchToTallies(card, fixture, talliesById);
      }
    }
    return membersWithTally.map(({ member, tally }) => ({ ...member, stats: tally.totals(true) }));
  }

  /** Saves the result that the platform has. Only the event's managers do this. */
  async updateAndSaveEvent(
    platformMatch: CricketScorecard | FullTimeFixtureDetail,
    event: EventFixture,
  ): Promise<void> {
    if (!this.eventRights.canManage(event)) return;

    // Others may have changed the notes while the person was answering questions.
    const currentEvent = this.events.findEvent(event.eventFixtureId) ?? event;
    const newFields = changedResultFields(currentEvent, platformMatch);
    const fieldNames = Object.keys(newFields);
    const wasJustChecked = !isLastCheckOlderThan(event, MINUTE_MS);
    if (!fieldNames.length && wasJustChecked) return;

    const platformData = { ...event.platformData, lastChecked: Date.now() };
    await this.events.saveEvent({
      eventFixtureId: event.eventFixtureId,
      localId: Date.now(),
      updateFields: { ...newFields, platformData },
      sendPrompts: false,
      ...previousValues(currentEvent, fieldNames),
    });
  }

  /** Whether to check the day and time of an upcoming match. This is due five days after the last check. */
  private isDateCheckDue(event: EventFixture): boolean {
    const { startDate, platformData } = event;
    const startOfMatchDay = this.dates.fromMillis(startDate).startOf('day').toMillis();
    const isOnLaterDay = startOfMatchDay > Date.now();
    const isOnPlatform = platformData?.status !== 'Deleted';
    return isOnPlatform && isOnLaterDay && isLastCheckOlderThan(event, 5 * DAY_MS);
  }

  /** Whether to check the result. On the day of the match this is due often, and later only for corrections. */
  private isResultCheckDue(event: EventFixture): boolean {
    const { startDate, matchTime, homeScore, platformData } = event;
    const notes = event.notes ?? '';
    const isFinal = (isScore(homeScore) && !notes.includes('In Progress')) || notes.includes('Conceded');
    const hasBegun = matchTime < Date.now() && startDate < Date.now();
    const isOnPlatform = platformData?.status !== 'Deleted';
    const isToday = this.dates.fromMillis(startDate).hasSame(this.dates.getLocal(), 'day');
    const checkInterval = isToday ? HALF_HOUR_MS : 6 * HOUR_MS;
    return !isFinal && hasBegun && isOnPlatform && isLastCheckOlderThan(event, checkInterval);
  }

  /** Whether the platform has another result, which `updateAndSaveEvent` then saves. */
  private hasNewResult(
    event: EventFixture,
    platformMatch: CricketScorecard | FullTimeFixtureDetail,
  ): boolean {
    const changedFields = changedResultFields(event, platformMatch);
    return this.eventRights.canManage(event) && Object.keys(changedFields).length > 0;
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
    platform: CheckedPlatform,
  ): Promise<EventFixture> {
    const openChanges = this.isReplacedByOtherEvent(event) ? [] : changes;
    const acceptedFields = await this.pcChangesAlert(openChanges, event, page, showTitle);
    const platformData = { ...event.platformData, lastChecked: Date.now() };
    // A colleague may have accepted the same change in the meantime, and people were notified then.
    const currentEvent = this.events.findEvent(event.eventFixtureId) ?? event;
    await this.events.mergeEvents([{ ...currentEvent, platformData }], { knownOnly: true, persist: false });

    const changedEvent = { ...currentEvent, ...acceptedFields, platformData };
    const isChanged = !isDeepEqual({ ...currentEvent, ...acceptedFields }, currentEvent);
    const needsNotification = isChanged && isUpcoming(changedEvent);
    const wasCancelled = isCancelled(currentEvent);
    const hasNewDay = needsNotification && 'startDate' in acceptedFields;
    // If the match takes place after all, people are notified of that and of the new day.
    const reinstates = wasCancelled && hasNewDay && (await this.changes.askToRestore(changedEvent, true));
    const save = () =>
      this.saveAcceptedFields(changedEvent, acceptedFields, {
        sendPrompts: needsNotification && !wasCancelled,
        reinstates,
        platform,
      });
    // Don't wait for this, so that the result can be loaded at the same time.
    const hasAcceptedFields = Object.keys(acceptedFields).length > 0;
    this.saveInBackground(save, hasAcceptedFields);
    return changedEvent;
  }

  private saveInBackground(save: () => Promise<void>, showsLoader: boolean): void {
    const loaderOptions = { message: 'event.platform.updating', spinner: 'bubbles' } as const;
    const saving = showsLoader ? this.loader.withLoader(save, undefined, loaderOptions) : save();
    saving.catch((error) => {
      if (!(error instanceof TimeOutError)) {
        console.error('The match was not updated', error);
      }
    });
  }

  private async saveAcceptedFields(
    changedEvent: EventFixture,
    acceptedFields: Partial<EventFixture>,
    options: { sendPrompts: boolean; reinstates: boolean; platform: CheckedPlatform },
  ): Promise<void> {
    const { eventFixtureId, platformData } = changedEvent;
    const change = {
      eventFixtureId,
      localId: Date.now(),
      updateFields: { ...acceptedFields, platformData },
      sendPrompts: options.sendPrompts,
    };
    // `showCheckResult` tells the person what has changed, so the usual toast isn't shown.
    const savedEvent = await this.events.saveEvent(change, { isOneOfMany: true });
    if (!savedEvent) return;

    if (options.reinstates) {
      const isReinstated = await this.changes.reinstate(changedEvent);
      if (!isReinstated) return;
    }
    const hasAcceptedFields = Object.keys(acceptedFields).length > 0;
    const isUpdated = hasAcceptedFields || options.platform.hasNewResult;
    this.showCheckResult(options.platform, isUpdated);
  }

  private showCheckResult({ name: platform, cancellation }: CheckedPlatform, isUpdated: boolean): void {
    if (cancellation) {
      const message = this.language.text('event.platform.off', { platform, says: cancellation });
      void this.toasts.presentToastWithOptions(message);
      return;
    }

    const key = isUpdated ? 'event.platform.updated' : 'event.platform.same';
    void this.toasts.presentToast(this.language.text(key, { platform }));
  }

  /** Whether this match was cancelled, and another event in the calendar has replaced it. */
  private isReplacedByOtherEvent(event: EventFixture): boolean {
    const key = platformKey(event);
    if (!key || !isCancelled(event)) return false;

    const replacesEvent = (other: EventFixture) =>
      platformKey(other) === key && isExistingEvent(other) && !isCancelled(other);
    return this.events.events.some(replacesEvent);
  }

  private showError(message: string): false {
    void this.toasts.presentToast(message);
    return false;
  }
}

function parseScorecard(json: string): CricketScorecard | undefined {
  try {
    const { matchDetails } = JSON.parse(json) as ScorecardFile;
    return matchDetails;
  } catch {
    return undefined;
  }
}

/** Runs `fetch` for a few matches at a time, because the platform answers only a few requests of a club at once. */
async function fetchInGroups(
  matches: readonly EventFixture[],
  fetch: (event: EventFixture) => Promise<void>,
): Promise<void> {
  for (let start = 0; start < matches.length; start += PARALLEL_REQUESTS) {
    const group = matches.slice(start, start + PARALLEL_REQUESTS);
    await Promise.all(group.map(fetch));
  }
}

/** Waits until everything is fetched, or until no further answer has arrived for a while. Then it returns false. */
async function waitWhileAnswersArrive(fetching: Promise<void>, answerCount: () => number): Promise<boolean> {
  const allFetched = fetching.then(() => true);
  let previousCount = -1;
  while (answerCount() > previousCount) {
    previousCount = answerCount();
    const isDone = await withTimeout(allFetched, NEXT_SCORECARD_TIMEOUT_MS);
    if (isDone) return true;
  }
  return false;
}

const scorecardPath = (eventFixtureId: number) => `events/${Number(eventFixtureId)}/scorecard.json`;

/** Whether a match was played, and is on the platform. */
function canHaveScorecard(event: EventFixture): boolean {
  const { platformName, fixtureId, status } = event.platformData ?? {};
  const isOnPlatform = platformName === 'playCricket' && !!fixtureId && status !== 'Deleted';
  const isPlayed = hasStarted(event) && !isCancelled(event) && !event.notes?.includes('Conceded');
  return isOnPlatform && isPlayed;
}

/** Whether the last check was longer ago than `time`, or there was none. */
function isLastCheckOlderThan({ platformData }: EventFixture, time: number): boolean {
  const lastChecked = platformData?.lastChecked;
  return !lastChecked || Date.now() - lastChecked > time;
}
