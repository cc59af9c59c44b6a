import { Component, input } from '@angular/core';
import { ModalScreen } from '@app/shared/modal.service';
import { IonContent } from '@ionic/angular/ion-content';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { cardOutline, mailOutline, pricetagOutline, warningOutline } from 'ionicons/icons';
import type { PaymentTool } from '../invoices.screens';

const icons: Record<PaymentTool, string> = {
  chase: 'mail-outline',
  methods: 'card-outline',
  credit: 'pricetag-outline',
  fine: 'warning-outline',
};

/** What an administrator can do about a member's payments. Closes with the choice. */
@Component({
  selector: 'app-payment-tools',
  imports: [IonContent, IonIcon, IonItem, IonLabel, IonList, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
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
  protected readonly icons = icons;

  constructor() {
    super();
    addIcons({ cardOutline, mailOutline, pricetagOutline, warningOutline });
  }
}
