/*
 * Shows the amounts of one payout month in one of three layouts, chosen by the status that the
 * caller passes in. The status isn't worked out from the month here, so the two inputs have to
 * agree: a month without settled money, shown as 'due', leaves the content empty. The screen works
 * in a modal or embedded in another page, and only the embedded form asks the header for a back
 * button.
 */
import { Component, input, output } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { LOTTERY_SOURCE, type PayoutMonth, type PayoutStatus } from '../data/club-rewards';
import { formatPounds } from '../data/pounds';

/** Amounts above this number of pounds are paid by bank transfer, which takes longer. */
const BANK_TRANSFER_ABOVE = 100;

/** Shows the status of one month's payout. */
@Component({
  selector: 'app-payout-details',
  imports: [ionic, ModalHeadComponent, DateTimePipe, TranslatePipe],
  template: `
    @let month = payMonth();
    <app-modal-head
      [title]="month.month"
      [showBackButton]="isInModal ? undefined : true"
      (backClicked)="back.emit()"
    />
    <ion-content>
      @switch (payOutStatus()) {
        @case ('pending') {
          <p class="sum">{{ formatPounds(month.total) }}</p>
          <ion-list>
            @for (part of pendingStatuses; track part) {
              <ion-item>
                <ion-label>{{ 'rewardsAdmin.payouts.' + part | translate }}</ion-label>
                <strong slot="end">{{ formatPounds(month[part]) }}</strong>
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
            <p class="sum">{{ formatPounds(month.settled) }}</p>
            @if (month.settled > bankTransferAbove) {
              <p class="soft">{{ 'rewardsAdmin.payouts.large' | translate }}</p>
            }
          }
        }
        @case ('complete') {
          <p>{{ 'rewardsAdmin.payouts.complete' | translate }}</p>
          @if (month.paid) {
            <p class="sum">{{ formatPounds(month.paid) }}</p>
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
  /**
   * Lets an embedding parent take the details away again. The list of payouts answers by clearing
   * its chosen month.
   */
  readonly back = output();

  /**
   * Both rows appear even if an amount is zero. The constant type lets the template use each entry
   * as a key of the month.
   */
  protected readonly pendingStatuses = ['pending', 'approved'] as const;
  /**
   * A template can only reach class members, so the constant is repeated here. The comparison is
   * strict: 100 settled shows no note, 100.01 does.
   */
  protected readonly bankTransferAbove = BANK_TRANSFER_ABOVE;
  protected readonly formatPounds = formatPounds;
  /**
   * A function, because a required input can't be read yet while the fields are being initialised.
   */
  protected readonly isLottery = () => this.payMonth().source === LOTTERY_SOURCE;
}
