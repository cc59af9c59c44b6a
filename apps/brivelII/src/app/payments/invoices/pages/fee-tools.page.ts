/*
 * Shows explanations and shortcuts in a side pane and holds no state of its own. Each button
 * passes its work on: one sends a message to the other pane, one navigates to the team payments
 * and one opens a tutorial. The unpaid total comes from a component that is embedded in the
 * template.
 */
import { Component, inject } from '@angular/core';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClosePaneComponent } from '../components/close-pane.component';
import { OutstandingFeesComponent } from '../components/outstanding-fees.component';

/** The tools beside the list of match fees and tickets. From here, treasurers can remind members of unpaid fees. */
@Component({
  selector: 'app-match-fee-tickets-right-page',
  imports: [ionic, ClosePaneComponent, OutstandingFeesComponent, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ 'manageClub.paymentsCenter.matchFeesTickets' | translate }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button
            fill="clear"
            [attr.aria-label]="'paymentCentre.learnMore' | translate"
            (click)="openTutorial()"
          >
            <ion-icon slot="icon-only" name="play-circle-outline" />
          </ion-button>
        </ion-buttons>
        <app-close-pane />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <p>{{ 'manageClub.paymentsCenter.matchFeesTicketsInfo.p1' | translate }}</p>
      <p>{{ 'manageClub.paymentsCenter.matchFeesTicketsInfo.p2' | translate }}</p>
      <section>
        <h2 class="head">{{ 'paymentCentre.chase' | translate }}</h2>
        <p>{{ 'manageClub.paymentsCenter.matchFeesTicketsInfo.chaseUnpaidText' | translate }}</p>
        <app-outstanding-payments-card doCalc />
        <ion-button fill="outline" (click)="paneMessages.rightBarMessages.next({ action: 'chaseUnpaid' })">{{
          'manageClub.paymentsCenter.matchFeesTicketsInfo.chaseUnpaid' | translate
        }}</ion-button>
      </section>
      <section>
        <p>{{ 'manageClub.paymentsCenter.matchFeesTicketsInfo.p3' | translate }}</p>
        <ion-button fill="clear" (click)="navigation.navigateForward('/app/teamPayments')">{{
          'manageClub.paymentsCenter.matchFeesTicketsInfo.teamPayments' | translate
        }}</ion-button>
      </section>
    </ion-content>
  `,
})
export class MatchFeeTicketsRightPage {
  /**
   * Protected because the template uses it directly. The button for unpaid fees only publishes the
   * action 'chaseUnpaid' on rightBarMessages. The reminding itself is left to whoever subscribes
   * to it, so the action name must match what the subscriber expects.
   */
  protected readonly paneMessages = inject(PaneMessagesService);
  private readonly tutorials = inject(TutorialOpenerService);
  /**
   * Also used straight from the template, to go forward to the team payments, which keeps this
   * page in the history for the way back.
   */
  protected readonly navigation = inject(NavController);

  protected openTutorial(): void {
    // The click handler doesn't wait for the tutorial, so void marks the result as deliberately
    // unused.
    void this.tutorials.openTutorial('paymentsCenter', '');
  }
}
