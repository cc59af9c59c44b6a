import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { rewards } from '@app/fundraising/fundraising.screens';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { firstKnown } from '@common/first-known';
import type { ClubRecord } from '@common/wire/session';
import type { UserAction } from '@common/wire/sign-up';
import { NavController } from '@ionic/angular/nav-controller';
import { Platform } from '@ionic/angular/platform';
import { rewardsPrompt } from '../club.screens';

const DAY = 86_400_000;
/** Then it may be shown once more. */
const FORGOTTEN = 5_256_000_000;
const SEEN = 'seenBoostBrivelRewards';

/** The club's part in the shopping rewards. Times are milliseconds. */
export interface RewardsScheme {
  live?: boolean;
  fundraisingDate?: number;
  /** Since when the club asks its members to join in. */
  boostStartDate?: number;
}

/** Whether the club asks this member now, as far as the device knows. */
export function asksMembers(
  scheme: RewardsScheme | undefined,
  registered: number,
  now = Date.now(),
): scheme is RewardsScheme & { boostStartDate: number } {
  if (!scheme?.live || !scheme.fundraisingDate || scheme.fundraisingDate >= now) return false;
  if (!scheme.boostStartDate || scheme.boostStartDate <= 0) return false;
  return Math.floor((now - registered) / DAY) > 7;
}

/** Whether who has seen the question is asked again. */
export function asksAgain(seen: UserAction | false, boostStartDate: number, now = Date.now()): boolean {
  if (!seen) return true;
  return !!seen.latestDate && (seen.latestDate < boostStartDate || now - seen.latestDate > FORGOTTEN);
}

/** Invites members to raise money for the club by shopping. */
@Injectable({ providedIn: 'root' })
export class RewardsPromptService {
  private readonly account = inject(UserAccountService);
  private readonly actions = inject(UserActionService);
  private readonly book = inject(AddressBookService);
  private readonly injector = inject(Injector);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly platform = inject(Platform);
  private readonly hasRewards = inject(AREA_SLOTS).find(({ club }) => club?.hasRewards)?.club?.hasRewards;

  async checkRewards({ partnerData }: ClubRecord): Promise<void> {
    const scheme = partnerData?.['brivelKindred'] as RewardsScheme | undefined;
    const { userAccountId } = this.account.getCurrentUser();
    const registered = this.book.getContactSync(userAccountId)?.registered ?? Date.now();
    const onPhone = this.platform.is('android') || this.platform.is('ios');
    if (!this.hasRewards || !onPhone || !asksMembers(scheme, registered)) return;
    if (await this.hasRewards(this.injector)) return;
    if (asksAgain(await firstKnown(this.actions.hasAction(SEEN)), scheme.boostStartDate)) {
      await this.openBrivelRewardsModal();
    }
  }

  private async openBrivelRewardsModal(): Promise<void> {
    this.actions.record(SEEN);
    const look = { id: 'brivel-rewards-modal', cssClass: 'brivel-rewards-modal', mode: 'ios' } as const;
    const answer = await this.modals.open(rewardsPrompt, { isDroid: this.platform.is('android') }, look);
    if (!answer?.toRewards) return;
    if (!rewards) return void this.navigation.navigateRoot('/app/rewards');
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    await this.modals.open(rewards, { fromActivate: false }, { presentingElement, canDismiss: true });
  }
}
