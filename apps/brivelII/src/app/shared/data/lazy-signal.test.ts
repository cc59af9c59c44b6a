/*
 * Checks that a failed load leaves the signal undefined until an online event starts a second
 * attempt.
 */
import { TestBed } from '@angular/core/testing';
import { expect, it, vi } from 'vitest';
import { lazySignal } from './lazy-signal';

it("shows the page without a part that can't be loaded, and loads this part when the network is back", async () => {
  const missing = new TypeError('Failed to fetch dynamically imported module: chunk.js');
  const load = vi.fn(() => Promise.resolve('part'));
  load.mockRejectedValueOnce(missing);
  const part = TestBed.runInInjectionContext(() => lazySignal(load));
  // The timer fires after the rejection has been handled, so the online listener exists by now.
  await new Promise((failed) => setTimeout(failed));
  expect(part()).toBeUndefined();

  dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(part()).toBe('part'));
  // The listener ran only once, so this event loads nothing.
  dispatchEvent(new Event('online'));
  expect(load).toHaveBeenCalledTimes(2);
});
