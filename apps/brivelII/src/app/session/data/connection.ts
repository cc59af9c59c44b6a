import { HttpClient } from '@angular/common/http';
import { inject, Injectable, type OnDestroy } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { EndpointHostsService } from '@app/platform/data/endpoint-hosts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { NetworkService } from '@app/platform/data/network.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { Environment } from '@common/environment';
import { MINUTE_MS } from '@common/time';
import type { LoginDetails } from '@common/wire/session';
import {
  BehaviorSubject,
  catchError,
  combineLatest,
  concat,
  defer,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  map,
  merge,
  type Observable,
  of,
  pairwise,
  tap,
  timeout,
  timer,
} from 'rxjs';
import { socketEndpoint } from './ahead';
import { SocketClient, type SocketEnd } from './socket-client';

/** "noWsStart" before the first connection, "501" when the server sent us away. */
export type ConnectionState = 'noWsStart' | 'isOpenWs' | SocketEnd;

/** After an open, a ping would only ask what is known. */
const surelyAlive = 10_000;
const longestPing = 5000;
const justNow = 1000;
const longestSilence = MINUTE_MS;
const reachabilityLasts = 15_000;
/** Somebody has tapped, and looks at a loader. */
const longestLook = 4000;
/** Somebody waits for the answer: a server that needs longer can't be worked with. */
const longestReach = 10_000;
/** A server that sends us away again and again is told of once in this time. */
const messageHolds = 300_000;
const sentAway = 'socketErrors.sentAway';

/** Whether the server is there, and the way to it. What travels on it is the business of `WebsocketService`. */
@Injectable()
export abstract class Connection implements OnDestroy {
  protected readonly toasts = inject(ToastService);
  protected readonly platform = inject(PlatformService);
  private readonly hosts = inject(EndpointHostsService);
  private readonly deviceNetwork = inject(NetworkService);
  protected readonly http = inject(HttpClient);

  private readonly state = new BehaviorSubject<ConnectionState>('noWsStart');
  private readonly network = new BehaviorSubject(true);
  private readonly background = new BehaviorSubject(false);
  private readonly attempting = new BehaviorSubject(false);

  readonly socketConnected: Observable<ConnectionState> = this.state.pipe(distinctUntilChanged());
  /** The connection is there again, and nobody told this device what changed meanwhile. The first one doesn't count. */
  readonly reconnected: Observable<unknown> = this.socketConnected.pipe(
    pairwise(),
    filter(([before, now]) => now === 'isOpenWs' && before !== 'noWsStart'),
  );
  /** Whether the device has a network. */
  readonly networkConnected: Observable<boolean> = this.network.pipe(distinctUntilChanged());
  /** True while the app is in the background. */
  readonly pause: Observable<boolean> = this.background;

  /** The page may be gone in a moment, and the connection is already. */
  protected isEnding = false;

  currentClubCode = '';
  protected userAccountId = -1;
  protected userHash = '';
  /** Of the code that this connection waits with, to be signed in by another device. */
  qrId = '';

  private readonly socket = new SocketClient((uuid) => this.address(uuid), {
    worthTrying: () => this.deviceNetwork.isConnected,
    connecting: () => this.attempting.next(true),
    opened: () => this.opened(),
    received: (message) => this.heard(message),
    ended: (end) => {
      this.ended(end);
      if (end === '501') {
        this.tellSentAway();
      }
      // That the network is back may be known before the break that it caused.
      if (Date.now() - this.lastWake < justNow) {
        this.maybeReconnect();
      }
    },
  });
  private connectionInstance = 0;
  private wanted = false;
  private lastReconnectionTime = 0;
  private lastHeard = 0;
  private reachableUntil = 0;
  private lastWake = 0;
  private toldUntil = 0;
  private ping?: Promise<boolean>;
  private pingAnswered: (alive: boolean) => void = () => undefined;

  constructor() {
    inject(LoaderService).isConnected = () => this.isThere();
    this.deviceNetwork.connected.subscribe((connected) => void this.networkChanged(connected));
    inject(AppStateService).paused.subscribe((paused) => this.paused(paused));
    addEventListener('pagehide', () => {
      this.isEnding = true;
      this.leave();
    });
    addEventListener('pageshow', () => {
      this.isEnding = false;
      this.wake();
    });
  }

  ngOnDestroy(): void {
    this.closeConnection();
  }

