/*
 * Lists the payment tools that the opener passes in, and closes with the one the user taps. The
 * opener decides which tools appear and carries out the selected one, as this menu only returns
 * its name.
 */
import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { PaymentTool } from '../invoices.screens';

/**
 * The Record type makes the compiler demand an icon for each PaymentTool, so a new tool can't be
 * added without one.
 */
const icons: Record<PaymentTool, string> = {
  chase: 'mail-outline',
  methods: 'card-outline',
  credit: 'pricetag-outline',
  fine: 'warning-outline',
};

/** A menu with what administrators can do with a member's payments. Closes with the selected entry. */
@Component({
  selector: 'app-payment-tools',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        <ion-list-header>{{ 'contactPayments.tools' | translate }}</ion-list-header>
        @for (tool of tools(); track tool) {
          <ion-item button [detail]="false" (click)="close(tool)">
            <ion-icon slot="start" aria-hidden="true" [name]="icons[tool]" />
            <ion-label class="ion-text-wrap">
              <h3>{{ 'contactPayments.tool.' + tool | translate }}</h3>
              <p>{{ 'contactPayments.hint.' + tool | translate }}</p>
            </ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
  styles: `
    h3 {
      font: var(--text-name);
    }
  `,
})
export class PaymentToolsPage extends ModalScreen<PaymentTool> {
  readonly tools = input.required<PaymentTool[]>();
  /**
   * Templates can only reach members of the class, so the constant is exposed here.
   */
  protected readonly icons = icons;
}
