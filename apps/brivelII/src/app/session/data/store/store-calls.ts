import { DestroyRef, inject, Injector } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { ToastService } from '@app/platform/data/toast.service';
import { filter } from 'rxjs';
import type { EarlyConnection } from '../ahead';
import type { StorageProblem } from './database';
import { EarlyCalls } from './early-calls';
import { unpackStoredRows } from './rows';
import { beforeSafariFreezesPage, endUntilReturn } from './safari-freeze';
import type {
  Answer,
  Operation,
  OperationParameters,
  PageMove,
  StoreReply,
  StoreReport,
  StoreRequest,
} from './store-messages';

/** The delay before another attempt to load the store's script. */
const RESTART_DELAY_MS = 2000;
/** Developers who use this port see in the console which calls take longer than `SLOW_CALL_MS`. */
const DEBUG_PORT = '9999';
const SLOW_CALL_MS = 5000;

const openingOperations: Operation[] = ['initMasterDB', 'loadClubDataBase'];

/** The worker, or its replacement on the main thread. */
interface Store {
  postMessage(request: StoreRequest | PageMove): void;
  onmessage: ((event: MessageEvent<StoreReply | StoreReport>) => void) | null;
  /** Missing on the main thread. */
  terminate?(): void;
}

/** A call that the store hasn't answered completely yet. */
interface PendingCall {
  request: StoreRequest;
  /** The rows that have arrived so far. Long lists come in several parts. */
  rows: object[];
  resolve: (result: unknown) => void;
}

const createWorker = () =>
  new Worker(new URL('./store.worker', import.meta.url), { type: 'module', name: 'store-worker' });

/** Starts the worker that contains the databases, and sends it one call after another. */
export class StoreCalls {
  private readonly destroyRef = inject(DestroyRef);
  private readonly injector = inject(Injector);

  private store?: Store;
  private readonly waitingCalls: PendingCall[] = [];
  private readonly sentCalls = new Map<string, PendingCall>();
  private earlyCalls?: EarlyCalls;
  private hasStarted = false;
  private hasAnswered = false;
  private readonly reportedProblems = new Set<StorageProblem>();

  constructor() {
    this.startWorker();
    // A page in the background may be closed at any time, so its changes are saved now.
    inject(AppStateService)
      .paused.pipe(filter(Boolean))
      .subscribe(() => this.saveBeforePageCloses());
    beforeSafariFreezesPage(() => this.pauseStore());
    addEventListener('pagehide', () => this.saveBeforePageCloses());
    addEventListener('pageshow', () => this.store?.postMessage('pageReturned'));
  }

  /** Shows warnings about full or blocked storage again, because somebody else may use the app now. */
  forgetReportedProblems(): void {
    this.reportedProblems.clear();
  }

  /** Calls an operation of the store. The calls are sent one after another. */
  call<M extends Operation>(method: M, parameters: OperationParameters<M>): Promise<Answer<M>> {
    return new Promise((resolve) => {
      const request: StoreRequest = { method, uuid: crypto.randomUUID(), parameters };
      const call: PendingCall = { request, rows: [], resolve: resolve as PendingCall['resolve'] };
      const earlyCall = this.earlyCalls?.takeMatchingCall(request);
      if (earlyCall) {
        this.useEarlyReplies(call, earlyCall);
      } else {
        this.waitingCalls.push(call);
        this.sendNextCall();
      }
    });
  }

  /**
   * Answers a call with the replies to an equal call from before the start of the app. Missing replies are still on
   * their way.
   */
  private useEarlyReplies(call: PendingCall, earlyCall: { uuid: string; replies: StoreReply[] }): void {
    call.request.uuid = earlyCall.uuid;
    this.sentCalls.set(earlyCall.uuid, call);
    for (const reply of earlyCall.replies) {
      this.handleReply(reply);
    }
  }

  /** Sends a waiting call, unless the store is still working on another one. */
  private sendNextCall(): void {
    if (!this.sentCalls.size) {
      this.sendFirstWaitingCall();
    }
  }

