import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenRewardsService } from '@app/fundraising/data/open-rewards.service';
import { RewardsService } from '@app/fundraising/data/rewards.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isAdultMember } from '@common/members';
import { isRaisingMoney, rewardsSettingsOf } from '@common/rewards';
import { DAY_MS } from '@common/time';
import type { RewardsPartnerData } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import type { UserAction } from '@common/wire/sign-up';
import { Platform } from '@ionic/angular/platform';
import { firstValueFrom } from 'rxjs';
import { rewardsPrompt } from '../club.screens';

/** A member who has seen the invitation sees it again after two months at the earliest. */
const INVITATION_INTERVAL_MS = 5_256_000_000;
const DAYS_BEFORE_INVITATION = 7;
const SEEN_INVITATION = 'seenBoostBrivelRewards';

/**
 * Whether to invite a member. The club's campaign has to be running, and the member must have been registered for more
 * than a week.
 */
export function isCampaignForMember(
  campaign: RewardsPartnerData | undefined,
  registeredAt: number,
  now = Date.now(),
): campaign is RewardsPartnerData & { boostStartDate: number } {
  if (!isRaisingMoney(campaign, now)) return false;

  const hasStartDate = !!campaign.boostStartDate && campaign.boostStartDate > 0;
  const daysSinceRegistration = Math.floor((now - registeredAt) / DAY_MS);
  return hasStartDate && daysSinceRegistration > DAYS_BEFORE_INVITATION;
}

/**
 * Whether to show the invitation to a member who may have seen it before. They see it again in a new campaign, or after
 * some months.
 */
export function canInviteAgain(
  lastInvitation: UserAction | false,
  campaignStart: number,
  now = Date.now(),
): boolean {
  if (!lastInvitation) return true;

  const invitedAt = lastInvitation.latestDate;
  if (!invitedAt) return false;
  const isNewCampaign = invitedAt < campaignStart;
  const isLongAgo = now - invitedAt > INVITATION_INTERVAL_MS;
  return isNewCampaign || isLongAgo;
}

/** Invites members to support the club by shopping with Brivel Rewards. */
@Service()
export class RewardsPromptService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly addressBook = inject(AddressBookService);
  private readonly modals = inject(ModalService);
  private readonly opener = inject(OpenRewardsService);
  private readonly platform = inject(Platform);
  private readonly rewards = inject(RewardsService);

  /**
   * Shows the invitation if the member should get it. `isPageVisible` returns false if the person has left the club's
   * page.
   */
  async checkRewards(club: ClubRecord, isPageVisible: () => boolean): Promise<void> {
    const campaign = rewardsSettingsOf(club);
    const isPhone = this.platform.is('android') || this.platform.is('ios');
    if (!isPhone || !isRaisingMoney(campaign)) return;

    const { userAccountId } = this.account.getCurrentUser();
    const [member] = await this.addressBook.getMissingContact(userAccountId);
    // Never ask children to shop.
    if (!member || !isAdultMember(member)) return;
    if (!isCampaignForMember(campaign, member.registered)) return;

    const { hasKindred: usesRewards } = await firstValueFrom(this.rewards.getKindredUser(userAccountId));
    if (usesRewards) return;

    const lastInvitation = await firstDefinedValue(this.userActions.hasAction(SEEN_INVITATION));
    // If the person has left the page in the meantime, show the invitation on their next visit.
    if (isPageVisible() && canInviteAgain(lastInvitation, campaign.boostStartDate)) {
      await this.openBrivelRewardsModal();
    }
  }

  private async openBrivelRewardsModal(): Promise<void> {
    this.userActions.record(SEEN_INVITATION);
    const modalStyle = { id: 'brivel-rewards-modal', cssClass: 'brivel-rewards-modal', mode: 'ios' } as const;
    const isDroid = this.platform.is('android');
    const answer = await this.modals.open(rewardsPrompt, { isDroid }, modalStyle);
    if (answer?.toRewards) {
      await this.opener.openRewards();
    }
  }
}
