import { Injectable } from '@angular/core';
import { compress, type Compression } from './compress';

/** Compresses pictures in a worker, so that the page stays responsive. */
@Injectable({ providedIn: 'root' })
export class ImageCompressionService {
  /** Returns undefined if the browser can't read the picture. */
  async compress(needs: Compression): Promise<Blob | undefined> {
    let worker: Worker;
    try {
      worker = new Worker(new URL('./compress.worker', import.meta.url), { type: 'module' });
    } catch {
      return compress(needs).catch(() => undefined);
    }
    try {
      return await new Promise((resolve) => {
        worker.onmessage = ({ data }: MessageEvent<Blob | undefined>) => resolve(data);
        worker.onerror = () => resolve(undefined);
        worker.postMessage(needs);
      });
    } finally {
      worker.terminate();
    }
  }
}
