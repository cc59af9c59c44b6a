import { TestBed } from '@angular/core/testing';
import { expect, it, vi } from 'vitest';
import { lazySignal } from './lazy-signal';

it('keeps a page that misses a part without a connection, and brings the part with the next one', async () => {
  const missing = new TypeError('Failed to fetch dynamically imported module: chunk.js');
  const load = vi.fn(() => Promise.resolve('part'));
  load.mockRejectedValueOnce(missing);
  const part = TestBed.runInInjectionContext(() => lazySignal(load));
  await new Promise((failed) => setTimeout(failed));
  expect(part()).toBeUndefined();

  dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(part()).toBe('part'));
  dispatchEvent(new Event('online'));
  expect(load).toHaveBeenCalledTimes(2);
});
