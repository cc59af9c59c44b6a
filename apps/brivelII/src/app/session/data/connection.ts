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
  of,
  pairwise,
  tap,
  timeout,
  timer,
  type Observable,
} from 'rxjs';
import { socketEndpoint } from './ahead';
import { SocketClient, type DisconnectReason } from './socket-client';

/** The state of the connection: "noWsStart" before the first one, and "501" if the server has closed it on purpose. */
export type ConnectionState = 'noWsStart' | 'isOpenWs' | DisconnectReason;

/** For this many milliseconds after connecting, no ping is needed, because the connection certainly works. */
const NO_PING_AFTER_CONNECTING_MS = 10_000;
const PING_TIMEOUT_MS = 5000;
const RECENT_WAKE_UP_MS = 1000;
const MAX_SILENCE_MS = MINUTE_MS;
const REACHABILITY_CACHE_MS = 15_000;
/** How long a person who has tapped something waits for a connection at most, in milliseconds. */
const CONNECTION_WAIT_MS = 4000;
/** The timeout for checking whether the server can be reached. A slower server couldn't be used anyway. */
const REACH_SERVER_TIMEOUT_MS = 10_000;
/** If the server closes the connection again and again, the message about it appears only once in this time. */
const CLOSED_BY_SERVER_TOAST_INTERVAL_MS = 300_000;
const closedByServerText = 'socketErrors.sentAway';

/** Connects to the server, and knows whether it can be reached. `WebsocketService` sends the requests. */
@Injectable()
export abstract class Connection implements OnDestroy {
  protected readonly toasts = inject(ToastService);
  protected readonly platform = inject(PlatformService);
  private readonly hosts = inject(EndpointHostsService);
  private readonly deviceNetwork = inject(NetworkService);
  protected readonly http = inject(HttpClient);

  private readonly state = new BehaviorSubject<ConnectionState>('noWsStart');
  private readonly hasNetwork = new BehaviorSubject(true);
  private readonly isInBackground = new BehaviorSubject(false);
  private readonly isConnecting = new BehaviorSubject(false);

  readonly socketConnected: Observable<ConnectionState> = this.state.pipe(distinctUntilChanged());
  /**
   * Emits when the connection is back after an interruption. Pushes were lost in the meantime, so load the data again.
   * The first connection doesn't count.
   */
  readonly reconnected: Observable<unknown> = this.socketConnected.pipe(
    pairwise(),
    filter(([before, now]) => now === 'isOpenWs' && before !== 'noWsStart'),
  );
  readonly networkConnected: Observable<boolean> = this.hasNetwork.pipe(distinctUntilChanged());
  /** True while the app is in the background. */
  readonly pause: Observable<boolean> = this.isInBackground;

  /** True while the page may be closing. By then, the connection is already closed. */
  protected isPageClosing = false;

  currentClubCode = '';
  protected userAccountId = -1;
  protected userHash = '';
  /** The id of the QR code that this browser shows. The connection waits until another device signs it in. */
  qrId = '';

  private readonly socket = new SocketClient((uuid) => this.endpointOf(uuid), {
    canConnect: () => this.deviceNetwork.isConnected,
    onConnecting: () => this.isConnecting.next(true),
    onOpen: () => this.handleOpened(),
    onMessage: (message) => this.handleMessage(message),
    onDisconnect: (end) => {
      this.handleClosed(end);
      if (end === '501') {
        this.reportClosedByServer();
      }
      // The browser may report that the network is back before it reports the broken connection.
      if (Date.now() - this.lastWakeUpAt < RECENT_WAKE_UP_MS) {
        this.reconnectIfNeeded();
      }
    },
  });
  private connectionCount = 0;
  private shouldBeConnected = false;
  private connectedAt = 0;
  private lastMessageAt = 0;
  private reachabilityValidUntil = 0;
  private lastWakeUpAt = 0;
  private noClosedToastUntil = 0;
  private pendingPing?: Promise<boolean>;
  private finishPing: (alive: boolean) => void = () => undefined;

