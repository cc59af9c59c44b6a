import { booleanAttribute, Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { hasRefusedPhotos, isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { refusesPublication } from '../data/published-people.service';

/**
 * Marks people who don't want to be published, or who have left the club. The mark appears wherever people are chosen
 * for something public.
 */
@Component({
  selector: 'app-unpublished',
  imports: [ionic, TranslatePipe],
  template: `
    @if (reason(); as reason) {
      <ion-icon
        name="eye-off-outline"
        role="img"
        [attr.aria-label]="reason | translate"
        [title]="reason | translate"
      />
      @if (worded()) {
        <span aria-hidden="true">{{ reason | translate }}</span>
      }
    }
  `,
  styles: `
    ion-icon {
      color: var(--no);
      font-size: 18px;
    }
    :host([worded]) {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
    :host([worded]:empty) {
      display: none;
    }
    span {
      color: var(--no);
      font: var(--text-small);
    }
    /* In a list, the mark is placed on the portrait, so that names and checkboxes stay aligned. */
    :host([slot]) {
      position: absolute;
      inset: auto auto 4px 44px;
      margin: 0;
    }
    :host([slot]) ion-icon {
      display: block;
      padding: 2px;
      border-radius: 50%;
      background: var(--card);
    }
  `,
})
export class UnpublishedComponent {
  /** Shows the reason as text beside the icon. */
  readonly worded = input(false, { transform: booleanAttribute });
  /** True if the person would be shown on a photo, and not only by name. */
  readonly photo = input(false, { transform: booleanAttribute });
  readonly contact = input<Pick<Contact, 'address'> & { deleted?: number }>();

  protected readonly reason = computed(() => {
    const contact = this.contact();
    if (contact && isDeletedMember(contact)) return 'mediaTags.gone';
    if (refusesPublication(contact)) return 'mediaTags.unpublished';
    return this.photo() && contact && hasRefusedPhotos(contact) ? 'mediaTags.noPhotos' : '';
  });
}