  private sendFirstWaitingCall(): void {
    if (!this.store) return;

    const call = this.waitingCalls.shift();
    if (!call) return;

    this.sentCalls.set(call.request.uuid, call);
    if (location.port === DEBUG_PORT) {
      setTimeout(() => this.logSlow(call), SLOW_CALL_MS);
    }
    this.store.postMessage(call.request);
  }

  private logSlow({ request: { method, uuid } }: PendingCall): void {
    if (this.sentCalls.has(uuid)) {
      console.info('The store still works on', method, uuid);
    }
  }

  private pauseStore(): void {
    const isOpeningDatabase = [...this.sentCalls.values()].some(({ request }) =>
      openingOperations.includes(request.method),
    );
    if (this.store && isOpeningDatabase) {
      endUntilReturn(this.store);
    } else {
      this.store?.postMessage('pageLeft');
    }
  }

  /** Sends all waiting calls at once, because the page may be closing. */
  private saveBeforePageCloses(): void {
    void this.call('save', undefined);
    while (this.store && this.waitingCalls.length) {
      this.sendFirstWaitingCall();
    }
  }

  private startWorker(): void {
    try {
      const earlyStore = this.takeEarlyStore();
      const worker = earlyStore?.worker ?? createWorker();
      worker.onerror = (event) => this.handleWorkerError(event);
      if (earlyStore) {
        this.earlyCalls = new EarlyCalls(earlyStore.calls);
      }
      this.useStore(worker);
      for (const message of earlyStore?.messages ?? []) {
        this.handleMessage(message);
      }
    } catch {
      void this.startWithoutWorker();
    }
  }

  /** Returns the worker that was started before the app, if there is one. It can only be taken over once. */
  private takeEarlyStore(): EarlyConnection['store'] {
    if (this.hasStarted) return undefined;

    this.hasStarted = true;
    return globalThis.earlyConnection?.store;
  }

  /** Runs the store on the main thread. All calls that the worker hasn't answered are sent again. */
  private async startWithoutWorker(): Promise<void> {
    console.info('Worker not supported');
    this.store = undefined;
    this.earlyCalls = undefined;
    this.waitingCalls.unshift(...this.sentCalls.values());
    this.sentCalls.clear();
    try {
      const { LocalStoreService } = await import('./local-store.service');
      this.useStore(new LocalStoreService());
    } catch {
      // With a bad connection, neither the worker's script nor its replacement may load, so try again later.
      setTimeout(() => this.startWorker(), RESTART_DELAY_MS);
    }
  }

  private useStore(store: Store): void {
    this.store = store;
    store.onmessage = ({ data }) => this.handleMessage(data);
    this.sendNextCall();
  }

  private handleMessage(message: StoreReply | StoreReport): void {
    if ('problem' in message) {
      this.reportProblem(message.problem);
    } else if (this.sentCalls.has(message.uuid)) {
      this.handleReply(message);
    } else {
      this.earlyCalls?.storeReply(message);
    }
  }

  private handleWorkerError({ message }: ErrorEvent): void {
    const canBrowserRunWorker = this.hasAnswered;
    if (!canBrowserRunWorker) {
      void this.startWithoutWorker();
      return;
    }

    console.error('The store failed', message);
    for (const { request } of this.sentCalls.values()) {
      this.handleReply({ ...request, result: undefined });
    }
  }

  private handleReply({ uuid, result, rows, isPart }: StoreReply): void {
    this.hasAnswered = true;
    const call = this.sentCalls.get(uuid);
    if (!call) return;

    if (rows) {
      call.rows.push(...unpackStoredRows(rows));
    }
    const isComplete = !isPart;
    if (isComplete) {
      this.sentCalls.delete(uuid);
      this.sendNextCall();
      call.resolve(rows ? call.rows : result);
    }
  }

  private reportProblem(problem: StorageProblem): void {
    // The last save may end after the app was destroyed, when messages can't be shown any more.
    if (this.reportedProblems.has(problem) || this.destroyRef.destroyed) return;

    this.reportedProblems.add(problem);
    void this.injector.get(ToastService).presentToastWithOptions(`store.${problem}`);
  }
}
