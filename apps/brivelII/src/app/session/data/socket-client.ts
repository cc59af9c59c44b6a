import { CLOSED_BY_SERVER_CODE } from '@common/wire/connection';
import { type Socket, SocketOpener } from './worker-socket';

/** How a connection ended: it broke, or the server sent us away. */
export type SocketEnd = 'noWs' | '501';

export interface SocketListener {
  /** Whether an attempt that nobody asked for makes sense now. */
  worthTrying(): boolean;
  connecting(): void;
  opened(): void;
  /** What was long comes as the record that it was. */
  received(message: string | object): void;
  ended(end: SocketEnd): void;
}

/** Milliseconds between two attempts to connect that nobody asked for. */
const betweenAttempts = 5000;
/** A connection that lasted this long is replaced at once. */
const goodConnection = 1000;
/** After which an attempt has failed. */
const longestAttempt = 10_000;

/** The state of a websocket that takes what is sent. */
const open = 1;

/** Keeps one websocket open, with a new one whenever it breaks, until it is closed on purpose. */
export class SocketClient {
  /** Names the present connection. */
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

  /** What a closing connection can't take any more is sent again on the next one. */
  send(text: string): void {
    const { socket } = this;
    if (socket && !(socket.readyState > open)) {
      socket.send(text);
    }
  }

  /** Gives the connection up for lost and tries for a new one. */
  end(end: SocketEnd): void {
    const broke = end === 'noWs' && Date.now() - this.openSince >= goodConnection;
    this.close();
    this.tryAgain(broke ? 0 : betweenAttempts);
    this.listener.ended(end);
  }

  /** Closes it without a word to the listener. */
  close(): void {
    clearTimeout(this.timer);
    const { socket } = this;
    this.socket = undefined;
    this.openSince = Infinity;
    socket?.close();
  }

  /** Nothing when the browser doesn't even try, as for an address that the page's policy forbids. */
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
