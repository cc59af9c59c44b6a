import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { FundraisingMethods, RewardsPartnerData, RewardsUser } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import { defer, type Observable } from 'rxjs';

/** The club's settings for the rewards, or undefined if it doesn't take part. */
export function rewardsSettingsOf({
  partnerData,
}: Pick<ClubRecord, 'partnerData'>): RewardsPartnerData | undefined {
  return partnerData?.brivelKindred;
}

/** Whether purchases already count for the club. */
export function isRaisingMoney(
  scheme: RewardsPartnerData | undefined,
  now = Date.now(),
): scheme is RewardsPartnerData {
  return !!scheme?.live && !!scheme.fundraisingDate && scheme.fundraisingDate < now;
}

/** Loads the rewards: the money that a club gets when its members shop online. */
@Injectable({ providedIn: 'root' })
export class RewardsService {
  private readonly account = inject(UserAccountService);
  private readonly wss = inject(WebsocketService);

  /** The member's rewards account. Each subscription sends a new request. */
  getKindredUser(userAccountId: number): Observable<RewardsUser> {
    return defer(() => this.wss.request('rewardsUser', { targetUserAccountId: userAccountId }));
  }

  /**
   * Finds out which of these members raise money with their online shopping, and whether it goes to the current club or
   * to another one.
   */
  checkRewardsUsers(userAccountIds: number[]): Observable<FundraisingMethods['rewardsUsers']['reply']> {
    return defer(() => this.wss.request('rewardsUsers', { userAccountIds }));
  }

  /** The money that the current club has received since this date. */
  getManagerSummary(fundraisingDate: number): Observable<FundraisingMethods['rewardsSummary']['reply']> {
    return defer(() => this.wss.request('rewardsSummary', { fundraisingDate }));
  }

  /**
   * Records money that a club has received in another way, such as from its lottery. Returns false if it wasn't stored.
   * `place` numbers the member's tickets of one day. So if two people record the same ticket, the server stores it only
   * once.
   */
  async upsertRewardConversion(
    created: number,
    userAccountId: number,
    dravoVoucherId: number,
    gbpClubAmount: number,
    commissionPaid: number | undefined,
    status: string,
    rewardSource: string,
    place?: number,
  ): Promise<boolean> {
    const rewardConversion = { userAccountId, dravoVoucherId, gbpClubAmount, status, rewardSource, created };
    try {
      await this.wss.request('upsertRewardConversion', {
        rewardConversion: { ...rewardConversion, ...(commissionPaid && { commissionPaid }) },
        ...(place && { place }),
      });
      return true;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  /** The id that the rewards partner uses for the user in the current club. */
  get currentRewardsUserId(): string {
    const { dravoVoucherId } = this.account.clubService.getCurrentClub();
    return rewardsUserId(this.account.getCurrentUser().userAccountId, dravoVoucherId);
  }
}

export function rewardsUserId(userAccountId: number, dravoVoucherId: number): string {
  return `${userAccountId}--${dravoVoucherId}`;
}
