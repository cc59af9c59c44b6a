import { Component, input } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';

/** Explains beside the list what waits in it, and what a treasurer can do about it. */
@Component({
  selector: 'app-auto-pay-disputes-info',
  imports: [IonContent, IonHeader, IonTitle, IonToolbar, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ 'autoPay.disputes.tab' | translate }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <h2 class="head">{{ 'autoPay.disputes.' + currentPage() | translate }}</h2>
      <p>{{ 'autoPay.disputes.info.' + currentPage() | translate }}</p>
    </ion-content>
  `,
})
export class AutoPayDisputesInfoComponent {
  readonly currentPage = input<'Disputes' | 'Failed'>('Disputes');
}