  constructor() {
    inject(LoaderService).isConnected = () => this.canSendRequests();
    this.deviceNetwork.connected.subscribe((connected) => void this.handleNetworkChange(connected));
    inject(AppStateService).paused.subscribe((paused) => this.handlePause(paused));
    addEventListener('pagehide', () => {
      this.isPageClosing = true;
      this.disconnect();
    });
    addEventListener('pageshow', () => {
      this.isPageClosing = false;
      this.handleWakeUp();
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
  protected abstract get hasNoOpenRequests(): boolean;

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
    this.disconnect();
    this.qrId = qrId;
    this.shouldBeConnected = true;
    this.socket.connect();
  }

  /** Closes the connection until the next sign-in. */
  closeConnection(): void {
    this.shouldBeConnected = false;
    this.disconnect();
  }

  /**
   * Emits whether the server can be reached, now and after every change. If there is no connection, it tries to open
   * one first, and shows the message if that fails. The older app "CORVANE" doesn't need the websocket.
   */
  superConnectCheck(message = '', header = '', app = '', always = false): Observable<boolean> {
    return defer(() => {
      this.reconnectIfNeeded();
      return this.observeStatus(app === 'CORVANE' && !always);
    }).pipe(
      map((status) => status === 'superConnected'),
      distinctUntilChanged(),
      tap((connected) => connected || this.reportOffline(message, header)),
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
    return this.observeStatus(app === 'CORVANE').pipe(
      tap((status) => status !== 'superConnected' && message && this.reportOffline(message, header)),
    );
  }

  /**
   * Whether requests can be sent now. If the connection is missing, it first tries to open one. Without a sign-in, only
   * a network is needed.
   */
  private canSendRequests(): Promise<boolean> {
    if (!this.deviceNetwork.isConnected) return Promise.resolve(false);
    if (!this.shouldBeConnected || this.connected === 'isOpenWs') return Promise.resolve(true);
    this.reconnectIfNeeded();
    const tried = combineLatest([this.state, this.isConnecting]).pipe(
      filter(([state, attempting]) => state === 'isOpenWs' || !attempting),
      map(([state]) => state === 'isOpenWs'),
    );
    return firstValueFrom(merge(tried, timer(CONNECTION_WAIT_MS).pipe(map(() => false))));
  }

  /**
   * Whether the server can be reached. A phone asks the server, at most every 15 seconds. A browser relies on the
   * connection.
   */
  reachServer(force = false): Observable<boolean> {
    if (!this.platform.isNative) return of(true);
    if (Date.now() < this.reachabilityValidUntil && !(force && !this.hasNetwork.value))
      return this.networkConnected;
    this.reachabilityValidUntil = Date.now() + REACHABILITY_CACHE_MS;
    return this.http.head(Environment.webHost, { responseType: 'text' }).pipe(
      timeout(REACH_SERVER_TIMEOUT_MS),
      map(() => true),
      catchError(() => of(false)),
      tap((reachable) => this.hasNetwork.next(reachable)),
    );
  }

  protected sendText(text: string): void {
    this.socket.send(text);
  }

  /** Opens the connection again if it is needed and missing. */
  private reconnectIfNeeded(): void {
    const missing = this.connected !== 'isOpenWs' && !this.isConnecting.value;
    if (this.shouldBeConnected && missing && this.deviceNetwork.isConnected) {
      this.socket.connect();
    }
  }

  /** Called when the device wakes up or changes its network. The connection may then be dead although it seems open. */
  private handleWakeUp(): void {
    this.lastWakeUpAt = Date.now();
    if (this.connected === 'isOpenWs') {
      void this.checkAlive();
    } else {
      this.reconnectIfNeeded();
    }
  }

  /** Sends a ping. If the server doesn't answer, the connection is replaced. */
  protected async checkAlive(): Promise<boolean> {
    const { uuid } = this;
    const alive = await this.pingSocket();
    if (!alive && uuid === this.uuid && this.connected === 'isOpenWs') {
      void this.toasts.presentToast('socketErrors.reconnecting');
      this.socket.replaceConnection('noWs');
    }
    return alive;
  }

  protected get isSilent(): boolean {
    return Date.now() - this.lastMessageAt > MAX_SILENCE_MS;
  }

  /** True while a ping is unanswered. Nothing should be sent then, because the connection may be dead. */
  protected get isWaitingForPing(): boolean {
    return !!this.pendingPing;
  }

  /** When a phone's app is in the background, the connection closes after the last answer. */
  protected closeIfUnusedInBackground(): void {
    if (
      this.shouldBeConnected &&
      this.isInBackground.value &&
      this.platform.isNative &&
      this.hasNoOpenRequests
    ) {
      this.disconnect();
    }
  }

  private pingSocket(): Promise<boolean> {
    if (Date.now() - this.connectedAt < NO_PING_AFTER_CONNECTING_MS) return Promise.resolve(true);
    if (this.pendingPing) return this.pendingPing;

    const ping = new Promise<boolean>((resolve) => {
      const timer = setTimeout(() => this.finishPing(false), PING_TIMEOUT_MS);
      this.finishPing = (alive) => {
        clearTimeout(timer);
        this.pendingPing = undefined;
        resolve(alive);
      };
    });
    this.pendingPing = ping;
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

  private endpointOf(uuid: string): { url: string; protocols: string[] } {
    const { qrId } = this;
    return socketEndpoint(this.websocketHost(), qrId ? '' : this.userHash, {
      ci: String(this.connectionCount++),
      userId: String(qrId ? -1 : this.userAccountId),
      ...(qrId && { qrId }),
      uuid,
    });
  }

  protected websocketHost(): string {
    if (this.hosts.isTarnikApp()) return this.hosts.getTarnikHost();
    if (this.hosts.isTestInstanceApp()) return this.hosts.getTestInstanceHost();
    return Environment.websocketHost;
  }

  private handleOpened(): void {
    this.connectedAt = this.lastMessageAt = Date.now();
    this.hasNetwork.next(true);
    this.state.next('isOpenWs');
    this.isConnecting.next(false);
    if (this.noClosedToastUntil) {
      void this.toasts.dismiss(closedByServerText);
    }
    this.onOpen();
  }

  private handleMessage(message: string | object): void {
    this.lastMessageAt = Date.now();
    this.finishPing(true);
    this.onMessage(message);
  }

  private handleClosed(end: DisconnectReason): void {
    // The connection has already ended, so the ping doesn't have to report this.
    this.finishPing(true);
    this.state.next(this.hasNetwork.value ? end : 'noWs');
    this.isConnecting.next(false);
    this.onLost();
  }

  private reportClosedByServer(): void {
    if (Date.now() < this.noClosedToastUntil) return;
    this.noClosedToastUntil = Date.now() + CLOSED_BY_SERVER_TOAST_INTERVAL_MS;
    const id = closedByServerText;
    void this.toasts.presentToastWithOptions(id, '', undefined, undefined, true, undefined, id);
  }

  private disconnect(): void {
    this.socket.close();
    if (this.isConnecting.value || this.connected === 'isOpenWs') {
      this.handleClosed('noWs');
    }
  }

  private async handleNetworkChange(connected: boolean): Promise<void> {
    this.hasNetwork.next(connected);
    // The browser would send new requests later, when the network is back, and they could overwrite newer changes. So
    // the connection is closed at once.
    if (!connected && this.connected === 'isOpenWs') {
      this.socket.replaceConnection('noWs');
    }
    if (connected && (await firstValueFrom(this.reachServer(true)))) {
      this.handleWakeUp();
    }
  }

  private handlePause(paused: boolean): void {
    this.isInBackground.next(paused);
    if (paused) {
      this.closeIfUnusedInBackground();
    } else {
      this.handleWakeUp();
    }
  }

  private observeStatus(withoutSocket: boolean) {
    // If the first check fails, a connection that opens later shows that the server can be reached after all.
    const reachable = concat(this.reachServer(), this.networkConnected);
    return combineLatest([this.networkConnected, reachable, this.state, this.isConnecting]).pipe(
      filter(([network, , , attempting]) => !network || !attempting),
      map(([network, reachable, state]) => {
        if (!network) return 'noNet' as const;
        return reachable && (withoutSocket || state === 'isOpenWs') ? ('superConnected' as const) : state;
      }),
      distinctUntilChanged(),
    );
  }

  private reportOffline(message: string, header: string): void {
    if (message) {
      void this.toasts.presentToast(message, header || 'socketErrors.defaultOfflineToastHeader');
    } else {
      console.info(
        'Not connected:',
        this.hasNetwork.value ? this.connected : 'no network',
        this.currentClubCode,
      );
    }
  }
}
