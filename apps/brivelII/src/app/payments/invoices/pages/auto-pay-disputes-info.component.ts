/*
 * Shows a heading and an explanation for one of two topics, disputes or failed payments, and adds
 * a section on managing them for failed payments. The page holds no state of its own; its single
 * input picks the texts.
 */
import { Component, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { ClosePaneComponent } from '../components/close-pane.component';

/** Explains what disputes and failed payments are. This page opens beside the list of disputes. */
@Component({
  selector: 'app-auto-pay-disputes-info',
  imports: [ionic, ClosePaneComponent, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ 'autoPay.disputes.tab' | translate }}</h1>
        </ion-title>
        <app-close-pane />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <h2 class="head">{{ 'autoPay.disputes.' + currentPage() | translate }}</h2>
      <p>{{ 'autoPay.disputes.info.' + currentPage() | translate }}</p>
      @if (currentPage() === 'Failed') {
        <h2 class="head">{{ 'autoPay.disputes.info.manage' | translate }}</h2>
        <p>{{ 'autoPay.disputes.info.manageText' | translate }}</p>
      }
    </ion-content>
  `,
})
export class AutoPayDisputesInfoComponent {
  /**
   * The value is also the end of the translation keys: 'Failed' reads `autoPay.disputes.Failed`
   * and `autoPay.disputes.info.Failed`. Renaming a value or adding one therefore needs matching
   * keys, which the compiler doesn't check.
   */
  readonly currentPage = input<'Disputes' | 'Failed'>('Disputes');
}