  /** The connection is there: send what waits. */
  protected abstract onOpen(): void;
  /** Takes a text, or the record that was read from a long one. */
  protected abstract onMessage(message: string | object): void;
  /** Whatever was sent on it and isn't answered will get no answer any more. */
  protected abstract onLost(): void;
  /** True when nothing that was sent waits for its answer. */
  protected abstract get quiet(): boolean;

  get connected(): ConnectionState {
    return this.state.value;
  }

  /** Names this connection. A push that this app caused itself carries it as `originUuid`. */
  get uuid(): string {
    return this.socket.uuid;
  }

  initSocketWithCredentials({
    userAccountId,
    userHash,
  }: Pick<LoginDetails, 'userAccountId' | 'userHash'>): void {
    this.userAccountId = userAccountId;
    this.userHash = userHash;
    this.initSocket();
  }

  /** For all that is asked from now on. */
  setCredential(userHash: string): void {
    this.userHash = userHash;
  }

  /** For a session without a screen of its own, which renders one event. */
  initSocketPuppet({ uaId, userHash, clubCode }: { uaId: number; userHash: string; clubCode: string }): void {
    this.currentClubCode = clubCode;
    this.initSocketWithCredentials({ userAccountId: uaId, userHash });
  }

  /** With a `qrId` it waits, for nobody yet, to be signed in by another device. */
  initSocket({ qrId = '' } = {}): void {
    this.leave();
    this.qrId = qrId;
    this.wanted = true;
    this.socket.connect();
  }

  /** Until the next sign-in. */
  closeConnection(): void {
    this.wanted = false;
    this.leave();
  }

  /**
   * Whether network, server and connection are there, now and after every change. Without a connection it tries
   * for one before it answers no, and then shows the message. The older app does without the connection.
   */
  superConnectCheck(message = '', header = '', app = '', always = false): Observable<boolean> {
    return defer(() => {
      this.maybeReconnect();
      return this.status(app === 'CORVANE' && !always);
    }).pipe(
      map((status) => status === 'superConnected'),
      distinctUntilChanged(),
      tap((connected) => connected || this.tellOffline(message, header)),
    );
  }

  /** The same in one word: "superConnected", "noNet" without a network, or else the state of the connection. */
  offlineConnectCheck(
    message = '',
    header = '',
    app = '',
  ): Observable<ConnectionState | 'noNet' | 'superConnected'> {
    return this.status(app === 'CORVANE').pipe(
      tap((status) => status !== 'superConnected' && message && this.tellOffline(message, header)),
    );
  }

  /** Whether the server can be asked now; who isn't signed in needs only a network. Tries for a connection first. */
  private isThere(): Promise<boolean> {
    if (!this.deviceNetwork.isConnected) return Promise.resolve(false);
    if (!this.wanted || this.connected === 'isOpenWs') return Promise.resolve(true);
    this.maybeReconnect();
    const tried = combineLatest([this.state, this.attempting]).pipe(
      filter(([state, attempting]) => state === 'isOpenWs' || !attempting),
      map(([state]) => state === 'isOpenWs'),
    );
    return firstValueFrom(merge(tried, timer(longestLook).pipe(map(() => false))));
  }

  /** A browser can only tell by its network; on a device the server is asked, at most every 15 seconds. */
  reachServer(force = false): Observable<boolean> {
    if (!this.platform.isNative) return of(true);
    if (Date.now() < this.reachableUntil && !(force && !this.network.value)) return this.networkConnected;
    this.reachableUntil = Date.now() + reachabilityLasts;
    return this.http.head(Environment.webHost, { responseType: 'text' }).pipe(
      timeout(longestReach),
      map(() => true),
      catchError(() => of(false)),
      tap((reachable) => this.network.next(reachable)),
    );
  }

  protected write(text: string): void {
    this.socket.send(text);
  }

  /** Sets the connection up again, where it is wanted and missing. */
  private maybeReconnect(): void {
    const missing = this.connected !== 'isOpenWs' && !this.attempting.value;
    if (this.wanted && missing && this.deviceNetwork.isConnected) {
      this.socket.connect();
    }
  }

  /** After a sleep or in another network, a connection that seems open may be dead. */
  private wake(): void {
    this.lastWake = Date.now();
    if (this.connected === 'isOpenWs') {
      void this.checkAlive();
    } else {
      this.maybeReconnect();
    }
  }

  /** Asks the server whether it is still there, and gives a dead connection up. */
  protected async checkAlive(): Promise<boolean> {
    const { uuid } = this;
    const alive = await this.pingSocket();
    if (!alive && uuid === this.uuid && this.connected === 'isOpenWs') {
      void this.toasts.presentToast('socketErrors.reconnecting');
      this.socket.end('noWs');
    }
    return alive;
  }

