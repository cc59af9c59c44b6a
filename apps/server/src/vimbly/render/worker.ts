import { parentPort } from 'node:worker_threads';
import { render, type RenderJob } from './draw';

/** A job for the thread that draws pictures. */
export interface Order {
  id: number;
  job: RenderJob;
}
export interface Delivery {
  id: number;
  content?: Uint8Array;
  error?: { message: string; isExpected: boolean };
}

// Draw one picture after the other. At the same time, they would only slow each other down.
let last = Promise.resolve();

parentPort?.on('message', ({ id, job }: Order) => {
  last = last.then(async () => {
    const delivery: Delivery = { id };
    try {
      delivery.content = await render(job);
    } catch (error) {
      const { name, message } = error as Error;
      delivery.error = { message, isExpected: name === 'RenderError' };
    }
    parentPort?.postMessage(delivery);
  });
});
