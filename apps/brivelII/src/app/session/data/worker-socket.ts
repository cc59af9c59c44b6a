import type { EarlyConnection } from './ahead';
import { type FramePart, FrameJoiner } from './long-frames';

/** Files that the worker downloads before it sends a request, because the long reply would delay them. */
export interface FilesToLoad {
  /** The app's own code, and its length. */
  appFile: string;
  appLength: number;
  /** The largest file of home, and its length. */
  largestFile: string;
  largestLength: number;
  otherFiles: string[];
}

/**
 * A message to the worker for websockets. With a `url`, the worker opens a websocket. With a `text`, it sends this text
 * as soon as nearly all of `filesToLoadFirst` has been downloaded. With neither, it closes the websocket.
 */
export type SocketCommand =
  | { id: number; url: string; protocols: string[] }
  | { id: number; text: string; filesToLoadFirst?: FilesToLoad }
  | { id: number };

/**
 * A message from the worker for websockets. It says that a websocket has opened, has received a text or a part of a
 * long one, or was closed with this `code`.
 */
export type SocketEvent =
  | { id: number; isOpen: true }
  | { id: number; text: string }
  | { id: number; part: FramePart }
  | { id: number; code: number };

/** The `code` with which a websocket is closed if its worker fails. */
const WORKER_FAILED_CODE = 0;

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
    if (!this.worker) return;

    this.worker.onmessage = ({ data }: MessageEvent<SocketEvent>) => this.handleWorkerEvent(data);
    this.worker.onerror = ({ message }) => this.handleWorkerError(message);
  }

  private handleWorkerEvent(event: SocketEvent): void {
    this.hasWorkerResponded = true;
    this.earlyConnection?.events.push(event);
    if (event.id === this.currentSocket?.id) {
      this.currentSocket.handleEvent(event);
    }
  }

  private handleWorkerError(message: string): void {
    console.warn('The connection does without its worker', message);
    // If the worker has never responded, the browser can't run it.
    if (!this.hasWorkerResponded) {
      this.worker = undefined;
    }
    if (this.currentSocket) {
      this.currentSocket.handleEvent({ id: this.currentSocket.id, code: WORKER_FAILED_CODE });
    }
  }

  /** The id for the next connection. */
  getNextConnectionId(): string {
    return this.earlyConnection?.uuid ?? crypto.randomUUID();
  }

  /** Opens a websocket. If one was opened with the same address before the app started, it is used. */
  open(url: string, protocols: string[]): Socket {
    const { worker, earlyConnection } = this;
    this.earlyConnection = undefined;
    if (!worker) return new WebSocket(url, protocols) as Socket;

    if (earlyConnection) {
      const isStillOpen = !earlyConnection.events.some((event) => 'code' in event);
      const canContinue = isStillOpen && isSameAddress(earlyConnection, url, protocols);
      if (canContinue) return this.continueEarlyConnection(worker, earlyConnection);
      closeEarlyConnection(worker, earlyConnection);
    }
    return this.openNewSocket(worker, url, protocols);
  }

  private openNewSocket(worker: Worker, url: string, protocols: string[]): Socket {
    this.lastSocketId++;
    const socket = this.createSocket(worker, this.lastSocketId);
    socket.postCommand({ url, protocols });
    return socket;
  }

  private continueEarlyConnection(worker: Worker, { openCommand, events }: EarlyConnection): Socket {
    const socket = this.createSocket(worker, openCommand.id);
    // The events are passed on a moment later, when the caller has added its listeners to the socket.
    queueMicrotask(() => {
      for (const event of events.splice(0)) {
        socket.handleEvent(event);
      }
    });
    return socket;
  }

  private createSocket(worker: Worker, id: number): WorkerSocket {
    const socket = new WorkerSocket(id, (command) => worker.postMessage({ id, ...command }));
    this.currentSocket = socket;
    return socket;
  }
}

/** A websocket in the worker. It can be used like one of the browser. */
class WorkerSocket implements Socket {
  readyState: number = WebSocket.CONNECTING;
  onopen: Socket['onopen'] = null;
  onmessage: Socket['onmessage'] = null;
  onclose: Socket['onclose'] = null;
  private readonly frameJoiner = new FrameJoiner();

  constructor(
    readonly id: number,
    readonly postCommand: (command: object) => void,
  ) {}

  handleEvent(event: SocketEvent): void {
    if ('isOpen' in event) {
      this.readyState = WebSocket.OPEN;
      this.onopen?.();
    } else if ('code' in event) {
      this.readyState = WebSocket.CLOSED;
      this.onclose?.(event);
    } else if ('text' in event) {
      this.onmessage?.({ data: event.text });
    } else {
      this.handleFramePart(event.part);
    }
  }

  private handleFramePart(part: FramePart): void {
    const frame = this.frameJoiner.addPart(part);
    if (frame) {
      this.onmessage?.({ data: frame });
    }
  }

  send(text: string): void {
    this.postCommand({ text });
  }

  close(): void {
    this.readyState = WebSocket.CLOSING;
    const closeCommand = {};
    this.postCommand(closeCommand);
  }
}

function closeEarlyConnection(worker: Worker, { openCommand }: EarlyConnection): void {
  const closeCommand: SocketCommand = { id: openCommand.id };
  worker.postMessage(closeCommand);
}

function isSameAddress({ openCommand }: EarlyConnection, url: string, protocols: string[]): boolean {
  return openCommand.url === url && openCommand.protocols.join() === protocols.join();
}

/** Starts the worker for the websockets. Returns undefined if the browser can't. */
function startWorker(): Worker | undefined {
  if (typeof Worker === 'undefined') return undefined;
  try {
    return new Worker(new URL('./socket.worker', import.meta.url), { type: 'module', name: 'socket-worker' });
  } catch {
    return undefined;
  }
}
