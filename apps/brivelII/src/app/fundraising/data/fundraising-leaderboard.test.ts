/*
 * Tests when the leaderboard service loads, hides and recalculates a club's results. The services
 * around it are replaced by small stubs, and clubs and teams come from subjects, so that each test
 * decides in which order they arrive. Fake timers skip the service's pause of one second between
 * two loads of the same club.
 */
import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MembersService } from '@app/contacts/data/members.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SaveJsonService } from '@app/shared/data/files/save-json.service';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { BehaviorSubject, firstValueFrom, of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { FundraisingLeaderboardService } from './fundraising-leaderboard.service';
import { RewardsService } from './rewards.service';

it('only shows the current club’s results, even after a visit to another club', async () => {
  const club = (code: string) =>
    ({ club: code, partnerData: { brivelKindred: { live: true } } }) as unknown as ClubRecord;
  const member = (addressBookId: number) => ({ addressBookId }) as unknown as CurrentUser;
  const currentClub = new BehaviorSubject(club('tern'));
  // The service compares the `addressBookId` of the first team with the user's to find out whether
  // the teams belong to that user.
  const currentContactLabels = new BehaviorSubject<unknown>([{ addressBookId: 1 }]);
  const raised: Record<string, number> = { tern: 5, saltmarsh: 8 };
  const readText = vi.fn(async ({ club: code }: ClubRecord) =>
    JSON.stringify({ leaderboard: { totalPayment: raised[code] }, timestamp: Date.now() }),
  );
  TestBed.configureTestingModule({
    providers: [
      { provide: ContactLabelService, useValue: { currentContactLabels } },
      { provide: MembersService, useValue: {} },
      { provide: RewardsService, useValue: {} },
      { provide: RightsService, useValue: { rights: () => ({}) } },
      { provide: SaveJsonService, useValue: {} },
      { provide: SiteFilesReader, useValue: { readText } },
      { provide: UserAccountService, useValue: { clubService: { currentClub } } },
    ],
  });
  vi.useFakeTimers();
  const service = TestBed.inject(FundraisingLeaderboardService);
  // Two seconds are enough to finish the pending promises and to end the pause between loads, so
  // the next step can load the same club again.
  const shown = async () => {
    await vi.advanceTimersByTimeAsync(2000);
    return (await firstValueFrom(service.paymentDataObs)).totalPayment;
  };
  // If the file can't be read, the page must not say that there are no results.
  readText.mockRejectedValueOnce(new Error('offline'));
  // `undefined` means still loading, and `false` means failed. The error isn't about a missing
  // file, so it must lead to `false` and not to empty results.
  expect(service.hasLoaded()).toBeUndefined();
  service.getSubs(member(1));
  expect(await shown()).toBeUndefined();
  expect(service.hasLoaded()).toBe(false);
  service.retry();
  expect(await shown()).toBe(5);
  expect(service.hasLoaded()).toBe(true);

  // The user leaves this club before its teams have loaded.
  currentClub.next(club('saltmarsh'));
  // The teams are still those of the previous club, so the service has no current club yet. This
  // call must publish an empty result and not the 5 from before.
  await service.getPayments();
  expect(await shown()).toBeUndefined();
  currentClub.next(club('tern'));
  currentContactLabels.next([{ addressBookId: 1 }]);
  expect(await shown()).toBe(5);

  // The new teams belong to user 2 while the service still knows user 1, so nothing is loaded
  // until `getSubs` passes on the new user. That second call keeps the existing subscription and
  // only checks again whether to load.
  currentClub.next(club('saltmarsh'));
  currentContactLabels.next([{ addressBookId: 2 }]);
  expect(await shown()).toBeUndefined();
  service.getSubs(member(2));
  expect(await shown()).toBe(8);
  vi.useRealTimers();
});

it('calculates the results again if the club changes its start date', async () => {
  const day = (fundraisingDate: number) =>
    ({
      club: 'tern',
      partnerData: { brivelKindred: { live: true, fundraisingDate } },
    }) as unknown as ClubRecord;
  const currentClub = new BehaviorSubject(day(5));
  const currentContactLabels = new BehaviorSubject([{ addressBookId: 1 }]);
  // The file is recent and has the club's start date. It has no target, which counts as unchanged,
  // so even an administrator's app has no reason to calculate at first.
  const file = { leaderboard: { totalPayment: 5 }, timestamp: Date.now(), fundraisingDate: 5 };
  const getManagerSummary = vi.fn(() => of({ rewardConversions: [] }));
  TestBed.configureTestingModule({
    providers: [
      { provide: ContactLabelService, useValue: { currentContactLabels } },
      { provide: MembersService, useValue: { getMembers: async () => [] } },
      { provide: RewardsService, useValue: { getManagerSummary } },
      { provide: RightsService, useValue: { rights: () => ({ clubAdmin: true }) } },
      { provide: SaveJsonService, useValue: { save: () => of('saved') } },
      { provide: SiteFilesReader, useValue: { readText: async () => JSON.stringify(file) } },
      { provide: UserAccountService, useValue: { clubService: { currentClub } } },
    ],
  });
  vi.useFakeTimers();
  TestBed.inject(FundraisingLeaderboardService).getSubs({ addressBookId: 1 } as unknown as CurrentUser);
  await vi.advanceTimersByTimeAsync(2000);
  expect(getManagerSummary).not.toHaveBeenCalled();
  // The club stays the same, so only the new date can trigger this load. The stored file still
  // says 5, which makes it outdated, and the summary must be requested from the new date, 8.
  currentClub.next(day(8));
  await vi.advanceTimersByTimeAsync(2000);
  expect(getManagerSummary).toHaveBeenCalledExactlyOnceWith(8);
  vi.useRealTimers();
});
