import type { Trouble } from './database';
import { StoreWorker } from './store-worker';

type Operations = Omit<StoreWorker, never>;
export type Operation = keyof Operations;
export type Needs<M extends Operation> = Parameters<Operations[M]>[0];
/** Rows come as their texts. */
export type Answer<M extends Operation> = Awaited<ReturnType<Operations[M]>>;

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
  /** Or rows, as one JSON list. */
  rows?: string;
  /** A long list comes in several replies, so that the interface never stands still to read it. */
  isPart?: boolean;
}

/** What the store says unasked. */
export interface StoreReport {
  trouble: Trouble;
}

const PART = 500;

/** Runs a store that answers messages. */
export function answering(
  post: (message: StoreReply | StoreReport) => void,
): (request: StoreRequest) => void {
  const store = new StoreWorker((trouble) => post({ trouble }));
  return async ({ method, uuid, needs }) => {
    let ret: unknown;
    try {
      if (Object.hasOwn(StoreWorker.prototype, method))
        ret = await (store[method] as (needs: unknown) => Promise<unknown>)(needs);
      else console.error('Not done!!!', method);
    } catch (error) {
      console.error('Worker failed with', method, error);
    }
    if (!Array.isArray(ret)) return post({ method, uuid, ret });
    for (let at = 0; at === 0 || at < ret.length; at += PART) {
      const rows = `[${ret.slice(at, at + PART).join()}]`;
      post({ method, uuid, rows, isPart: at + PART < ret.length });
    }
  };
}
