import { inject, Injectable } from '@angular/core';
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
import type { Competition, EventFixture } from '@common/wire/events';
import type { Reply, Request } from '@common/wire/wire';
import { auditTime, combineLatest, filter, firstValueFrom, map, type Observable } from 'rxjs';
import { leagueTable } from '../events.screens';
import { EventUserMapService } from './event-user-map.service';
import { grabAddress, leagueAddress, readHockeyTable, readLeague } from './league-pages';

const STORED_COMPETITIONS_VALID_MS = DAY_MS;
/** Calls within this time share one request. */
const SHARED_REQUEST_MS = 3000;
const LOADING_TIMEOUT_MS = 5000;

/** The leagues and cups in which the club plays. */
@Injectable({ providedIn: 'root' })
export class CompetitionsService {
  private readonly wss = inject(WebsocketService);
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
  /** Whether the club's first list couldn't be loaded. */
  private readonly hasLoadingFailed = this.clubs.createClubState<boolean>();
  private lastFetch?: { club: string; at: number };
  /**
   * Unknown competitions that were requested because events refer to them. The server may not have them either, so they
   * are requested only once.
   */
  private readonly requestedUnknownIds = this.clubs.createClubState<Set<number>>();

  /** The competitions that aren't deleted. Undefined until they are loaded. */
  readonly watchCompetitions: Observable<Competition[] | undefined> = this.allCompetitions.pipe(
    map((all) => all?.filter(isNotDeleted)),
  );

  /**
   * The competitions for a list on the screen, or false if they couldn't be loaded. The screen can then offer
   * `loadAgain`.
   */
  readonly competitionsOrFailure: Observable<Loadable<Competition[]>> = combineLatest([
    this.watchCompetitions,
    this.hasLoadingFailed,
  ]).pipe(map(([live, failed]) => live ?? (failed ? false : undefined)));

  constructor() {
    // If the app is embedded in a page of the older web app, that page has the competitions.
    if (window.self !== window.top) return;
    this.store.clubIsLoaded.pipe(filter(Boolean)).subscribe(() => void this.loadAgain());
    combineLatest([this.allCompetitions, this.eventUserMap.getClubCalendarEvents()])
      .pipe(auditTime(SHARED_REQUEST_MS))
      .subscribe(([known, events]) => void this.fetchUnknownCompetitions(known, events.values()));
  }

  /** Loads what colleagues have added since the last time, before somebody chooses a competition. */
  async refresh(): Promise<void> {
    if (this.allCompetitions.value) {
      await this.loadOrReportFailure(() => this.fetchCompetitions());
    }
  }

  loadAgain(): Promise<void> {
    return this.loadOrReportFailure(() => this.loadStoredOrFetch());
  }

  /** The competitions of a team, among those that are loaded. */
  async competitionsForTeam(contactLabelId: number): Promise<Competition[]> {
    return this.activeCompetitions.filter(({ competitionLabels }) =>
      competitionLabels?.some((label) => label.contactLabelId === contactLabelId),
    );
  }

  async getAllCompsFromIdentifier(text: string): Promise<Competition[]> {
    return (await this.getAllComps()).filter(({ title }) => title.includes(text));
  }

  /** All competitions. If loading takes too long, returns those that are known so far. */
  async getAllComps(): Promise<Competition[]> {
    return (
      (await withTimeout(firstDefinedValue(this.watchCompetitions), LOADING_TIMEOUT_MS)) ??
      this.activeCompetitions
    );
  }

  async allCompetitionsAsMap(): Promise<Map<number, Competition>> {
    return new Map((await this.getAllComps()).map((competition) => [competition.competitionId, competition]));
  }

  /** The competition with this id. Returns a blank one for -1, and false for one that the club doesn't have. */
  getCompetitionById(competitionId: number): Competition | false {
    if (competitionId === -1) return blankCompetition();
    return (
      this.activeCompetitions.find((competition) => competition.competitionId === competitionId) ?? false
    );
  }

  /** Loads the competition again, with what others have changed. If that fails, tells the person and returns false. */
  async loadLatestVersion(competition: Competition): Promise<Competition | false> {
    const { competitionId } = competition;
    if (competitionId === -1) return competition;
    const answer = await toastOnError(this.toasts, this.wss.request('allCompetitions', {}));
    return answer && (answer.competitions.find((one) => one.competitionId === competitionId) ?? competition);
  }

  /** Creates or changes a competition. Returns false if the server refuses, after telling the person. */
  saveCompetition(competition: Competition): Promise<Competition | false> {
    const { competitionId, title, description, website, contactLabelIds = [] } = competition;
    const { flId, compType, leagueId } = competition.competitionData;
    const competitionData = flId ? { flId, compType } : leagueId ? competition.competitionData : {};
    const fields = { competitionId, title, description, website, contactLabelIds, competitionData };
    return this.sendChange('saveCompetition', fields);
  }

