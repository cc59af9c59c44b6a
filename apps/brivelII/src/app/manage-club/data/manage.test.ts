/*
 * Checks when ManageService sends requests, what reaches its subscribers and what it keeps. Time
 * is faked, so delays pass only when a test advances the clock. The first two tests get their
 * answers from the test device, which can delay requests and count them. The third replaces the
 * HTTP call with prepared answers.
 */
import { TestBed } from '@angular/core/testing';
import { HttpService } from '@app/platform/data/http.service';
import type { ClubOverview } from '@common/wire/manage-club';
import { of, throwError } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { ManageService } from './manage.service';

beforeEach(() => vi.useFakeTimers());

it('never shows one club’s figures under the name of another', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  const manage = TestBed.inject(ManageService);
  const shown: (ClubOverview | undefined)[] = [];
  vi.spyOn(console, 'warn').mockReturnValue();
  // The answer takes 5000 ms and the clock later moves by 6000, so it has had time to arrive after
  // the load for the other club.
  device.trouble('clubOverview', { delay: 5000 });
  manage.loadClubOverview({ club: 'saltmarsh' }).subscribe((overview) => shown.push(overview));
  // Nobody tells her about that club.
  manage.loadClubOverview({ club: 'tern' });
  await vi.advanceTimersByTimeAsync(6000);
  // The service may emit undefined, which shows no figures. Only a real overview would fail here.
  expect(shown.filter(Boolean)).toEqual([]);

  manage.loadClubOverview({ club: 'saltmarsh' });
  await vi.advanceTimersByTimeAsync(1);
  // Without an overview, the empty defaults make the length check fail instead of causing an error
  // here.
  const { invoiceOverview = [], userOverview = [] } = shown.at(-1) ?? {};
  expect(invoiceOverview).toHaveLength(90);
  expect(invoiceOverview.some(({ income }) => income > 0)).toBe(true);
  expect(userOverview.every(({ value }) => value > 0)).toBe(true);
  const before = device.asked('clubOverview').length;
  manage.loadClubOverview({ club: 'saltmarsh' });
  expect(device.asked('clubOverview')).toHaveLength(before);
});

it('tells members nothing of the club’s income', async () => {
  const device = await signIn('Noor Haddad');
  device.enter('saltmarsh');
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  const manage = TestBed.inject(ManageService);
  let overview: ClubOverview | undefined;
  manage.loadClubOverview({ club: 'saltmarsh' }).subscribe((value) => (overview = value));
  await vi.advanceTimersByTimeAsync(10);
  expect(overview).toBeUndefined();
  expect(warned.mock.calls.flat().join()).toContain('Only administrators and treasurers');
});

it('asks again for news that didn’t come, and never for those it has', async () => {
  await signIn('Gwenllian Prys-Abercrombie');
  vi.spyOn(console, 'warn').mockReturnValue();
  const news = [{ title: 'New', text: '', date: '2026-01-01' }];
  const get = vi
    .spyOn(TestBed.inject(HttpService), 'absoluteGetText')
    .mockReturnValueOnce(throwError(() => 'error'))
    .mockReturnValueOnce(of('<html>'))
    .mockReturnValue(of(JSON.stringify(news)));
  const manage = TestBed.inject(ManageService);
  let shown: unknown;
  manage.loadProductNews().subscribe((value) => (shown = value));
  // Five loads need three requests: the first fails, the second brings HTML instead of JSON, the
  // third brings the news, and the last two loads send none.
  for (let times = 0; times < 4; times++) {
    await vi.advanceTimersByTimeAsync(1);
    manage.loadProductNews();
  }
  await vi.advanceTimersByTimeAsync(1);
  expect(shown).toEqual(news);
  expect(get).toHaveBeenCalledTimes(3);
});
