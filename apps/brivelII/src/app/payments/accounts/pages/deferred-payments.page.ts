import { Component, computed, inject, input } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { sumAmounts } from '@common/money';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import { TranslatePipe } from '@ngx-translate/core';

/** Shows the result of a payment: what was paid, what was deferred, and when that will be collected. */
@Component({
  selector: 'app-deferred-payments',
  imports: [ionic, ModalHeadComponent, DateTimePipe, MoneyPipe, TranslatePipe],
  templateUrl: './deferred-payments.page.html',
  styleUrl: './deferred-payments.page.css',
})
export class DeferredPaymentsModalComponent extends ModalScreen<void> {
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);

  readonly paymentsMade = input.required<Invoice[]>();
  readonly deferredBalances = input.required<DeferredBalance[]>();
  readonly deferredInvoices = input.required<Invoice[]>();
  readonly clubsPaymentLimit = input.required<number>();
  readonly clubDueDate = input.required<number>();
  readonly currency = input.required<string>();

  protected readonly totalPaid = computed(() => sumAmounts(this.paymentsMade().map(({ amount }) => amount)));
  /** Whether a direct debit is still being processed, which takes a few days. */
  protected readonly isInProgress = computed(() =>
    this.paymentsMade().some(({ paidTimestamp }) => paidTimestamp <= 0),
  );
  /** The total of all deferred payments, including earlier ones. */
  protected readonly totalOutstanding = computed(() => {
    const balances = this.deferredBalances().map(({ balance }) => balance);
    const amounts = this.deferredInvoices().map(({ amount }) => amount);
    return sumAmounts(balances.length ? balances : amounts);
  });
  /** If the balances are missing, the page still shows the total and the club's limit. */
  protected readonly shownBalances = computed<Partial<DeferredBalance>[]>(() =>
    this.deferredBalances().length ? this.deferredBalances() : [{ balance: this.totalOutstanding() }],
  );

  protected async explainDeferral(event: Event): Promise<void> {
    const heading = this.language.text('deferredPayments.explain.title');
    const message = this.language.text('deferredPayments.explain.text', { days: this.clubDueDate() });
    await this.moreInfo.moreInfo(event, { heading, message });
  }
}
