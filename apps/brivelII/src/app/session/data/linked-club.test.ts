/*
 * Runs the real LinkedClubService and ClubService, with the alerts, toasts, router and account
 * replaced. Each test starts in `saltmarsh` and also knows `tern`, so `otters` can only be reached
 * after the clubs are loaded again. What `getFreshUserDetails` does then decides whether the
 * switch succeeds, fails quietly or ends with a message.
 */
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { beforeEach, expect, test, vi } from 'vitest';
import { enterClub } from '../testing';
import { ClubService } from './club.service';
import { LinkedClubService } from './linked-club.service';
import { UserAccountService } from './user-account.service';
import { RequestError } from './websocket.service';

const tell = vi.fn();
const getFreshUserDetails = vi.fn();
const current = () => TestBed.inject(ClubService).getCurrentClub().club;

beforeEach(() => {
  tell.mockReset();
  // The reset also removes what an earlier test made this mock do. `undefined` counts as success,
  // because only `false` marks a failed reload.
  getFreshUserDetails.mockReset().mockResolvedValue(undefined);
  TestBed.configureTestingModule({
    providers: [
      { provide: AlertsService, useValue: { showMessage: tell } },
      { provide: Router, useValue: { url: '/app/payments?clubCode=tern' } },
      { provide: ToastService, useValue: { presentToast: vi.fn() } },
      { provide: UserAccountService, useValue: { getFreshUserDetails } },
    ],
  });
  enterClub('tern');
  enterClub('saltmarsh');
});

test('a link changes to its club, but only once for the page that it opened', async () => {
  const links = TestBed.inject(LinkedClubService);
  const page = {};
  expect(await links.switchToClub('tern', page)).toBe(true);
  expect(current()).toBe('tern');
  TestBed.inject(ClubService).nextCurrentClub('saltmarsh');
  // The page is already remembered, so this returns true before any codes are compared, and the
  // club chosen since stays.
  expect(await links.switchToClub('tern', page)).toBe(true);
  expect(current()).toBe('saltmarsh');
});

test('asks the server whether the person has joined the club on another device', async () => {
  // The first try doesn't find `otters`. The reload adds it, so the second try succeeds without a
  // message.
  getFreshUserDetails.mockImplementation(() => {
    const clubs = TestBed.inject(ClubService);
    clubs.setClubs([...clubs.getClubs(), { ...clubs.getCurrentClub(), club: 'otters', addressBookId: 9 }]);
    return Promise.resolve();
  });
  expect(await TestBed.inject(LinkedClubService).switchToClub('otters')).toBe(true);
  expect([current(), tell.mock.calls.length]).toEqual(['otters', 0]);
});

test('says that the person isn’t in the club only if the server has confirmed it', async () => {
  const links = TestBed.inject(LinkedClubService);
  // Only the first call fails, and it ends before the second try. The next call does reload, still
  // finds no `otters` and shows the message.
  getFreshUserDetails.mockRejectedValueOnce(new RequestError('No connection', 'lost'));
  expect(await links.switchToClub('otters')).toBe(false);
  expect(tell).not.toHaveBeenCalled();
  expect(await links.switchToClub('otters')).toBe(false);
  expect([current(), tell.mock.calls.length]).toEqual(['saltmarsh', 1]);
});
