import { createStoreHandler } from './answering';
import type { StoreReply, StoreReport } from './store-messages';

/** Runs the store on the main thread if the browser can't start its worker. */
export class LocalStoreService {
  onmessage: ((event: { data: StoreReply | StoreReport }) => void) | null = null;
  readonly postMessage = createStoreHandler((data) => this.onmessage?.({ data }));
}
