import type { StorageProblem } from './database';
import type { PackedStoredRows } from './rows';
import type { StoreWorker } from './store-worker';

export type Operation = keyof StoreWorker;
export type OperationParameters<M extends Operation> = Parameters<StoreWorker[M]>[0];
/** What an operation returns. Rows are JSON texts. */
export type Answer<M extends Operation> = Awaited<ReturnType<StoreWorker[M]>>;

export interface StoreRequest {
  method: Operation;
  uuid: string;
  parameters?: unknown;
}

/** Tells the store that the person has left the page but may return to it, or that they have returned. */
export type PageMove = 'pageLeft' | 'pageReturned';

export interface StoreReply {
  method: Operation;
  uuid: string;
  /** Undefined if the operation failed. */
  result?: unknown;
  rows?: PackedStoredRows;
  /** True if more parts follow. Long lists are split, so that the screen doesn't freeze while they are parsed. */
  isPart?: boolean;
}

/** A problem that the store reports by itself. */
export interface StoreReport {
  problem: StorageProblem;
}
