/*
 * The opener passes the options, the template draws a row for each in the given order, and a click
 * hands the chosen option to the inherited close(). The option itself is the key for its icon and
 * its text, so a new kind of option needs an entry in both maps.
 */
import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { SupportOption } from '../home.screens';

/** A menu with a chat with Brivel's support team and the help centre. */
@Component({
  selector: 'support-otpions-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list lines="full">
      @for (option of options(); track option) {
        <ion-item button [detail]="false" (click)="close(option)">
          <ion-icon slot="start" [name]="icons[option]" />
          <ion-label>{{ texts[option] | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
    <p class="soft">Brivel {{ version }}</p>
  `,
  styles: 'p { padding: var(--space-3) var(--space-4); }',
})
export class SupportOptionsMenuComponent extends ModalScreen<SupportOption> {
  /**
   * Reading this before the opener has set it throws an error. An empty array is fine and leaves
   * only the version line.
   */
  readonly options = input.required<SupportOption[]>();

  protected readonly version = '2.1.75';
  protected readonly icons = { support: 'chatbubble-ellipses-outline', help: 'book-outline' };
  protected readonly texts = {
    support: 'tabs.supportOptions.supportChat',
    help: 'tabs.supportOptions.helpCenter',
  };
}
