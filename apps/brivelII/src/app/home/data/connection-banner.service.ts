import { inject, Injectable } from '@angular/core';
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

/** An outage is announced this many milliseconds before it begins. */
const ahead = HOUR_MS;
/** The time in milliseconds before a problem is shown. Short interruptions aren't worth a banner. */
const patience = 2000;
/**
 * The time in milliseconds between checks whether the page is still loading. After two such checks, it counts as slow.
 */
const betweenLooks = 7500;

/** Knows whether the app can reach its server, and whether an outage is planned. */
@Injectable({ providedIn: 'root' })
export class ConnectionBannerService {
  private readonly account = inject(UserAccountService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly widget = inject(WidgetTypeService);
  private readonly wss = inject(WebsocketService);

  readonly restartWarning: Observable<RestartWarning | undefined> = this.account.currentUser.pipe(
    map(({ brivelSettings }) => brivelSettings?.restartWarning),
    distinctUntilChanged(),
  );

  private readonly connection: Observable<BannerStatus> = combineLatest([
    this.wss.socketConnected,
    this.wss.networkConnected,
    this.account.hasLoginDetails,
  ]).pipe(
    // Before somebody signs in, the app needs no connection.
    map(([state, network, signedIn]) => (signedIn ? statusOf(state, network) : '')),
    distinctUntilChanged(),
    switchMap((status) => (status ? timer(patience).pipe(map(() => status)) : of(status))),
    startWith('' as const),
  );

  /**
   * The start time of an outage whose announcement the person has dismissed. From then on, only a lost connection is
   * shown.
   */
  readonly notedOutage = new BehaviorSubject<number | undefined>(undefined);

  private readonly outage: Observable<boolean> = combineLatest([
    this.restartWarning,
    this.notedOutage,
    timer(0, MINUTE_MS),
  ]).pipe(map(([warning, noted]) => !!warning && warning.startTime !== noted && announces(warning)));

  /**
   * Whether basic data of the club couldn't be loaded, which parts of the page may need. The calendar on a club's
   * website doesn't need this data.
   */
  private readonly missing: Observable<boolean> = inject(ClubBasicsService).hasFailed.pipe(
    map((hasFailed) => hasFailed && !this.widget.address),
    switchMap((hasFailed) => (hasFailed ? timer(patience).pipe(map(() => true)) : of(false))),
    startWith(false),
  );

  private readonly slow: Observable<boolean> = interval(betweenLooks).pipe(
    scan((looks) => (this.wss.queueLengthSubject.value && showsShapes() ? looks + 1 : 0), 0),
    map((looks) => looks > 1),
    startWith(false),
    distinctUntilChanged(),
  );

  readonly status: Observable<BannerStatus> = combineLatest([
    this.connection,
    this.outage,
    this.missing,
    this.slow,
  ]).pipe(
    map(([connection, outage, missing, slow]) => {
      if (outage && connection !== 'noNet') return 'scheduled';
      return connection || (missing ? 'missing' : slow ? 'slow' : '');
    }),
    distinctUntilChanged(),
    shareReplay({ bufferSize: 1, refCount: true }),
  );

  /** The time when the connection was last lost, by club. */
  private readonly lostIn = new Map<string, number>();

  /**
   * While the connection is lost, the time of the last update of the current club's pages. It is emitted every minute.
   */
  readonly knownSince: Observable<number | undefined> = this.status.pipe(
    map(isLost),
    distinctUntilChanged(),
    switchMap((lost) => (lost ? this.store.clubIsLoaded : of(false))),
    switchMap((isLoaded) => (isLoaded ? this.lastNews() : of(undefined))),
    switchMap((since) => (since ? timer(0, MINUTE_MS).pipe(map(() => since)) : of(undefined))),
  );

  constructor() {
    this.wss.socketConnected.pipe(pairwise()).subscribe(([before]) => {
      if (before === 'isOpenWs') {
        this.lostIn.set(this.wss.currentClubCode, Date.now());
      }
    });
  }

  private async lastNews(): Promise<number | undefined> {
    return (
      this.lostIn.get(this.wss.currentClubCode) ??
      this.store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime)
    );
  }
}

export const isLost = (status: BannerStatus): boolean => ['noNet', 'noWs', '501'].includes(status);

/** Whether placeholders are visible. Those of `app-loading-state` don't count, because it has its own message. */
const showsShapes = () =>
  [...document.querySelectorAll('ion-skeleton-text')].some(
    (shape) => shape.getClientRects().length && !shape.closest('app-loading-state'),
  );

function statusOf(state: ConnectionState, network: boolean): BannerStatus {
  if (!network) return 'noNet';
  return state === 'isOpenWs' ? '' : state;
}

export function announces({ startTime, duration }: RestartWarning, now = Date.now()): boolean {
  return now > startTime - ahead && now < startTime + duration * MINUTE_MS;
}
