import { Component, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';

export type SupportOption = 'support' | 'help';

/** A menu with a chat with Brivel's support team and the help centre. */
@Component({
  selector: 'support-otpions-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list lines="full">
      @for (option of options(); track option) {
        <ion-item button [detail]="false" (click)="go(option)">
          <ion-icon slot="start" [name]="icons[option]" />
          <ion-label>{{ texts[option] | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
    <p class="soft">Brivel {{ version }}</p>
  `,
  styles: 'p { padding: var(--space-3) var(--space-4); }',
})
export class SupportOptionsMenuComponent {
  private readonly popovers = inject(PopoverController);

  readonly options = input.required<SupportOption[]>();

  protected readonly version = '2.1.75';
  protected readonly icons = { support: 'chatbubble-ellipses-outline', help: 'book-outline' };
  protected readonly texts = {
    support: 'tabs.supportOptions.supportChat',
    help: 'tabs.supportOptions.helpCenter',
  };

  protected async go(choice: SupportOption): Promise<void> {
    await this.popovers.dismiss(choice, 'done');
  }
}
