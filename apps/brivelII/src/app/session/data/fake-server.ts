import { provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { ToastService } from '@app/platform/data/toast.service';
import type { Frame } from '@common/wire/wire';
import { provideTranslateService } from '@ngx-translate/core';
import { vi } from 'vitest';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { WebsocketService } from './websocket.service';

export type ReceivedRequest = Frame & { metadata: { uuid: string }; [field: string]: unknown };

/** The code with which a websocket closes if the connection breaks. */
const BROKEN_CONNECTION_CODE = 1006;

/** A server for tests. It answers each request, and remembers what it received. */
export class FakeServer {
  /** All received requests, except pings. */
  readonly received: ReceivedRequest[] = [];
  /** The requests that were carried out, by their `uuid`. */
  readonly done = new Map<string, ReceivedRequest>();
  /** The address of each connection that the app has tried to open. */
  readonly addresses: string[] = [];
  socket?: FakeSocket;

  /** If this is false, the server ignores everything, as if the connection were dead. */
  alive = true;
  /** If this is true, new connections break at once. */
  refuses = false;
  /** Returns after how many milliseconds a request is answered, or undefined if it never is. */
  delay: (request: ReceivedRequest) => number | undefined = () => 0;
  answer: (request: ReceivedRequest) => Partial<Frame> = ({ method }) => ({
    responseData: { answerTo: method },
  });

  constructor() {
    const openSocket = (url: string) => {
      this.socket = new FakeSocket(this, url);
      return this.socket;
    };
    vi.stubGlobal('WebSocket', function (url: string) {
      return openSocket(url);
    });
  }

  receive(socket: FakeSocket, text: string): void {
    if (!this.alive) return;

    const request = JSON.parse(text) as ReceivedRequest;
    if (request['ping']) {
      socket.sendToApp('{"type":"Ping","message":"P"}');
      return;
    }

    this.received.push(request);
    const delay = this.delay(request);
    this.done.set(request.metadata.uuid, request);
    if (delay !== undefined) {
      setTimeout(() => this.sendAnswer(socket, request), delay);
    }
  }

  private sendAnswer(socket: FakeSocket, request: ReceivedRequest): void {
    const { method, club, metadata } = request;
    socket.sendToApp({ method: `r_${method}`, club, metadata, ...this.answer(request) });
  }

  receivedMethods(): string[] {
    return this.received.map(({ method }) => method);
  }

  closeConnection(code = BROKEN_CONNECTION_CODE): void {
    this.socket?.closeWithCode(code);
  }
}

class FakeSocket {
  onopen?: () => void;
  onmessage?: (message: { data: string }) => void;
  onclose?: (end: { code: number }) => void;
  private isClosed = false;

  constructor(
    private readonly server: FakeServer,
    url: string,
  ) {
    server.addresses.push(url);
    setTimeout(() => this.open(), 1);
  }

  private open(): void {
    if (this.server.refuses) {
      this.closeWithCode(BROKEN_CONNECTION_CODE);
    } else if (!this.isClosed) {
      this.onopen?.();
    }
  }

  send(text: string): void {
    if (!this.isClosed) {
      this.server.receive(this, text);
    }
  }

  sendToApp(frame: Partial<Frame> | string): void {
    const data = typeof frame === 'string' ? frame : JSON.stringify(frame);
    if (!this.isClosed) {
      this.onmessage?.({ data });
    }
  }

  closeWithCode(code: number): void {
    if (this.isClosed) return;

    this.isClosed = true;
    this.onclose?.({ code });
  }

  close(): void {
    this.isClosed = true;
  }
}

/** Starts the app with a signed-in person and a fake clock. */
export async function startConnectedApp({ rememberUser = false } = {}) {
  TestBed.resetTestingModule();
  vi.useRealTimers();
  vi.spyOn(console, 'info').mockReturnValue();
  const server = new FakeServer();
  const toasts = provideFakeToasts();
  const store = TestBed.inject(StoreWorkerAdapterService);
  await store.initMasterDB(rememberUser);
  vi.useFakeTimers();
  const socket = TestBed.inject(WebsocketService);
  socket.initSocketWithCredentials({ userAccountId: 7, userHash: 'hash' });
  socket.setCurrentClubCode('saltmarsh');
  await vi.advanceTimersByTimeAsync(1);
  return { server, socket, toasts, store };
}

/** Replaces the service for toasts. Returns a list that gets each message, and "gone: …" for each that is removed. */
function provideFakeToasts(): string[] {
  const toasts: string[] = [];
  const presentToast = async (message: string) => void toasts.push(message);
  const dismiss = async (id: string) => void toasts.push(`gone: ${id}`);
  const presentError = (_id: string, message: string) => presentToast(message);
  const toastService = { presentToast, presentToastWithOptions: presentToast, presentError, dismiss };
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      provideHttpClientTesting(),
      { provide: ToastService, useValue: toastService },
    ],
  });
  return toasts;
}
