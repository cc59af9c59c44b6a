import type { StoredRow } from './database';
import { packStoredRows } from './rows';
import type { StoreReply, StoreReport, StoreRequest } from './store-messages';
import { StoreWorker } from './store-worker';

/**
 * Long answers are split into parts with this many rows, or with a text of about this length, since events are long.
 */
const MAX_PART_ROWS = 500;
const MAX_PART_LENGTH = 300_000;

/** Creates a store, and returns the function that handles its messages. */
export function createStoreHandler(
  post: (message: StoreReply | StoreReport) => void,
): (request: StoreRequest) => void {
  const store = new StoreWorker((trouble) => post({ problem: trouble }));
  const answer = async ({ method, uuid, parameters }: StoreRequest) => {
    let ret: unknown;
    try {
      if (!Object.hasOwn(StoreWorker.prototype, method)) throw new Error('Not done!!!');
      ret = await (store[method] as (needs: unknown) => Promise<unknown>)(parameters);
    } catch (error) {
      console.error('Worker failed with', method, error);
    }
    if (!Array.isArray(ret)) return post({ method, uuid, result: ret });
    let at = 0;
    do {
      const start = at;
      for (let length = 0; at < ret.length && at - start < MAX_PART_ROWS && length < MAX_PART_LENGTH; at++) {
        length += (ret[at] as StoredRow).text.length;
      }
      post({ method, uuid, rows: packStoredRows(ret.slice(start, at)), isPart: at < ret.length });
    } while (at < ret.length);
  };
  // The calls run one after another. The app waits for each answer, but before its start, several calls are sent at
  // once.
  let last = Promise.resolve();
  return (request) => void (last = last.then(() => answer(request)));
}
