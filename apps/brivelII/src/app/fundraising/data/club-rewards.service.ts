import { inject, Service } from '@angular/core';
import { MembersService } from '@app/contacts/data/members.service';
import { capitalise, DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { DEFAULT_TARGET, sumOfPounds } from '@common/leaderboard';
import { rewardsSettingsOf } from '@common/rewards';
import type { LotteryPartnerData, RewardConversion, RewardsPartnerData } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';
import {
  isLotteryTicket,
  type Payouts,
  payoutsByMonth,
  type RewardsUsers,
  rewardsUsers,
} from './club-rewards';
import type { RewardsSummary } from './reward-amount';
import { RewardsService } from './rewards.service';

/** The results of a club's fundraising, in pounds. */
export interface FundraisingResults extends Payouts {
  rewardsUsers: RewardsUsers;
  total: number;
  brivelRewardsOnlyAmount: number;
  lotteryOnlyAmount: number;
  /** How much of the target has been reached, in per cent. */
  rewardPercentage: number;
}

/** Rounds to pence, because adding fractions can leave tiny differences. */
const roundToPence = (amount: number) => Math.round(amount * 100) / 100;

/** Loads the results of a club's fundraising, and saves its settings. */
@Service()
export class ClubRewardsService {
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly loader = inject(LoaderService);
  private readonly members = inject(MembersService);
  private readonly rewards = inject(RewardsService);
  private readonly toasts = inject(ToastService);

  /**
   * Loads the results, or shows an error and returns false. The payouts contain all money that the club has ever
   * received. The totals begin at the start date, but on the lottery's page they contain all tickets.
   */
  async loadResults(club: ClubRecord, isLottery = false): Promise<FundraisingResults | false> {
    const members = await this.members.getMembers();
    if (!members) return false;

    const memberIds = members.map(({ userAccountId }) => userAccountId);
    const requests = Promise.all([
      firstValueFrom(this.rewards.checkRewardsUsers(memberIds)),
      firstValueFrom(this.rewards.getManagerSummary(0)),
    ]);
    const replies = await toastOnError(this.toasts, requests);
    if (!replies) return false;

    const [shoppers, summary] = replies;
    const monthOf = (time: number) => capitalise(this.dates.toFormat(time, 'LLLL yyyy'));
    const { counted, total } = countConversions(summary, club, isLottery);
    const lotteryOnlyAmount = sumOfPounds(counted.filter(isLotteryTicket));
    const target = rewardsSettingsOf(club)?.target || DEFAULT_TARGET;
    return {
      ...payoutsByMonth(summary.rewardConversions, monthOf),
      rewardsUsers: rewardsUsers(members, shoppers, counted),
      total,
      brivelRewardsOnlyAmount: roundToPence(total - lotteryOnlyAmount),
      lotteryOnlyAmount,
      rewardPercentage: Math.min(100, Math.round((total / target) * 100)),
    };
  }

  /** Changes some of the settings without overwriting other people's changes. Returns false if the server refuses. */
  changeRewardsSettings(
    club: string,
    change: (settings: RewardsPartnerData | undefined) => RewardsPartnerData,
  ): Promise<boolean> {
    return this.changePartnerData(club, ({ brivelKindred }) => ({ brivelKindred: change(brivelKindred) }));
  }

  changeLotterySettings(club: string, changes: LotteryPartnerData): Promise<boolean> {
    return this.changePartnerData(club, ({ brivelLottery }) => ({
      brivelLottery: { ...brivelLottery, ...changes },
    }));
  }

  private changePartnerData(
    club: string,
    change: (partnerData: NonNullable<ClubRecord['partnerData']>) => ClubRecord['partnerData'],
  ): Promise<boolean> {
    const saveChange = async () => {
      const savedClub = await this.account.editClub(club, ({ partnerData = {} }) => ({
        partnerData: { ...partnerData, ...change(partnerData) },
      }));
      return !!savedClub;
    };
    return this.loader.withLoader(saveChange);
  }
}

/**
 * Returns the money that counts towards the target. Money from before the start date doesn't count, but on the
 * lottery's page, all of its tickets do.
 */
function countConversions(
  { rewardConversions, gbpClubAmount }: RewardsSummary,
  club: ClubRecord,
  isLottery: boolean,
): { counted: RewardConversion[]; total: number } {
  const { fundraisingDate = club.createdDateTimestamp } = rewardsSettingsOf(club) ?? {};
  const isTooEarly = (conversion: RewardConversion) => {
    const alwaysCounts = isLottery && isLotteryTicket(conversion);
    return !alwaysCounts && conversion.created < fundraisingDate;
  };
  const tooEarly = rewardConversions.filter(isTooEarly);
  return {
    counted: rewardConversions.filter((conversion) => !isTooEarly(conversion)),
    total: roundToPence(gbpClubAmount - sumOfPounds(tooEarly)),
  };
}
