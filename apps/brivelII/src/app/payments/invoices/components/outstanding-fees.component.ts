/*
 * Renders a summary card from the data that OutstandingFeesService publishes through
 * paymentDataObs. Calculations are started here, but their results arrive through that observable,
 * so the template and the computed amounts all follow one signal. A calculation starts when the
 * card opens with doCalc set, when the user asks for it, or when invoices change while a summary
 * is shown. The template treats null as a club without a season, and undefined as data that hasn't
 * arrived yet.
 */
import { booleanAttribute, Component, computed, inject, input, OnInit } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { AutoPayBadgeComponent } from '@app/shared/components/auto-pay-badge.component';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { sumAmounts } from '@common/money';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { OutstandingFeesService } from '../data/outstanding-fees.service';

/** Shows how much members still owe the club this season, with a link to these members. */
@Component({
  selector: 'app-outstanding-payments-card',
  imports: [
    ionic,
    AutoPayBadgeComponent,
    ClubCrestComponent,
    DateTimePipe,
    LoadingStateComponent,
    MoneyPipe,
    TranslatePipe,
  ],
  template: `
    <div class="card">
      <div class="head">
        <h2>{{ 'outstandingFees.title' | translate }}</h2>
        @if (club().branding.showLogo ?? true) {
          <app-club-crest [club]="club()" />
        } @else {
          <ion-icon name="shield-outline" aria-hidden="true" />
        }
      </div>
      @if (summaryData(); as data) {
        @if (data.due) {
          <p class="sum">
            <strong>{{ data.due | money: data.currency : true }}</strong>
            <span class="soft">{{
              'outstandingFees.out' | translate: { percent: outstandingPercentage() }
            }}</span>
          </p>
        } @else {
          <p class="none">{{ 'outstandingFees.none' | translate }}</p>
        }
        @if (data.totalProgress) {
          <ion-progress-bar [value]="data.totalProgress / 100" />
        }
        @if (data.caughtByAutoPay) {
          <p class="part">
            <app-auto-pay-badge [currency]="data.currency" />
            {{ data.caughtByAutoPay | money: data.currency : true }}
            {{ 'outstandingFees.autoPay' | translate }}
          </p>
        }
        @if (data.caughtByDeferred) {
          <p>
            {{ data.caughtByDeferred | money: data.currency : true }}
            {{ 'outstandingFees.deferred' | translate }}
          </p>
        }
        <p class="soft">
          {{ 'outstandingFees.since' | translate }}
          {{ data.currentSeason.startTimestamp | dateTime: 'toFormat' : 'd MMM, yy' }} ·
          {{ data.currentSeason.title }}
        </p>
        @if (data.due) {
          <ion-button expand="block" fill="outline" (click)="openMembersWhoOwe()">{{
            'outstandingFees.view' | translate: { amount: (amountToCollect() | money: data.currency : true) }
          }}</ion-button>
        }
        <p class="soft updated">
          @if (recalc.running()) {
            {{ 'outstandingFees.recalculating' | translate }}
          } @else {
            {{ 'outstandingFees.updated' | translate }}
            {{ data.lastbuildTime | dateTime: 'toFormat' : 'd MMM, yy @ HH:mm' }}
          }
          <ion-button fill="clear" size="small" [disabled]="recalc.running()" (click)="recalc.run()">{{
            'outstandingFees.recalculate' | translate
          }}</ion-button>
        </p>
      } @else if (summaryData() === null) {
        <p>{{ 'outstandingFees.noSeason' | translate }}</p>
      } @else {
        <app-loading-state [value]="recalc.running() ? undefined : summaryData()" (retry)="recalc.run()">
          <ion-skeleton-text style="inline-size: 40%" /><ion-skeleton-text />
        </app-loading-state>
      }
    </div>
  `,
  styles: `
    .card {
      display: grid;
      gap: var(--space-3);
    }
    .sum {
      display: flex;
      flex-wrap: wrap;
      align-items: baseline;
      gap: var(--space-3);
    }
    .sum strong {
      font: var(--kit-score);
    }
    .none {
      font: var(--kit-title);
    }
    .head :is(app-club-crest, ion-icon) {
      inline-size: 32px;
      block-size: 32px;
    }
    .part {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
    .updated ion-button {
      margin-inline: calc(-1 * var(--space-3));
    }
    .updated {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      justify-content: space-between;
    }
  `,
})
export class OutstandingFeesComponent implements OnInit {
  private readonly outstandingFees = inject(OutstandingFeesService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);

  /** Whether to calculate the amount when the card opens. Otherwise, it shows the last result. */
  readonly doCalc = input(false, { transform: booleanAttribute });

  /**
   * With requireSync, toSignal throws if currentClub doesn't emit immediately on subscription. In
   * return, the signal's value needs no check for undefined.
   */
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * There is no initial value, so this is undefined until the first emission. The template relies
   * on the difference between undefined (loading state) and null (no season).
   */
  protected readonly summaryData = toSignal(this.outstandingFees.paymentDataObs);
  protected readonly outstandingPercentage = computed(() => {
    // The empty object covers both undefined and null, so that the defaults of 0 apply before the
    // data has arrived and when there is no season.
    const { due = 0, totalProgress = 0 } = this.summaryData() || {};
    // totalProgress is a percentage from 0 to 100. For example, a progress of 62.4 leaves 37.6,
    // which is shown as 38. Without the check of due, a progress of 0 with nothing to pay would be
    // shown as 100% outstanding.
    return due ? Math.round(100 - totalProgress) : 0;
  });
  protected readonly amountToCollect = computed(() => {
    const { due = 0, caughtByAutoPay = 0, caughtByDeferred = 0 } = this.summaryData() || {};
    // Leaves out what is already covered by automatic or deferred payments. For example, 500 due
    // with 120 in auto pay and 80 deferred leaves 300, which is the amount on the button.
    return sumAmounts([due, -caughtByAutoPay, -caughtByDeferred]);
  });
  /**
   * The template uses running() to disable the button and to replace the time of the last update.
   * The call in ngOnInit doesn't go through this task, so it doesn't change that state.
   */
  protected readonly recalc = new Task(() => this.outstandingFees.getPayments(true));

  /**
   * The subscription belongs in the constructor, because inject() and takeUntilDestroyed() without
   * an argument need an injection context.
   */
  constructor() {
    // Calculates the amount again after payments and new invoices.
    inject(ClubInvoicesService)
      .debouncedInvoiceChanges.pipe(takeUntilDestroyed())
      .subscribe(() => {
        // Before the first result, or without a season, there is no total to bring up to date, so
        // a change of invoices doesn't start a calculation.
        if (this.summaryData()) {
          void this.recalc.run();
        }
      });
  }

  /**
   * Inputs aren't bound yet in the constructor, where doCalc would still have its default of
   * false. So it is read here.
   */
  ngOnInit(): void {
    if (this.doCalc()) {
      void this.outstandingFees.getPayments();
    }
  }

  protected async openMembersWhoOwe(): Promise<void> {
    // The resolution is read at the time of the click. A wide screen leads to
    // /app/teamPayments/md/individuals/-1, and a mobile one to /app/teamPayments/individuals/-1.
    const wideScreenPrefix = this.resolution.isMobileResolution ? '' : 'md/';
    // The route expects an id in this place, and -1 selects the whole club instead of one team.
    const wholeClubId = -1;
    await this.navigation.navigateForward(`/app/teamPayments/${wideScreenPrefix}individuals/${wholeClubId}`);
  }
}
