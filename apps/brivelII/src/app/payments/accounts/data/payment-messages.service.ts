import { inject, Service } from '@angular/core';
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
import { GiftAidService } from './gift-aid.service';

interface Deferral {
  /** A text about the deferred payments, for the user. */
  remark: string;
  /** The amount that is collected in addition to this payment. It is negative if a part of this payment is deferred. */
  extraAmount: number;
  isWholePayment?: boolean;
}

interface DeferralLimits {
  deferredPaymentLimit: number;
  deferredPaymentDays: number;
}

const noDeferral: Deferral = { remark: '', extraAmount: 0 };

/** Tells users what they are about to pay, and shows the result after the payment. */
@Service()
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
    previousInvoices: readonly Invoice[],
    accountField: keyof ReceivingAccounts,
  ): Promise<Omit<PaymentToConfirm, 'invoiceNames'> | false> {
    const total = sumInvoices(invoices);
    const changeRemark = this.describeChangedTotal(total, sumInvoices(previousInvoices));
    const deferral = await this.describeDeferral(invoices, accountField);
    if (!deferral) return false;

    return {
      amount: this.formatAmount(sumAmounts([total, deferral.extraAmount])),
      buttonTextKey: `payments.stripeService.${deferral.isWholePayment ? 'putOffAll' : 'pay'}`,
      remarks: [changeRemark, deferral.remark].filter(Boolean),
    };
  }

  private describeChangedTotal(total: number, previousTotal: number): string {
    if (total === previousTotal) return '';
    const before = this.formatAmount(previousTotal);
    return this.language.text('payments.stripeService.changed', { before });
  }

  /**
   * Finds out which part of the payment is deferred. Members can defer payments up to the club's limit. When they reach
   * it, everything that they owe to the same account is collected at once. Returns false if the request fails.
   */
  private async describeDeferral(
    invoices: readonly Invoice[],
    accountField: keyof ReceivingAccounts,
  ): Promise<Deferral | false> {
    const { deferredPaymentLimit = 0, deferredPaymentDays = 0 } = this.clubs.getCurrentClub();
    // An administrator who views the app as this member can't defer payments for them.
    const canDefer = deferredPaymentLimit > 0 && !this.account.isAdministratorAsMember;
    if (!canDefer || invoices.every(isDeferredInvoice)) return noDeferral;

    const deferrableInvoices = await this.findDeferrableInvoices(invoices);
    if (!deferrableInvoices) return false;
    if (!deferrableInvoices.length) return noDeferral;

    const { userAccountId } = this.account.getCurrentUser();
    const balances = await this.invoices.getDeferredBalances([userAccountId]);
    if (!balances) return false;

    const previousBalance = sumAmounts([
      sumAmounts(balances.map(({ balance }) => balance)),
      -this.sumAlreadyDeferred(invoices),
    ]);
    const newBalance = sumAmounts([previousBalance, sumInvoices(deferrableInvoices)]);
    const isLimitReached = newBalance >= deferredPaymentLimit;
    if (isLimitReached) {
      return this.describeCollection(invoices, balances, accountField, deferredPaymentLimit);
    }
    const limits = { deferredPaymentLimit, deferredPaymentDays };
    return this.describeNewDeferral(invoices, deferrableInvoices, balances, limits);
  }

  /** Returns the invoices that can be deferred now, or false if the products can't be loaded. */
  private async findDeferrableInvoices(invoices: readonly Invoice[]): Promise<Invoice[] | false> {
    const allSeasons = -1;
    const products = await this.products.getCachedProducts(allSeasons);
    if (!products) return false;

    const deferrableProducts = products.filter(({ canDefer }) => canDefer);
    const deferrableIds = new Set(deferrableProducts.flatMap((product) => getSellableIds(product)));
    return invoices.filter((invoice) => {
      const areAllDeferrable = invoice.invoiceProducts.every((product) =>
        deferrableIds.has(product.stripeProductId),
      );
      return areAllDeferrable && !isDeferredInvoice(invoice);
    });
  }

  /** Adds up the invoices that are part of the user's balance. Those that the other parent has deferred aren't. */
  private sumAlreadyDeferred(invoices: readonly Invoice[]): number {
    const { userAccountId } = this.account.getCurrentUser();
    const ownInvoices = invoices.filter(
      (invoice) => isDeferredInvoice(invoice) && invoice.deferredById === userAccountId,
    );
    return sumInvoices(ownInvoices);
  }

  /** Says that earlier deferred payments are collected together with this payment. */
  private describeCollection(
    invoices: readonly Invoice[],
    balances: DeferredBalance[],
    accountField: keyof ReceivingAccounts,
    limit: number,
  ): Deferral {
    const club = this.clubs.getCurrentClub();
    const accountIds = new Set(invoices.map((invoice) => receivingAccounts(invoice, club)[accountField]));
    const collectedBalances = balances.filter(({ accounts }) => accountIds.has(accounts[accountField]));
    const extraAmount = sumAmounts([
      ...collectedBalances.map(({ balance }) => balance),
      -this.sumAlreadyDeferred(invoices),
    ]);
    if (extraAmount <= 0) return noDeferral;

    const remark = this.language.text('payments.stripeService.takenWith', {
      amount: this.formatAmount(extraAmount),
      limit: this.formatAmount(limit),
    });
    return { remark, extraAmount };
  }

  /** Says which part of the payment is deferred, and when it will be collected. */
  private describeNewDeferral(
    invoices: readonly Invoice[],
    deferrableInvoices: Invoice[],
    balances: DeferredBalance[],
    { deferredPaymentLimit, deferredPaymentDays }: DeferralLimits,
  ): Deferral {
    const deferredAmount = sumInvoices(deferrableInvoices);
    const isWholePayment = deferrableInvoices.length === invoices.length;
    const lastDay = Date.now() + deferredPaymentDays * DAY_MS;
    const dueDates = [lastDay, ...balances.map(({ deferredDueDate }) => deferredDueDate)];
    const collectionDay = Math.min(...dueDates.filter((date) => date > 0));
    const remark = this.language.text('payments.stripeService.putOff', {
      part: isWholePayment ? 'all' : this.formatAmount(deferredAmount),
      limit: this.formatAmount(deferredPaymentLimit),
      day: deferredPaymentDays > 0 ? this.dates.toFormat(collectionDay, 'd MMM') : 'none',
    });
    return { remark, extraAmount: isWholePayment ? 0 : -deferredAmount, isWholePayment };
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
    await this.giftAid.offerGiftAid(paymentsMade);
    return { ...outcome, needsReload: needsReload || outcome.needsReload };
  }

  /** Shows that the payment succeeded, or that it is on its way. Direct debits take a few days. */
  private async showPaymentSuccess(invoices: Invoice[]): Promise<void> {
    const amount = this.formatAmount(sumInvoices(invoices));
    const isInProgress = invoices.some(({ paidTimestamp }) => paidTimestamp <= 0);
    if (isInProgress) {
      await this.cards.paymentDone(this.language.text('payments.stripeService.onItsWay', { amount }));
      return;
    }
    await this.cards.paymentDone();
    void this.toasts.presentToast(this.language.text('payments.stripeService.paid', { amount }));
  }

  /** Shows which payments were deferred, and when they will be collected. */
  async payDeferredModal(
    deferredBalances: DeferredBalance[],
    deferredInvoices: Invoice[],
    paymentsMade: Invoice[],
  ): Promise<void> {
    const { deferredPaymentLimit = 0, deferredPaymentDays = 0, currency } = this.clubs.getCurrentClub();
    const inputs = {
      paymentsMade,
      deferredBalances,
      deferredInvoices,
      clubsPaymentLimit: deferredPaymentLimit,
      clubDueDate: deferredPaymentDays,
      currency,
    };
    await this.modals.open(deferredPayments, inputs, { cssClass: 'setDeferLimitsModal' });
  }
}

const sumInvoices = (invoices: readonly Invoice[]) => sumAmounts(invoices.map(({ amount }) => amount));
