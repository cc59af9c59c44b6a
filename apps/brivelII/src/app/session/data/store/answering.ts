import type { StoredText } from './database';
import { packAnswer } from './rows';
import type { StoreReply, StoreReport, StoreRequest } from './store-messages';
import { StoreWorker } from './store-worker';

/** The most rows of a part, and about how long its text may get: events are long. */
const PART = 500;
const PART_LENGTH = 300_000;

/** Runs a store that answers messages. */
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
  // Some were asked before the app was there, which waits for each.
  let last = Promise.resolve();
  return (request) => void (last = last.then(() => answer(request)));
}
