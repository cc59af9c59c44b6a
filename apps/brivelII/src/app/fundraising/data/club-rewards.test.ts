/*
 * Checks how conversions are divided into people, months and totals. The first two tests call
 * rewardsUsers and payoutsByMonth directly, while the last one runs ClubRewardsService with stubs
 * in place of the services it injects. Small builders fill in default values, so that each test
 * spells out only what matters to it.
 */
import { TestBed } from '@angular/core/testing';
import { MembersService } from '@app/contacts/data/members.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { Contact } from '@common/wire/contacts';
import type { RewardConversion } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import { of } from 'rxjs';
import { expect, it } from 'vitest';
import { payoutsByMonth, rewardsUsers } from './club-rewards';
import { ClubRewardsService } from './club-rewards.service';
import { RewardsService } from './rewards.service';

/**
 * By default an approved purchase from 3 March 2026, as months count from 0 in Date.UTC. The
 * overrides are spread last, so they win.
 */
const credit = (userAccountId: number, gbpClubAmount: number, more: Partial<RewardConversion> = {}) => ({
  userAccountId,
  gbpClubAmount,
  dravoVoucherId: 5,
  status: 'Approved',
  rewardSource: 'KINDRED',
  created: Date.UTC(2026, 2, 3),
  ...more,
});
const member = (userAccountId: number, more: Partial<Contact> = {}) =>
  ({ userAccountId, deleted: -1, registered: 5, ...more }) as Contact;

it('lists who shops, who plays in the lottery, and who could still join', () => {
  const members = [1, 2, 3].map((id) => member(id));
  // Neither of these may appear in a list: 4 isn't registered, and 5 is deleted although the
  // shoppers below include that id.
  const others = [member(4, { registered: -1 }), member(5, { deleted: 7 })];
  const ticket = { rewardSource: 'LOTTERY' };
  const users = rewardsUsers([...members, ...others], { inThisClub: [1, 5], inOtherClub: [2] }, [
    credit(1, 0.1),
    credit(1, 0.2),
    credit(1, 2.5, ticket),
    credit(3, 2.5, ticket),
  ]);
  // Object.values follows the order of the keys, so the expected rows depend on the order in which
  // rewardsUsers builds its result.
  const found = Object.values(users).map((rows: (Contact & { contribution?: number })[]) =>
    rows.map(({ userAccountId, contribution }) => [userAccountId, contribution]),
  );
  // Adding 0.1 and 0.2 gives 0.30000000000000004, so an exact 0.3 proves the rounding. Member 3
  // only plays the lottery and can still join, while 2 is left out because of the other club.
  expect(found).toEqual([
    [[1, 0.3]],
    [
      [1, 2.5],
      [3, 2.5],
    ],
    [[3, undefined]],
  ]);
});

it('adds up each month by the status of its payouts', () => {
  const monthOf = (time: number) => new Date(time).toISOString().slice(0, 7);
  const april = Date.UTC(2026, 3, 1);
  // The purchases are powers of two, so each sum reveals which rows are in it: 3 is 1 + 2, and 24
  // is 16 + 8. The declined 32 must not turn up anywhere.
  const found = payoutsByMonth(
    [
      credit(1, 1, { status: 'Pending' }),
      credit(1, 2),
      credit(1, 4, { created: april }),
      credit(1, 8, { status: 'Paid', commissionPaid: 99 }),
      credit(1, 16, { status: 'Settled' }),
      credit(1, 32, { status: 'Declined', created: 0 }),
      credit(1, 2.5, { rewardSource: 'LOTTERY', status: 'Paid' }),
    ],
    monthOf,
  );
  // The newest month comes first, although the April row isn't first in the data.
  expect(found.payoutMonths).toMatchObject([
    { month: '2026-04', total: 4 },
    { month: '2026-03', pending: 1, approved: 2, total: 3 },
  ]);
  expect(found.completeMonths).toMatchObject([{ settled: 16, paid: 8, total: 24, commissionPaid: 99 }]);
  // The ticket is paid too, but it appears only here: the completed month above has 8 paid, not
  // 10.5.
  expect(found.payoutLottery).toMatchObject([{ paid: 2.5, source: 'LOTTERY' }]);
});

it('counts lottery tickets from before the start date, but no purchases', async () => {
  const began = Date.UTC(2026, 5, 1);
  const all = [
    credit(1, 4),
    credit(1, 0.1, { created: began }),
    credit(1, 2.5, { rewardSource: 'LOTTERY' }),
    credit(1, 2.5, { rewardSource: 'LOTTERY', created: began }),
  ];
  // Respects the requested time, so the expected payouts are only reached if the service asks for
  // everything since 0.
  const getManagerSummary = (since: number) => {
    const rewardConversions = all.filter(({ created }) => created >= since);
    return of({
      gbpClubAmount: rewardConversions.reduce((sum, one) => sum + one.gbpClubAmount, 0),
      rewardConversions,
    });
  };
  const checkRewardsUsers = () => of({ inThisClub: [], inOtherClub: [] });
  // Empty stubs are enough for services that a successful load doesn't call. String as the
  // formatter turns every distinct time into its own month.
  TestBed.configureTestingModule({
    providers: [
      { provide: DateTimeService, useValue: { toFormat: String } },
      { provide: LoaderService, useValue: {} },
      { provide: MembersService, useValue: { getMembers: async () => [member(1)] } },
      { provide: RewardsService, useValue: { checkRewardsUsers, getManagerSummary } },
      { provide: ToastService, useValue: {} },
      { provide: UserAccountService, useValue: {} },
    ],
  });
  const service = TestBed.inject(ClubRewardsService);
  const club = { partnerData: { brivelKindred: { fundraisingDate: began } } } as unknown as ClubRecord;
  // All rows add up to 9.1. Only the early purchase of 4 is taken off, which leaves 5.1, and 5 of
  // that is from tickets.
  expect(await service.loadResults(club, true)).toMatchObject({
    total: 5.1,
    lotteryOnlyAmount: 5,
    brivelRewardsOnlyAmount: 0.1,
  });
  // Without the lottery flag, the early ticket is taken off as well: 9.1 - 4 - 2.5 = 2.6.
  const figures = await service.loadResults(club);
  expect(figures).toMatchObject({ total: 2.6, lotteryOnlyAmount: 2.5 });
  // The payouts also contain the money from before the start date.
  expect(figures && figures.payoutMonths.reduce((sum, { total }) => sum + total, 0)).toBe(4.1);
});
