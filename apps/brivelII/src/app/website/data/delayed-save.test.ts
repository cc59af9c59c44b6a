import { beforeEach, expect, it, vi } from 'vitest';
import type * as Delayed from './delayed-save';

let DelayedSave: typeof Delayed.DelayedSave;
// It guards its page once, which may have been that of an earlier test.
beforeEach(async () => {
  vi.resetModules();
  ({ DelayedSave } = await import('./delayed-save'));
});

/** Whether the browser asks who reloads the page. */
const asks = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));

it('asks who reloads the page while something isn’t saved, and saves it meanwhile', async () => {
  let isOnline = false;
  const save = vi.fn(async () => isOnline);
  const saver = new DelayedSave(save);
  expect(asks()).toBe(false);
  saver.later();
  expect(asks()).toBe(true);
  await saver.now();
  expect(save).toHaveBeenCalledOnce();

  isOnline = true;
  await saver.now();
  expect(asks()).toBe(false);

  saver.later();
  saver.stop();
  expect(asks()).toBe(false);
});

it('saves at once when a phone shows another app, since it may end this one', async () => {
  const save = vi.fn(async () => true);
  const saver = new DelayedSave(save);
  saver.later();
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  isHidden.mockRestore();
  expect(save).toHaveBeenCalledOnce();
  await saver.now();
  expect(saver.pending()).toBe(false);
});
