/*
 * Checks when `InviteNewsService` sends its messages and to which club. A fake socket records each
 * one in `told` as club and event id, and fake timers step through the delays. `beforeEach` renews
 * this shared state.
 */
import { TestBed } from '@angular/core/testing';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { Subject } from 'rxjs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { InviteNewsService } from './invite-news.service';

let arrivedAlone: Subject<object>;
let club: string;
let told: string[];
let news: InviteNewsService;

beforeEach(() => {
  vi.useFakeTimers();
  [club, told] = ['saltmarsh', []];
  arrivedAlone = new Subject();
  const push = (_: string, { eventFixtureId }: { eventFixtureId: number }, options: { club: string }) =>
    told.push(`${options.club} ${eventFixtureId}`);
  TestBed.configureTestingModule({
    providers: [
      { provide: WebsocketService, useValue: { push, completedInBackground: arrivedAlone } },
      { provide: ClubService, useValue: { getCurrentClub: () => ({ club }) } },
    ],
  });
  news = TestBed.inject(InviteNewsService);
});
afterEach(() => vi.useRealTimers());

it('reports a series of marks once, to the club in which they were made', () => {
  news.refreshOtherDevicesSoon(7);
  vi.advanceTimersByTime(1000);
  news.refreshOtherDevicesSoon(7);
  news.refreshOtherDevicesAfterSeries(8);
  // The fake `getCurrentClub` reads this variable at each call, so a club looked up on sending
  // would appear below as fells.
  club = 'fells';
  // At 1600 ms the first call's timer has fired, at 1500. Restarted by the second call, it would
  // wait until 2500.
  vi.advanceTimersByTime(600);
  expect(told).toEqual(['saltmarsh 7']);
  vi.advanceTimersByTime(5000);
  expect(told).toEqual(['saltmarsh 7', 'saltmarsh 8']);
});

it('reports marks at once when the phone is put away, and also those from before a restart', () => {
  news.refreshOtherDevicesAfterSeries(7);
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  expect(told).toEqual(['saltmarsh 7']);
  // The second request finds a message pending and adds none. The club comes from the request, not
  // from `getCurrentClub`.
  for (const eventFixtureId of [8, 8]) {
    arrivedAlone.next({ method: 'dropFromEvent', eventFixtureId, club: 'fells' });
  }
  vi.advanceTimersByTime(2000);
  expect(told).toEqual(['saltmarsh 7', 'fells 8']);
});
