/*
 * Checks the order of downloads after a link has opened a page: first the pages above it, and the
 * remaining ones only once the first page is visible. Each route's loader and `others` write to
 * the same `fetched` list, so its order is the order of the downloads.
 */
import { TestBed } from '@angular/core/testing';
import { provideRouter, type Route } from '@angular/router';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { of } from 'rxjs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PagePreloader } from './pages-ahead';

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  history.replaceState(undefined, '', '/');
});

it.each([
  ['/app/events/open/7', ['calendar', 'beside']],
  ['/app/settings', ['home']],
  ['/app/dashboard', []],
  ['/welcome/login', []],
])('first downloads the page above the one that a link has opened: %s', async (address, above) => {
  const fetched: string[] = [];
  const page = (name: string) => ({
    // `push` notes the name at the moment of the call, and the promise then fails. So the test
    // also shows that a failed download doesn't hold up `others`.
    loadComponent: () => Promise.reject(new Error(String(fetched.push(name)))),
  });
  const children: Route[] = [
    { path: 'dashboard', ...page('home') },
    { path: 'events/open/:id', ...page('event') },
    { path: 'events', ...page('calendar'), children: [{ path: '', ...page('beside') }] },
    { path: 'settings', ...page('settings') },
  ];
  let reportFirstPageVisible = () => {};
  const firstPageVisible = new Promise<void>((resolve) => (reportFirstPageVisible = resolve));
  TestBed.configureTestingModule({
    providers: [
      provideRouter([{ path: 'app', children }]),
      { provide: FirstViewService, useValue: { firstPageVisible } },
    ],
  });
  // The test never navigates, so the address has to be in place before `preload` is called.
  history.replaceState(undefined, '', address);
  const others = () => of(fetched.push('others'));
  TestBed.inject(PagePreloader)
    .preload({ data: { ahead: true } }, others)
    .subscribe();
  // Even after five seconds `others` must be missing, as `firstPageVisible` is still pending.
  await vi.advanceTimersByTimeAsync(5000);
  expect(fetched).toEqual(above);
  reportFirstPageVisible();
  await vi.advanceTimersByTimeAsync(1000);
  expect(fetched).toEqual([...above, 'others']);
});
