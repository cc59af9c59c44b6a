import type { WritableSignal } from '@angular/core';
import type { ModalLoader } from '@app/shared/modal.service';
import type { LeaderboardPayments } from '@common/leaderboard';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { PayoutMonth, Payouts, PayoutStatus, RewardsUsers, UsersSegment } from './data/club-rewards';
import type { RewardAmount } from './data/reward-amount';

// What other areas may open here. `OpenRewardsService` leads to the rewards on every device.

/** What a member's shopping raises for the club. `fromActivate` comes from a link that invites to begin. */
export const rewards: ModalLoader<{ fromActivate: boolean }, void> = () =>
  import('./pages/rewards.page').then((m) => m.RewardsPage);

/** All that a member bought for the club. */
export const rewardTransactions: ModalLoader<
  { transactions: RewardAmount['transactions']; showTransactionList: boolean },
  void
> = () => import('./components/reward-transactions.component').then((m) => m.RewardTransactionsComponent);

/** Shops that take part. */
export const popularRetailers: ModalLoader<object, void> = () =>
  import('./components/popular-retailers.component').then((m) => m.PopularRetailersComponent);

/** How the rewards are switched on in Android's settings. Answers true to go there. */
export const androidRewards: ModalLoader<object, boolean> = () =>
  import('./pages/android-rewards.page').then((m) => m.AndroidRewardsActivateInfoComponent);

/** The club's lottery: what explains it, how to begin, and what makes members play. */
export const lotteryHub: ModalLoader<{ currentUser: CurrentUser; currentClub: ClubRecord }, void> = () =>
  import('./pages/lottery-hub.page').then((m) => m.LotteryHubComponent);

/** Asks a donor whether the club may claim the tax. Closes with the donor's id at the agency, or with nothing. */
export const giftAidDeclaration: ModalLoader<{ user: CurrentUser }, string> = () =>
  import('./pages/gift-aid-declaration.page').then((m) => m.GiftAidDeclarationComponent);

/** Asks for a lottery for the club. */
export const lotterySetUp: ModalLoader<{ currentUser: CurrentUser; clubCode: string }, void> = () =>
  import('./pages/lottery-set-up.page').then((m) => m.LotterySetUpComponent);

/** Asks members to begin with the rewards. Closes with true once the message is out. */
export const rewardsPromptModal: ModalLoader<
  { promptIds: number[]; currentClub: ClubRecord },
  boolean
> = () => import('./pages/rewards-prompt.page').then((m) => m.RewardsPromptModalComponent);

/** Who raises money for the club, and who could. */
export const rewardsUsersList: ModalLoader<
  {
    selectedSegment: UsersSegment;
    rewardsUsers: RewardsUsers;
    ticks: WritableSignal<ReadonlySet<number>>;
    currentClub: ClubRecord;
    selectAndSend: boolean;
  },
  void
> = () => import('./components/rewards-users.component').then((m) => m.RewardsUsersComponent);

/** What comes to the club in which month. */
export const rewardsPayouts: ModalLoader<
  Payouts & { loadingPayments: boolean; isLottery: boolean },
  void
> = () => import('./components/rewards-payouts.component').then((m) => m.RewardsPayoutsComponent);

export const payoutDetails: ModalLoader<{ payOutStatus: PayoutStatus; payMonth: PayoutMonth }, void> = () =>
  import('./components/rewards-payout-details.component').then((m) => m.RewardsPayoutDetailsComponent);

/** Books the tickets that the club's lottery sold. Closes with true when there are new ones. */
export const lotteryUpload: ModalLoader<{ currentClub: ClubRecord }, boolean> = () =>
  import('./pages/lottery-upload.page').then((m) => m.LotteryUploadComponent);

/** The member and their rewards account, as the screens about joining in take them. */
interface Involved {
  isDesktop: boolean;
  userHasKindred: boolean;
  userHasKindredDesktop: boolean;
  currentUser: CurrentUser;
  currentClub: ClubRecord;
}

/** How a member can raise money for the club. */
export const getInvolved: ModalLoader<Involved, void> = () =>
  import('./pages/get-involved.page').then((m) => m.GetInvolvedComponent);

/** What the club has raised, over time and by its teams. */
export const leaderboardModal: ModalLoader<
  Involved & {
    paymentData: Partial<LeaderboardPayments>;
    showSixWeeks: boolean;
    lessThanTwoMonths: boolean;
  },
  void
> = () => import('./pages/leaderboard.page').then((m) => m.LeaderboardsModalComponent);
