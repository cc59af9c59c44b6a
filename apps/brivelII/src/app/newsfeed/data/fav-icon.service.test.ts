/*
 * Drives the badge service with fake timers and checks which numbers reach the stubbed icon
 * drawing. Each test calls open first, which picks desktop or phone and lets the service set
 * itself up.
 */
import { TestBed } from '@angular/core/testing';
import { Platform } from '@ionic/angular/platform';
import { beforeEach, expect, it, vi } from 'vitest';
import { FavIconService } from './fav-icon.service';
import { TabIcon } from './tab-icon';

/**
 * Stubbed on the prototype because the service creates its own TabIcon.
 */
const drawn = vi.spyOn(TabIcon.prototype, 'showCount').mockResolvedValue();

beforeEach(() => {
  vi.useFakeTimers();
  drawn.mockClear();
});

async function open(isDesktop: boolean) {
  const platform = { ready: () => Promise.resolve('dom'), is: () => isDesktop };
  TestBed.configureTestingModule({ providers: [{ provide: Platform, useValue: platform }] });
  const service = TestBed.inject(FavIconService);
  // Lets the ready() promise settle, so that the icon exists before counts arrive.
  await vi.advanceTimersByTimeAsync(0);
  return service;
}

it('draws the sum of chats and notifications once after several quick changes', async () => {
  const service = await open(true);
  service.chatUpdateBadge(2);
  service.notificationBadge(3);
  service.chatUpdateBadge(4);
  await vi.advanceTimersByTimeAsync(1400);
  expect(drawn).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100);
  // The requests were 2, 5 and 7. Each restarts the 1500 ms wait, so only 4 + 3 is drawn.
  expect(drawn.mock.calls).toEqual([[7]]);

  // A number from a push is shown until the next count in the app.
  service.updateBadge(9);
  await vi.advanceTimersByTimeAsync(1500);
  // 0 falls back to the remembered counts, again 7.
  service.updateBadge(0);
  await vi.advanceTimersByTimeAsync(1500);
  expect(drawn.mock.calls.slice(1)).toEqual([[9], [7]]);
});

it('does not change the tab icon on a phone', async () => {
  const service = await open(false);
  service.notificationBadge(3);
  await vi.advanceTimersByTimeAsync(1500);
  expect(drawn).not.toHaveBeenCalled();
});
