import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue, type Loadable } from '@common/loadable';
import { DAY_MS } from '@common/time';
import { withTimeout } from '@common/wait';
import type { Competition, CompetitionData, EventFixture } from '@common/wire/events';
import type { Reply, Request } from '@common/wire/wire';
import { auditTime, combineLatest, filter, firstValueFrom, map, type Observable } from 'rxjs';
import { leagueTable } from '../events.screens';
import { emptyCompetition } from './competition-form';
import { EventUserMapService } from './event-user-map.service';
import { hockeyTableAddress, leagueAddress, parseHockeyTable, parseLeaguePages } from './league-pages';

const STORED_COMPETITIONS_VALID_MS = DAY_MS;
/** Calls within this time share one request. */
const SHARED_REQUEST_MS = 3000;
const LOADING_TIMEOUT_MS = 5000;

/** The leagues and cups in which the club plays. */
@Service()
export class CompetitionsService {
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly clubs = inject(ClubService);
  private readonly addressBook = inject(AddressBookService);
  private readonly toasts = inject(ToastService);
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly eventUserMap = inject(EventUserMapService);

  /** All competitions, including deleted ones. */
  private readonly allCompetitions = this.clubs.createClubState<Competition[]>();
  /** Whether the competitions couldn't be loaded. */
  private readonly hasLoadingFailed = this.clubs.createClubState<boolean>();
  private lastFetch?: { club: string; at: number };
  /**
   * The ids of competitions that events refer to, but that weren't in the list. The app has asked the server for them.
   * It does so only once, because the server may not have them either.
   */
  private readonly requestedUnknownIds = this.clubs.createClubState<Set<number>>();

  /** The competitions that aren't deleted. Undefined until they are loaded. */
  readonly watchCompetitions: Observable<Competition[] | undefined> = this.allCompetitions.pipe(
    map((all) => all?.filter(isNotDeleted)),
  );

  /**
   * The competitions for a list on the screen, or false if they couldn't be loaded. The screen can then offer
   * `reloadCompetitions`.
   */
  readonly competitionsOrFailure: Observable<Loadable<Competition[]>> = combineLatest([
    this.watchCompetitions,
    this.hasLoadingFailed,
  ]).pipe(
    map(([competitions, hasFailed]) => {
      if (competitions) return competitions;
      return hasFailed ? false : undefined;
    }),
  );

  constructor() {
    // If the app is embedded in a page of the older web app, that page has the competitions.
    const isEmbedded = window.self !== window.top;
    if (isEmbedded) return;

    this.store.clubIsLoaded.pipe(filter(Boolean)).subscribe(() => void this.reloadCompetitions());
    combineLatest([this.allCompetitions, this.eventUserMap.getClubCalendarEvents()])
      .pipe(auditTime(SHARED_REQUEST_MS))
      .subscribe(([competitions, events]) => {
        void this.fetchUnknownCompetitions(competitions, events.values());
      });
  }

  /** Loads the competitions that other people have added meanwhile. Call this before somebody chooses a competition. */
  async refresh(): Promise<void> {
    if (this.allCompetitions.value) {
      await this.loadOrReportFailure(() => this.fetchCompetitions());
    }
  }

  reloadCompetitions(): Promise<void> {
    return this.loadOrReportFailure(() => this.loadStoredOrFetch());
  }

  /** The competitions of a team, among those that are loaded. */
  async competitionsForTeam(contactLabelId: number): Promise<Competition[]> {
    return this.activeCompetitions.filter(({ competitionLabels }) =>
      competitionLabels?.some((label) => label.contactLabelId === contactLabelId),
    );
  }

  async getAllCompsFromIdentifier(text: string): Promise<Competition[]> {
    const competitions = await this.getAllComps();
    return competitions.filter(({ title }) => title.includes(text));
  }

  /** All competitions. If loading takes too long, returns those that are known so far. */
  async getAllComps(): Promise<Competition[]> {
    const loading = firstDefinedValue(this.watchCompetitions);
    const competitions = await withTimeout(loading, LOADING_TIMEOUT_MS);
    return competitions ?? this.activeCompetitions;
  }

  async allCompetitionsAsMap(): Promise<Map<number, Competition>> {
    const competitions = await this.getAllComps();
    return new Map(competitions.map((competition) => [competition.competitionId, competition]));
  }

  /** The competition with this id. Returns a blank one for -1, and false for one that the club doesn't have. */
  getCompetitionById(competitionId: number): Competition | false {
    if (competitionId === -1) return { ...emptyCompetition(), contactLabelIds: [] };
    const competition = this.activeCompetitions.find((active) => active.competitionId === competitionId);
    return competition ?? false;
  }

  /** Loads a competition again, with the changes of other people. If that fails, tells the person and returns false. */
  async loadLatestVersion(competition: Competition): Promise<Competition | false> {
    const { competitionId } = competition;
    const isNew = competitionId === -1;
    if (isNew) return competition;

    const answer = await toastOnError(this.toasts, this.socket.request('allCompetitions', {}));
    if (!answer) return false;
    return answer.competitions.find((loaded) => loaded.competitionId === competitionId) ?? competition;
  }

  /** Creates or changes a competition. Returns false if the server refuses, after telling the person. */
  saveCompetition(competition: Competition): Promise<Competition | false> {
    const { competitionId, title, description, website, contactLabelIds = [] } = competition;
    const competitionData = linkedTableOf(competition);
    const fields = { competitionId, title, description, website, contactLabelIds, competitionData };
    return this.sendChange('saveCompetition', fields);
  }

