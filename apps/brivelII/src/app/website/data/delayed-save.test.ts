/*
 * Tests the automatic save with real page events: each test builds a saver around a mocked `save`,
 * dispatches an event to the page and checks both the browser's question and the number of
 * requests.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type * as Delayed from './delayed-save';

let DelayedSave: typeof Delayed.DelayedSave;
// The module adds its listeners to the page only once. Load it again for each test.
beforeEach(async () => {
  vi.resetModules();
  ({ DelayedSave } = await import('./delayed-save'));
});

/** Whether the browser asks for confirmation before reloading the page. */
const asks = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));

it('asks for confirmation before a reload with unsaved changes, and saves them in the meantime', async () => {
  let isOnline = false;
  const save = vi.fn(async () => isOnline);
  const saver = new DelayedSave(save);
  expect(asks()).toBe(false);
  saver.schedule();
  expect(asks()).toBe(true);
  // The `beforeunload` event above has already started a request for this version. This call waits
  // for it instead of sending another, so `save` runs once.
  await saver.saveNow();
  expect(save).toHaveBeenCalledOnce();

  isOnline = true;
  await saver.saveNow();
  expect(asks()).toBe(false);

  saver.schedule();
  saver.cancel();
  expect(asks()).toBe(false);
});

it('saves immediately when a phone switches to another app, because it may close this one', async () => {
  const save = vi.fn(async () => true);
  const saver = new DelayedSave(save);
  saver.schedule();
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  isHidden.mockRestore();
  // The event calls `save` synchronously, so this holds without waiting for the delay of the
  // timer.
  expect(save).toHaveBeenCalledOnce();
  await saver.saveNow();
  expect(saver.isPending()).toBe(false);
});
