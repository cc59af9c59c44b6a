/*
 * Wraps the fitness league in a modal whose ion-nav keeps its own stack. The presence of a contact
 * label decides both the first page and its parameters: with a label the team's league opens, and
 * without one the personal page of the contact.
 */
import { Component, computed, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { StrivoPersonalPage } from './strivo-personal.page';
import { StrivoTeamLeaguePage } from './strivo-team-league.page';

/** The fitness league in a modal, with its own stack of pages. The first page shows a team or a single member. */
@Component({
  selector: 'app-strivo-base-modal',
  imports: [ionic],
  template: '<ion-nav class="strivoBase" [root]="root()" [rootParams]="params()" />',
})
export class StrivoBaseModalComponent extends ModalScreen<void> {
  readonly contact = input.required<CurrentUser>();
  readonly currentUser = input.required<CurrentUser>();
  readonly contactLabel = input<ContactLabel>();
  readonly startOfWeek = input<number>();

  protected readonly root = computed(() => (this.contactLabel() ? StrivoTeamLeaguePage : StrivoPersonalPage));
  /**
   * Must branch on the same condition as root, because the keys have to fit the inputs of the page
   * that root picks. The personal page takes an account id, not the contact itself.
   */
  protected readonly params = computed(() => {
    const contact = this.contact();
    const contactLabel = this.contactLabel();
    const startOfWeek = this.startOfWeek();
    if (contactLabel) return { contactLabel, startOfWeek, contact };

    return { userAccountId: contact.userAccountId, startOfWeek };
  });
}