  protected get silent(): boolean {
    return Date.now() - this.lastHeard > longestSilence;
  }

  /** While a ping waits for its answer nothing should be sent: the connection may be dead. */
  protected get doubtful(): boolean {
    return !!this.ping;
  }

  /** After a pause, the connection closes with the last answer. */
  protected closeWhenQuiet(): void {
    if (this.wanted && this.background.value && this.platform.isNative && this.quiet) {
      this.leave();
    }
  }

  private pingSocket(): Promise<boolean> {
    if (Date.now() - this.lastReconnectionTime < surelyAlive) return Promise.resolve(true);
    if (this.ping) return this.ping;

    const ping = new Promise<boolean>((resolve) => {
      const timer = setTimeout(() => this.pingAnswered(false), longestPing);
      this.pingAnswered = (alive) => {
        clearTimeout(timer);
        this.ping = undefined;
        resolve(alive);
      };
    });
    this.ping = ping;
    this.socket.send(this.pingFrame());
    return ping;
  }

  private pingFrame(): string {
    return JSON.stringify({
      author: 'Corvane',
      message: 'Pinging server',
      room: '--',
      appId: 'brivel',
      userAccountId: this.userAccountId,
      admin: false,
      userName: '',
      currentSportCode: -1,
      payload: '',
      ping: true,
    });
  }

  private address(uuid: string): { url: string; protocols: string[] } {
    const { qrId } = this;
    return socketEndpoint(this.host(), qrId ? '' : this.userHash, {
      ci: String(this.connectionInstance++),
      userId: String(qrId ? -1 : this.userAccountId),
      ...(qrId && { qrId }),
      uuid,
    });
  }

  protected host(): string {
    if (this.hosts.isTarnikApp()) return this.hosts.getTarnikHost();
    if (this.hosts.isTestInstanceApp()) return this.hosts.getTestInstanceHost();
    return Environment.websocketHost;
  }

  private opened(): void {
    this.lastReconnectionTime = this.lastHeard = Date.now();
    this.network.next(true);
    this.state.next('isOpenWs');
    this.attempting.next(false);
    if (this.toldUntil) {
      void this.toasts.dismiss(sentAway);
    }
    this.onOpen();
  }

  private heard(message: string | object): void {
    this.lastHeard = Date.now();
    this.pingAnswered(true);
    this.onMessage(message);
  }

  private ended(end: SocketEnd): void {
    // Nobody is left to answer the ping, and its question is settled.
    this.pingAnswered(true);
    this.state.next(this.network.value ? end : 'noWs');
    this.attempting.next(false);
    this.onLost();
  }

  private tellSentAway(): void {
    if (Date.now() < this.toldUntil) return;
    this.toldUntil = Date.now() + messageHolds;
    const id = sentAway;
    void this.toasts.presentToastWithOptions(id, '', undefined, undefined, true, undefined, id);
  }

  private leave(): void {
    this.socket.close();
    if (this.attempting.value || this.connected === 'isOpenWs') {
      this.ended('noWs');
    }
  }

  private async networkChanged(connected: boolean): Promise<void> {
    this.network.next(connected);
    // What is written into it now would leave later as if it had just been said, and undo what is newer.
    if (!connected && this.connected === 'isOpenWs') {
      this.socket.end('noWs');
    }
    if (connected && (await firstValueFrom(this.reachServer(true)))) {
      this.wake();
    }
  }

  private paused(paused: boolean): void {
    this.background.next(paused);
    if (paused) {
      this.closeWhenQuiet();
    } else {
      this.wake();
    }
  }

  private status(withoutSocket: boolean) {
    // A server that couldn't be reached at first is there once a connection to it opens.
    const reachable = concat(this.reachServer(), this.networkConnected);
    return combineLatest([this.networkConnected, reachable, this.state, this.attempting]).pipe(
      filter(([network, , , attempting]) => !network || !attempting),
      map(([network, reachable, state]) => {
        if (!network) return 'noNet' as const;
        return reachable && (withoutSocket || state === 'isOpenWs') ? ('superConnected' as const) : state;
      }),
      distinctUntilChanged(),
    );
  }

  private tellOffline(message: string, header: string): void {
    if (message) {
      void this.toasts.presentToast(message, header || 'socketErrors.defaultOfflineToastHeader');
    } else {
      console.info(
        'Not connected:',
        this.network.value ? this.connected : 'no network',
        this.currentClubCode,
      );
    }
  }
}
