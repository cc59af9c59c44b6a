import { DEFAULT_TARGET, sumOfPounds } from '@common/leaderboard';
import type { FundraisingMethods, RewardsUser, RewardTransaction } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import { rewardsSettingsOf } from './rewards.service';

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

type RewardsSummary = FundraisingMethods['rewardsSummary']['reply'];

export function rewardAmount(
  user: RewardsUser,
  { gbpClubAmount }: Pick<RewardsSummary, 'gbpClubAmount'>,
  club: Pick<ClubRecord, 'partnerData'>,
  monthOf: (time: number) => string,
): RewardAmount {
  const transactions = [...user.transactions]
    .sort((one, other) => other.created - one.created)
    .map((row) => ({ ...row, startMonth: monthOf(row.created) }));
  const now = monthOf(Date.now());
  const { target = 0, fundraisingDate = -1 } = rewardsSettingsOf(club) ?? {};
  return {
    total: sumOfPounds(transactions),
    thisMonth: sumOfPounds(transactions.filter(({ startMonth }) => startMonth === now)),
    transactions,
    clubAmount: gbpClubAmount,
    clubTarget: target,
    fundraisingDate,
  };
}

/** How much of the club's target has been reached, in per cent. */
export function rewardPercentage({ clubAmount, clubTarget }: RewardAmount): number {
  return Math.min(100, Math.round((clubAmount / (clubTarget || DEFAULT_TARGET)) * 100));
}
