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

/** A member in a list. The page that contains the list handles taps. */
@Component({
  selector: 'app-contact',
  imports: [ionic, DateTimePipe, NgTemplateOutlet, SafePipe, TranslatePipe, UserImageComponent],
  templateUrl: './contact-row.component.html',
  styleUrl: './contact-row.component.css',
})
export class ContactRowComponent {
  private readonly roles = inject(RoleNamesService);

  readonly contact = input.required<Contact>();
  /** Shows the member's last activity instead of their teams, for support staff. */
  readonly isSupportUser = input(false);
  readonly noTeams = input(false);
  /** If `noTeams` is set, the row shows the member's role in the team with this id, or no role for -1. */
  readonly roleInTeam = input(-1);
  /** All members by their id. A role can contain the name of another member, as in "Mother of Ann Lee". */
  readonly members = input<ReadonlyMap<number, Contact>>(new Map());
  readonly lastEditedTimestamp = input<number>();
  /** The current search text, which is highlighted in the row. */
  readonly fromSearch = input('');
  readonly allowLongP = input(false);
  readonly showCheckBox = input(false);
  readonly detail = input(false);
  readonly showLastActive = input(false);
  readonly lastViewedReadable = input('');
  readonly disabled = input(false);
  /** Whether a tap on the row opens something. */
  readonly button = input(true);
  /** Whether this member is open beside the list. */
  readonly isCurrent = input(false);
  /**
   * Marks on the photo whether the member has paid for their membership, and which products of their teams they have
   * bought.
   */
  readonly checkedMembership = input(false);
  readonly requiredTeamProducts = input<{ stripeProductId: number; title?: string }[]>();
  readonly selected = model(false);

  protected readonly name = computed(() => fullName(this.contact()));
  /**
   * The translation key of the reason why the member can't use the club yet: nobody has accepted them, or they haven't
   * signed up. It is empty for all other members.
   */
  protected readonly pendingReason = computed(() => {
    const contact = this.contact();
    if (isWaiting(contact)) return 'shared.waitingToJoin';
    return contact.address.contactAccount ? 'shared.notSignedUp' : '';
  });
  protected readonly longP = computed(() => !!this.contact().teams?.includes('eventD'));
  protected readonly secondLine = computed(() => {
    if (this.isSupportUser()) return '';
    if (this.noTeams()) return this.getRoleMarkup();

    const { teams = '', body2: secondary } = this.contact();
    return highlightSearch(teams, escapeMarkup(this.fromSearch()), { length: 36, secondary });
  });
  protected readonly firstClub = computed(() => this.contact().dravoVouchers?.[0]);

  /** Selects the member on a tap anywhere in the row, not only on the checkbox. */
  protected toggleSelection({ target }: Event): void {
    const isOnCheckbox = target instanceof Element && !!target.closest('ion-checkbox');
    const isSelectable = this.showCheckBox() && !this.disabled();
    if (isSelectable && !isOnCheckbox) {
      this.selected.update((selected) => !selected);
    }
  }

  private getRoleMarkup(): string {
    const contactLabelId = this.roleInTeam();
    if (contactLabelId < 0) return '';

    const role = this.roles.describeRolesInTeam(this.contact(), { contactLabelId }, this.members());
    return escapeMarkup(role);
  }
}
