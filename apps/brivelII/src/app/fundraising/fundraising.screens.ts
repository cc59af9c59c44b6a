import type { Modal } from '@app/shared/modal.service';
import type { RewardAmount } from './data/reward-amount';

// What other areas may open here. `OpenRewardsService` leads to the rewards on every device.

/** What a member's shopping raises for the club. `fromActivate` comes from a link that invites to begin. */
export const rewards: Modal<{ fromActivate: boolean }, void> = () =>
  import('./pages/rewards.page').then((m) => m.RewardsPage);

/** All that a member bought for the club. */
export const rewardTransactions: Modal<
  { transactions: RewardAmount['transactions']; showTransactionList: boolean },
  void
> = () => import('./components/reward-transactions.component').then((m) => m.RewardTransactionsComponent);

/** Shops that take part. */
export const popularRetailers: Modal<object, void> = () =>
  import('./components/popular-retailers.component').then((m) => m.PopularRetailersComponent);

/** How the rewards are switched on in Android's settings. Answers true to go there. */
export const androidRewards: Modal<object, boolean> = () =>
  import('./pages/android-rewards.page').then((m) => m.AndroidRewardsActivateInfoComponent);
