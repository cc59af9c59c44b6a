import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubProductsService } from '../../products/data/club-products.service';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import {
  downloadOutline,
  funnelOutline,
  helpCircleOutline,
  megaphoneOutline,
  optionsOutline,
} from 'ionicons/icons';
import { PaymentCenterService } from '../data/payment-center.service';

/** What can be done with the table of memberships. */
@Component({
  selector: 'app-membership-right-page',
  imports: [IonContent, IonHeader, IonIcon, IonItem, IonLabel, IonList, IonTitle, IonToolbar, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ 'paymentCentre.tools.title' | translate }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <ion-list>
        @for (tool of tools; track tool.action) {
          <ion-item
            button
            [detail]="false"
            [disabled]="tool.action === 'sendNotifications' && !selectedUsers().length"
            (click)="centre.rightBarMessages.next({ action: tool.action })"
          >
            <ion-icon slot="start" [name]="tool.icon" aria-hidden="true" />
            <ion-label>{{ 'paymentCentre.tools.' + tool.action | translate }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class MembershipRightPage {
  protected readonly centre = inject(PaymentCenterService);
  protected readonly selectedUsers = toSignal(inject(ClubProductsService).getSelectedUsers(), {
    initialValue: [],
  });
  protected readonly tools = [
    { action: 'filterByProduct', icon: 'funnel-outline' },
    { action: 'manageColumns', icon: 'options-outline' },
    { action: 'downloadView', icon: 'download-outline' },
    { action: 'sendNotifications', icon: 'megaphone-outline' },
    { action: 'usefulSearches', icon: 'help-circle-outline' },
  ] as const;

  constructor() {
    addIcons({ downloadOutline, funnelOutline, helpCircleOutline, megaphoneOutline, optionsOutline });
  }
}
