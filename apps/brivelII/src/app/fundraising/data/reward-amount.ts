import { DEFAULT_TARGET, sumOfPounds } from '@common/leaderboard';
import { rewardsSettingsOf } from '@common/rewards';
import type { FundraisingMethods, RewardsUser, RewardTransaction } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';

/** How much the member and the club have raised, in pounds. */
export interface RewardAmount {
  total: number;
  thisMonth: number;
  /** The purchases, sorted by month. Each contains the name of its month. */
  transactions: (RewardTransaction & { startMonth: string })[];
  clubAmount: number;
  clubTarget: number;
  fundraisingDate: number;
}

export type RewardsSummary = FundraisingMethods['rewardsSummary']['reply'];

export function rewardAmount(
  user: RewardsUser,
  { gbpClubAmount }: Pick<RewardsSummary, 'gbpClubAmount'>,
  club: Pick<ClubRecord, 'partnerData'>,
  monthOf: (time: number) => string,
): RewardAmount {
  const newestFirst = [...user.transactions].sort((a, b) => b.created - a.created);
  const transactions = newestFirst.map((transaction) => ({
    ...transaction,
    startMonth: monthOf(transaction.created),
  }));
  const currentMonth = monthOf(Date.now());
  const currentTransactions = transactions.filter(({ startMonth }) => startMonth === currentMonth);
  const { target = 0, fundraisingDate = -1 } = rewardsSettingsOf(club) ?? {};
  return {
    total: sumOfPounds(transactions),
    thisMonth: sumOfPounds(currentTransactions),
    transactions,
    clubAmount: gbpClubAmount,
    clubTarget: target,
    fundraisingDate,
  };
}

/** How much of the club's target has been reached, in per cent. */
export function rewardPercentage({ clubAmount, clubTarget }: RewardAmount): number {
  const target = clubTarget || DEFAULT_TARGET;
  return Math.min(100, Math.round((clubAmount / target) * 100));
}
