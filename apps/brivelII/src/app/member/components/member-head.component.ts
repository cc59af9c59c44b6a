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

export type Way = 'chat' | 'email' | 'emailTracked' | 'tel';

/** The top of a member's page: their name, picture, most important facts, and buttons to contact them. */
@Component({
  selector: 'app-member-head',
  imports: [ionic, DateTimePipe, SafePipe, SeasonChoiceComponent, TranslatePipe, UserImageComponent],
  templateUrl: './member-head.component.html',
  styleUrl: './member-head.component.css',
})
export class MemberHeadComponent {
  protected readonly view = inject(MemberViewService);

  /** A new picture is being loaded. */
  readonly newImage = input(false);
  readonly allocating = input(false);
  readonly startNew = output<Way>();
  readonly resendInvite = output();
  readonly openMedical = output();
  readonly getImage = output<HTMLInputElement>();

  private readonly icons: Record<Way, string> = {
    chat: 'chatbubble-outline',
    email: 'mail-outline',
    emailTracked: 'paper-plane-outline',
    tel: 'call-outline',
  };
  protected readonly ways = computed(() => {
    const contact = this.view.contact();
    if (!contact || this.view.myAccount() || this.view.isDeleted()) return [];

    const reaches = this.view.isManager() && this.view.showsReach();
    const minor = this.view.isMinor();
    const open: Record<Way, boolean> = {
      chat: !this.view.isContactAccount(),
      email: reaches && !!contact.email,
      emailTracked: this.view.isManager() && minor,
      tel: reaches && !!contact.mobiles[0]?.number,
    };
    const ways: Way[] = ['chat', 'email', 'emailTracked', 'tel'];
    // If a child has no guardian in the club, the email goes to the child. So the button doesn't mention a guardian.
    const isAlone = lacksGuardian(contact, contact.addressBookId);
    const labelOf = (way: Way) => (way === 'emailTracked' && isAlone ? 'email' : way);
    return ways
      .filter((way) => open[way])
      .map((way) => ({ way, icon: this.icons[way], label: labelOf(way) }));
  });
  protected readonly versions = computed(() => {
    const versions = this.view.isSupport() && this.view.contact()?.brivelSettings?.appVersions;
    return versions
      ? Object.entries(versions)
          .map((version) => version.join(' '))
          .join(', ')
      : '';
  });
  protected readonly asksSeason = computed(
    () =>
      this.view.seasonId() > 0 && this.view.seesAnswers() && !this.view.isPicking() && !this.view.isDeleted(),
  );
  /** The most important facts about the member, such as medical conditions. */
  protected readonly badges = computed(() => {
    const contact = this.view.contact();
    const concerned = this.view.isManager() || this.view.isOwner();
    const marks = contact ? personMarksOf(contact) : [];
    return marks.filter((mark) => concerned || mark === 'medical' || mark === 'firstAider');
  });
  protected readonly seasonIcon = computed(
    () => ({ true: 'checkmark', false: 'close', '-1': 'help-outline' })[this.view.seasonOptInStatus()],
  );
}
