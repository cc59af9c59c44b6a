import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, model } from '@angular/core';
import { escapeMarkup } from '@app/platform/data/markup';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { fullName, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { RoleNamesService } from '../data/role-names.service';
import { highlightSearch } from '../data/texts';
import { SafePipe } from '../pipes/safe.pipe';
import { UserImageComponent } from './user-image.component';

/** A member on one line, wherever members are listed. The screen around it handles the tap. */
@Component({
  selector: 'app-contact',
  imports: [ionic, DateTimePipe, NgTemplateOutlet, SafePipe, TranslatePipe, UserImageComponent],
  templateUrl: './contact-row.component.html',
  styleUrl: './contact-row.component.css',
})
export class ContactRowComponent {
  private readonly roles = inject(RoleNamesService);

  readonly contact = input.required<Contact>();
  /** The one who looks is support staff: activity in place of teams. */
  readonly isSupportUser = input(false);
  readonly noTeams = input(false);
  /** With `noTeams`: the label whose role is shown; -1 for none. */
  readonly roleInTeam = input(-1);
  /** Where the family that a role names is found. */
  readonly members = input<ReadonlyMap<number, Contact>>(new Map());
  readonly lastEditedTimestamp = input<number>();
  /** What was searched for, to be marked. */
  readonly fromSearch = input('');
  readonly allowLongP = input(false);
  readonly showCheckBox = input(false);
  readonly detail = input(false);
  readonly showLastActive = input(false);
  readonly lastViewedReadable = input('');
  readonly disabled = input(false);
  /** A tap opens something. */
  readonly button = input(true);
  /** Open beside the list. */
  readonly chosen = input(false);
  /** Marks on the portrait whether they have paid to be a member, and what their teams ask them to buy. */
  readonly checkedMembership = input(false);
  readonly requiredTeamProducts = input<{ stripeProductId: number; title?: string }[]>();
  readonly selected = model(false);

  protected readonly name = computed(() => fullName(this.contact()));
  /** The club entered them and they never signed up, or nobody let them in yet. */
  protected readonly pending = computed(() => {
    const contact = this.contact();
    if (isWaiting(contact)) return 'shared.waitingToJoin';
    return contact.address.contactAccount ? 'shared.notSignedUp' : '';
  });
  protected readonly longP = computed(() => !!this.contact().teams?.includes('eventD'));
  protected readonly second = computed(() => {
    const { teams = '', body2: secondary } = this.contact();
    if (this.isSupportUser()) return '';
    if (this.noTeams()) {
      const contactLabelId = this.roleInTeam();
      return contactLabelId > -1
        ? escapeMarkup(this.roles.inTeam(this.contact(), { contactLabelId }, this.members()))
        : '';
    }
    return highlightSearch(teams, escapeMarkup(this.fromSearch()), { length: 36, secondary });
  });
  protected readonly firstClub = computed(() => this.contact().dravoVouchers?.[0]);

  /** The whole row ticks, not only the text beside the box. */
  protected tap({ target }: Event): void {
    const onBox = target instanceof Element && target.closest('ion-checkbox');
    if (this.showCheckBox() && !this.disabled() && !onBox) {
      this.selected.update((selected) => !selected);
    }
  }
}
