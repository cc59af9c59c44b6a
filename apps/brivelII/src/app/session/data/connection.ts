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

/** The state of the connection: "noWsStart" before the first one, and "501" if the server has closed it on purpose. */
export type ConnectionState = 'noWsStart' | 'isOpenWs' | SocketEnd;

/** For this many milliseconds after connecting, no ping is needed, because the connection certainly works. */
const surelyAlive = 10_000;
const longestPing = 5000;
const justNow = 1000;
const longestSilence = MINUTE_MS;
const reachabilityLasts = 15_000;
/** How long a person who has tapped something waits for a connection at most, in milliseconds. */
const longestLook = 4000;
/** The timeout for checking whether the server can be reached. A slower server couldn't be used anyway. */
const longestReach = 10_000;
/** If the server closes the connection again and again, the message about it appears only once in this time. */
const messageHolds = 300_000;
const sentAway = 'socketErrors.sentAway';

/** Connects to the server, and knows whether it can be reached. `WebsocketService` sends the requests. */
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
  /**
   * Emits when the connection is back after an interruption. Pushes were lost in the meantime, so load the data again.
   * The first connection doesn't count.
   */
  readonly reconnected: Observable<unknown> = this.socketConnected.pipe(
    pairwise(),
    filter(([before, now]) => now === 'isOpenWs' && before !== 'noWsStart'),
  );
  readonly networkConnected: Observable<boolean> = this.network.pipe(distinctUntilChanged());
  /** True while the app is in the background. */
  readonly pause: Observable<boolean> = this.background;

  /** True while the page may be closing. By then, the connection is already closed. */
  protected isEnding = false;

  currentClubCode = '';
  protected userAccountId = -1;
  protected userHash = '';
  /** The id of the QR code that this browser shows. The connection waits until another device signs it in. */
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
      // The browser may report that the network is back before it reports the broken connection.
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

  /** Called when the connection opens. Sends all waiting requests. */
  protected abstract onOpen(): void;
  /** Called with each message: a text, or an object if the message was long. */
  protected abstract onMessage(message: string | object): void;
  /** Called when the connection is lost. Unanswered requests won't get an answer any more. */
  protected abstract onLost(): void;
  /** True if no request is waiting for its answer. */
  protected abstract get quiet(): boolean;

  get connected(): ConnectionState {
    return this.state.value;
  }

  /** The id of this connection. A push that this app caused contains it as `originUuid`. */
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

  setCredential(userHash: string): void {
    this.userHash = userHash;
  }

  /** Connects an automated browser that makes a picture of an event. */
  initSocketPuppet({ uaId, userHash, clubCode }: { uaId: number; userHash: string; clubCode: string }): void {
    this.currentClubCode = clubCode;
    this.initSocketWithCredentials({ userAccountId: uaId, userHash });
  }

  /**
   * Opens the connection. With a `qrId`, nobody is signed in yet, and it waits until another device signs this one in.
   */
  initSocket({ qrId = '' } = {}): void {
    this.leave();
    this.qrId = qrId;
    this.wanted = true;
    this.socket.connect();
  }

  /** Closes the connection until the next sign-in. */
  closeConnection(): void {
    this.wanted = false;
    this.leave();
  }

  /**
   * Emits whether the server can be reached, now and after every change. If there is no connection, it tries to open
   * one first, and shows the message if that fails. The older app "CORVANE" doesn't need the websocket.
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

  /**
   * Like `superConnectCheck()`, but emits the reason: "superConnected", "noNet" without a network, or the state of the
   * connection.
   */
  offlineConnectCheck(
    message = '',
    header = '',
    app = '',
  ): Observable<ConnectionState | 'noNet' | 'superConnected'> {
    return this.status(app === 'CORVANE').pipe(
      tap((status) => status !== 'superConnected' && message && this.tellOffline(message, header)),
    );
  }

  /**
   * Whether requests can be sent now. If the connection is missing, it first tries to open one. Without a sign-in, only
   * a network is needed.
   */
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

  /**
   * Whether the server can be reached. A phone asks the server, at most every 15 seconds. A browser relies on the
   * connection.
   */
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

  /** Opens the connection again if it is needed and missing. */
  private maybeReconnect(): void {
    const missing = this.connected !== 'isOpenWs' && !this.attempting.value;
    if (this.wanted && missing && this.deviceNetwork.isConnected) {
      this.socket.connect();
    }
  }

  /** Called when the device wakes up or changes its network. The connection may then be dead although it seems open. */
  private wake(): void {
    this.lastWake = Date.now();
    if (this.connected === 'isOpenWs') {
      void this.checkAlive();
    } else {
      this.maybeReconnect();
    }
  }

  /** Sends a ping. If the server doesn't answer, the connection is replaced. */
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

  /** True while a ping is unanswered. Nothing should be sent then, because the connection may be dead. */
  protected get doubtful(): boolean {
    return !!this.ping;
  }

  /** When a phone's app is in the background, the connection closes after the last answer. */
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
    // The connection has already ended, so the ping doesn't have to report this.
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
    // The browser would send new requests later, when the network is back, and they could overwrite newer changes. So
    // the connection is closed at once.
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
    // If the first check fails, a connection that opens later shows that the server can be reached after all.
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
