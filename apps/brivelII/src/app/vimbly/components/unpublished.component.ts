import { booleanAttribute, Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { hasRefusedPhotos, isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { refuses } from '../data/published-people.service';

/** Marks who doesn't want to be shown in public, or has left the club. It stands wherever people are picked for something that is. */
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
    /* In a row it stands on the portrait, so that names and boxes stay in line. */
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
  /** Says it in words, too. */
  readonly worded = input(false, { transform: booleanAttribute });
  /** It is about a photo, not a name. */
  readonly photo = input(false, { transform: booleanAttribute });
  readonly contact = input<Pick<Contact, 'address'> & { deleted?: number }>();

  protected readonly reason = computed(() => {
    const contact = this.contact();
    if (contact && isDeletedMember(contact)) return 'mediaTags.gone';
    if (refuses(contact)) return 'mediaTags.unpublished';
    return this.photo() && contact && hasRefusedPhotos(contact) ? 'mediaTags.noPhotos' : '';
  });
}
