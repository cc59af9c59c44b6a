/*
 * Draws one member as a full-width button whose behaviour depends on the list it stands in. In the
 * list "from" the button takes the role and state of a checkbox, and in the list "to" it is
 * disabled and can't be clicked. The component keeps no selection of its own: a click goes out
 * through `selectionChange`, and the tick changes when the parent passes a new `selected` back in.
 * The native checkbox inside is just a picture of that state, hidden from assistive technology,
 * from the tab order and from the pointer.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { birthdayOrEmpty } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * A member in one of two lists: the team that members leave, or the one that they join. Only the first list has
 * checkboxes.
 */
@Component({
  selector: 'app-team-migration-contact',
  imports: [TranslatePipe, UserImageComponent],
  template: `
    @let person = contact();
    <button
      type="button"
      [attr.role]="whichList() === 'from' ? 'checkbox' : null"
      [attr.aria-checked]="whichList() === 'from' ? selected() : null"
      [disabled]="whichList() === 'to'"
      (click)="selectionChange.emit(true)"
    >
      @if (whichList() === 'from') {
        <input type="checkbox" tabindex="-1" aria-hidden="true" [checked]="selected()" />
      }
      <app-user-image [width]="36" [contact]="person" />
      <span class="name">
        <b class="clip">{{ person.firstName }} {{ person.lastName }}</b>
        @if (role(); as role) {
          <small>{{ roles.translateRoles(role) }}</small>
        }
      </span>
      <span class="born">{{ born() }}</span>
      <span class="soft">{{ 'teamMigration.age' | translate }}: {{ calculatedAge() }}</span>
    </button>
  `,
  styles: `
    :host {
      display: block;
    }
    button {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      inline-size: 100%;
      block-size: 60px;
      padding-inline: var(--space-3);
      font: var(--text-small);
      text-align: start;
    }
    button:disabled {
      color: inherit;
      cursor: default;
    }
    .name {
      flex: 1;
      display: grid;
      min-inline-size: 0;
    }
    small {
      color: var(--ink-soft);
      font: var(--text-note);
    }
    input {
      inline-size: 20px;
      block-size: 20px;
      accent-color: var(--first-text);
      pointer-events: none;
    }
    .born {
      inline-size: 100px;
    }
    @media (width < 569px) {
      .born {
        display: none;
      }
    }
  `,
})
export class TeamMigrationContactComponent {
  private readonly contactUtils = inject(ContactUtilsService);
  /**
   * Not private, because the template translates the role with it.
   */
  protected readonly roles = inject(RoleNamesService);

  readonly contact = input.required<Contact>();
  /** Only members in the list "from" can be ticked. */
  readonly whichList = input.required<'from' | 'to'>();
  /**
   * Has no effect in the list "to", where the template shows no checkbox and sets no
   * `aria-checked`.
   */
  readonly selected = input(false);
  /** The member's role in the team, such as coach. Empty for players. */
  readonly role = input('');
  /**
   * Emits true on each click, also when the member is already ticked. The value is therefore not
   * the new state; whoever listens has to work out whether to tick or untick.
   */
  readonly selectionChange = output<true>();

  /**
   * On screens narrower than 569px the styles hide this date, while the age next to it stays
   * visible.
   */
  protected readonly born = computed(() => birthdayOrEmpty(this.contact().dob));
  protected readonly calculatedAge = computed(() => this.contactUtils.calculatedAge(this.contact().dob));
}
