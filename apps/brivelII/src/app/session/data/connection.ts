import { HttpClient } from '@angular/common/http';
import { inject, Service, type OnDestroy } from '@angular/core';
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

/**
 * The state of the connection. It is "noWsStart" before the app has ever connected, "isOpenWs" while it is open, "noWs"
 * after it broke, and "501" after the server has closed it on purpose.
 */
export type ConnectionState = 'noWsStart' | 'isOpenWs' | DisconnectReason;

/** For this long after connecting, no ping is needed, because the connection certainly works. */
const NO_PING_AFTER_CONNECTING_MS = 10_000;
const PING_TIMEOUT_MS = 5000;
const RECENT_WAKE_UP_MS = 1000;
const MAX_SILENCE_MS = MINUTE_MS;
const REACHABILITY_CACHE_MS = 15_000;
/** How long the app waits for a connection at most before it tells the person that there is none. */
const CONNECTION_WAIT_MS = 4000;
/** The timeout for checking whether the server can be reached. A slower server couldn't be used anyway. */
const REACH_SERVER_TIMEOUT_MS = 10_000;
/**
 * If the server closes the connection again and again, the person gets a message about it at most once in this time.
 */
const CLOSED_BY_SERVER_TOAST_INTERVAL_MS = 300_000;
const closedByServerText = 'socketErrors.sentAway';
/** The older app, which needs no websocket. */
const APP_WITHOUT_WEBSOCKET = 'CORVANE';
/** The status that says that the server can be reached. */
const REACHABLE = 'superConnected';

