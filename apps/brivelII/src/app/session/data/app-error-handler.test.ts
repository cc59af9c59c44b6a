/*
 * Passes errors about missing files to the app's error handling, and checks the message and the
 * address that result. The first test sends one handler the same error before and after a tap,
 * because the handler remembers taps between errors. The second runs the navigation hook with a
 * stub router, then changes the address as a failed navigation would.
 */
import { TestBed } from '@angular/core/testing';
import { type NavigationError, Router } from '@angular/router';
import { LibToastService } from '@app/platform/data/lib-toast.service';
import { expect, it, vi } from 'vitest';
import { AppErrorHandler, rememberPageWithMissingFile } from './app-error-handler';

it('reports a missing file without a network only after the person has tapped something', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  // Without an answer, `isAppUpdated` rejects, which counts as false, so no reload is offered.
  const missing = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('No network'));
  const presentToast = vi.fn(async () => undefined);
  TestBed.configureTestingModule({
    providers: [AppErrorHandler, { provide: LibToastService, useValue: { presentToast } }],
  });
  // The constructor adds the tap listener, so the handler has to exist before the event below.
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
  // The error before the tap wasn't shown, so it doesn't delay this message.
  await fail();
  expect(presentToast).toHaveBeenCalledOnce();
});

it.each([
  { navigated: false, address: '/app/events', title: 'keeps the address of the first page' },
  { navigated: true, address: '/', title: 'leaves later addresses to the router' },
])('$title if its file is missing', async ({ navigated, address }) => {
  TestBed.configureTestingModule({ providers: [{ provide: Router, useValue: { navigated } }] });
  const error = new TypeError('error loading dynamically imported module: http://app/chunk.js');
  history.replaceState({}, '', '/app/events');
  TestBed.runInInjectionContext(() =>
    rememberPageWithMissingFile({ error, url: '/app/events' } as NavigationError),
  );
  // The router does this when a navigation has failed.
  history.replaceState({}, '', '/');
  // `keepAddress` queued its microtask before this one, so the address is already restored when
  // the test continues.
  await Promise.resolve();
  expect(location.pathname).toBe(address);
});
