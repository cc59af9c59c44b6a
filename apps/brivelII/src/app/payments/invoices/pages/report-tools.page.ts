/*
 * Offers the settings and commands for a report table that is displayed elsewhere, and talks to it
 * only through PaneMessagesService. Commands and settings go out through rightBarMessages, and the
 * state of the subtotals comes in through mainWindowEvents. The two signals hold what was last set
 * on either side, and the handlers compare new values with them so that only real changes are
 * sent.
 */
import { Component, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { DAY_MS } from '@common/time';
import { TranslatePipe } from '@ngx-translate/core';
import { ClosePaneComponent } from '../components/close-pane.component';

/** The tools beside the reports. They can add a total for each day to the table, and download it. */
@Component({
  selector: 'app-reports-right-page',
  imports: [ionic, ClosePaneComponent, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ 'manageClub.paymentsCenter.reports' | translate }}</h1>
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
      <p>{{ 'paymentCentre.reportTools.explain' | translate }}</p>
      <p class="soft">{{ 'paymentCentre.reportTools.fees' | translate }}</p>
      <ion-list>
        <ion-item>
          <ion-toggle [checked]="subTotals()" (ionChange)="showSubTotals($event.detail.checked)">{{
            'paymentCentre.reportTools.subTotals' | translate
          }}</ion-toggle>
        </ion-item>
      </ion-list>
      <section>
        <h2 class="head">{{ 'paymentCentre.reportTools.schedule' | translate }}</h2>
        <ion-segment scrollable [value]="millis()" (ionChange)="millisChanged($event.detail.value)">
          @for (days of [7, 3]; track days) {
            <ion-segment-button [value]="days * dayMs">{{
              'paymentCentre.reportTools.days' + days | translate
            }}</ion-segment-button>
          }
        </ion-segment>
      </section>
      <section>
        <h2 class="head">{{ 'manageClub.paymentsCenter.downloadView' | translate }}</h2>
        <p class="soft">{{ 'paymentCentre.reportTools.csv' | translate }}</p>
        <ion-button fill="outline" (click)="paneMessages.rightBarMessages.next({ action: 'downloadView' })">{{
          'manageClub.paymentsCenter.downloadView' | translate
        }}</ion-button>
        <ion-button fill="clear" (click)="paneMessages.rightBarMessages.next({ action: 'manageColumns' })">{{
          'paymentCentre.tools.manageColumns' | translate
        }}</ion-button>
      </section>
    </ion-content>
  `,
})
export class ReportsRightPage {
  protected readonly paneMessages = inject(PaneMessagesService);
  private readonly tutorials = inject(TutorialOpenerService);

  protected readonly dayMs = DAY_MS;
  protected readonly subTotals = signal(false);
  /**
   * Matches the value of the first segment button, so seven days are selected at the start.
   */
  protected readonly millis = signal(7 * DAY_MS);

  constructor() {
    // Without an argument, takeUntilDestroyed needs an injection context, so the subscription has
    // to be made in the constructor. It ends together with the component.
    this.paneMessages.mainWindowEvents.pipe(takeUntilDestroyed()).subscribe((event) => {
      if (event?.action !== 'subTotals') return;
      // Sets the signal directly instead of calling showSubTotals, because the state came from the
      // other side and mustn't be sent back.
      this.subTotals.set(event.value);
      // Clears the event that was just handled. This subscription receives the undefined value
      // too, but stops at the check of the action, so there is no loop.
      this.paneMessages.mainWindowEvents.next(undefined);
    });
  }

  protected showSubTotals(isOn: boolean): void {
    // The toggle may also report a value that the subscription has just set. It equals the signal
    // then, and nothing is sent.
    if (isOn === this.subTotals()) return;
    this.subTotals.set(isOn);
    this.sendSubTotalSettings();
  }

  protected millisChanged(millis: unknown): void {
    // The segment's value has no fixed type, so it is converted to a number before the comparison.
    // Going from seven to three days stores 3 * DAY_MS and sends it, while choosing the current
    // number of days again does nothing.
    if (Number(millis) === this.millis()) return;
    this.millis.set(Number(millis));
    this.sendSubTotalSettings();
  }

  private sendSubTotalSettings(): void {
    // Both settings are sent together, whichever of them has changed, so the receiver needn't
    // remember the other one. Changing the days while subtotals are off sends the new period with
    // the value false.
    this.paneMessages.rightBarMessages.next({
      action: 'subTotals',
      value: this.subTotals(),
      millis: this.millis(),
    });
  }

  protected openTutorial(): void {
    void this.tutorials.openTutorial('paymentsCenter', '');
  }
}
