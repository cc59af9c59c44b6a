import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenRewardsService } from '@app/fundraising/data/open-rewards.service';
import { hasBegun, rewardsOf, RewardsService } from '@app/fundraising/data/rewards.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isAdultMember } from '@common/members';
import { DAY_MS } from '@common/time';
import type { RewardsPartnerData } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import type { UserAction } from '@common/wire/sign-up';
import { Platform } from '@ionic/angular/platform';
import { firstValueFrom } from 'rxjs';
import { rewardsPrompt } from '../club.screens';

/** A member who has seen the invitation may see it again after this time, in milliseconds. */
const INVITATION_INTERVAL_MS = 5_256_000_000;
const SEEN_INVITATION = 'seenBoostBrivelRewards';

/**
 * Whether to invite a member. The club's campaign has to be running, and the member must have been registered for more
 * than a week.
 */
export function isCampaignForMember(
  scheme: RewardsPartnerData | undefined,
  registered: number,
  now = Date.now(),
): scheme is RewardsPartnerData & { boostStartDate: number } {
  if (!hasBegun(scheme, now) || !scheme.boostStartDate || scheme.boostStartDate <= 0) return false;
  return Math.floor((now - registered) / DAY_MS) > 7;
}

/**
 * Whether to show the invitation to a member who may have seen it before. They see it again in a new campaign, or after
 * some months.
 */
export function canInviteAgain(seen: UserAction | false, boostStartDate: number, now = Date.now()): boolean {
  if (!seen) return true;
  return (
    !!seen.latestDate && (seen.latestDate < boostStartDate || now - seen.latestDate > INVITATION_INTERVAL_MS)
  );
}

/** Invites members to support the club by shopping with Brivel Rewards. */
@Injectable({ providedIn: 'root' })
export class RewardsPromptService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly addressBook = inject(AddressBookService);
  private readonly modals = inject(ModalService);
  private readonly opener = inject(OpenRewardsService);
  private readonly platform = inject(Platform);
  private readonly rewards = inject(RewardsService);

  /**
   * Shows the invitation if the member should get it. `isSeen` returns false if the club's page is no longer visible.
   */
  async checkRewards(club: ClubRecord, isSeen: () => boolean): Promise<void> {
    const scheme = rewardsOf(club);
    const { userAccountId } = this.account.getCurrentUser();
    const onPhone = this.platform.is('android') || this.platform.is('ios');
    if (!onPhone || !hasBegun(scheme)) return;

    const [member] = await this.addressBook.getMissingContact(userAccountId);
    // Never ask children to shop.
    if (!member || !isAdultMember(member) || !isCampaignForMember(scheme, member.registered)) return;

    const { hasKindred } = await firstValueFrom(this.rewards.getKindredUser(userAccountId));
    if (hasKindred) return;

    const seen = await firstDefinedValue(this.userActions.hasAction(SEEN_INVITATION));
    // If the person has left the page in the meantime, show the invitation on their next visit.
    if (isSeen() && canInviteAgain(seen, scheme.boostStartDate)) {
      await this.openBrivelRewardsModal();
    }
  }

  private async openBrivelRewardsModal(): Promise<void> {
    this.userActions.record(SEEN_INVITATION);
    const look = { id: 'brivel-rewards-modal', cssClass: 'brivel-rewards-modal', mode: 'ios' } as const;
    const answer = await this.modals.open(rewardsPrompt, { isDroid: this.platform.is('android') }, look);
    if (answer?.toRewards) {
      await this.opener.open();
    }
  }
}
