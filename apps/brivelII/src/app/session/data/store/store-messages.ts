import type { StorageProblem } from './database';
import type { AnsweredRows } from './rows';
import type { StoreWorker } from './store-worker';

export type Operation = keyof StoreWorker;
export type Needs<M extends Operation> = Parameters<StoreWorker[M]>[0];
/** Rows come as their texts. */
export type Answer<M extends Operation> = Awaited<ReturnType<StoreWorker[M]>>;

export interface StoreRequest {
  method: Operation;
  uuid: string;
  needs?: unknown;
}

export interface StoreReply {
  method: Operation;
  uuid: string;
  /** Undefined when the operation failed. */
  ret?: unknown;
  rows?: AnsweredRows;
  /** A long list comes in several replies, so that the interface never stands still to read it. */
  isPart?: boolean;
}

/** What the store says unasked. */
export interface StoreReport {
  trouble: StorageProblem;
}
