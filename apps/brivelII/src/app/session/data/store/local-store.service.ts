import { StoreWorker } from './store-worker';
import { answer, type StoreReply, type StoreRequest } from './store-messages';

/** Stands in for the worker where a browser has none: the same store, in the interface's own thread. */
export class LocalStoreService {
  onmessage: ((event: { data: StoreReply }) => void) | null = null;
  private readonly store = new StoreWorker();

  postMessage(request: StoreRequest): void {
    // Copies, as a worker would get and give them.
    const copy = structuredClone(request);
    void answer(this.store, copy).then((reply) => this.onmessage?.({ data: structuredClone(reply) }));
  }
}
