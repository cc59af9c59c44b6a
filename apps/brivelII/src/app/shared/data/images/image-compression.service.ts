import { Service } from '@angular/core';
import { compress, type CompressionRequest } from './compress';

/** Compresses pictures in a worker, so that the page stays responsive. */
@Service()
export class ImageCompressionService {
  /** Returns undefined if the browser can't read the picture. */
  async compress(request: CompressionRequest): Promise<Blob | undefined> {
    let worker: Worker;
    try {
      worker = new Worker(new URL('./compress.worker', import.meta.url), { type: 'module' });
    } catch {
      // Without a worker, compress the picture in the page itself.
      return compress(request).catch(() => undefined);
    }
    try {
      return await new Promise((resolve) => {
        worker.onmessage = ({ data }: MessageEvent<Blob | undefined>) => resolve(data);
        worker.onerror = () => resolve(undefined);
        worker.postMessage(request);
      });
    } finally {
      worker.terminate();
    }
  }
}
