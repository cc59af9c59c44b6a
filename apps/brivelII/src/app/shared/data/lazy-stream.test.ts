/*
 * Checks with fake timers when lazyStream calls its job again: after a chunk error without a
 * network, but not after another error or if the server answers 404.
 */
import type { Injector } from '@angular/core';
import { MINUTE_MS } from '@common/time';
import { of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { lazyStream } from './lazy-stream';

const missing = new TypeError('Failed to fetch dynamically imported module: http://app/chunk.js');

it("tries again if files can't be loaded, and passes on other errors", async () => {
  vi.useFakeTimers();
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('No network'));
  const job = vi.fn(async () => of(3));
  // The first two calls fail and the third returns the stream, so the value 3 arrives after two
  // retries.
  job.mockRejectedValueOnce(missing).mockRejectedValueOnce(missing);
  const told = { next: vi.fn(), error: vi.fn() };
  lazyStream(job, {} as Injector).subscribe(told);
  // Moves the clock far enough for both waiting times.
  await vi.advanceTimersByTimeAsync(11_000);
  expect(told.next).toHaveBeenCalledExactlyOnceWith(3);

  const broken = new Error('Broken');
  lazyStream(() => Promise.reject(broken), {} as Injector).subscribe(told);
  await vi.advanceTimersByTimeAsync(0);
  expect(told.error).toHaveBeenCalledExactlyOnceWith(broken);
});

it("doesn't try again to load files of an older version", async () => {
  vi.useFakeTimers();
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response(undefined, { status: 404 }));
  const job = vi.fn().mockRejectedValue(missing);
  lazyStream(job, {} as Injector).subscribe();
  // Even after a whole minute, the job has run only once.
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(job).toHaveBeenCalledOnce();
});
