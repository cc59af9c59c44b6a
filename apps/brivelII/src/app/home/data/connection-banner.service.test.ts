/*
 * Drives ConnectionBannerService with fake timers and hand-made subjects in place of the socket,
 * store and account. start() returns these subjects, a test pushes connection or club changes
 * through them, and advancing the clock lets the delayed streams emit. The socket starts as
 * isOpenWs because the constructor notes a loss only when the previous state was open.
 */
import { TestBed } from '@angular/core/testing';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import type { ConnectionState } from '@app/session/data/connection';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { MINUTE_MS } from '@common/time';
import { BehaviorSubject, of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { ConnectionBannerService } from './connection-banner.service';

/** Starts the service for a person in a club. The test can change the connection. */
function start(restartWarning?: { startTime: number; duration: number }) {
  vi.useFakeTimers();
  const socketConnected = new BehaviorSubject<ConnectionState>('isOpenWs');
  const clubIsLoaded = new BehaviorSubject(true);
  const socket = {
    socketConnected,
    networkConnected: of(true),
    currentClubCode: 'tern',
    queueLengthSubject: new BehaviorSubject(0),
  };
  const currentUser = of({ brivelSettings: { restartWarning } });
  const getClubSyncTime = vi.fn(async () => 1);
  TestBed.configureTestingModule({
    providers: [
      { provide: ClubBasicsService, useValue: { hasFailed: of(false) } },
      { provide: StoreWorkerAdapterService, useValue: { clubIsLoaded, getClubSyncTime } },
      { provide: UserAccountService, useValue: { currentUser, hasLoginDetails: of(true) } },
      { provide: WebsocketService, useValue: socket },
    ],
  });
  return { banner: TestBed.inject(ConnectionBannerService), socket, clubIsLoaded, getClubSyncTime };
}

it('shows the lost connection during an outage whose announcement the person has dismissed', async () => {
  // The announcement window opens 60 minutes before the start, so a start 10 minutes ahead is
  // already inside it.
  const startTime = Date.now() + 10 * MINUTE_MS;
  const { banner, socket } = start({ startTime, duration: 30 });
  let status = '';
  banner.status.subscribe((now) => (status = now));
  // The status stays silent until timer(0, MINUTE_MS) first ticks, which needs the clock to run,
  // even by 0 ms.
  await vi.advanceTimersByTimeAsync(0);
  expect(status).toBe('scheduled');
  banner.dismissedOutage.next(startTime);
  expect(status).toBe('');

  socket.socketConnected.next('noWs');
  await vi.advanceTimersByTimeAsync(3000);
  expect(status).toBe('noWs');
});

it('knows how old the pages are, also in a club that is opened without a connection', async () => {
  const { banner, socket, clubIsLoaded, getClubSyncTime } = start();
  const known: (number | undefined)[] = [];
  banner.lastUpdate.subscribe((since) => known.push(since));
  const lost = Date.now();
  socket.socketConnected.next('noWs');
  // The banner appears after 2000 ms, yet the time must be that of the loss, not 2000 ms later.
  await vi.advanceTimersByTimeAsync(3000);
  expect(known.at(-1)).toBe(lost);

  // Between two clubs, the time is unknown.
  const turnTo = async (club: string) => {
    clubIsLoaded.next(false);
    expect(known.at(-1)).toBeUndefined();
    // The code must change before clubIsLoaded emits true, since findLastUpdate reads it at that
    // moment.
    socket.currentClubCode = club;
    clubIsLoaded.next(true);
    await vi.advanceTimersByTimeAsync(0);
  };
  getClubSyncTime.mockRejectedValueOnce(new Error('club'));
  // Not awaited, so that the next turn makes switchMap drop the pending rejection, which would
  // otherwise end lastUpdate with an error.
  void turnTo('saltmarsh');
  await turnTo('saltmarsh');
  expect(known.at(-1)).toBe(1);
  // The loss recorded for tern takes precedence over the store's 1.
  await turnTo('tern');
  expect(known.at(-1)).toBe(lost);
});
