import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { BehaviorSubject, filter, firstValueFrom } from 'rxjs';
import { answerTimeoutOf, type PersistedRequest, type SocketRequest } from './request-queue';
import { StoreCollection } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

const collectionName = StoreCollection.PERSISTED_WEB_SOCKETS;

/**
 * Stores requests on the device until the server has answered, even if the app is closed. They are sent one at a time,
 * the oldest first.
 */
@Injectable({ providedIn: 'root' })
export class PersistedQueue {
  private readonly store = inject(StoreWorkerAdapterService);
  readonly requests = new BehaviorSubject<PersistedRequest[]>([]);

  /** Undefined while there is no connection. */
  private send?: (request: SocketRequest) => void;
  private userAccountId = -1;
  private currentRequest?: { uuid: string; timer: ReturnType<typeof setTimeout>; sent: boolean };
  /** The ids of answered requests. The database may still return them while they are being removed. */
  private readonly answeredIds = new Set<string>();
  private sessionNumber = 0;
  private wasConnected = false;

  constructor() {
    this.store.observeRows(collectionName).subscribe((rows = []) => {
      this.forgetCurrentRequest();
      this.publishRequests(rows);
    });
  }

  /** The request that was sent and hasn't been answered yet. */
  get inFlight(): PersistedRequest | undefined {
    return this.currentRequest?.sent ? this.find(this.currentRequest.uuid) : undefined;
  }

  async add(wsSendData: SocketRequest, userAccountId: number): Promise<void> {
    const { uuid } = wsSendData.metadata;
    const row = { wsSendData, time: Date.now(), running: -1, uuid, userAccountId, runNumber: 0 };
    await this.restore([row]);
  }

  /** Adds requests that were taken out of the database before it was deleted. */
  async restore(rows: PersistedRequest[]): Promise<void> {
    const { sessionNumber } = this;
    await firstValueFrom(this.store.isLoaded.pipe(filter(Boolean)));
    if (sessionNumber !== this.sessionNumber) return;

    const stored = await this.store.upsert({ collectionName, row: rows });
    // If the database can't store a request, it stays in memory while the app is open.
    const isStored = (row: PersistedRequest) => stored.some(({ uuid }) => uuid === row.uuid);
    this.publishRequests([...stored, ...[...this.requests.value, ...rows].filter((row) => !isStored(row))]);
  }

  /** Called when the session changes. Requests that still wait for the previous session's database are dropped. */
  startNewSession(): void {
    this.sessionNumber++;
  }

  /** Called when the connection opens. The oldest request is sent after its delay. */
  startSending(userAccountId: number, send: (request: SocketRequest) => void): void {
    this.userAccountId = userAccountId;
    this.send = send;
    this.scheduleOldestRequest();
    if (this.wasConnected) {
      this.addRequestsOfOtherTabs().catch(() => undefined);
    }
    this.wasConnected = true;
  }

  /**
   * Adds the requests of other tabs, which may be closed by now. If two tabs send the same request, the server does it
   * only once.
   */
  async addRequestsOfOtherTabs(): Promise<void> {
    const rows = await this.store.getRowsOfAllTabs(collectionName);
    const others = rows.filter(({ uuid }) => !this.find(uuid));
    if (others.length) {
      this.publishRequests([...this.requests.value, ...others]);
    }
  }

  /** Called when the connection is lost. Nothing is sent until the next one opens. */
  stopSending(): void {
    this.send = undefined;
    this.forgetCurrentRequest();
  }

  /** Removes answered requests, even if the server refused them. */
  async removeAnswered(uuids: string[]): Promise<void> {
    if (this.currentRequest && uuids.includes(this.currentRequest.uuid)) {
      this.forgetCurrentRequest();
    }
    for (const uuid of uuids) {
      this.answeredIds.add(uuid);
    }
    await this.store.removeRows(collectionName, uuids);
    this.publishRequests(this.requests.value);
  }

  find(uuid?: string): PersistedRequest | undefined {
    return this.requests.value.find((row) => row.uuid === uuid);
  }

  private publishRequests(rows: PersistedRequest[]): void {
    this.requests.next(rows.filter(({ uuid }) => !this.answeredIds.has(uuid)));
    this.scheduleOldestRequest();
  }

  private scheduleOldestRequest(): void {
    const [first, ...others] = this.requests.value.filter((row) => row.userAccountId === this.userAccountId);
    if (!first || !this.send || this.currentRequest) return;
    const { uuid, runNumber } = others.reduce(
      (oldest, row) => (row.time < oldest.time ? row : oldest),
      first,
    );
    const timer = setTimeout(() => this.sendRequest(uuid), runNumber * 1000 * Environment.SOCKET_BACK_OFF);
    this.currentRequest = { uuid, timer, sent: false };
  }

  private sendRequest(uuid: string): void {
    const row = this.find(uuid);
    if (!row) {
      this.forgetCurrentRequest();
      return this.scheduleOldestRequest();
    }

    const sent = { ...row, runNumber: row.runNumber + 1, running: Date.now() };
    this.requests.next(this.requests.value.map((other) => (other === row ? sent : other)));
    const timer = setTimeout(() => {
      this.forgetCurrentRequest();
      this.scheduleOldestRequest();
    }, answerTimeoutOf(row.wsSendData.method));
    this.currentRequest = { uuid, timer, sent: true };
    void this.store.updateStore({ collectionName, row: sent });
    const metadata = { uuid, waited: Date.now() - row.time };
    this.send?.({ ...row.wsSendData, metadata });
  }

  private forgetCurrentRequest(): void {
    clearTimeout(this.currentRequest?.timer);
    this.currentRequest = undefined;
  }
}
