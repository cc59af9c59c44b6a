import { parentPort } from 'node:worker_threads';
import { render, type RenderJob } from './draw';

/** A job for the thread that draws pictures. */
export interface RenderOrder {
  id: number;
  job: RenderJob;
}
export interface RenderResult {
  id: number;
  content?: Uint8Array;
  error?: { message: string; isExpected: boolean };
}

// Draw one picture after the other. At the same time, they would only slow each other down.
let lastRender = Promise.resolve();

parentPort?.on('message', ({ id, job }: RenderOrder) => {
  lastRender = lastRender.then(async () => {
    const delivery: RenderResult = { id };
    try {
      delivery.content = await render(job);
    } catch (error) {
      const { name, message } = error as Error;
      delivery.error = { message, isExpected: name === 'RenderError' };
    }
    parentPort?.postMessage(delivery);
  });
});
