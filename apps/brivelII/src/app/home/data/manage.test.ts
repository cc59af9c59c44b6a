/*
 * Checks which club figures and news ManageService emits, and when it asks for them again. Both
 * tests replace `absoluteGetText`, so the stored files come from a mock, while requests for fresh
 * figures go through the signed-in device. The tests advance a fake clock to let answers arrive,
 * and then look at the last emitted value.
 */
import { TestBed } from '@angular/core/testing';
import { HttpService } from '@app/platform/data/http.service';
import type { Loadable } from '@common/loadable';
import type { ClubOverview } from '@common/wire/manage-club';
import { delay, of, throwError } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { lastOverview } from '../../../../../server/src/manage-club/overview';
import { signIn } from '../../../../../server/src/testing/device';
import { ManageService } from './manage.service';

beforeEach(() => vi.useFakeTimers());

it('shows yesterday’s figures until today’s are counted, and never those of another club', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  const manage = TestBed.inject(ManageService);
  const shown: Loadable<ClubOverview>[] = [];
  vi.spyOn(console, 'warn').mockReturnValue();
  const [saltmarsh, other] = ['saltmarsh', 'tern'].map((club) => device.world.clubs.get(club)!);
  const prepared = JSON.stringify(lastOverview(device.world, 'saltmarsh'));
  // The other club gets text that isn't JSON, so its stored figures count as absent and the
  // service asks the server.
  vi.spyOn(TestBed.inject(HttpService), 'absoluteGetText').mockImplementation((address) =>
    of(address.includes(`/${saltmarsh!.dravoVoucherId}/`) ? prepared : 'error').pipe(delay(10)),
  );
  manage.loadClubOverview(saltmarsh!).subscribe((overview) => shown.push(overview));
  // This member may not see the figures of the other club.
  manage.loadClubOverview(other!);
  // The answer for saltmarsh arrives after 10 ms, but is dropped because the other club was
  // requested meanwhile. The refused request then yields `false`.
  await vi.advanceTimersByTimeAsync(6000);
  expect(shown.at(-1)).toBe(false);
  expect(shown.filter(Boolean)).toEqual([]);

  device.trouble('clubOverview', { delay: 5000 });
  manage.loadClubOverview(saltmarsh!);
  // 11 ms is just past the file's 10 ms, but well before the server's 5000 ms, so only the stored
  // figures can be there.
  await vi.advanceTimersByTimeAsync(11);
  const before = shown.at(-1) as ClubOverview;
  expect(before.cached).toBeLessThan(new Date().setHours(0, 0, 0, 0));
  expect(before.invoiceOverview.some(({ income }) => income > 0)).toBe(true);
  await vi.advanceTimersByTimeAsync(5001);
  expect((shown.at(-1) as ClubOverview).cached).toBeGreaterThan(before.cached);
  // Figures for the same club are now loaded, so another call must not send a request.
  const asked = device.asked('clubOverview').length;
  manage.loadClubOverview(saltmarsh!);
  expect(device.asked('clubOverview')).toHaveLength(asked);
});

it('loads news again if that has failed, but not if it has them', async () => {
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
  // Of five calls, the first fails, the second gets unreadable text and the third succeeds. The
  // last two find the news loaded, which leaves three requests.
  for (let times = 0; times < 4; times++) {
    await vi.advanceTimersByTimeAsync(1);
    manage.loadProductNews();
  }
  await vi.advanceTimersByTimeAsync(1);
  expect(shown).toEqual(news);
  expect(get).toHaveBeenCalledTimes(3);
});
