import { provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { ToastService } from '@app/platform/data/toast.service';
import type { Frame } from '@common/wire/wire';
import { provideTranslateService } from '@ngx-translate/core';
import { vi } from 'vitest';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { WebsocketService } from './websocket.service';

export type ReceivedRequest = Frame & { metadata: { uuid: string }; [field: string]: unknown };

/** A server for tests. It answers each request, and remembers what it received. */
export class FakeServer {
  /** All received requests, except pings. */
  readonly received: ReceivedRequest[] = [];
  /** The requests that were carried out, by their `uuid`. */
  readonly done = new Map<string, ReceivedRequest>();
  readonly addresses: string[] = [];
  socket?: FakeSocket;

  alive = true;
  refuses = false;
  /** The delay of an answer in milliseconds, or undefined if there is none. */
  delay: (asked: ReceivedRequest) => number | undefined = () => 0;
  answer: (asked: ReceivedRequest) => Partial<Frame> = ({ method }) => ({
    responseData: { answerTo: method },
  });

  constructor() {
    const connect = (url: string) => (this.socket = new FakeSocket(this, url));
    vi.stubGlobal('WebSocket', function (url: string) {
      return connect(url);
    });
  }

  receive(socket: FakeSocket, text: string): void {
    if (!this.alive) return;

    const asked = JSON.parse(text) as ReceivedRequest;
    if (asked['ping']) return socket.sendToApp('{"type":"Ping","message":"P"}');

    this.received.push(asked);
    const delay = this.delay(asked);
    this.done.set(asked.metadata.uuid, asked);
    if (delay === undefined) return;

    const { method, club, metadata } = asked;
    setTimeout(
      () => socket.sendToApp({ method: `r_${method}`, club, metadata, ...this.answer(asked) } as Frame),
      delay,
    );
  }

  receivedMethods(): string[] {
    return this.received.map(({ method }) => method);
  }

  closeConnection(code = 1006): void {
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
    setTimeout(() => (server.refuses ? this.closeWithCode(1006) : this.isClosed || this.onopen?.()), 1);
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
export async function connect({ rememberUser = false } = {}) {
  TestBed.resetTestingModule();
  vi.useRealTimers();
  vi.spyOn(console, 'info').mockReturnValue();
  const server = new FakeServer();
  const toasts: string[] = [];
  const toast = async (message: string) => void toasts.push(message);
  const dismiss = async (id: string) => void toasts.push(`gone: ${id}`);
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      provideHttpClientTesting(),
      { provide: ToastService, useValue: { presentToast: toast, presentToastWithOptions: toast, dismiss } },
    ],
  });
  const store = TestBed.inject(StoreWorkerAdapterService);
  await store.initMasterDB(rememberUser);
  vi.useFakeTimers();
  const wss = TestBed.inject(WebsocketService);
  wss.initSocketWithCredentials({ userAccountId: 7, userHash: 'hash' });
  wss.setCurrentClubCode('saltmarsh');
  await vi.advanceTimersByTimeAsync(1);
  return { server, wss, toasts, store };
}
