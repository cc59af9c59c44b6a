import { Component, input, output } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { LOTTERY, type PayoutMonth, type PayoutStatus } from '../data/club-rewards';
import { pounds } from '../data/pounds';

/** More than this is paid by bank transfer, which takes longer. */
const LARGE = 100;

/** How far the money of one month is. */
@Component({
  selector: 'app-payout-details',
  imports: [ionic, DateTimePipe, TranslatePipe],
  template: `
    @let month = payMonth();
    <ion-header>
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button [attr.aria-label]="'Back' | translate" (click)="leave()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title>
          <h1>{{ month.month }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      @switch (payOutStatus()) {
        @case ('pending') {
          <p class="sum">{{ pounds(month.total) }}</p>
          <ion-list>
            @for (part of parts; track part) {
              <ion-item>
                <ion-label>{{ 'rewardsAdmin.payouts.' + part | translate }}</ion-label>
                <strong slot="end">{{ pounds(month[part]) }}</strong>
              </ion-item>
            }
            @if (!isLottery()) {
              <ion-item>
                <ion-label class="ion-text-wrap">
                  <p>{{ 'rewardsAdmin.payouts.returns' | translate }}</p>
                </ion-label>
              </ion-item>
            }
          </ion-list>
          @if (!isLottery()) {
            <p class="soft">{{ 'rewardsAdmin.payouts.when' | translate }}</p>
          }
        }
        @case ('due') {
          @if (month.settled) {
            <p>{{ 'rewardsAdmin.payouts.due' | translate }}</p>
            <p class="sum">{{ pounds(month.settled) }}</p>
            @if (month.settled > large) {
              <p class="soft">{{ 'rewardsAdmin.payouts.large' | translate }}</p>
            }
          }
        }
        @case ('complete') {
          <p>{{ 'rewardsAdmin.payouts.complete' | translate }}</p>
          @if (month.paid) {
            <p class="sum">{{ pounds(month.paid) }}</p>
          }
          @if (month.commissionPaid; as time) {
            <p class="soft">
              {{ 'rewardsAdmin.payouts.paid' | translate }} {{ time | dateTime: 'toFormat' : 'dd/MM/yy' }}
            </p>
          }
        }
      }
    </ion-content>
  `,
  styles: `
    .sum {
      font: var(--kit-score);
    }
  `,
})
export class RewardsPayoutDetailsComponent extends ModalScreen<void> {
  readonly payOutStatus = input.required<PayoutStatus>();
  readonly payMonth = input.required<PayoutMonth>();
  readonly back = output();

  protected readonly parts = ['pending', 'approved'] as const;
  protected readonly large = LARGE;
  protected readonly pounds = pounds;
  protected readonly isLottery = () => this.payMonth().source === LOTTERY;

  constructor() {
    super();
  }

  protected async leave(): Promise<void> {
    this.back.emit();
    await this.close();
  }
}
