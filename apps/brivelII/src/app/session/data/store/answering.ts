import type { StoredRow } from './database';
import { pauseDatabases, resumeDatabases } from './disk';
import { packStoredRows } from './rows';
import type { PageMove, StoreReply, StoreReport, StoreRequest } from './store-messages';
import { StoreWorker } from './store-worker';

type PostMessage = (message: StoreReply | StoreReport) => void;

/** Long answers are split into parts of at most this many rows. */
const MAX_PART_ROWS = 500;
const MAX_PART_LENGTH = 300_000;

/** Creates a store, and returns the function that handles its messages. */
export function createStoreHandler(post: PostMessage): (request: StoreRequest | PageMove) => void {
  const store = new StoreWorker((problem) => post({ problem }));
  // The calls run one after another, because several of them can arrive at once before the app has started.
  let lastCall = Promise.resolve();
  return (request) => {
    if (request === 'pageLeft') {
      pauseDatabases();
    } else if (request === 'pageReturned') {
      resumeDatabases();
    } else {
      lastCall = lastCall.then(() => answerRequest(store, request, post));
    }
  };
}

async function answerRequest(store: StoreWorker, request: StoreRequest, post: PostMessage): Promise<void> {
  const { method, uuid, parameters } = request;
  let result: unknown;
  try {
    const isKnownMethod = Object.hasOwn(StoreWorker.prototype, method);
    if (!isKnownMethod) throw new Error('Not done!!!');
    const operation = store[method] as (parameters: unknown) => Promise<unknown>;
    result = await operation.call(store, parameters);
  } catch (error) {
    console.error('Worker failed with', method, error);
  }
  if (Array.isArray(result)) {
    postRows(request, result, post);
  } else {
    post({ method, uuid, result });
  }
}

function postRows({ method, uuid }: StoreRequest, rows: StoredRow[], post: PostMessage): void {
  let start = 0;
  do {
    const end = endOfPart(rows, start);
    const isPart = end < rows.length;
    post({ method, uuid, rows: packStoredRows(rows.slice(start, end)), isPart });
    start = end;
  } while (start < rows.length);
}

/** Returns the index of the first row that no longer fits into the part that begins at `start`. */
function endOfPart(rows: StoredRow[], start: number): number {
  const maxEnd = Math.min(start + MAX_PART_ROWS, rows.length);
  let end = start;
  let length = 0;
  while (end < maxEnd && length < MAX_PART_LENGTH) {
    length += rows[end]!.text.length;
    end++;
  }
  return end;
}
