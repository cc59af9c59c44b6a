import { inject, Injectable } from '@angular/core';
import { GiftAidService } from '@app/fundraising/data/gift-aid.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { isDeferredInvoice, type ReceivingAccounts, receivingAccounts } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { DAY_MS } from '@common/time';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import type { PaymentToConfirm } from '../../checkout/checkout.screens';
import type { PaymentOutcome } from '../../checkout/data/make-payments.service';
import { StripeMkIIService } from '../../checkout/data/stripe-mk-ii.service';
import { ClubInvoicesService } from '../../invoices/data/club-invoices.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import { getSellableIds } from '../../products/data/ordered-options';
import { deferredPayments } from '../accounts.screens';

/** Tells users what they are about to pay, and shows the result after the payment. */
@Injectable({ providedIn: 'root' })
export class PaymentMessagesService {
  private readonly account = inject(UserAccountService);
  private readonly cards = inject(StripeMkIIService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly giftAid = inject(GiftAidService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly products = inject(ClubProductsService);
  private readonly toasts = inject(ToastService);

  /**
   * Returns the amount and the notes that the user should read before they pay, for example that the amount has changed
   * or that a part is deferred. Returns false if these can't be loaded, which shows a message.
   */
  async describePayment(
    invoices: readonly Invoice[],
    shown: readonly Invoice[],
    way: keyof ReceivingAccounts,
  ): Promise<Omit<PaymentToConfirm, 'invoiceNames'> | false> {
    const [now, before] = [invoices, shown].map((list) => sumAmounts(list.map(({ amount }) => amount)));
    const changed =
      now === before
        ? ''
        : this.language.text('payments.stripeService.changed', {
            before: this.formatAmount(before ?? 0),
          });
    const putOff = await this.describeDeferral(invoices, way);
    if (!putOff) return false;

    const amount = this.formatAmount(sumAmounts([now ?? 0, putOff.more]));
    const yes = `payments.stripeService.${putOff.isAll ? 'putOffAll' : 'pay'}`;
    return { amount, buttonTextKey: yes, remarks: [changed, putOff.remark].filter(Boolean) };
  }

  /**
   * Finds out which part of the payment is deferred. Members can defer payments up to the club's limit. When they reach
   * it, everything that they owe to the same account is collected at once. `more` is what is collected in addition, or
   * a negative amount for what is deferred.
   */
  private async describeDeferral(
    invoices: readonly Invoice[],
    way: keyof ReceivingAccounts,
  ): Promise<{ remark: string; more: number; isAll?: boolean } | false> {
    const nothing = { remark: '', more: 0 };
    const { deferredPaymentLimit = 0, deferredPaymentDays = 0 } = this.clubs.getCurrentClub();
    // An administrator who views the app as this member can't defer payments for them.
    if (
      deferredPaymentLimit <= 0 ||
      this.account.isAdministratorAsMember ||
      invoices.every(isDeferredInvoice)
    )
      return nothing;

    const products = await this.products.getProducts(-1, false, true);
    if (!products) return false;

    const ids = new Set(products.flatMap((one) => (one.canDefer ? getSellableIds(one) : [])));
    const waiting = invoices.filter(
      (one) => !isDeferredInvoice(one) && one.invoiceProducts.every((line) => ids.has(line.stripeProductId)),
    );
    if (!waiting.length) return nothing;

    const balances = await this.invoices.getDeferredBalances([this.account.getCurrentUser().userAccountId]);
    if (!balances) return false;

    // A payment that the other parent has deferred is part of their balance.
    const isOwn = (one: Invoice) =>
      isDeferredInvoice(one) && one.deferredById === this.account.getCurrentUser().userAccountId;
    const [all, again, now] = [
      balances.map(({ balance }) => balance),
      invoices.filter(isOwn).map(({ amount }) => amount),
      waiting.map(({ amount }) => amount),
    ].map(sumAmounts) as [number, number, number];
    const before = sumAmounts([all, -again]);
    const limit = this.formatAmount(deferredPaymentLimit);
    if (sumAmounts([before, now]) >= deferredPaymentLimit) {
      const club = this.clubs.getCurrentClub();
      const accounts = new Set(invoices.map((one) => receivingAccounts(one, club)[way]));
      const along = balances.filter((one) => accounts.has(one.accounts[way])).map(({ balance }) => balance);
      const more = sumAmounts([...along, -again]);
      if (more <= 0) return nothing;
      const amount = this.formatAmount(more);
      const remark = this.language.text('payments.stripeService.takenWith', { amount, limit });
      return { remark, more };
    }

    const days = [Date.now() + deferredPaymentDays * DAY_MS, ...balances.map((one) => one.deferredDueDate)];
    const day = Math.min(...days.filter((time) => time > 0));
    const isAll = waiting.length === invoices.length;
    const remark = this.language.text('payments.stripeService.putOff', {
      part: isAll ? 'all' : this.formatAmount(now),
      limit,
      day: deferredPaymentDays > 0 ? this.dates.toFormat(day, 'd MMM') : 'none',
    });
    return { remark, more: isAll ? 0 : -now, isAll };
  }

  private formatAmount(amount: number): string {
    return this.money.format(amount, this.clubs.getCurrentClub().currency);
  }

  /** Shows that a payment succeeded, and what was deferred. */
  async showPaymentResult(
    outcome: PaymentOutcome | false,
    needsReload: boolean,
  ): Promise<PaymentOutcome | false> {
    if (!outcome) return false;
    const { paymentsMade, deferredInvoices, deferredBalances, isSuccessShown } = outcome;
    if (deferredInvoices.length) {
      await this.payDeferredModal(deferredBalances, deferredInvoices, paymentsMade);
    } else if (paymentsMade.length && !isSuccessShown) {
      await this.showPaymentSuccess(paymentsMade);
    }
    await this.giftAid.offer(paymentsMade);
    return { ...outcome, needsReload: needsReload || outcome.needsReload };
  }

  /** Shows that the payment succeeded. Direct debits take a few days. */
  private async showPaymentSuccess(invoices: Invoice[]): Promise<void> {
    const amount = this.formatAmount(sumAmounts(invoices.map((invoice) => invoice.amount)));
    if (invoices.some(({ paidTimestamp }) => paidTimestamp <= 0)) {
      return this.cards.paymentDone(this.language.text('payments.stripeService.onItsWay', { amount }));
    }
    await this.cards.paymentDone();
    void this.toasts.presentToast(this.language.text('payments.stripeService.paid', { amount }));
  }

  /** Shows which payments were deferred, and when they will be collected. */
  async payDeferredModal(
    balances: DeferredBalance[],
    deferredInvoices: Invoice[],
    paymentsMade: Invoice[],
  ): Promise<void> {
    const { deferredPaymentLimit, deferredPaymentDays, currency } = this.clubs.getCurrentClub();
    const limits = { clubsPaymentLimit: deferredPaymentLimit ?? 0, clubDueDate: deferredPaymentDays ?? 0 };
    await this.modals.open(
      deferredPayments,
      { paymentsMade, deferredBalances: balances, deferredInvoices, ...limits, currency },
      { cssClass: 'setDeferLimitsModal' },
    );
  }
}
