import { parentPort } from 'node:worker_threads';
import { render, type RenderJob } from './draw';

/** A job for the thread that draws pictures. */
export interface RenderOrder {
  id: number;
  job: RenderJob;
}

/** The finished picture or video, or the reason why it couldn’t be drawn. */
export interface RenderResult {
  id: number;
  content?: Uint8Array;
  error?: { message: string; isExpected: boolean };
}

// Draw only one picture at a time. Two pictures at the same time would slow each other down.
let lastRender = Promise.resolve();

parentPort?.on('message', (order: RenderOrder) => {
  lastRender = lastRender.then(async () => {
    const result = await renderOrder(order);
    parentPort?.postMessage(result);
  });
});

async function renderOrder({ id, job }: RenderOrder): Promise<RenderResult> {
  try {
    return { id, content: await render(job) };
  } catch (error) {
    const { name, message } = error as Error;
    return { id, error: { message, isExpected: name === 'RenderError' } };
  }
}
