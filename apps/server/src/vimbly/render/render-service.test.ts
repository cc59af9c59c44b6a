import { afterEach, expect, it, vi } from 'vitest';
import { World } from '../../world';
import { render } from './render-service';

const threads = vi.hoisted(() => [] as { isOver: boolean }[]);

/** The first one hangs. */
vi.mock('node:worker_threads', async () => {
  const { EventEmitter } = await import('node:events');
  class Thread extends EventEmitter {
    isOver = false;
    private readonly hangs = !threads.length;
    constructor() {
      super();
      threads.push(this);
    }
    postMessage({ id }: { id: number }) {
      if (!this.hangs) queueMicrotask(() => this.emit('message', { id, content: new Uint8Array([1]) }));
    }
    terminate() {
      this.isOver = true;
    }
    ref() {}
    unref() {}
  }
  return { Worker: Thread, default: { Worker: Thread } };
});

afterEach(() => vi.useRealTimers());

it('draws again after a film that hung', async () => {
  vi.useFakeTimers();
  const fields = { template_id: 'any', output_format: 'mp4' as const, modifications: {} };
  const world = new World();
  const orders = [render(world, fields), render(world, fields)].map((made) => made.catch(() => 'failed'));
  await vi.advanceTimersByTimeAsync(11 * 60_000);
  expect(await Promise.all(orders)).toEqual(['failed', 'failed']);
  expect(threads[0]?.isOver).toBe(true);
  expect(await render(world, fields)).toHaveLength(1);
});
