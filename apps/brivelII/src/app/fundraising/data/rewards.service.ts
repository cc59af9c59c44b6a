import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { FundraisingMethods, RewardConversion, RewardsUser } from '@common/wire/fundraising';
import type { Request } from '@common/wire/wire';
import { defer, type Observable } from 'rxjs';

/** Loads the rewards: the money that a club gets when its members shop online. */
@Service()
export class RewardsService {
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);

  /** The member's rewards account. Each subscription sends a new request. */
  getKindredUser(userAccountId: number): Observable<RewardsUser> {
    return defer(() => this.socket.request('rewardsUser', { targetUserAccountId: userAccountId }));
  }

  /**
   * Finds out which of these members raise money with their online shopping, and whether it goes to the current club or
   * to another one.
   */
  checkRewardsUsers(userAccountIds: number[]): Observable<FundraisingMethods['rewardsUsers']['reply']> {
    return defer(() => this.socket.request('rewardsUsers', { userAccountIds }));
  }

  /** The money that the current club has received since this date. */
  getManagerSummary(fundraisingDate: number): Observable<FundraisingMethods['rewardsSummary']['reply']> {
    return defer(() => this.socket.request('rewardsSummary', { fundraisingDate }));
  }

  /**
   * Records money that a club has received in another way, such as from its lottery. Returns false if it wasn't stored.
   * `ticketNumber` numbers the member's tickets of one day. So if two people record the same ticket, the server stores
   * it only once.
   */
  async upsertRewardConversion(
    created: number,
    userAccountId: number,
    dravoVoucherId: number,
    gbpClubAmount: number,
    commissionPaid: number | undefined,
    status: string,
    rewardSource: string,
    ticketNumber?: number,
  ): Promise<boolean> {
    const rewardConversion: RewardConversion = {
      userAccountId,
      dravoVoucherId,
      gbpClubAmount,
      status,
      rewardSource,
      created,
    };
    if (commissionPaid) {
      rewardConversion.commissionPaid = commissionPaid;
    }
    const request: Request<'upsertRewardConversion'> = { rewardConversion };
    if (ticketNumber) {
      request.place = ticketNumber;
    }
    try {
      await this.socket.request('upsertRewardConversion', request);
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
