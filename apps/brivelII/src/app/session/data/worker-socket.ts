import type { EarlyConnection } from './ahead';
import { type FramePart, FrameJoiner } from './long-frames';

/**
 * A message to the worker that opens a websocket, sends a text or closes the websocket. The text is only sent when the
 * files in `after` have been downloaded. The worker waits for them, because the page is busy while it starts.
 */
export type SocketCommand =
  | { id: number; url: string; protocols: string[] }
  | { id: number; text: string; after?: string[] }
  | { id: number };

/** What has happened to a websocket in the worker. */
export type SocketEvent =
  | { id: number; isOpen: true }
  | { id: number; text: string }
  | { id: number; part: FramePart }
  | { id: number; code: number };

/** The parts of a websocket that the app uses. Long messages arrive as parsed objects. */
export interface Socket {
  readonly readyState: number;
  onopen: (() => void) | null;
  onmessage: ((message: { data: unknown }) => void) | null;
  onclose: ((end: { code: number }) => void) | null;
  send(text: string): void;
  close(): void;
}

/**
 * Opens websockets in a worker, so that the screen doesn't freeze while thousands of rows are parsed. If the browser
 * can't start a worker, they are opened on the main thread.
 */
export class SocketOpener {
  private earlyConnection = globalThis.earlyConnection ?? undefined;
  private worker = this.earlyConnection?.worker ?? startWorker();
  private hasWorkerResponded = false;
  private currentSocket?: WorkerSocket;
  private lastSocketId = 0;

  constructor() {
    const { worker } = this;
    if (!worker) return;
    worker.onmessage = ({ data }: MessageEvent<SocketEvent>) => {
      this.hasWorkerResponded = true;
      this.earlyConnection?.events.push(data);
      if (data.id === this.currentSocket?.id) {
        this.currentSocket.handleEvent(data);
      }
    };
    worker.onerror = ({ message }) => {
      console.warn('The connection does without its worker', message);
      if (!this.hasWorkerResponded) {
        this.worker = undefined;
      }
      this.currentSocket?.handleEvent({ id: this.currentSocket.id, code: 0 });
    };
  }

  /** The id for the next connection. */
  nextUuid(): string {
    return this.earlyConnection?.uuid ?? crypto.randomUUID();
  }

  open(url: string, protocols: string[]): Socket {
    const { worker, earlyConnection } = this;
    this.earlyConnection = undefined;
    if (!worker) return new WebSocket(url, protocols) as Socket;

    const isOpened =
      earlyConnection &&
      !earlyConnection.events.some((event) => 'code' in event) &&
      isSameAddress(earlyConnection, url, protocols);
    if (earlyConnection && !isOpened) {
      worker.postMessage({ id: earlyConnection.openCommand.id });
    }
    const id = isOpened ? earlyConnection.openCommand.id : ++this.lastSocketId;
    const tell = (order: object) => worker.postMessage({ id, ...order });
    const socket = new WorkerSocket(id, tell);
    this.currentSocket = socket;
    if (!isOpened) {
      tell({ url, protocols });
    }
    // The caller has yet to add its listeners.
    else {
      queueMicrotask(() => earlyConnection.events.splice(0).forEach((event) => socket.handleEvent(event)));
    }
    return socket;
  }
}

class WorkerSocket implements Socket {
  readyState: number = 0;
  onopen: Socket['onopen'] = null;
  onmessage: Socket['onmessage'] = null;
  onclose: Socket['onclose'] = null;
  private readonly reader = new FrameJoiner();

  constructor(
    readonly id: number,
    private readonly postCommand: (order: object) => void,
  ) {}

  handleEvent(event: SocketEvent): void {
    if ('isOpen' in event) {
      this.readyState = 1;
      this.onopen?.();
    } else if ('code' in event) {
      this.readyState = 3;
      this.onclose?.(event);
    } else {
      const data = 'text' in event ? event.text : this.reader.addPart(event.part);
      if (data !== undefined) {
        this.onmessage?.({ data });
      }
    }
  }

  send(text: string): void {
    this.postCommand({ text });
  }

  close(): void {
    this.readyState = 2;
    this.postCommand({});
  }
}

function isSameAddress({ openCommand }: EarlyConnection, url: string, protocols: string[]): boolean {
  return openCommand.url === url && openCommand.protocols.join() === protocols.join();
}

function startWorker(): Worker | undefined {
  if (typeof Worker === 'undefined') return undefined;
  try {
    return new Worker(new URL('./socket.worker', import.meta.url), { type: 'module', name: 'socket-worker' });
  } catch {
    return undefined;
  }
}
