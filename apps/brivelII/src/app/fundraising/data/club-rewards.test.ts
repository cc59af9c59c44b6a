import type { Contact } from '@common/wire/contacts';
import type { RewardConversion } from '@common/wire/fundraising';
import { expect, it } from 'vitest';
import { payouts, rewardsUsers } from './club-rewards';

const credit = (userAccountId: number, gbpClubAmount: number, more: Partial<RewardConversion> = {}) => ({
  ...{ userAccountId, gbpClubAmount, dravoVoucherId: 5, status: 'Approved', rewardSource: 'KINDRED' },
  created: Date.UTC(2026, 2, 3),
  ...more,
});
const member = (userAccountId: number, more: Partial<Contact> = {}) =>
  ({ userAccountId, deleted: -1, iosApp: true, ...more }) as Contact;

it('tells who shops, who plays, and who could still begin', () => {
  const members = [1, 2, 3].map((id) => member(id));
  const others = [member(4, { iosApp: false }), member(5, { deleted: 7 })];
  const ticket = { rewardSource: 'LOTTERY' };
  const users = rewardsUsers([...members, ...others], { inThisClub: [1, 5], inOtherClub: [2] }, [
    credit(1, 0.1),
    credit(1, 0.2),
    credit(1, 2.5, ticket),
    credit(3, 2.5, ticket),
  ]);
  const found = Object.values(users).map((rows: (Contact & { contribution?: number })[]) =>
    rows.map(({ userAccountId, contribution }) => [userAccountId, contribution]),
  );
  expect(found).toEqual([
    [[1, 0.3]],
    [
      [1, 2.5],
      [3, 2.5],
    ],
    [[3, undefined]],
  ]);
});

it('adds up each month by how far its money is', () => {
  const monthOf = (time: number) => new Date(time).toISOString().slice(0, 7);
  const april = Date.UTC(2026, 3, 1);
  const found = payouts(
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
  expect(found.payoutMonths).toMatchObject([
    { month: '2026-04', total: 4 },
    { month: '2026-03', pending: 1, approved: 2, total: 3 },
  ]);
  expect(found.completeMonths).toMatchObject([{ settled: 16, paid: 8, total: 24, commissionPaid: 99 }]);
  expect(found.payoutLottery).toMatchObject([{ paid: 2.5, source: 'LOTTERY' }]);
});
