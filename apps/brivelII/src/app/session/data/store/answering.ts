import type { StoredText } from './database';
import { packAnswer } from './rows';
import type { StoreReply, StoreReport, StoreRequest } from './store-messages';
import { StoreWorker } from './store-worker';

/**
 * Long answers are split into parts with this many rows, or with a text of about this length, since events are long.
 */
const PART = 500;
const PART_LENGTH = 300_000;

/** Creates a store, and returns the function that handles its messages. */
export function createStoreHandler(
  post: (message: StoreReply | StoreReport) => void,
): (request: StoreRequest) => void {
  const store = new StoreWorker((trouble) => post({ trouble }));
  const answer = async ({ method, uuid, needs }: StoreRequest) => {
    let ret: unknown;
    try {
      if (!Object.hasOwn(StoreWorker.prototype, method)) throw new Error('Not done!!!');
      ret = await (store[method] as (needs: unknown) => Promise<unknown>)(needs);
    } catch (error) {
      console.error('Worker failed with', method, error);
    }
    if (!Array.isArray(ret)) return post({ method, uuid, ret });
    let at = 0;
    do {
      const start = at;
      for (let length = 0; at < ret.length && at - start < PART && length < PART_LENGTH; at++) {
        length += (ret[at] as StoredText).text.length;
      }
      post({ method, uuid, rows: packAnswer(ret.slice(start, at)), isPart: at < ret.length });
    } while (at < ret.length);
  };
  // The calls run one after another. The app waits for each answer, but before its start, several calls are sent at
  // once.
  let last = Promise.resolve();
  return (request) => void (last = last.then(() => answer(request)));
}
