import { computed, inject, Injectable, signal } from '@angular/core';
import { hasBegun, rewardsOf, RewardsService } from '@app/fundraising/data/rewards.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { Task } from '@app/shared/task';
import type { EventUser } from '@common/wire/events';
import type { RewardConversion } from '@common/wire/fundraising';
import { firstValueFrom } from 'rxjs';
import { EventViewService } from './event-view.service';

/** How much money one player has brought the club, in pounds. */
export interface PlayerRewards {
  /** Whether the player could shop for this club: they have the app, and don't shop for another club. */
  isEligible: boolean;
  isActive: boolean;
  subTotal: number;
  hasLottery: boolean;
}

const LOTTERY_SOURCE = 'LOTTERY';

/** The amounts by player. `total` also includes the lottery. */
export function rewardsOfPlayers(
  users: readonly EventUser[],
  { inThisClub, inOtherClub }: { inThisClub: readonly number[]; inOtherClub: readonly number[] },
  conversions: readonly RewardConversion[],
): { total: number; active: number; players: ReadonlyMap<number, PlayerRewards> } {
  const sum = (own: readonly RewardConversion[]) => own.reduce((all, one) => all + one.gbpClubAmount, 0);
  let total = 0;
  const players = new Map(
    users.map(({ userAccountId, contact }): [number, PlayerRewards] => {
      const own = conversions.filter((conversion) => conversion.userAccountId === userAccountId);
      total += sum(own);
      return [
        userAccountId,
        {
          isEligible: hasApp(contact) && !inOtherClub.includes(userAccountId),
          isActive: inThisClub.includes(userAccountId),
          subTotal: sum(own.filter(({ rewardSource }) => rewardSource !== LOTTERY_SOURCE)),
          hasLottery: own.some(
            ({ rewardSource, gbpClubAmount }) => rewardSource === LOTTERY_SOURCE && gbpClubAmount > 0,
          ),
        },
      ];
    }),
  );
  return { total, active: [...players.values()].filter(({ isActive }) => isActive).length, players };
}

/**
 * How much money the players of a match bring the club by shopping. Each page provides its own instance, together with
 * its `EventViewService`.
 */
@Injectable()
export class PlayerRewardsService {
  private readonly view = inject(EventViewService);
  private readonly rewards = inject(RewardsService);
  private readonly toasts = inject(ToastService);

  readonly showsPlayerInfo = signal(false);
  private readonly loadedRewards = signal<
    (ReturnType<typeof rewardsOfPlayers> & { clubTotal: number }) | undefined
  >(undefined);
  /** The amounts to show. Undefined while the person hides the players' details. */
  readonly visibleRewards = computed(() => (this.showsPlayerInfo() ? this.loadedRewards() : undefined));

  readonly areRewardsOffered = computed(() => hasBegun(rewardsOf(this.view.currentClub())));

  /** Loads the figures once for each visit. */
  readonly loadRewards = new Task(async () => {
    const scheme = rewardsOf(this.view.currentClub());
    const users = this.view.summary()?.invited;
    if (this.loadedRewards() || !hasBegun(scheme) || !users) return;

    const ids = users.filter(({ contact }) => hasApp(contact)).map(({ userAccountId }) => userAccountId);
    const answers = Promise.all([
      firstValueFrom(this.rewards.checkRewardsUsers(ids)),
      firstValueFrom(this.rewards.getManagerSummary(scheme.fundraisingDate ?? 0)),
    ]);
    const found = await toastOnError(this.toasts, answers);
    if (!found) return;

    const [shoppers, { gbpClubAmount: clubTotal, rewardConversions }] = found;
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
