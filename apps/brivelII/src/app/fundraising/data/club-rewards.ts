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

export const isLotteryTicket = ({ rewardSource }: RewardConversion): boolean =>
  rewardSource === LOTTERY_SOURCE;

export function rewardsUsers(
  members: readonly Contact[],
  { inThisClub, inOtherClub }: { inThisClub: readonly number[]; inOtherClub: readonly number[] },
  conversions: readonly RewardConversion[],
): RewardsUsers {
  const currentMembers = members.filter((member) => !isDeletedMember(member));
  const purchases = conversions.filter((conversion) => !isLotteryTicket(conversion));
  const purchaseTotals = sumByMember(purchases);
  const ticketTotals = sumByMember(conversions.filter(isLotteryTicket));

  const clubShopperIds = new Set(inThisClub);
  const allShopperIds = new Set([...inThisClub, ...inOtherClub]);
  const clubShoppers = currentMembers.filter(({ userAccountId }) => clubShopperIds.has(userAccountId));
  const lotteryPlayers = currentMembers.filter(({ userAccountId }) => {
    const ticketTotal = ticketTotals.get(userAccountId) ?? 0;
    return ticketTotal > 0;
  });
  const nonShoppers = currentMembers.filter(({ userAccountId }) => !allShopperIds.has(userAccountId));
  return {
    usingMembers: withContributions(clubShoppers, purchaseTotals),
    usingLottery: withContributions(lotteryPlayers, ticketTotals),
    notUsingMembers: nonShoppers.filter(canBeInvited).sort((a, b) => fullName(a).localeCompare(fullName(b))),
  };
}

/** Adds each member's contribution, and puts the highest first. */
function withContributions(members: readonly Contact[], totals: ReadonlyMap<number, number>): Contributor[] {
  return members
    .map((member) => ({ ...member, contribution: totals.get(member.userAccountId) ?? 0 }))
    .sort((a, b) => b.contribution - a.contribution);
}

/** Children and people who haven't been accepted yet aren't asked to shop. */
function canBeInvited(member: Contact): boolean {
  const isRegistered = member.registered > -1;
  return isRegistered && isAdultMember(member) && !isWaiting(member);
}

/** Adds up the amounts by month, beginning with the latest. */
export function payoutsByMonth(
  conversions: readonly RewardConversion[],
  monthOf: (time: number) => string,
): Payouts {
  const tickets = conversions.filter(isLotteryTicket);
  const purchases = conversions.filter((conversion) => !isLotteryTicket(conversion));
  const isComplete = ({ status }: RewardConversion) => /^(settled|paid)$/i.test(status);
  const completePurchases = purchases.filter(isComplete);
  const pendingPurchases = purchases.filter((purchase) => !isComplete(purchase));
  return {
    payoutMonths: sumByMonth(pendingPurchases, monthOf),
    payoutLottery: sumByMonth(tickets, monthOf),
    completeMonths: sumByMonth(completePurchases, monthOf),
  };
}

/** Adds up the amounts of each month. Months without any money are left out. */
function sumByMonth(conversions: RewardConversion[], monthOf: (time: number) => string): PayoutMonth[] {
  const newestFirst = [...conversions].sort((a, b) => b.created - a.created);
  const conversionsByMonth = groupBy(newestFirst, ({ created }) => monthOf(created));
  return [...conversionsByMonth]
    .map(([month, monthConversions]) => sumMonth(month, monthConversions))
    .filter(({ total }) => total !== 0);
}

function sumMonth(month: string, conversions: readonly RewardConversion[]): PayoutMonth {
  const sumWithStatus = (wantedStatus: string) =>
    sumOfPounds(conversions.filter(({ status }) => status.toLowerCase() === wantedStatus));
  const sums = {
    pending: sumWithStatus('pending'),
    approved: sumWithStatus('approved'),
    settled: sumWithStatus('settled'),
    paid: sumWithStatus('paid'),
  };
  // Refunded purchases have another status, so they don't count.
  const total = sumOfPounds(Object.values(sums).map((gbpClubAmount) => ({ gbpClubAmount })));
  const source = conversions[0]?.rewardSource ?? '';
  const payoutMonth: PayoutMonth = { month, total, ...sums, source };

  const lastPayout = Math.max(...conversions.map(({ commissionPaid = 0 }) => commissionPaid));
  if (lastPayout) {
    payoutMonth.commissionPaid = lastPayout;
  }
  return payoutMonth;
}

/** Returns the total of each member by their id. */
function sumByMember(conversions: readonly RewardConversion[]): Map<number, number> {
  const conversionsByMember = groupBy(conversions, ({ userAccountId }) => userAccountId);
  return new Map(
    [...conversionsByMember].map(([userAccountId, memberConversions]) => [
      userAccountId,
      sumOfPounds(memberConversions),
    ]),
  );
}

function groupBy<Row, Key>(rows: readonly Row[], keyOf: (row: Row) => Key): Map<Key, Row[]> {
  const groups = new Map<Key, Row[]>();
  for (const row of rows) {
    const key = keyOf(row);
    const group = groups.get(key) ?? [];
    group.push(row);
    groups.set(key, group);
  }
  return groups;
}
