/*
 * Edits a working copy of the members filter and closes with that copy when it is saved. Nothing
 * is stored here: the opener receives the result and decides what to do with it.
 */
import { Component, input, linkedSignal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactsFilter } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/** Changes which members the list shows, and in which order. */
@Component({
  selector: 'app-contacts-filter',
  imports: [ionic, TranslatePipe],
  templateUrl: './contacts-filter.page.html',
  styles: `
    section {
      display: grid;
      gap: var(--space-2);
      padding: var(--space-4);
    }
    h2 {
      font: var(--kit-title);
    }
    ion-button {
      margin-block-start: var(--space-3);
    }
  `,
})
export class ContactsFilterPage extends ModalScreen<ContactsFilter> {
  readonly filter = input.required<ContactsFilter>();

  /**
   * Follows the input until an option is set, and changes to it don't reach the input.
   */
  protected readonly selectedFilter = linkedSignal(this.filter);
  protected readonly options = {
    filterAge: ['All', 'Under18', 'Over18'],
    sortBy: ['Name', 'Joined'],
    defaultSort: ['firstLast', 'lastFirst'],
  } as const;
  protected readonly groups = ['filterAge', 'sortBy', 'defaultSort'] as const;
  protected readonly switches = ['showInvited', 'showGuardians'] as const;

  /**
   * Replaces one field in a new object, so the other settings are kept. `value` is unknown, so the
   * compiler doesn't check that it suits `name`.
   */
  protected setOption(name: keyof ContactsFilter, value: unknown): void {
    this.selectedFilter.update((filter) => ({ ...filter, [name]: value }));
  }

  protected saveFilter(): void {
    void this.close(this.selectedFilter());
  }
}
