import { inject, Service } from '@angular/core';
import { Environment } from '@common/environment';
import { BehaviorSubject, filter, firstValueFrom } from 'rxjs';
import { answerTimeoutOf, NOT_SENT, type PersistedRequest, type SocketRequest } from './request-queue';
import { StoreCollection } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

const collectionName = StoreCollection.PERSISTED_WEB_SOCKETS;

/**
 * Stores requests on the device until the server has answered, even if the app is closed. They are sent one at a time,
 * the oldest first.
 */
@Service()
export class PersistedQueue {
  private readonly store = inject(StoreWorkerAdapterService);
  readonly requests = new BehaviorSubject<PersistedRequest[]>([]);

  /** Sends a request to the server. Undefined while there is no connection. */
  private send?: (request: SocketRequest) => void;
  private userAccountId = -1;
  /** The request that was sent last, or that waits for its timer to be sent. */
  private currentRequest?: { uuid: string; timer: ReturnType<typeof setTimeout>; sent: boolean };
  /** The ids of answered requests. The database may still return them while they are being removed. */
  private readonly answeredIds = new Set<string>();
  private sessionNumber = 0;
  private wasConnected = false;

  constructor() {
    this.store.observeRows(collectionName).subscribe((storedRequests = []) => {
      this.forgetCurrentRequest();
      this.publishRequests(storedRequests);
    });
  }

  /** The request that was sent and hasn't been answered yet. */
  get inFlight(): PersistedRequest | undefined {
    return this.currentRequest?.sent ? this.find(this.currentRequest.uuid) : undefined;
  }

  async add(wsSendData: SocketRequest, userAccountId: number): Promise<void> {
    const { uuid } = wsSendData.metadata;
    const request = { wsSendData, time: Date.now(), running: NOT_SENT, uuid, userAccountId, runNumber: 0 };
    await this.addRequests([request]);
  }

  /**
   * Adds requests as soon as the database is open, for example those that were unsent when the person was signed out.
   */
  async addRequests(newRequests: PersistedRequest[]): Promise<void> {
    const { sessionNumber } = this;
    await firstValueFrom(this.store.isLoaded.pipe(filter(Boolean)));
    if (sessionNumber !== this.sessionNumber) return;

    const storedRequests = await this.store.upsert({ collectionName, row: newRequests });
    // A request that the database couldn't store stays in memory while the app is open.
    const storedIds = new Set(storedRequests.map(({ uuid }) => uuid));
    const allRequests = [...this.requests.value, ...newRequests];
    const unstoredRequests = allRequests.filter(({ uuid }) => !storedIds.has(uuid));
    this.publishRequests([...storedRequests, ...unstoredRequests]);
  }

  /** Called when a session ends. Requests that still wait for its database to open are dropped. */
  startNewSession(): void {
    this.sessionNumber++;
  }

  /** Called when the connection opens. From now on, the requests of this person are sent. */
  startSending(userAccountId: number, send: (request: SocketRequest) => void): void {
    this.userAccountId = userAccountId;
    this.send = send;
    this.scheduleOldestRequest();
    const isReconnected = this.wasConnected;
    if (isReconnected) {
      this.addRequestsOfOtherTabs().catch(() => undefined);
    }
    this.wasConnected = true;
  }

  /**
   * Adds the requests of other tabs, because these tabs may be closed by now. If two tabs send the same request, the
   * server does it only once.
   */
  async addRequestsOfOtherTabs(): Promise<void> {
    const storedRequests = await this.store.getRowsOfAllTabs(collectionName);
    const newRequests = storedRequests.filter(({ uuid }) => !this.find(uuid));
    if (newRequests.length) {
      this.publishRequests([...this.requests.value, ...newRequests]);
    }
  }

  /** Called when the connection is lost. Nothing is sent until the next one opens. */
  stopSending(): void {
    this.send = undefined;
    this.forgetCurrentRequest();
  }

  /** Removes answered requests, even if the server refused them. */
  async removeAnswered(uuids: string[]): Promise<void> {
    const isCurrentAnswered = !!this.currentRequest && uuids.includes(this.currentRequest.uuid);
    if (isCurrentAnswered) {
      this.forgetCurrentRequest();
    }
    for (const uuid of uuids) {
      this.answeredIds.add(uuid);
    }
    await this.store.removeRows(collectionName, uuids);
    this.publishRequests(this.requests.value);
  }

  find(uuid?: string): PersistedRequest | undefined {
    return this.requests.value.find((request) => request.uuid === uuid);
  }

  private publishRequests(requests: PersistedRequest[]): void {
    const unansweredRequests = requests.filter(({ uuid }) => !this.answeredIds.has(uuid));
    this.requests.next(unansweredRequests);
    this.scheduleOldestRequest();
  }

  /** Sends the person's oldest request. The more often it has been sent already, the longer it waits. */
  private scheduleOldestRequest(): void {
    const oldestRequest = this.findOldestRequest();
    if (!oldestRequest || !this.send || this.currentRequest) return;

    const { uuid, runNumber } = oldestRequest;
    const delaySeconds = runNumber * Environment.SOCKET_BACK_OFF;
    const timer = setTimeout(() => this.sendRequest(uuid), 1000 * delaySeconds);
    this.currentRequest = { uuid, timer, sent: false };
  }

  private findOldestRequest(): PersistedRequest | undefined {
    const requestsOfPerson = this.requests.value.filter(
      ({ userAccountId }) => userAccountId === this.userAccountId,
    );
    const oldestFirst = requestsOfPerson.sort((requestA, requestB) => requestA.time - requestB.time);
    return oldestFirst[0];
  }

  private sendRequest(uuid: string): void {
    const request = this.find(uuid);
    if (!request) {
      this.sendNextRequest();
      return;
    }

    const { wsSendData, time, runNumber } = request;
    const sentRequest = { ...request, runNumber: runNumber + 1, running: Date.now() };
    this.requests.next(this.requests.value.map((other) => (other === request ? sentRequest : other)));
    const answerTimeout = answerTimeoutOf(wsSendData.method);
    const timer = setTimeout(() => this.sendNextRequest(), answerTimeout);
    this.currentRequest = { uuid, timer, sent: true };
    void this.store.updateStore({ collectionName, row: sentRequest });
    const metadata = { uuid, waited: Date.now() - time };
    this.send?.({ ...wsSendData, metadata });
  }

  private sendNextRequest(): void {
    this.forgetCurrentRequest();
    this.scheduleOldestRequest();
  }

  private forgetCurrentRequest(): void {
    clearTimeout(this.currentRequest?.timer);
    this.currentRequest = undefined;
  }
}
