import { inject, Service } from '@angular/core';
import { WidgetTypeService } from '@app/platform/data/widget-type.service';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import type { ConnectionState } from '@app/session/data/connection';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { HOUR_MS, MINUTE_MS } from '@common/time';
import type { RestartWarning } from '@common/wire/contacts';
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  interval,
  map,
  type Observable,
  of,
  pairwise,
  scan,
  shareReplay,
  startWith,
  switchMap,
  timer,
} from 'rxjs';

export type BannerStatus = 'noWsStart' | 'noNet' | 'noWs' | '501' | 'scheduled' | 'missing' | 'slow' | '';

/** How long before its start an outage is announced. */
const ANNOUNCED_AHEAD_MS = HOUR_MS;
/** How long a problem must last before it is shown. Short interruptions aren't worth a banner. */
const BANNER_DELAY_MS = 2000;
/** How often to check whether the page is still loading. After two such checks, it counts as slow. */
const SLOW_CHECK_INTERVAL_MS = 7500;

/** Knows whether the app can reach its server, and whether an outage is planned. */
@Service()
export class ConnectionBannerService {
  private readonly account = inject(UserAccountService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly widget = inject(WidgetTypeService);
  private readonly socket = inject(WebsocketService);

  readonly restartWarning: Observable<RestartWarning | undefined> = this.account.currentUser.pipe(
    map(({ brivelSettings }) => brivelSettings?.restartWarning),
    distinctUntilChanged(),
  );

  private readonly connection: Observable<BannerStatus> = combineLatest([
    this.socket.socketConnected,
    this.socket.networkConnected,
    this.account.hasLoginDetails,
  ]).pipe(
    // Before somebody signs in, the app needs no connection.
    map(([state, hasNetwork, isSignedIn]) => (isSignedIn ? toBannerStatus(state, hasNetwork) : '')),
    distinctUntilChanged(),
    switchMap((status) => (status ? emitAfterBannerDelay(status) : of(status))),
    startWith('' as const),
  );

  /**
   * The start time of an outage whose announcement the person has dismissed. From then on, only a lost connection is
   * shown.
   */
  readonly dismissedOutage = new BehaviorSubject<number | undefined>(undefined);

  private readonly isOutageAnnounced: Observable<boolean> = combineLatest([
    this.restartWarning,
    this.dismissedOutage,
    timer(0, MINUTE_MS),
  ]).pipe(
    map(([warning, dismissedStartTime]) => {
      const isDismissed = warning?.startTime === dismissedStartTime;
      return !!warning && !isDismissed && isTimeToAnnounce(warning);
    }),
  );

  /**
   * Whether some of the club's data couldn't be loaded, so that parts of the page may be missing. The calendar on a
   * club's website doesn't need this data.
   */
  private readonly isClubDataMissing: Observable<boolean> = inject(ClubBasicsService).hasFailed.pipe(
    map((hasFailed) => hasFailed && !this.widget.address),
    switchMap((isMissing) => (isMissing ? emitAfterBannerDelay(true) : of(false))),
    startWith(false),
  );

  private readonly isLoadingSlow: Observable<boolean> = interval(SLOW_CHECK_INTERVAL_MS).pipe(
    map(() => this.socket.queueLengthSubject.value > 0 && arePlaceholdersVisible()),
    scan((checksInARow, isLoading) => (isLoading ? checksInARow + 1 : 0), 0),
    map((checksInARow) => checksInARow > 1),
    startWith(false),
    distinctUntilChanged(),
  );

  readonly status: Observable<BannerStatus> = combineLatest([
    this.connection,
    this.isOutageAnnounced,
    this.isClubDataMissing,
    this.isLoadingSlow,
  ]).pipe(
    map(([connection, isOutageAnnounced, isClubDataMissing, isLoadingSlow]): BannerStatus => {
      if (isOutageAnnounced && connection !== 'noNet') return 'scheduled';
      if (connection) return connection;
      if (isClubDataMissing) return 'missing';
      return isLoadingSlow ? 'slow' : '';
    }),
    distinctUntilChanged(),
    shareReplay({ bufferSize: 1, refCount: true }),
  );

  /** The time when the connection was last lost, by club. */
  private readonly connectionLostAt = new Map<string, number>();

  /**
   * While the connection is lost, the time of the last update of the current club's pages. It is emitted every minute.
   */
  readonly lastUpdate: Observable<number | undefined> = this.status.pipe(
    map(isLostConnection),
    distinctUntilChanged(),
    switchMap((isLost) => (isLost ? this.store.clubIsLoaded : of(false))),
    switchMap((isLoaded) => (isLoaded ? this.findLastUpdate() : of(undefined))),
    switchMap((updatedAt) => (updatedAt ? timer(0, MINUTE_MS).pipe(map(() => updatedAt)) : of(undefined))),
  );

  constructor() {
    this.socket.socketConnected.pipe(pairwise()).subscribe(([previousState]) => {
      if (previousState === 'isOpenWs') {
        this.connectionLostAt.set(this.socket.currentClubCode, Date.now());
      }
    });
  }

  private async findLastUpdate(): Promise<number | undefined> {
    const connectionLostAt = this.connectionLostAt.get(this.socket.currentClubCode);
    return connectionLostAt ?? this.store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime);
  }
}

export const isLostConnection = (status: BannerStatus): boolean => ['noNet', 'noWs', '501'].includes(status);

function emitAfterBannerDelay<Value>(value: Value): Observable<Value> {
  return timer(BANNER_DELAY_MS).pipe(map(() => value));
}

/** Whether placeholders are visible. Those of `app-loading-state` don't count, because it has its own message. */
function arePlaceholdersVisible(): boolean {
  const placeholders = [...document.querySelectorAll('ion-skeleton-text')];
  return placeholders.some((placeholder) => {
    const isVisible = placeholder.getClientRects().length > 0;
    return isVisible && !placeholder.closest('app-loading-state');
  });
}

function toBannerStatus(connectionState: ConnectionState, hasNetwork: boolean): BannerStatus {
  if (!hasNetwork) return 'noNet';
  return connectionState === 'isOpenWs' ? '' : connectionState;
}

export function isTimeToAnnounce({ startTime, duration }: RestartWarning, now = Date.now()): boolean {
  const announcedFrom = startTime - ANNOUNCED_AHEAD_MS;
  const endTime = startTime + duration * MINUTE_MS;
  return announcedFrom < now && now < endTime;
}
