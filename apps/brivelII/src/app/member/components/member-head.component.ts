import { Component, computed, inject, input, output } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { personMarksOf } from '@app/shared/data/person-marks';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { lacksGuardian } from '@common/members';
import { TranslatePipe } from '@ngx-translate/core';
import { MemberViewService } from '../data/member-view.service';
import { SeasonChoiceComponent } from './season-choice.component';

export type ContactMethod = 'chat' | 'email' | 'emailTracked' | 'tel';

/** The top of a member's page: their name, picture, most important facts, and buttons to contact them. */
@Component({
  selector: 'app-member-head',
  imports: [ionic, DateTimePipe, SafePipe, SeasonChoiceComponent, TranslatePipe, UserImageComponent],
  templateUrl: './member-head.component.html',
  styleUrl: './member-head.component.css',
})
export class MemberHeadComponent {
  protected readonly view = inject(MemberViewService);

  /** True while a new picture is being loaded. */
  readonly newImage = input(false);
  /** True while the page shows the member's teams to change them. The buttons are hidden then. */
  readonly allocating = input(false);
  readonly startNew = output<ContactMethod>();
  readonly resendInvite = output();
  readonly openMedical = output();
  readonly getImage = output<HTMLInputElement>();

  private readonly methodIcons: Record<ContactMethod, string> = {
    chat: 'chatbubble-outline',
    email: 'mail-outline',
    emailTracked: 'paper-plane-outline',
    tel: 'call-outline',
  };
  /** The buttons with which the reader can contact the member. */
  protected readonly contactMethods = computed(() => {
    const contact = this.view.contact();
    if (!contact || this.view.myAccount() || this.view.isDeleted()) return [];

    const isManager = this.view.isManager();
    const canSeeContactDetails = isManager && this.view.canSeeContactDetails();
    const isPossible: Record<ContactMethod, boolean> = {
      chat: !this.view.hasNeverOpenedClub(),
      email: canSeeContactDetails && !!contact.email,
      emailTracked: isManager && this.view.isMinor(),
      tel: canSeeContactDetails && !!contact.mobiles[0]?.number,
    };
    const methods: ContactMethod[] = ['chat', 'email', 'emailTracked', 'tel'];
    // If a child has no guardian in the club, the email goes to the child. So the button doesn't mention a guardian.
    const hasNoGuardian = lacksGuardian(contact, contact.addressBookId);
    const labelOf = (method: ContactMethod) =>
      method === 'emailTracked' && hasNoGuardian ? 'email' : method;
    return methods
      .filter((method) => isPossible[method])
      .map((method) => ({ method, icon: this.methodIcons[method], label: labelOf(method) }));
  });
  /** The versions of the app on the member's devices, for support staff. */
  protected readonly appVersions = computed(() => {
    if (!this.view.isSupport()) return '';

    const versions = this.view.contact()?.brivelSettings?.appVersions ?? {};
    return Object.entries(versions)
      .map((nameAndVersion) => nameAndVersion.join(' '))
      .join(', ');
  });
  /** Whether to ask if the member will take part in the next season. */
  protected readonly showsSeasonQuestion = computed(() => {
    const hasSeason = this.view.seasonId() > 0;
    const isCurrentMember = !this.view.isDeleted();
    return hasSeason && isCurrentMember && this.view.canSeeAnswers() && !this.view.isSelectingTeam();
  });
  /** The most important facts about the member, such as medical conditions. */
  protected readonly badges = computed(() => {
    const contact = this.view.contact();
    if (!contact) return [];

    const badges = personMarksOf(contact);
    const canSeeAllBadges = this.view.isManager() || this.view.isOwner();
    if (canSeeAllBadges) return badges;
    return badges.filter((badge) => badge === 'medical' || badge === 'firstAider');
  });
  protected readonly seasonIcon = computed(() => {
    const icons = { true: 'checkmark', false: 'close', '-1': 'help-outline' };
    return icons[this.view.seasonOptInStatus()];
  });
}
