import type { Ahead } from './ahead';
import { type FramePart, FrameReader } from './long-frames';

/**
 * A message to the worker that opens a websocket, sends a text or closes the websocket. The text is only sent when the
 * files in `after` have been downloaded. The worker waits for them, because the page is busy while it starts.
 */
export type SocketOrder =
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
  private ahead = globalThis.ahead ?? undefined;
  private worker = this.ahead?.worker ?? startWorker();
  private isProven = false;
  private current?: WorkerSocket;
  private last = 0;

  constructor() {
    const { worker } = this;
    if (!worker) return;
    worker.onmessage = ({ data }: MessageEvent<SocketEvent>) => {
      this.isProven = true;
      this.ahead?.events.push(data);
      if (data.id === this.current?.id) {
        this.current.hear(data);
      }
    };
    worker.onerror = ({ message }) => {
      console.warn('The connection does without its worker', message);
      if (!this.isProven) {
        this.worker = undefined;
      }
      this.current?.hear({ id: this.current.id, code: 0 });
    };
  }

  /** The id for the next connection. */
  nextUuid(): string {
    return this.ahead?.uuid ?? crypto.randomUUID();
  }

  open(url: string, protocols: string[]): Socket {
    const { worker, ahead } = this;
    this.ahead = undefined;
    if (!worker) return new WebSocket(url, protocols) as Socket;

    const isOpened = ahead && !ahead.events.some((event) => 'code' in event) && isFor(ahead, url, protocols);
    if (ahead && !isOpened) {
      worker.postMessage({ id: ahead.order.id });
    }
    const id = isOpened ? ahead.order.id : ++this.last;
    const tell = (order: object) => worker.postMessage({ id, ...order });
    const socket = new WorkerSocket(id, tell);
    this.current = socket;
    if (!isOpened) {
      tell({ url, protocols });
    }
    // The caller has yet to add its listeners.
    else {
      queueMicrotask(() => ahead.events.splice(0).forEach((event) => socket.hear(event)));
    }
    return socket;
  }
}

class WorkerSocket implements Socket {
  readyState: number = 0;
  onopen: Socket['onopen'] = null;
  onmessage: Socket['onmessage'] = null;
  onclose: Socket['onclose'] = null;
  private readonly reader = new FrameReader();

  constructor(
    readonly id: number,
    private readonly tell: (order: object) => void,
  ) {}

  hear(event: SocketEvent): void {
    if ('isOpen' in event) {
      this.readyState = 1;
      this.onopen?.();
    } else if ('code' in event) {
      this.readyState = 3;
      this.onclose?.(event);
    } else {
      const data = 'text' in event ? event.text : this.reader.read(event.part);
      if (data !== undefined) {
        this.onmessage?.({ data });
      }
    }
  }

  send(text: string): void {
    this.tell({ text });
  }

  close(): void {
    this.readyState = 2;
    this.tell({});
  }
}

function isFor({ order }: Ahead, url: string, protocols: string[]): boolean {
  return order.url === url && order.protocols.join() === protocols.join();
}

function startWorker(): Worker | undefined {
  if (typeof Worker === 'undefined') return undefined;
  try {
    return new Worker(new URL('./socket.worker', import.meta.url), { type: 'module', name: 'socket-worker' });
  } catch {
    return undefined;
  }
}
