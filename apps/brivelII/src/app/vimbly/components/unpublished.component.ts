import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/** Marks who doesn't want to be shown in public. It stands wherever people are picked for something that is. */
@Component({
  selector: 'app-unpublished',
  imports: [ionic, TranslatePipe],
  template: `
    @if (refused()) {
      <ion-icon
        name="eye-off-outline"
        role="img"
        [attr.aria-label]="'mediaTags.unpublished' | translate"
        [title]="'mediaTags.unpublished' | translate"
      />
    }
  `,
  styles: `
    ion-icon {
      color: var(--no);
      font-size: 18px;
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
  readonly contact = input<Pick<Contact, 'address'>>();

  protected readonly refused = computed(() => {
    const { publicationConsent } = this.contact()?.address ?? {};
    return publicationConsent === false;
  });
}