/** Connects to the server, and knows whether it can be reached. `WebsocketService` sends the requests. */
@Service({ autoProvided: false })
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
   * Emits when the connection is open again after an interruption. Messages from the server were lost in the meantime,
   * so load the data again. This doesn't emit for the first connection.
   */
  readonly reconnected: Observable<unknown> = this.socketConnected.pipe(
    pairwise(),
    filter(([previousState, state]) => state === 'isOpenWs' && previousState !== 'noWsStart'),
  );
  readonly networkConnected: Observable<boolean> = this.hasNetwork.pipe(distinctUntilChanged());
  /** True while the app is in the background. */
  readonly pause: Observable<boolean> = this.isInBackground;

  /** True while the page may be closing. The websocket is closed then, so requests are sent by HTTP. */
  protected isPageClosing = false;

  currentClubCode = '';
  protected userAccountId = -1;
  protected userHash = '';
  /** The id of the QR code that this browser shows. A phone that scans it signs in this browser. */
  qrId = '';

  private readonly socket = new SocketClient((uuid) => this.endpointOf(uuid), {
    canConnect: () => this.deviceNetwork.isConnected,
    onConnecting: () => this.isConnecting.next(true),
    onOpen: () => this.handleOpened(),
    onMessage: (message) => this.handleMessage(message),
    onDisconnect: (reason) => this.handleDisconnect(reason),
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
  /** Called when the connection is lost. The server won't answer over this connection any more. */
  protected abstract onLost(): void;
  protected abstract get hasNoOpenRequests(): boolean;

  get connected(): ConnectionState {
    return this.state.value;
  }

  /**
   * The id of this connection. If the server sends a message to all members because of a request from this app, the
   * message has this id as `originUuid`.
   */
  get uuid(): string {
    return this.socket.uuid;
  }

  initSocketWithCredentials(credentials: Pick<LoginDetails, 'userAccountId' | 'userHash'>): void {
    this.userAccountId = credentials.userAccountId;
    this.userHash = credentials.userHash;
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
   * Opens the connection. With a `qrId`, nobody is signed in yet: the browser shows this QR code, and waits until
   * somebody scans it with their phone.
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
   * Emits whether the server can be reached, now and after every change. If there is no connection, it first tries to
   * open one. If this fails, it shows `message`. The older app "CORVANE" needs no websocket, unless `always` is true.
   */
  superConnectCheck(message = '', header = '', app = '', always = false): Observable<boolean> {
    const needsWebsocket = app !== APP_WITHOUT_WEBSOCKET || always;
    const status = defer(() => {
      this.reconnectIfNeeded();
      return this.observeStatus(needsWebsocket);
    });
    return status.pipe(
      map((state) => state === REACHABLE),
      distinctUntilChanged(),
      tap((isReachable) => {
        if (!isReachable) {
          this.reportOffline(message, header);
        }
      }),
    );
  }

  /**
   * Emits the state of the connection, now and after every change: "superConnected" if the server can be reached,
   * "noNet" without a network, or else the state of the websocket.
   */
  offlineConnectCheck(
    message = '',
    header = '',
    app = '',
  ): Observable<ConnectionState | 'noNet' | 'superConnected'> {
    const needsWebsocket = app !== APP_WITHOUT_WEBSOCKET;
    return this.observeStatus(needsWebsocket).pipe(
      tap((status) => {
        const isReachable = status === REACHABLE;
        if (!isReachable && message) {
          this.reportOffline(message, header);
        }
      }),
    );
  }

  /**
   * Whether requests can be sent now. If the connection is missing, the app first tries to open it. While nobody is
   * signed in, a network is enough.
   */
  private canSendRequests(): Promise<boolean> {
    if (!this.deviceNetwork.isConnected) return Promise.resolve(false);
    if (!this.shouldBeConnected || this.connected === 'isOpenWs') return Promise.resolve(true);

    this.reconnectIfNeeded();
    const connectionResult = combineLatest([this.state, this.isConnecting]).pipe(
      filter(([state, isConnecting]) => state === 'isOpenWs' || !isConnecting),
      map(([state]) => state === 'isOpenWs'),
    );
    const timeoutResult = timer(CONNECTION_WAIT_MS).pipe(map(() => false));
    return firstValueFrom(merge(connectionResult, timeoutResult));
  }

  /**
   * Emits whether the server can be reached. On a phone, the app asks the server, but not again within 15 seconds. In a
   * browser, it doesn't ask and emits true, because the state of the websocket says enough.
   */
  reachServer(force = false): Observable<boolean> {
    if (!this.platform.isNative) return of(true);

    const isResultRecent = Date.now() < this.reachabilityValidUntil;
    const mustCheckAgain = force && !this.hasNetwork.value;
    if (isResultRecent && !mustCheckAgain) return this.networkConnected;

    this.reachabilityValidUntil = Date.now() + REACHABILITY_CACHE_MS;
    return this.http.head(Environment.webHost, { responseType: 'text' }).pipe(
      timeout(REACH_SERVER_TIMEOUT_MS),
      map(() => true),
      catchError(() => of(false)),
      tap((isReachable) => this.hasNetwork.next(isReachable)),
    );
  }

  protected sendText(text: string): void {
    this.socket.send(text);
  }

  private reconnectIfNeeded(): void {
    const isMissing = this.connected !== 'isOpenWs' && !this.isConnecting.value;
    if (this.shouldBeConnected && isMissing && this.deviceNetwork.isConnected) {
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

  /** Sends a ping and returns whether the server has answered. If it hasn't, the connection is replaced. */
  protected async checkAlive(): Promise<boolean> {
    const { uuid } = this;
    const isAlive = await this.pingSocket();
    const isSameConnection = uuid === this.uuid && this.connected === 'isOpenWs';
    if (!isAlive && isSameConnection) {
      void this.toasts.presentToast('socketErrors.reconnecting');
      this.socket.replaceConnection('noWs');
    }
    return isAlive;
  }

  /** True if the server hasn't sent anything for so long that the connection may be dead. */
  protected get isSilent(): boolean {
    return Date.now() - this.lastMessageAt > MAX_SILENCE_MS;
  }

  /** True while the answer to a ping is missing. The connection may be dead then, so no requests are sent. */
  protected get isWaitingForPing(): boolean {
    return !!this.pendingPing;
  }

  /** While the app is in the background of a phone, the connection closes as soon as all requests are answered. */
  protected closeIfUnusedInBackground(): void {
    const isPhoneInBackground = this.isInBackground.value && this.platform.isNative;
    if (this.shouldBeConnected && isPhoneInBackground && this.hasNoOpenRequests) {
      this.disconnect();
    }
  }

  /** Sends a ping. Resolves to true when the server sends anything, or to false after the timeout. */
  private pingSocket(): Promise<boolean> {
    const hasJustConnected = Date.now() - this.connectedAt < NO_PING_AFTER_CONNECTING_MS;
    if (hasJustConnected) return Promise.resolve(true);
    if (this.pendingPing) return this.pendingPing;

    const ping = new Promise<boolean>((resolve) => {
      const timer = setTimeout(() => this.finishPing(false), PING_TIMEOUT_MS);
      this.finishPing = (isAlive) => {
        clearTimeout(timer);
        this.pendingPing = undefined;
        resolve(isAlive);
      };
    });
    this.pendingPing = ping;
    this.socket.send(this.pingFrame());
    return ping;
  }

  /** Called when the connection is closed. The ping then mustn't report that it is dead. */
  private cancelPing(): void {
    const isAlive = true;
    this.finishPing(isAlive);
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

  /** The address for a new connection with this id. */
  private endpointOf(uuid: string): { url: string; protocols: string[] } {
    const host = this.websocketHost();
    const connectionNumber = this.connectionCount;
    this.connectionCount++;
    const { qrId, userHash } = this;
    const isSignedOut = !!qrId;
    if (isSignedOut) return socketEndpoint(host, '', { connectionNumber, userId: '-1', qrId, uuid });

    const userId = String(this.userAccountId);
    return socketEndpoint(host, userHash, { connectionNumber, userId, uuid });
  }

  protected websocketHost(): string {
    if (this.hosts.isTarnikApp()) return this.hosts.getTarnikHost();
    if (this.hosts.isTestInstanceApp()) return this.hosts.getTestInstanceHost();
    return Environment.websocketHost;
  }

  private handleOpened(): void {
    const now = Date.now();
    this.connectedAt = now;
    this.lastMessageAt = now;
    this.hasNetwork.next(true);
    this.state.next('isOpenWs');
    this.isConnecting.next(false);
    const wasClosedByServer = this.noClosedToastUntil > 0;
    if (wasClosedByServer) {
      void this.toasts.dismiss(closedByServerText);
    }
    this.onOpen();
  }

  private handleMessage(message: string | object): void {
    this.lastMessageAt = Date.now();
    const isAlive = true;
    this.finishPing(isAlive);
    this.onMessage(message);
  }

  private handleDisconnect(reason: DisconnectReason): void {
    this.handleClosed(reason);
    const isClosedByServer = reason === '501';
    if (isClosedByServer) {
      this.reportClosedByServer();
    }
    // The browser may report a new network before it reports that the old connection is broken. In this case, the app
    // connects again now.
    const hasJustWokenUp = Date.now() - this.lastWakeUpAt < RECENT_WAKE_UP_MS;
    if (hasJustWokenUp) {
      this.reconnectIfNeeded();
    }
  }

  private handleClosed(reason: DisconnectReason): void {
    this.cancelPing();
    this.state.next(this.hasNetwork.value ? reason : 'noWs');
    this.isConnecting.next(false);
    this.onLost();
  }

  private reportClosedByServer(): void {
    if (Date.now() < this.noClosedToastUntil) return;

    this.noClosedToastUntil = Date.now() + CLOSED_BY_SERVER_TOAST_INTERVAL_MS;
    // The text is also the id with which `handleOpened()` closes the message.
    void this.toasts.presentError(closedByServerText, closedByServerText);
  }

  private disconnect(): void {
    this.socket.close();
    const wasInUse = this.isConnecting.value || this.connected === 'isOpenWs';
    if (wasInUse) {
      this.handleClosed('noWs');
    }
  }

  private async handleNetworkChange(hasNetwork: boolean): Promise<void> {
    this.hasNetwork.next(hasNetwork);
    if (!hasNetwork) {
      this.closeBrokenConnection();
      return;
    }

    const force = true;
    const isReachable = await firstValueFrom(this.reachServer(force));
    if (isReachable) {
      this.handleWakeUp();
    }
  }

  /**
   * Closes the connection at once when the network is lost. Otherwise the browser would hold new requests back until
   * the network returns, and they could then overwrite newer changes.
   */
  private closeBrokenConnection(): void {
    if (this.connected === 'isOpenWs') {
      this.socket.replaceConnection('noWs');
    }
  }

  private handlePause(isPaused: boolean): void {
    this.isInBackground.next(isPaused);
    if (isPaused) {
      this.closeIfUnusedInBackground();
    } else {
      this.handleWakeUp();
    }
  }

  private observeStatus(needsWebsocket: boolean): Observable<ConnectionState | 'noNet' | 'superConnected'> {
    // If the first check fails, but a connection opens later, the server can be reached after all.
    const isReachable = concat(this.reachServer(), this.networkConnected);
    return combineLatest([this.networkConnected, isReachable, this.state, this.isConnecting]).pipe(
      filter(([hasNetwork, , , isConnecting]) => !hasNetwork || !isConnecting),
      map(([hasNetwork, canReachServer, state]) => {
        if (!hasNetwork) return 'noNet';

        const hasConnection = state === 'isOpenWs' || !needsWebsocket;
        return canReachServer && hasConnection ? REACHABLE : state;
      }),
      distinctUntilChanged(),
    );
  }

  /** Shows the message, or only logs the state of the connection if there is none. */
  private reportOffline(message: string, header: string): void {
    if (message) {
      void this.toasts.presentToast(message, header || 'socketErrors.defaultOfflineToastHeader');
      return;
    }
    const state = this.hasNetwork.value ? this.connected : 'no network';
    console.info('Not connected:', state, this.currentClubCode);
  }
}
