import { inject, Injectable } from '@angular/core';
import { MembersService } from '@app/contacts/data/members.service';
import { capitalise, DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { DEFAULT_TARGET, sumOfPounds } from '@common/leaderboard';
import type { LotteryPartnerData, RewardConversion, RewardsPartnerData } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';
import {
  LOTTERY_SOURCE,
  type Payouts,
  payoutsByMonth,
  type RewardsUsers,
  rewardsUsers,
} from './club-rewards';
import { RewardsService, rewardsSettingsOf } from './rewards.service';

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
@Injectable({ providedIn: 'root' })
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
    const { fundraisingDate = club.createdDateTimestamp, target } = rewardsSettingsOf(club) ?? {};
    const members = await this.members.getMembers();
    if (!members) return false;

    const answers = Promise.all([
      firstValueFrom(this.rewards.checkRewardsUsers(members.map(({ userAccountId }) => userAccountId))),
      firstValueFrom(this.rewards.getManagerSummary(0)),
    ]);
    const found = await toastOnError(this.toasts, answers);
    if (!found) return false;

    const [shoppers, summary] = found;
    const isTicket = ({ rewardSource }: RewardConversion) => rewardSource === LOTTERY_SOURCE;
    const tooEarly = summary.rewardConversions.filter(
      (one) => !(isLottery && isTicket(one)) && one.created < fundraisingDate,
    );
    const rewardConversions = summary.rewardConversions.filter((one) => !tooEarly.includes(one));
    const total = roundToPence(summary.gbpClubAmount - sumOfPounds(tooEarly));
    const lotteryOnlyAmount = sumOfPounds(rewardConversions.filter(isTicket));
    return {
      ...payoutsByMonth(summary.rewardConversions, (time) =>
        capitalise(this.dates.toFormat(time, 'LLLL yyyy')),
      ),
      rewardsUsers: rewardsUsers(members, shoppers, rewardConversions),
      total,
      brivelRewardsOnlyAmount: roundToPence(total - lotteryOnlyAmount),
      lotteryOnlyAmount,
      rewardPercentage: Math.min(100, Math.round((total / (target || DEFAULT_TARGET)) * 100)),
    };
  }

  /** Changes some of the settings without overwriting other people's changes. Returns false if the server refuses. */
  changeRewardsSettings(
    club: string,
    change: (known: RewardsPartnerData | undefined) => RewardsPartnerData,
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
    change: (known: NonNullable<ClubRecord['partnerData']>) => ClubRecord['partnerData'],
  ): Promise<boolean> {
    const work = () =>
      this.account.editClub(club, ({ partnerData = {} }) => ({
        partnerData: { ...partnerData, ...change(partnerData) },
      }));
    return this.loader.withLoader(async () => !!(await work()));
  }
}