  deleteCompetition(competitionId: number): Promise<Competition | false> {
    return this.sendChange('deleteCompetition', { competitionId });
  }

  /**
   * Shows a competition's table, results and fixtures. `flId` is the URL of its page, or its number on the league's
   * platform.
   */
  async openTable(flId: string, comp?: Competition): Promise<void> {
    const pages = await this.loader.withLoader(() => this.loadLeaguePages(flId)).catch(() => undefined);
    if (!pages) {
      await this.toasts.presentToast('event.tableFailed', 'event.tableSilent');
      return;
    }
    const inputs = { sourceUrl: flId, comp, ...pages };
    await this.modals.open(leagueTable, inputs, { cssClass: 'modal-fullscreen-center' });
  }

  private get activeCompetitions(): Competition[] {
    return this.allCompetitions.value?.filter(isNotDeleted) ?? [];
  }

  private async loadLeaguePages(flId: string) {
    const hockeyAddress = hockeyTableAddress(flId);
    const page = await firstValueFrom(this.http.absoluteGetText(hockeyAddress ?? leagueAddress(flId)));
    return hockeyAddress ? parseHockeyTable(page) : parseLeaguePages(page);
  }

  private async loadOrReportFailure(load: () => Promise<void>): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    this.hasLoadingFailed.next(false);
    try {
      await load();
    } catch (error) {
      const isSameClub = club === this.clubs.getCurrentClub().club;
      if (isSameClub) {
        this.lastFetch = undefined;
        this.hasLoadingFailed.next(true);
      }
      // A refused request needs no report, because the older list can still be used.
      if (!(error instanceof RequestError)) {
        console.error('The competitions failed', error);
      }
    }
  }

  /** Shows the competitions that are stored on the device, and loads them from the server if these are too old. */
  private async loadStoredOrFetch(): Promise<void> {
    const storedCompetitions = await this.store.getCollectionData(StoreCollection.COMPETITIONS);
    const storedAt = await this.store.getClubSyncTime(SyncTimeKey.competitionsSyncTime);
    if (storedAt) {
      this.allCompetitions.next(storedCompetitions);
      // If the device's clock was corrected, `storedAt` may be in the future.
      const age = Math.abs(Date.now() - storedAt);
      if (age < STORED_COMPETITIONS_VALID_MS) return;
    }
    await firstValueFrom(this.addressBook.fullAddressBookReady.pipe(filter(Boolean)));
    await this.fetchCompetitions();
  }

  /** Loads the competitions again if an event refers to one that isn't in the list, because it may be new. */
  private async fetchUnknownCompetitions(
    competitions: Competition[] | undefined,
    events: Iterable<EventFixture>,
  ): Promise<void> {
    if (!competitions) return;

    const knownIds = new Set(competitions.map(({ competitionId }) => competitionId));
    const requestedIds = this.requestedUnknownIds.value ?? new Set<number>();
    const unknownIds = [...events]
      .map(({ competitionId }) => competitionId)
      .filter((id) => id > 0 && !knownIds.has(id) && !requestedIds.has(id));
    if (!unknownIds.length) return;

    this.requestedUnknownIds.next(new Set([...requestedIds, ...unknownIds]));
    this.lastFetch = undefined;
    await this.refresh();
  }

  private async fetchCompetitions(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const wasJustFetched =
      this.lastFetch?.club === club && Date.now() - this.lastFetch.at < SHARED_REQUEST_MS;
    if (wasJustFetched) return;

    const requestedAt = Date.now();
    this.lastFetch = { club, at: requestedAt };
    const { competitions } = await this.socket.request('allCompetitions', {}, { noDuplicates: true });
    await this.storeCompetitions(competitions);
    await this.store.storeClubSyncTime(SyncTimeKey.competitionsSyncTime, requestedAt);
  }

  private async sendChange<M extends 'saveCompetition' | 'deleteCompetition'>(
    method: M,
    fields: Request<M>,
  ): Promise<Competition | false> {
    void this.toasts.dismiss(method);
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    try {
      const answer = await this.socket.request(method, fields);
      const { competition } = answer as Reply<'saveCompetition'>;
      await this.storeChangedCompetition(competition);
      return competition;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        void this.toasts.presentError(method, error.message);
      }
      return false;
    }
  }

  private async storeChangedCompetition(competition: Competition): Promise<void> {
    if (this.allCompetitions.value) {
      await this.storeCompetitions([competition]);
      return;
    }
    // Load all competitions instead of storing only this one, because it would look like the complete list.
    this.lastFetch = undefined;
    void this.reloadCompetitions();
  }

  /** Adds new competitions to the list, and replaces those that have changed. */
  private async storeCompetitions(newOrChanged: Competition[]): Promise<void> {
    const changedIds = new Set(newOrChanged.map(({ competitionId }) => competitionId));
    const isUnchanged = ({ competitionId }: Competition) => !changedIds.has(competitionId);
    const unchanged = this.allCompetitions.value?.filter(isUnchanged) ?? [];
    this.allCompetitions.next([...unchanged, ...newOrChanged]);
    await this.store.updateStore({ collectionName: StoreCollection.COMPETITIONS, row: newOrChanged });
  }
}

const isNotDeleted = ({ deletedTimestamp }: Competition) => deletedTimestamp === -1;

/** What the server has to know to show the competition's league table. Empty if it has none. */
function linkedTableOf({ competitionData }: Competition): CompetitionData {
  const { flId, compType, leagueId } = competitionData;
  if (flId) return { flId, compType };
  return leagueId ? competitionData : {};
}
