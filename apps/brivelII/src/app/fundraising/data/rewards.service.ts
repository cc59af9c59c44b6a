import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { FundraisingMethods, RewardsPartnerData, RewardsUser } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import { defer, type Observable } from 'rxjs';

/** The club's part in the shopping rewards, if it has one. */
export function rewardsOf({ partnerData }: Pick<ClubRecord, 'partnerData'>): RewardsPartnerData | undefined {
  return partnerData?.brivelKindred;
}

/** Whether what members spend counts for the club by now. */
export function hasBegun(
  scheme: RewardsPartnerData | undefined,
  now = Date.now(),
): scheme is RewardsPartnerData {
  return !!scheme?.live && !!scheme.fundraisingDate && scheme.fundraisingDate < now;
}

/** Money for the club from what its members buy. */
@Injectable({ providedIn: 'root' })
export class RewardsService {
  private readonly account = inject(UserAccountService);
  private readonly wss = inject(WebsocketService);

  /** The member's account there. Each subscriber asks the server anew. */
  getKindredUser(userAccountId: number): Observable<RewardsUser> {
    return defer(() => this.wss.request('rewardsUser', { targetUserAccountId: userAccountId }));
  }

  /** Who of these members shops for the current club, and who for another one. */
  checkRewardsUsers(userAccountIds: number[]): Observable<FundraisingMethods['rewardsUsers']['reply']> {
    return defer(() => this.wss.request('rewardsUsers', { userAccountIds }));
  }

  /** What came to the current club since then. */
  getManagerSummary(fundraisingDate: number): Observable<FundraisingMethods['rewardsSummary']['reply']> {
    return defer(() => this.wss.request('rewardsSummary', { fundraisingDate }));
  }

  /**
   * Books money that reached a club by another way. False when it wasn't stored. With a `place` it is the member's first,
   * second and so on of that day, and not booked again when somebody else was quicker.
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

  /** The id by which the partner knows the signed-in member in the current club. */
  get ownId(): string {
    const { dravoVoucherId } = this.account.clubService.getCurrentClub();
    return rewardsUserId(this.account.getCurrentUser().userAccountId, dravoVoucherId);
  }
}

export function rewardsUserId(userAccountId: number, dravoVoucherId: number): string {
  return `${userAccountId}--${dravoVoucherId}`;
}
