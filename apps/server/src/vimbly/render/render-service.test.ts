/*
 * Checks that one stuck drawing thread doesn’t block later videos. Imitated threads and a fake
 * clock let the time limit pass at once.
 */
import { MINUTE_MS } from '@common/time';
import { afterEach, expect, it, vi } from 'vitest';
import { World } from '../../world';

const threads: { isOver: boolean }[] = [];

/** Imitates drawing threads, of which the first one never answers. */
async function hangingThreads() {
  const { EventEmitter } = await import('node:events');
  class Thread extends EventEmitter {
    isOver = false;
    /**
     * Fields are set before the constructor adds the thread to the list, so only the first thread
     * finds it empty.
     */
    private readonly hangs = !threads.length;
    constructor() {
      super();
      threads.push(this);
    }
    postMessage({ id }: { id: number }) {
      if (!this.hangs) {
        queueMicrotask(() => this.emit('message', { id, content: new Uint8Array([1]) }));
      }
    }
    terminate() {
      this.isOver = true;
    }
    ref() {}
    unref() {}
  }
  return { Worker: Thread, default: { Worker: Thread } };
}

// Other tests in the same process use real drawing threads.
afterEach(() => {
  vi.useRealTimers();
  vi.doUnmock('node:worker_threads');
  vi.resetModules();
});

it('continues drawing after a video that never finishes, including the videos waiting behind it', async () => {
  // The service keeps its threads in the module, so it has to be loaded afresh to use the imitated
  // ones.
  vi.resetModules();
  vi.doMock('node:worker_threads', hangingThreads);
  const { render } = await import('./render-service');
  vi.useFakeTimers();
  const fields = { template_id: 'any', output_format: 'mp4' as const, modifications: {} };
  const world = new World();
  // Errors are caught right away, because the first order fails while the clock is still being
  // moved forward.
  const orders = [render(world, fields), render(world, fields)].map((made) => made.catch(() => 'failed'));
  // This is just past the ten minutes that a video may take. The first order then fails, and the
  // second goes to a new thread.
  await vi.advanceTimersByTimeAsync(11 * MINUTE_MS);
  expect(await Promise.all(orders)).toEqual(['failed', expect.toSatisfy(Buffer.isBuffer)]);
  expect(threads[0]?.isOver).toBe(true);
  expect(await render(world, fields)).toHaveLength(1);
});
