import { TestBed } from '@angular/core/testing';
import { Platform } from '@ionic/angular/platform';
import { beforeEach, expect, it, vi } from 'vitest';
import { FavIconService } from './fav-icon.service';
import { TabIcon } from './tab-icon';

const drawn = vi.spyOn(TabIcon.prototype, 'badge').mockResolvedValue();

beforeEach(() => {
  vi.useFakeTimers();
  drawn.mockClear();
});

async function open(isDesktop: boolean) {
  const platform = { ready: () => Promise.resolve('dom'), is: () => isDesktop };
  TestBed.configureTestingModule({ providers: [{ provide: Platform, useValue: platform }] });
  const service = TestBed.inject(FavIconService);
  await vi.advanceTimersByTimeAsync(0);
  return service;
}

it('draws once after a burst, the sum of chats and notifications', async () => {
  const service = await open(true);
  service.chatUpdateBadge(2);
  service.notificationBadge(3);
  service.chatUpdateBadge(4);
  await vi.advanceTimersByTimeAsync(1400);
  expect(drawn).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100);
  expect(drawn.mock.calls).toEqual([[7]]);

  // A number from elsewhere counts until something is counted here.
  service.updateBadge(9);
  await vi.advanceTimersByTimeAsync(1500);
  service.updateBadge(0);
  await vi.advanceTimersByTimeAsync(1500);
  expect(drawn.mock.calls.slice(1)).toEqual([[9], [7]]);
});

it('leaves the tab of a phone alone', async () => {
  const service = await open(false);
  service.notificationBadge(3);
  await vi.advanceTimersByTimeAsync(1500);
  expect(drawn).not.toHaveBeenCalled();
});
