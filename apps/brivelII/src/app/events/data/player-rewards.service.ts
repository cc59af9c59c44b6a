/*
 * Works out what an event's invited players have brought the club, split into shopping and
 * lottery, and holds the result for the page. Turning the player info on runs the load task, which
 * takes the club's settings and the invited users from the event view, requests the shoppers and
 * the manager summary, and passes both to a pure calculation. The result sits in a private signal
 * that readers reach only through a computed value tied to the toggle. Turning the info off hides
 * the figures but keeps them, so they needn't be requested again.
 */
import { computed, inject, Service, signal } from '@angular/core';
import { injectLater } from '@app/platform/data/inject-later';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { Task } from '@app/shared/task';
import { isRaisingMoney, rewardsSettingsOf } from '@common/rewards';
import type { EventUser } from '@common/wire/events';
import type { RewardConversion } from '@common/wire/fundraising';
import { firstValueFrom } from 'rxjs';
import { EventViewService } from './event-view.service';

/** How much money one player has brought the club, in pounds. */
export interface PlayerRewards {
  /** Whether the player could shop for this club: they have the app, and don't shop for another club. */
  isEligible: boolean;
  /**
   * Comes straight from the list of this club's shoppers and is independent of `isEligible`.
   */
  isActive: boolean;
  /**
   * Shopping only. Lottery money shows up per player just as the flag below.
   */
  subTotal: number;
  hasLottery: boolean;
}

const LOTTERY_SOURCE = 'LOTTERY';

/** The amounts by player. `total` also includes the lottery. */
export function rewardsOfPlayers(
  users: readonly EventUser[],
  shoppers: { inThisClub: readonly number[]; inOtherClub: readonly number[] },
  conversions: readonly RewardConversion[],
): { total: number; active: number; players: ReadonlyMap<number, PlayerRewards> } {
  let total = 0;
  const players = new Map<number, PlayerRewards>();
  for (const { userAccountId, contact } of users) {
    const ownConversions = conversions.filter((conversion) => conversion.userAccountId === userAccountId);
    const fromLottery = ownConversions.filter(({ rewardSource }) => rewardSource === LOTTERY_SOURCE);
    const fromShopping = ownConversions.filter(({ rewardSource }) => rewardSource !== LOTTERY_SOURCE);
    // Conversions of people who aren't in `users` count nowhere. A player with 4 from shopping and
    // 2 from the lottery adds 6 here, but gets a `subTotal` of 4.
    total += totalAmount(ownConversions);
    players.set(userAccountId, {
      isEligible: hasApp(contact) && !shoppers.inOtherClub.includes(userAccountId),
      isActive: shoppers.inThisClub.includes(userAccountId),
      subTotal: totalAmount(fromShopping),
      hasLottery: fromLottery.some(({ gbpClubAmount }) => gbpClubAmount > 0),
    });
  }
  const activePlayers = [...players.values()].filter(({ isActive }) => isActive);
  return { total, active: activePlayers.length, players };
}

const totalAmount = (conversions: readonly RewardConversion[]) =>
  conversions.reduce((sum, { gbpClubAmount }) => sum + gbpClubAmount, 0);

/**
 * How much money the players of a match bring the club by shopping. Each page provides its own instance, together with
 * its `EventViewService`.
 */
@Service({ autoProvided: false })
export class PlayerRewardsService {
  private readonly view = inject(EventViewService);
  private readonly loadRewardsService = injectLater(async () => {
    const { RewardsService } = await import('@app/fundraising/data/rewards.service');
    return RewardsService;
  });
  private readonly toasts = inject(ToastService);

  readonly showsPlayerInfo = signal(false);
  private readonly loadedRewards = signal<
    (ReturnType<typeof rewardsOfPlayers> & { clubTotal: number }) | undefined
  >(undefined);
  /** The amounts to show. Undefined while the person hides the players' details. */
  readonly visibleRewards = computed(() => (this.showsPlayerInfo() ? this.loadedRewards() : undefined));

  readonly areRewardsOffered = computed(() => isRaisingMoney(rewardsSettingsOf(this.view.currentClub())));

  /** Loads the figures once for each visit. */
  readonly loadRewards = new Task(async () => {
    const scheme = rewardsSettingsOf(this.view.currentClub());
    const users = this.view.summary()?.invited;
    // Only a missing list of users stops the load, not an empty one. Nothing is stored in that
    // case, so a later run can still load the figures.
    if (this.loadedRewards() || !isRaisingMoney(scheme) || !users) return;

    const usersWithApp = users.filter(({ contact }) => hasApp(contact));
    const rewards = await this.loadRewardsService();
    // The two answers are only useful together: without both, `loadedRewards` stays undefined and
    // the check above lets another run through.
    const requests = Promise.all([
      firstValueFrom(rewards.checkRewardsUsers(usersWithApp.map(({ userAccountId }) => userAccountId))),
      firstValueFrom(rewards.getManagerSummary(scheme.fundraisingDate ?? 0)),
    ]);
    const answers = await toastOnError(this.toasts, requests);
    if (!answers) return;

    const [shoppers, { gbpClubAmount: clubTotal, rewardConversions }] = answers;
    // Passes all invited users, not only those with the app, so that everybody gets an entry and
    // earlier conversions still count. Players without the app simply have `isEligible` false.
    this.loadedRewards.set({ ...rewardsOfPlayers(users, shoppers, rewardConversions), clubTotal });
  });

  togglePlayerInfo(isOn: boolean): void {
    this.showsPlayerInfo.set(isOn);
    if (isOn) {
      void this.loadRewards.run();
    }
  }
}

const hasApp = (contact: EventUser['contact']) => !!contact?.iosApp || !!contact?.androidApp;
