import { CLOSED_BY_SERVER_CODE } from '@common/wire/connection';
import { type Socket, SocketOpener } from './worker-socket';

/** Why a connection ended: it broke ("noWs"), or the server closed it on purpose ("501"). */
export type SocketEnd = 'noWs' | '501';

export interface SocketListener {
  /** Whether it makes sense to try to connect again now. */
  worthTrying(): boolean;
  connecting(): void;
  opened(): void;
  /** Called with each message: a text, or an object if the message was long. */
  received(message: string | object): void;
  ended(end: SocketEnd): void;
}

/** The delay in milliseconds between two automatic attempts to connect. */
const betweenAttempts = 5000;
/** If a connection lasted at least this many milliseconds, it is replaced without a delay. */
const goodConnection = 1000;
/** The timeout for connecting, in milliseconds. */
const longestAttempt = 10_000;

/** The `readyState` of an open websocket. */
const open = 1;

/** Keeps a websocket open. If the connection breaks, it connects again, until `close()` is called. */
export class SocketClient {
  /** The id of the current connection. */
  uuid = '';
  private readonly opener = new SocketOpener();
  private socket?: Socket;
  private timer?: ReturnType<typeof setTimeout>;
  private openSince = Infinity;

  constructor(
    private readonly address: (uuid: string) => { url: string; protocols: string[] },
    private readonly listener: SocketListener,
  ) {}

  connect(): void {
    this.close();
    this.listener.connecting();
    const uuid = this.opener.nextUuid();
    this.timer = setTimeout(() => this.end('noWs'), longestAttempt);
    const socket = this.open(uuid);
    if (!socket) return;

    this.socket = socket;
    socket.onopen = () => {
      if (socket !== this.socket) return;
      clearTimeout(this.timer);
      this.uuid = uuid;
      this.openSince = Date.now();
      this.listener.opened();
    };
    socket.onmessage = ({ data }) => {
      if (socket === this.socket) {
        this.listener.received(data as string | object);
      }
    };
    socket.onclose = ({ code }) => {
      if (socket === this.socket) {
        this.end(code === CLOSED_BY_SERVER_CODE ? '501' : 'noWs');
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
  end(end: SocketEnd): void {
    const broke = end === 'noWs' && Date.now() - this.openSince >= goodConnection;
    this.close();
    this.tryAgain(broke ? 0 : betweenAttempts);
    this.listener.ended(end);
  }

  /** Closes the connection without calling the listener. */
  close(): void {
    clearTimeout(this.timer);
    const { socket } = this;
    this.socket = undefined;
    this.openSince = Infinity;
    socket?.close();
  }

  /**
   * Opens a websocket. Returns undefined if the browser refuses, for example because of the Content Security Policy.
   */
  private open(uuid: string): Socket | undefined {
    const { url, protocols } = this.address(uuid);
    try {
      return this.opener.open(url, protocols);
    } catch (error) {
      console.warn('No websocket', error);
      return undefined;
    }
  }

  private tryAgain(wait: number): void {
    this.timer = setTimeout(() => {
      if (this.listener.worthTrying()) {
        this.connect();
      } else {
        this.tryAgain(betweenAttempts);
      }
    }, wait);
  }
}
