import { packAnswer } from './rows';
import type { StoreReply, StoreReport, StoreRequest } from './store-messages';
import { StoreWorker } from './store-worker';

const PART = 500;

/** Runs a store that answers messages. */
export function answering(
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
    for (let at = 0; at === 0 || at < ret.length; at += PART) {
      const rows = packAnswer(ret.slice(at, at + PART));
      post({ method, uuid, rows, isPart: at + PART < ret.length });
    }
  };
  // Some were asked before the app was there, which waits for each.
  let last = Promise.resolve();
  return (request) => void (last = last.then(() => answer(request)));
}
