import { TestBed } from '@angular/core/testing';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import type { ConnectionState } from '@app/session/data/connection';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { BehaviorSubject, of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { ConnectionBannerService } from './connection-banner.service';

it('tells who has taken note of an outage when it has begun', async () => {
  vi.useFakeTimers();
  const startTime = Date.now() + 600_000;
  const currentUser = of({ brivelSettings: { restartWarning: { startTime, duration: 30 } } });
  const socketConnected = new BehaviorSubject<ConnectionState>('isOpenWs');
  const queueLengthSubject = new BehaviorSubject(0);
  TestBed.configureTestingModule({
    providers: [
      { provide: ClubBasicsService, useValue: { hasFailed: of(false) } },
      { provide: UserAccountService, useValue: { currentUser, hasLoginDetails: of(true) } },
      {
        provide: WebsocketService,
        useValue: { socketConnected, networkConnected: of(true), queueLengthSubject },
      },
    ],
  });
  const banner = TestBed.inject(ConnectionBannerService);
  let status = '';
  banner.status.subscribe((now) => (status = now));
  await vi.advanceTimersByTimeAsync(0);
  expect(status).toBe('scheduled');
  banner.notedOutage.next(startTime);
  expect(status).toBe('');

  socketConnected.next('noWs');
  await vi.advanceTimersByTimeAsync(3000);
  expect(status).toBe('noWs');
});
