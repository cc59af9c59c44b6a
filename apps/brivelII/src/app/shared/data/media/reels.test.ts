/*
 * Checks the order of sorted reels, and that a reel's video addresses are reused until they
 * expire, with a faked clock and HTTP backend.
 */
import { HttpTestingController, provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { MINUTE_MS } from '@common/time';
import { afterEach, expect, it, vi } from 'vitest';
import { type Reel, ReelsService, sortReels } from './reels.service';

afterEach(() => vi.useRealTimers());

it.each([
  ['by priority', undefined, [1, 2, 10]],
  ['with the watched ones last', ['1'], [10, 2, 1]],
])('sorts reels %s', (_, watched, order) => {
  // Each id equals its priority, so the watched id 1 marks the reel with priority 1. The keys a10,
  // a2 and z1 are compared as text, which puts 10 before 2.
  const reels = [10, 1, 2].map((priority) => ({ customPracticeId: priority, priority }) as Reel);
  expect(sortReels(reels, watched).map(({ priority }) => priority)).toEqual(order);
});

it('requests new addresses when the old ones are no longer valid', async () => {
  // Starting at 0 makes the first addresses valid until minute 60, so minute 59 returns the same
  // object and minute 61 sends a new request.
  vi.useFakeTimers({ now: 0, toFake: ['Date'] });
  TestBed.configureTestingModule({ providers: [provideHttpClientTesting()] });
  const [reels, http] = [TestBed.inject(ReelsService), TestBed.inject(HttpTestingController)];
  const answer = (mp4: string) =>
    http.expectOne(({ url }) => url.includes('GetEmbedableTempUrl')).flush({ mp4 });
  const first = reels.withValidAddresses({ customPracticeId: 7 } as Reel);
  // Answer before awaiting, or the promise never settles.
  answer('first.mp4');
  const reel = await first;
  vi.setSystemTime(59 * MINUTE_MS);
  expect(await reels.withValidAddresses(reel)).toBe(reel);
  vi.setSystemTime(61 * MINUTE_MS);
  const second = reels.withValidAddresses(reel);
  answer('second.mp4');
  expect((await second).videoData).toEqual({ mp4: 'second.mp4' });
});
