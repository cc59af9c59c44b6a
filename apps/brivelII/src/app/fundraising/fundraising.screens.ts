import type { WritableSignal } from '@angular/core';
import type { ModalLoader } from '@app/shared/modal.service';
import type { LeaderboardPayments } from '@common/leaderboard';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { PayoutMonth, Payouts, PayoutStatus, RewardsUsers, UsersSegment } from './data/club-rewards';
import type { RewardAmount } from './data/reward-amount';

// The modals that other areas can open. To open the rewards, use `OpenRewardsService`, which works on all devices.

/** Shows the user's rewards. `fromActivate` means that the user comes from a link to activate the rewards. */
export const rewards: ModalLoader<{ fromActivate: boolean }, void> = () =>
  import('./pages/rewards.page').then((m) => m.RewardsPage);

/** Lists all purchases of the member. */
export const rewardTransactions: ModalLoader<
  { transactions: RewardAmount['transactions']; showTransactionList: boolean },
  void
> = () => import('./components/reward-transactions.component').then((m) => m.RewardTransactionsComponent);

/** Lists the shops that take part in the rewards. */
export const popularRetailers: ModalLoader<object, void> = () =>
  import('./components/popular-retailers.component').then((m) => m.PopularRetailersComponent);

/** Explains how to activate the rewards in Android's settings. Closes with true to open these settings. */
export const androidRewards: ModalLoader<object, boolean> = () =>
  import('./pages/android-rewards.page').then((m) => m.AndroidRewardsActivateInfoComponent);

/** Explains the club's lottery, and helps to set it up and to promote it. */
export const lotteryHub: ModalLoader<{ currentUser: CurrentUser; currentClub: ClubRecord }, void> = () =>
  import('./pages/lottery-hub.page').then((m) => m.LotteryHubComponent);

/**
 * Asks a donor whether the club may claim back the tax on the donation. Closes with the donor's id at the agency that
 * claims it, or without a result if the donor declines.
 */
export const giftAidDeclaration: ModalLoader<{ user: CurrentUser }, string> = () =>
  import('./pages/gift-aid-declaration.page').then((m) => m.GiftAidDeclarationComponent);

/** Requests a lottery for the club. */
export const lotterySetUp: ModalLoader<{ currentUser: CurrentUser; clubCode: string }, void> = () =>
  import('./pages/lottery-set-up.page').then((m) => m.LotterySetUpComponent);

/** Invites members to the rewards with a notification. Closes with true when it was sent. */
export const rewardsPromptModal: ModalLoader<
  { promptIds: number[]; currentClub: ClubRecord },
  boolean
> = () => import('./pages/rewards-prompt.page').then((m) => m.RewardsPromptModalComponent);

/** Lists the members who raise money for the club, and those who could join them. */
export const rewardsUsersList: ModalLoader<
  {
    selectedSegment: UsersSegment;
    rewardsUsers: RewardsUsers;
    selection: WritableSignal<ReadonlySet<number>>;
    currentClub: ClubRecord;
    selectAndSend: boolean;
  },
  void
> = () => import('./components/rewards-users.component').then((m) => m.RewardsUsersComponent);

/** Lists the club's payouts by month. */
export const rewardsPayouts: ModalLoader<
  Payouts & { loadingPayments: boolean; isLottery: boolean },
  void
> = () => import('./components/rewards-payouts.component').then((m) => m.RewardsPayoutsComponent);

export const payoutDetails: ModalLoader<{ payOutStatus: PayoutStatus; payMonth: PayoutMonth }, void> = () =>
  import('./components/rewards-payout-details.component').then((m) => m.RewardsPayoutDetailsComponent);

/** Records the tickets that the club's lottery has sold. Closes with true if there are new ones. */
export const lotteryUpload: ModalLoader<{ currentClub: ClubRecord }, boolean> = () =>
  import('./pages/lottery-upload.page').then((m) => m.LotteryUploadComponent);

/** The inputs that the following modals have in common. */
interface SharedInputs {
  isDesktop: boolean;
  userHasKindred: boolean;
  userHasKindredDesktop: boolean;
  currentUser: CurrentUser;
  currentClub: ClubRecord;
}

/** Explains how a member can raise money for the club. */
export const getInvolved: ModalLoader<SharedInputs, void> = () =>
  import('./pages/get-involved.page').then((m) => m.GetInvolvedComponent);

/** Shows how much the club has raised, over time and by team. */
export const leaderboardModal: ModalLoader<
  SharedInputs & {
    paymentData: Partial<LeaderboardPayments>;
    showSixWeeks: boolean;
    lessThanTwoMonths: boolean;
  },
  void
> = () => import('./pages/leaderboard.page').then((m) => m.LeaderboardsModalComponent);

/** Asks members whether they have already activated the rewards. Closes with true to activate them now. */
export const rewardsInstallPopover: ModalLoader<object, boolean> = () =>
  import('./components/rewards-install-popover.component').then((m) => m.RewardsInstallPopoverComponent);
