import { sumOfPounds } from '@common/leaderboard';
import { fullName, isAdultMember, isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { RewardConversion } from '@common/wire/fundraising';

export const LOTTERY_SOURCE = 'LOTTERY';

export type Contributor = Contact & { contribution: number };

/** The members who raise money for the club, and those who could join them. */
export interface RewardsUsers {
  /** Members whose online shopping raises money for the club. */
  usingMembers: Contributor[];
  usingLottery: Contributor[];
  /** Members who could be invited to raise money for the club with their online shopping. */
  notUsingMembers: Contact[];
}

/** The amounts of one month, by the status of their payout. */
export interface PayoutMonth {
  month: string;
  total: number;
  pending: number;
  approved: number;
  settled: number;
  paid: number;
  commissionPaid?: number;
  source: string;
}

/**
 * `pending`: the shops or the rewards partner still have the money. `due`: the money is ready to be paid to the club.
 * `complete`: the club has received the money.
 */
export type PayoutStatus = 'pending' | 'due' | 'complete';

export type UsersSegment = 'active_users' | 'lottery_users' | 'unRegistered_users';

export interface Payouts {
  payoutMonths: PayoutMonth[];
  payoutLottery: PayoutMonth[];
  completeMonths: PayoutMonth[];
}

const isLotteryTicket = ({ rewardSource }: RewardConversion) => rewardSource === LOTTERY_SOURCE;

export function rewardsUsers(
  members: readonly Contact[],
  { inThisClub, inOtherClub }: { inThisClub: readonly number[]; inOtherClub: readonly number[] },
  conversions: readonly RewardConversion[],
): RewardsUsers {
  const live = members.filter((member) => !isDeletedMember(member));
  const [here, elsewhere] = [new Set(inThisClub), new Set(inOtherClub)];
  const shopping = sumByMember(conversions.filter((one) => !isLotteryTicket(one)));
  const tickets = sumByMember(conversions.filter(isLotteryTicket));
  const contributors = (who: Contact[], sums: Map<number, number>) =>
    who
      .map((member) => ({ ...member, contribution: sums.get(member.userAccountId) ?? 0 }))
      .sort((one, other) => other.contribution - one.contribution);
  return {
    usingMembers: contributors(
      live.filter(({ userAccountId }) => here.has(userAccountId)),
      shopping,
    ),
    usingLottery: contributors(
      live.filter(({ userAccountId }) => (tickets.get(userAccountId) ?? 0) > 0),
      tickets,
    ),
    notUsingMembers: live
      .filter(
        (member) =>
          member.registered > -1 &&
          !here.has(member.userAccountId) &&
          !elsewhere.has(member.userAccountId) &&
          // Children and people who haven't been accepted yet aren't asked to shop.
          isAdultMember(member) &&
          !isWaiting(member),
      )
      .sort((one, other) => fullName(one).localeCompare(fullName(other))),
  };
}

/** Adds up the amounts by month, beginning with the latest. */
export function payoutsByMonth(
  conversions: readonly RewardConversion[],
  monthOf: (time: number) => string,
): Payouts {
  const shopping = conversions.filter((one) => !isLotteryTicket(one));
  const isComplete = ({ status }: RewardConversion) => /^(settled|paid)$/i.test(status);
  return {
    payoutMonths: sumByMonth(
      shopping.filter((one) => !isComplete(one)),
      monthOf,
    ),
    payoutLottery: sumByMonth(conversions.filter(isLotteryTicket), monthOf),
    completeMonths: sumByMonth(shopping.filter(isComplete), monthOf),
  };
}

function sumByMonth(conversions: RewardConversion[], monthOf: (time: number) => string): PayoutMonth[] {
  const newestFirst = [...conversions].sort((one, other) => other.created - one.created);
  return [...groupBy(newestFirst, ({ created }) => monthOf(created))].flatMap(([month, all]) => {
    const sum = (wanted: string) => sumOfPounds(all.filter(({ status }) => status.toLowerCase() === wanted));
    const sums = {
      pending: sum('pending'),
      approved: sum('approved'),
      settled: sum('settled'),
      paid: sum('paid'),
    };
    // Refunded purchases don't count.
    const total = sumOfPounds(Object.values(sums).map((gbpClubAmount) => ({ gbpClubAmount })));
    const commissionPaid = Math.max(...all.map((one) => one.commissionPaid ?? 0));
    if (!total) return [];
    return {
      month,
      total,
      ...sums,
      source: all[0]?.rewardSource ?? '',
      ...(commissionPaid && { commissionPaid }),
    };
  });
}

function sumByMember(conversions: readonly RewardConversion[]): Map<number, number> {
  const all = groupBy(conversions, ({ userAccountId }) => userAccountId);
  return new Map([...all].map(([userAccountId, own]) => [userAccountId, sumOfPounds(own)]));
}

function groupBy<Row, Key>(rows: readonly Row[], keyOf: (row: Row) => Key): Map<Key, Row[]> {
  const groups = new Map<Key, Row[]>();
  for (const row of rows) {
    const key = keyOf(row);
    const known = groups.get(key);
    if (known) {
      known.push(row);
    } else {
      groups.set(key, [row]);
    }
  }
  return groups;
}
