/*
 * Loads the paid invoices of one payer and keeps those for one product, then shows their total
 * with the currency and day of the first one. If none remain, nothing is rendered.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { chargedAmount } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { TranslatePipe } from '@ngx-translate/core';
import { PayerInvoicesService } from '../data/payer-invoices.service';

/** Says what a member has already given for something, because they may have forgotten it when they are asked again. */
@Component({
  selector: 'app-earlier-gifts',
  imports: [DateTimePipe, MoneyPipe, TranslatePipe],
  template: `
    @if (latest(); as gift) {
      <p class="soft">
        {{
          'payments.alreadyGiven'
            | translate
              : {
                  amount: total() | money: gift.currency,
                  day: gift.paidTimestamp | dateTime: 'toFormat' : 'd MMM yyyy',
                }
        }}
      </p>
    }
  `,
})
export class EarlierGiftsComponent {
  private readonly payerInvoices = inject(PayerInvoicesService);

  readonly payerId = input.required<number>();
  readonly stripeProductId = input.required<number>();

  private readonly paidInvoices = resource({
    params: () => this.payerId(),
    loader: ({ params: payerId }) => this.payerInvoices.requestPaidInvoices(payerId),
  });
  /** The gifts, beginning with the latest. Without a connection, the list is empty. */
  private readonly gifts = computed(() => {
    // The check of `hasValue` covers loading and failure, because reading the value of a failed
    // resource can throw.
    const invoices = this.paidInvoices.hasValue() ? this.paidInvoices.value() : [];
    // Only the first product of an invoice is compared. Invoices of another account are dropped
    // even if this payer's request returned them, and -1 means that nothing was refunded.
    return invoices.filter(
      ({ invoiceProducts: [product], userAccountId, refundedTimestamp }) =>
        product?.stripeProductId === this.stripeProductId() &&
        userAccountId === this.payerId() &&
        refundedTimestamp === -1,
    );
  });
  /**
   * Relies on the order in which the invoices arrive, which the filter keeps. It is undefined for
   * an empty list, which hides the text.
   */
  protected readonly latest = computed(() => this.gifts()[0]);
  protected readonly total = computed(() => sumAmounts(this.gifts().map(chargedAmount)));
}
