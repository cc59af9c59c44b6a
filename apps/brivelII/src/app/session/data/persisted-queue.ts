import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { BehaviorSubject, filter, firstValueFrom } from 'rxjs';
import { patience, type PersistedRequest, type SocketRequest } from './request-queue';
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
  readonly rows = new BehaviorSubject<PersistedRequest[]>([]);

  /** Undefined while there is no connection. */
  private send?: (request: SocketRequest) => void;
  private person = -1;
  private underWay?: { uuid: string; timer: ReturnType<typeof setTimeout>; sent: boolean };
  /** The ids of answered requests. The database may still return them while they are being removed. */
  private readonly done = new Set<string>();
  private session = 0;
  private wasConnected = false;

  constructor() {
    this.store.rows(collectionName).subscribe((rows = []) => {
      this.stop();
      this.publish(rows);
    });
  }

  /** The request that was sent and hasn't been answered yet. */
  get inFlight(): PersistedRequest | undefined {
    return this.underWay?.sent ? this.find(this.underWay.uuid) : undefined;
  }

  async add(wsSendData: SocketRequest, userAccountId: number): Promise<void> {
    const { uuid } = wsSendData.metadata;
    const row = { wsSendData, time: Date.now(), running: -1, uuid, userAccountId, runNumber: 0 };
    await this.restore([row]);
  }

  /** Adds requests that were taken out of the database before it was deleted. */
  async restore(rows: PersistedRequest[]): Promise<void> {
    const { session } = this;
    await firstValueFrom(this.store.isLoaded.pipe(filter(Boolean)));
    if (session !== this.session) return;

    const stored = await this.store.upsert({ collectionName, row: rows });
    // If the database can't store a request, it stays in memory while the app is open.
    const isStored = (row: PersistedRequest) => stored.some(({ uuid }) => uuid === row.uuid);
    this.publish([...stored, ...[...this.rows.value, ...rows].filter((row) => !isStored(row))]);
  }

  /** Called when the session changes. Requests that still wait for the previous session's database are dropped. */
  clear(): void {
    this.session++;
  }

  /** Called when the connection opens. The oldest request is sent after its delay. */
  connected(userAccountId: number, send: (request: SocketRequest) => void): void {
    this.person = userAccountId;
    this.send = send;
    this.next();
    if (this.wasConnected) {
      this.takeOthers().catch(() => undefined);
    }
    this.wasConnected = true;
  }

  /**
   * Adds the requests of other tabs, which may be closed by now. If two tabs send the same request, the server does it
   * only once.
   */
  async takeOthers(): Promise<void> {
    const rows = await this.store.getRowsOfAllTabs(collectionName);
    const others = rows.filter(({ uuid }) => !this.find(uuid));
    if (others.length) {
      this.publish([...this.rows.value, ...others]);
    }
  }

  /** Called when the connection is lost. Nothing is sent until the next one opens. */
  disconnected(): void {
    this.send = undefined;
    this.stop();
  }

  /** Removes answered requests, even if the server refused them. */
  async answered(uuids: string[]): Promise<void> {
    if (this.underWay && uuids.includes(this.underWay.uuid)) {
      this.stop();
    }
    for (const uuid of uuids) {
      this.done.add(uuid);
    }
    await this.store.removeRows(collectionName, uuids);
    this.publish(this.rows.value);
  }

  find(uuid?: string): PersistedRequest | undefined {
    return this.rows.value.find((row) => row.uuid === uuid);
  }

  private publish(rows: PersistedRequest[]): void {
    this.rows.next(rows.filter(({ uuid }) => !this.done.has(uuid)));
    this.next();
  }

  private next(): void {
    const [first, ...others] = this.rows.value.filter((row) => row.userAccountId === this.person);
    if (!first || !this.send || this.underWay) return;
    const { uuid, runNumber } = others.reduce(
      (oldest, row) => (row.time < oldest.time ? row : oldest),
      first,
    );
    const timer = setTimeout(() => this.leave(uuid), runNumber * 1000 * Environment.SOCKET_BACK_OFF);
    this.underWay = { uuid, timer, sent: false };
  }

  private leave(uuid: string): void {
    const row = this.find(uuid);
    if (!row) {
      this.stop();
      return this.next();
    }

    const sent = { ...row, runNumber: row.runNumber + 1, running: Date.now() };
    this.rows.next(this.rows.value.map((other) => (other === row ? sent : other)));
    const timer = setTimeout(() => {
      this.stop();
      this.next();
    }, patience(row.wsSendData.method));
    this.underWay = { uuid, timer, sent: true };
    void this.store.updateStore({ collectionName, row: sent });
    const metadata = { uuid, waited: Date.now() - row.time };
    this.send?.({ ...row.wsSendData, metadata });
  }

  private stop(): void {
    clearTimeout(this.underWay?.timer);
    this.underWay = undefined;
  }
}