  deleteCompetition(competitionId: number): Promise<Competition | false> {
    return this.sendChange('deleteCompetition', { competitionId });
  }

  /**
   * Shows a competition's table, results and fixtures. `flId` is the address of its page, or its number on the league's
   * platform.
   */
  async openTable(flId: string, comp?: Competition): Promise<void> {
    const pages = await this.loader.withLoader(() => this.loadLeaguePages(flId)).catch(() => undefined);
    if (!pages) {
      return this.toasts.presentToast('event.tableFailed', 'event.tableSilent');
    }
    await this.modals.open(
      leagueTable,
      { sourceUrl: flId, comp, ...pages },
      { cssClass: 'modal-fullscreen-center' },
    );
  }

  private get activeCompetitions(): Competition[] {
    return this.allCompetitions.value?.filter(isNotDeleted) ?? [];
  }

  private async loadLeaguePages(flId: string) {
    const grab = grabAddress(flId);
    const page = await firstValueFrom(this.http.absoluteGetText(grab ?? leagueAddress(flId)));
    return grab ? readHockeyTable(page) : readLeague(page);
  }

  private async loadOrReportFailure(load: () => Promise<void>): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    this.hasLoadingFailed.next(false);
    try {
      await load();
    } catch (error) {
      if (club === this.clubs.getCurrentClub().club) {
        this.lastFetch = undefined;
        this.hasLoadingFailed.next(true);
      }
      // A refused request needs no report, because the older list can still be used.
      if (!(error instanceof RequestError)) {
        console.error('The competitions failed', error);
      }
    }
  }

  private async loadStoredOrFetch(): Promise<void> {
    const stored = await this.store.getCollectionData(StoreCollection.COMPETITIONS);
    const last = await this.store.getClubSyncTime(SyncTimeKey.competitionsSyncTime);
    if (last) {
      this.allCompetitions.next(stored);
    }
    if (last && Math.abs(Date.now() - last) < STORED_COMPETITIONS_VALID_MS) return;

    await firstValueFrom(this.addressBook.fullAddressBookReady.pipe(filter(Boolean)));
    await this.fetchCompetitions();
  }

  /** Loads the competitions again if an event is in an unknown one, which a colleague may just have added. */
  private async fetchUnknownCompetitions(
    known: Competition[] | undefined,
    events: Iterable<EventFixture>,
  ): Promise<void> {
    const settled = new Set(this.requestedUnknownIds.value);
    for (const { competitionId } of known ?? []) {
      settled.add(competitionId);
    }
    const unknown = [...events]
      .map(({ competitionId }) => competitionId)
      .filter((id) => id > 0 && !settled.has(id));
    if (!known || !unknown.length) return;

    this.requestedUnknownIds.next(new Set([...(this.requestedUnknownIds.value ?? []), ...unknown]));
    this.lastFetch = undefined;
    await this.refresh();
  }

  private async fetchCompetitions(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    if (this.lastFetch?.club === club && Date.now() - this.lastFetch.at < SHARED_REQUEST_MS) return;

    const at = Date.now();
    this.lastFetch = { club, at };
    const { competitions } = await this.wss.request('allCompetitions', {}, { noDuplicates: true });
    await this.storeCompetitions(competitions);
    await this.store.setClubSyncTime(SyncTimeKey.competitionsSyncTime, false, at);
  }

  private async sendChange<M extends 'saveCompetition' | 'deleteCompetition'>(
    method: M,
    fields: Request<M>,
  ): Promise<Competition | false> {
    void this.toasts.dismiss(method);
    if ((await this.offlineCheck.checkNow()).offline) return false;
    try {
      const { competition } = (await this.wss.request(method, fields)) as Reply<'saveCompetition'>;
      if (this.allCompetitions.value) {
        await this.storeCompetitions([competition]);
      } else {
        // Don't store this competition alone, because it would look like the complete list.
        this.lastFetch = undefined;
        void this.loadAgain();
      }
      return competition;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        void this.toasts.presentError(method, error.message);
      }
      return false;
    }
  }

  private async storeCompetitions(incoming: Competition[]): Promise<void> {
    const arriving = new Set(incoming.map(({ competitionId }) => competitionId));
    const others =
      this.allCompetitions.value?.filter(({ competitionId }) => !arriving.has(competitionId)) ?? [];
    this.allCompetitions.next([...others, ...incoming]);
    await this.store.updateStore({ collectionName: StoreCollection.COMPETITIONS, row: incoming });
  }
}

const isNotDeleted = ({ deletedTimestamp }: Competition) => deletedTimestamp === -1;

const blankCompetition = (): Competition => ({
  competitionId: -1,
  title: '',
  description: '',
  website: '',
  competitionData: { flId: null, compType: '' },
  createdTimestamp: -1,
  editedTimestamp: -1,
  deletedTimestamp: -1,
  archiveSeasonId: 0,
  contactLabelIds: [],
});
