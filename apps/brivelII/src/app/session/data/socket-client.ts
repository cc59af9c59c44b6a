import { CLOSED_BY_SERVER_CODE } from '@common/wire/connection';
import { type Socket, SocketOpener } from './worker-socket';

/** Why a connection ended: it broke ("noWs"), or the server closed it on purpose ("501"). */
export type DisconnectReason = 'noWs' | '501';

export interface SocketListener {
  /** Whether it makes sense to try to connect now. */
  canConnect(): boolean;
  onConnecting(): void;
  onOpen(): void;
  /** Called with each message: a text, or an object if the message was long. */
  onMessage(message: string | object): void;
  onDisconnect(reason: DisconnectReason): void;
}

const RECONNECT_DELAY_MS = 5000;
/** If a connection lasted at least this long, the app connects again without a delay. */
const STABLE_CONNECTION_MS = 1000;
const CONNECT_TIMEOUT_MS = 10_000;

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
    const uuid = this.opener.getNextConnectionId();
    this.timer = setTimeout(() => this.replaceConnection('noWs'), CONNECT_TIMEOUT_MS);
    this.socket = this.openSocket(uuid);
    if (this.socket) {
      this.addListeners(this.socket, uuid);
    }
  }

  private addListeners(socket: Socket, uuid: string): void {
    // A socket that was replaced may still send events. They are ignored.
    const isCurrent = () => socket === this.socket;
    socket.onopen = () => {
      if (isCurrent()) {
        this.handleOpen(uuid);
      }
    };
    socket.onmessage = ({ data }) => {
      if (isCurrent()) {
        this.listener.onMessage(data as string | object);
      }
    };
    socket.onclose = ({ code }) => {
      if (isCurrent()) {
        const isClosedByServer = code === CLOSED_BY_SERVER_CODE;
        this.replaceConnection(isClosedByServer ? '501' : 'noWs');
      }
    };
  }

  private handleOpen(uuid: string): void {
    clearTimeout(this.timer);
    this.uuid = uuid;
    this.openedAt = Date.now();
    this.listener.onOpen();
  }

  /**
   * Sends a text. If the connection is closing, the text is dropped, because the request queue sends it again over the
   * next connection.
   */
  send(text: string): void {
    const { socket } = this;
    const isClosing = !!socket && socket.readyState > WebSocket.OPEN;
    if (!isClosing) {
      socket?.send(text);
    }
  }

  /** Closes the current connection, and opens a new one after a delay. */
  replaceConnection(reason: DisconnectReason): void {
    const wasStable = Date.now() - this.openedAt >= STABLE_CONNECTION_MS;
    const canReconnectAtOnce = reason === 'noWs' && wasStable;
    this.close();
    this.reconnectAfter(canReconnectAtOnce ? 0 : RECONNECT_DELAY_MS);
    this.listener.onDisconnect(reason);
  }

  /** Closes the connection without calling the listener. */
  close(): void {
    const { socket } = this;
    clearTimeout(this.timer);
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

  private reconnectAfter(delay: number): void {
    this.timer = setTimeout(() => {
      if (this.listener.canConnect()) {
        this.connect();
      } else {
        this.reconnectAfter(RECONNECT_DELAY_MS);
      }
    }, delay);
  }
}
