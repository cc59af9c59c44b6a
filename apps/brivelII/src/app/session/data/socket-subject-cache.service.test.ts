/*
 * Runs the answer cache against a mocked websocket and a fake clock. The steps build on each
 * other, because the cached entry and the count of sent requests carry over.
 */
import { TestBed } from '@angular/core/testing';
import { expect, it, vi } from 'vitest';
import { ClubService, noClub } from './club.service';
import { RequestError } from './request-error';
import { SocketSubjectCacheService } from './socket-subject-cache.service';
import { WebsocketService } from './websocket.service';

it('shares an answer for a while, but not a failed one, and not with another club', async () => {
  vi.useFakeTimers();
  const request = vi.fn(async () => ({ clubRoles: [] }));
  TestBed.configureTestingModule({ providers: [{ provide: WebsocketService, useValue: { request } }] });
  const clubs = TestBed.inject(ClubService);
  const bsms = TestBed.inject(SocketSubjectCacheService);
  const ask = () => bsms.request('getClubRoles', {}, 7, 3000);
  const enter = (...codes: string[]) =>
    clubs.nextAllClubs(
      codes.map((club, index) => ({ ...noClub, club, addressBookId: index + 1 })),
      codes[0] as string,
    );
  enter('saltmarsh', 'tern');

  expect(await Promise.all([ask(), ask()])).toEqual([{ clubRoles: [] }, { clubRoles: [] }]);
  const shared = bsms.getSubject('getClubRoles', 7);
  expect(shared.socketBehaviourSubject.value).toEqual({ clubRoles: [] });
  // Entering the same club again must keep the entry, so `toBe` checks for the identical object.
  enter('saltmarsh', 'tern');
  expect(bsms.getSubject('getClubRoles', 7)).toBe(shared);
  expect(request).toHaveBeenCalledTimes(1);

  // The answer's age is now exactly 3000, and 3000 < 3000 is false, so the next call sends a
  // request.
  vi.advanceTimersByTime(3000);
  request.mockRejectedValueOnce(new RequestError('No'));
  await expect(ask()).rejects.toThrow('No');
  // The clock hasn't moved since the failure, so this is sent only because the rejected promise
  // was dropped: 1 shared + 1 failed + 1 new = 3.
  await ask();
  expect(request).toHaveBeenCalledTimes(3);

  clubs.nextCurrentClub('tern');
  // The last request set `lastStart` from the clock, so 0 proves that this entry is new.
  expect(bsms.getSubject('getClubRoles', 7)).toMatchObject({ lastStart: 0 });
});
