import { TestBed } from '@angular/core/testing';
import { LibToastService } from '@app/platform/data/lib-toast.service';
import { expect, it, vi } from 'vitest';
import { AppErrorHandler } from './app-error-handler';

it('tells of a file that can’t be had without a network only who has asked for something', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const missing = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('No network'));
  const presentToast = vi.fn(async () => undefined);
  TestBed.configureTestingModule({
    providers: [AppErrorHandler, { provide: LibToastService, useValue: { presentToast } }],
  });
  const handler = TestBed.inject(AppErrorHandler);
  const fail = async () => {
    vi.useFakeTimers();
    handler.handleError(new TypeError('Failed to fetch dynamically imported module: http://app/chunk.js'));
    await vi.advanceTimersByTimeAsync(100);
    vi.useRealTimers();
  };

  await fail();
  expect(missing).toHaveBeenCalled();
  expect(presentToast).not.toHaveBeenCalled();
  window.dispatchEvent(new Event('pointerdown'));
  // At once: the silence before doesn't cover it.
  await fail();
  expect(presentToast).toHaveBeenCalledOnce();
});
