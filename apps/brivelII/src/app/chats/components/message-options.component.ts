/*
 * Lists the options it is given and closes its popover with the chosen one as the result. Copying
 * already happens here, and deleting is confirmed here first; the other options are left to
 * whoever opened the menu.
 */
import { Component, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, bottomSheet } from '@app/shared/modal.service';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { explainDelete } from '../chats.screens';

/**
 * Each name is also the end of a translation key, `chatView.options.`, which the compiler doesn't
 * check. It does demand an entry in `icons`.
 */
export type MessageOption =
  | 'testBot'
  | 'pollDetails'
  | 'quote'
  | 'copy'
  | 'markUnread'
  | 'forward'
  | 'removeUnsent'
  | 'info'
  | 'delete';

/** The menu of a message. Its result is the chosen option. */
@Component({
  selector: 'app-message-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list lines="none">
      @for (option of options(); track option) {
        <ion-item
          button
          [detail]="false"
          [class.danger]="option === 'delete'"
          (click)="closeWithOption(option)"
        >
          <ion-icon slot="start" aria-hidden="true" [name]="icons[option]" />
          <ion-label>{{ 'chatView.options.' + option | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
  styles: `
    .danger {
      --color: var(--no);
    }
  `,
})
export class MessageOptionsComponent {
  private readonly popovers = inject(PopoverController);
  private readonly modals = inject(ModalService);

  /**
   * The menu shows them in this order. Each may occur only once, as it is the key in the
   * template's loop.
   */
  readonly options = input.required<MessageOption[]>();
  /** Copies the text of the message. Browsers allow this only during a tap, so the menu does it before it closes. */
  readonly copyText = input.required<() => Promise<void>>();

  protected readonly icons: Record<MessageOption, string> = {
    testBot: 'hardware-chip-outline',
    pollDetails: 'stats-chart-outline',
    quote: 'arrow-undo-outline',
    copy: 'copy-outline',
    markUnread: 'ellipse',
    forward: 'arrow-redo-outline',
    removeUnsent: 'alert-circle-outline',
    info: 'information-circle-outline',
    delete: 'trash-outline',
  };

  protected async closeWithOption(option: MessageOption): Promise<void> {
    if (option === 'copy') {
      // The first call reads the input, and the second runs the function in it. The menu doesn't
      // wait for the copying to finish.
      void this.copyText()();
    }
    let isConfirmed = true;
    if (option === 'delete') {
      // The menu stays open behind this question. Any answer other than `delete`, including none,
      // counts as a refusal.
      const answer = await this.modals.open(explainDelete, {}, bottomSheet);
      isConfirmed = answer === 'delete';
    }
    // After a refusal the result is undefined, so that the opener doesn't delete anything.
    await this.popovers.dismiss(isConfirmed ? option : undefined);
  }
}
