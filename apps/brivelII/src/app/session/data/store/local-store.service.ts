import { createStoreHandler } from './answering';
import type { StoreReply, StoreReport, StoreRequest } from './store-messages';

/** Stands in for the worker where there is none: the same store, in the thread of the interface. */
export class LocalStoreService {
  onmessage: ((event: { data: StoreReply | StoreReport }) => void) | null = null;
  readonly postMessage: (request: StoreRequest) => void = createStoreHandler((data) =>
    this.onmessage?.({ data }),
  );
}
