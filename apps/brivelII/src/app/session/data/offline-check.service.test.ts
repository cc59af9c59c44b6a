/*
 * Runs the offline check with a loader that always fails, and checks that the answer still arrives
 * and which loaders were tried. Fake timers let the slow case pass the spinner delay without real
 * waiting.
 */
import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { map, of, timer } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { OfflineCheckService } from './offline-check.service';
import { WebsocketService } from './websocket.service';

it.each([
  { connected: of(true), answer: { offline: false }, shown: [] },
  { connected: of(false), answer: { offline: true }, shown: ['offlineWarning'] },
  {
    connected: timer(1000).pipe(map(() => false)),
    answer: { offline: true },
    shown: ['dots', 'offlineWarning'],
  },
])('returns the result even if its spinners fail: $shown', async ({ connected, answer, shown }) => {
  vi.useFakeTimers();
  const loaders: unknown[] = [];
  const withLoader = async (_: unknown, __: unknown, options: { spinner?: string; cssClass?: string }) => {
    // The notice passes a CSS class and a null spinner, the spinner only its name, so the entry
    // shows which of the two was tried.
    loaders.push(options.cssClass ?? options.spinner);
    throw new Error('No room for a loader');
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: WebsocketService, useValue: { superConnectCheck: () => connected } },
      { provide: LoaderService, useValue: { withLoader } },
      { provide: LanguageService, useValue: { text: (key: string) => key } },
    ],
  });
  const check = TestBed.inject(OfflineCheckService).checkNow();
  // One second passes the 200 ms spinner delay and then lets the slow connection emit false, hence
  // 'dots' before 'offlineWarning'.
  await vi.advanceTimersByTimeAsync(1000);
  expect(await check).toEqual(answer);
  expect(loaders).toEqual(shown);
});
