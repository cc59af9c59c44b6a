import { CLOSED_BY_SERVER_CODE } from '@common/wire/connection';
import { type Socket, SocketOpener } from './worker-socket';

/** Why a connection ended: it broke ("noWs"), or the server closed it on purpose ("501"). */
export type DisconnectReason = 'noWs' | '501';

export interface SocketListener {
  /** Whether it makes sense to try to connect again now. */
  canConnect(): boolean;
  onConnecting(): void;
  onOpen(): void;
  /** Called with each message: a text, or an object if the message was long. */
  onMessage(message: string | object): void;
  onDisconnect(end: DisconnectReason): void;
}

/** The delay in milliseconds between two automatic attempts to connect. */
const RECONNECT_DELAY_MS = 5000;
/** If a connection lasted at least this many milliseconds, it is replaced without a delay. */
const STABLE_CONNECTION_MS = 1000;
/** The timeout for connecting, in milliseconds. */
const CONNECT_TIMEOUT_MS = 10_000;

/** The `readyState` of an open websocket. */
const open = 1;

/** Keeps a websocket open. If the connection breaks, it connects again, until `close()` is called. */
export class SocketClient {
  /** The id of the current connection. */
  uuid = '';
  private readonly opener = new SocketOpener();
  private socket?: Socket;
  private timer?: ReturnType<typeof setTimeout>;
  private openedAt = Infinity;

  constructor(
    private readonly endpointOf: (uuid: string) => { url: string; protocols: string[] },
    private readonly listener: SocketListener,
  ) {}

  connect(): void {
    this.close();
    this.listener.onConnecting();
    const uuid = this.opener.nextUuid();
    this.timer = setTimeout(() => this.replaceConnection('noWs'), CONNECT_TIMEOUT_MS);
    const socket = this.openSocket(uuid);
    if (!socket) return;

    this.socket = socket;
    socket.onopen = () => {
      if (socket !== this.socket) return;
      clearTimeout(this.timer);
      this.uuid = uuid;
      this.openedAt = Date.now();
      this.listener.onOpen();
    };
    socket.onmessage = ({ data }) => {
      if (socket === this.socket) {
        this.listener.onMessage(data as string | object);
      }
    };
    socket.onclose = ({ code }) => {
      if (socket === this.socket) {
        this.replaceConnection(code === CLOSED_BY_SERVER_CODE ? '501' : 'noWs');
      }
    };
  }

  /**
   * Sends a text. If the connection is closing, the text is dropped, because the queue sends it again with the next
   * one.
   */
  send(text: string): void {
    const { socket } = this;
    if (socket && !(socket.readyState > open)) {
      socket.send(text);
    }
  }

  /** Gives up the current connection and opens a new one. */
  replaceConnection(end: DisconnectReason): void {
    const broke = end === 'noWs' && Date.now() - this.openedAt >= STABLE_CONNECTION_MS;
    this.close();
    this.reconnectAfter(broke ? 0 : RECONNECT_DELAY_MS);
    this.listener.onDisconnect(end);
  }

  /** Closes the connection without calling the listener. */
  close(): void {
    clearTimeout(this.timer);
    const { socket } = this;
    this.socket = undefined;
    this.openedAt = Infinity;
    socket?.close();
  }

  /**
   * Opens a websocket. Returns undefined if the browser refuses, for example because of the Content Security Policy.
   */
  private openSocket(uuid: string): Socket | undefined {
    const { url, protocols } = this.endpointOf(uuid);
    try {
      return this.opener.open(url, protocols);
    } catch (error) {
      console.warn('No websocket', error);
      return undefined;
    }
  }

  private reconnectAfter(wait: number): void {
    this.timer = setTimeout(() => {
      if (this.listener.canConnect()) {
        this.connect();
      } else {
        this.reconnectAfter(RECONNECT_DELAY_MS);
      }
    }, wait);
  }
}
