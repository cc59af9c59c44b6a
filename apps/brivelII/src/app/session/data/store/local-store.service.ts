import { createStoreHandler } from './answering';
import type { StoreReply, StoreReport, StoreRequest } from './store-messages';

/** Runs the store on the main thread if the browser can't start its worker. */
export class LocalStoreService {
  onmessage: ((event: { data: StoreReply | StoreReport }) => void) | null = null;
  readonly postMessage: (request: StoreRequest) => void = createStoreHandler((data) =>
    this.onmessage?.({ data }),
  );
}
