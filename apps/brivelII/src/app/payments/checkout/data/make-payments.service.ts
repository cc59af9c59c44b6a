import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { hasBankPayment, isDeferredInvoice, isPaymentInProgress } from '@common/invoices';
import { wait, withTimeout } from '@common/wait';
import { type DeferredBalance, REQUIRES_ACTION, type UserTeams } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Reply } from '@common/wire/wire';
import { exhaustMap, filter, firstValueFrom, map, type Observable, race, timer } from 'rxjs';
import { PayerInvoicesService } from '../../invoices/data/payer-invoices.service';
import { PassProductUpdateService } from '../../products/data/pass-product-update.service';
import { StripeMkIIService } from './stripe-mk-ii.service';
import { StripeService } from './stripe.service';

export interface PaymentOptions {
  /** The teams that members join with this payment. */
  userTeams?: UserTeams;
  /** The direct debit to pay with. Without it, the saved card is used. */
  goCardlessMandateId?: number;
}

/** The invoices that were paid or deferred. */
export interface PaymentOutcome {
  paymentsMade: Invoice[];
  deferredInvoices: Invoice[];
  deferredBalances: DeferredBalance[];
  /** Whether the list of payments has to be loaded again. */
  needsReload: boolean;
  /** Whether the user has already seen that the payment succeeded. */
  isSuccessShown?: boolean;
}

const emptyOutcome: PaymentOutcome = {
  paymentsMade: [],
  deferredInvoices: [],
  deferredBalances: [],
  needsReload: true,
};

/** After this time, the server should have finished a payment, and cached lists of payments due have expired. */
const SETTLING_TIME_MS = 3500;
/** After this time, a payment fails and is never sent. Payment providers answer sooner. */
const SEND_TIMEOUT_MS = 300_000;
/** If there is no answer after this time, the app also checks whether the invoices have been paid. */
const PAYMENT_CHECK_INTERVAL_MS = 20_000;
/** The time limit for checking whether invoices have been paid, so that nobody waits for long without a connection. */
const PAYMENT_CHECK_TIMEOUT_MS = 30_000;
/** The id of the message which says that nothing was paid. */
const REFUSAL_TOAST_ID = 'payment-refused';

/** Pays invoices, and makes sure that none is paid twice. */
@Service()
export class MakePaymentsService {
  private readonly socket = inject(WebsocketService);
  private readonly alerts = inject(AlertsService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly passes = inject(PassProductUpdateService);
  private readonly cards = inject(StripeMkIIService);
  private readonly account = inject(UserAccountService);
  private readonly stripeKeys = inject(StripeService);
  private readonly toasts = inject(ToastService);

  private readonly invoiceIdsInProgress = new Set<number>();

  /** Pays the invoices. Returns false if nothing was paid, which shows a message. */
  async pay(invoices: Invoice[], options: PaymentOptions = {}): Promise<PaymentOutcome | false> {
    const invoiceIds = invoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
    if (this.refuseIfInProgress(invoiceIds)) return false;

    for (const id of invoiceIds) {
      this.invoiceIdsInProgress.add(id);
    }
    try {
      const isAlreadyPaid = await this.warnIfAlreadyPaid(invoiceIds);
      if (isAlreadyPaid) return emptyOutcome;

      // Offline, the payment isn't kept to be sent later, because the member may pay in cash meanwhile.
      const { offline } = await this.offlineCheck.checkNow();
      if (offline) return false;
      return await this.sendPayment(invoices, options);
    } finally {
      for (const id of invoiceIds) {
        this.invoiceIdsInProgress.delete(id);
      }
    }
  }

  /**
   * Returns true and shows a message if the bank has already accepted a payment for one of the invoices, but the server
   * doesn't know it yet.
   */
  private async warnIfAlreadyPaid(invoiceIds: number[]): Promise<boolean> {
    const queuedRequests = await firstValueFrom(this.socket.persistedQueue);
    const isAlreadyPaid = queuedRequests.some(({ wsSendData: { method, stripeInvoiceIds } }) => {
      if (method !== 'confirmPaidViaClient') return false;
      const paidIds = stripeInvoiceIds as number[];
      return invoiceIds.some((id) => paidIds.includes(id));
    });
    if (isAlreadyPaid) {
      await this.alerts.showMessage(undefined, 'checkout.paidButUnknown');
    }
    return isAlreadyPaid;
  }

  /**
   * Asks the user to confirm the payment, and returns the latest version of the invoices. If the club changes an amount
   * meanwhile, it asks again. Returns false if the user refuses, or if an invoice is no longer due, for example because
   * the other parent has paid it.
   */
  async confirmWithUser(
    shownInvoices: Invoice[],
    askUser: (invoices: Invoice[], shownInvoices: Invoice[]) => Promise<boolean>,
  ): Promise<Invoice[] | false> {
    const invoiceIds = shownInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
    if (this.refuseIfInProgress(invoiceIds)) return false;

    const invoices = await this.getLatestInvoices(shownInvoices);
    if (!invoices) return false;

    const isConfirmed = await askUser(invoices, shownInvoices);
    if (!isConfirmed) return false;

    const latestInvoices = await this.getLatestInvoices(invoices);
    if (!latestInvoices) return false;

    const areAmountsSame = latestInvoices.every(({ amount }, index) => amount === invoices[index]?.amount);
    return areAmountsSame ? latestInvoices : this.confirmWithUser(invoices, askUser);
  }

  /**
   * Returns true and shows a message if one of the invoices is already being paid. Several screens can offer the same
   * payment.
   */
  private refuseIfInProgress(invoiceIds: number[]): boolean {
    const isInProgress = invoiceIds.some((id) => this.invoiceIdsInProgress.has(id));
    if (isInProgress) {
      void this.toasts.presentToast('checkout.underWay');
    }
    return isInProgress;
  }

  /** Returns the latest version of the invoices. If one is no longer due, it shows a message and returns false. */
  private async getLatestInvoices(invoices: Invoice[]): Promise<Invoice[] | false> {
    const dueInvoices = await withTimeout(
      this.payerInvoices.getPaymentsDue(getPayerIds(invoices), true),
      SETTLING_TIME_MS,
    );
    // If the latest version can't be loaded, the payment continues. The server checks it in any case.
    if (!dueInvoices) return invoices;

    const latestInvoices = invoices.flatMap((invoice) => getLatestVersion(invoice, dueInvoices) ?? []);
    const areAllDue = latestInvoices.length === invoices.length;
    if (areAllDue) return latestInvoices;

    this.payerInvoices.refreshInvoices();
    const invoiceIds = new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
    const isBankPaying = dueInvoices.some(
      (dueInvoice) => hasBankPayment(dueInvoice) && invoiceIds.has(dueInvoice.stripeInvoiceId),
    );
    void this.toasts.presentError(REFUSAL_TOAST_ID, isBankPaying ? 'checkout.underWay' : 'checkout.settled');
    return false;
  }

  private async sendPayment(invoices: Invoice[], options: PaymentOptions): Promise<PaymentOutcome | false> {
    void this.toasts.dismiss(REFUSAL_TOAST_ID);
    // The payment belongs to this club, even if the user changes to another one before the answer arrives.
    const { club } = this.account.clubService.getCurrentClub();
    let outcome: PaymentOutcome | false;
    try {
      outcome = await this.requestPayment(invoices, options, club);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason === 'refused') {
        // The club may have withdrawn the invoice while the user was about to pay.
        const latestInvoices = await this.getLatestInvoices(invoices);
        if (!latestInvoices) return false;
      }
      if (error.reason !== 'lost') return this.showRefusal(error);
      outcome = await this.checkAfterLostAnswer(invoices, club);
    }
    this.payerInvoices.refreshInvoices();
    if (outcome) {
      this.passes.bumpPPPBSifPass(outcome.paymentsMade);
    }
    return outcome;
  }

  /** Sends the payment to the server. If the answer gets lost, this ends as soon as the invoices have been paid. */
  private async requestPayment(
    invoices: Invoice[],
    options: PaymentOptions,
    club: string,
  ): Promise<PaymentOutcome | false> {
    const request = {
      stripeInvoiceIds: invoices.map(({ stripeInvoiceId }) => stripeInvoiceId),
      amounts: invoices.map(({ amount }) => amount),
      livemode: this.stripeKeys.checkLiveMode(),
      ...options,
    };
    const reply = this.socket.request('makePayments', request, { club, timeLimit: SEND_TIMEOUT_MS });
    const outcomeWithoutReply = this.watchUntilPaid(invoices, club);
    const result = await firstValueFrom(race(reply, outcomeWithoutReply));
    if ('needsReload' in result) return result;

    const { paymentsMade, responseMessage, deferredInvoices = [], deferredBalances = [] } = result;
    const needsBankConfirmation = responseMessage?.includes(REQUIRES_ACTION);
    if (needsBankConfirmation) return this.completePaymentWithBank(invoices, result);

    const isNothingPaid = !paymentsMade.length && !deferredInvoices.length;
    if (isNothingPaid) return this.showRefusal(new RequestError(responseMessage || 'checkout.tryAgain'));
    return { paymentsMade, deferredInvoices, deferredBalances, needsReload: false };
  }

  /** Lets the user confirm the last of the payments with their bank. All others are complete already. */
  private async completePaymentWithBank(
    invoices: Invoice[],
    reply: Reply<'makePayments'>,
  ): Promise<PaymentOutcome | false> {
    const { paymentsMade, deferredInvoices = [], deferredBalances = [] } = reply;
    const completedPayments = paymentsMade.slice(0, -1);
    const unconfirmedPayment = paymentsMade.at(-1);
    const settledInvoices = [...completedPayments, ...deferredInvoices];
    const settledIds = new Set(settledInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
    const openInvoices = invoices.filter(({ stripeInvoiceId }) => !settledIds.has(stripeInvoiceId));

    let confirmedInvoices: Invoice[] | undefined;
    if (unconfirmedPayment) {
      confirmedInvoices = await this.confirmWithBank(openInvoices, unconfirmedPayment);
    }
    if (!confirmedInvoices && !settledInvoices.length) return false;

    const isAnyInProgress = !!confirmedInvoices?.some(({ paidTimestamp }) => paidTimestamp <= 0);
    return {
      paymentsMade: [...completedPayments, ...(confirmedInvoices ?? [])],
      deferredInvoices,
      deferredBalances,
      needsReload: !confirmedInvoices?.length || isAnyInProgress,
      isSuccessShown: !!confirmedInvoices,
    };
  }

  private async confirmWithBank(
    invoices: Invoice[],
    unconfirmedPayment: Invoice & { stripeCustomerId?: string },
  ): Promise<Invoice[] | undefined> {
    const { stripeConnectedAccountId = 0, stripeCustomerId = '', stripeTransactionId } = unconfirmedPayment;
    try {
      return await this.cards.confirmPaymentIntent(
        invoices,
        stripeConnectedAccountId,
        stripeCustomerId,
        stripeTransactionId,
      );
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.showRefusal(error);
      return undefined;
    }
  }

  /** Emits once all of the invoices have been paid. */
  private watchUntilPaid(invoices: Invoice[], club: string): Observable<PaymentOutcome> {
    const areAllPaid = (settledInvoices?: Invoice[]) => {
      // A payment in progress doesn't count, because the bank may still refuse it.
      const paidInvoices = settledInvoices?.filter(({ inProgress }) => !inProgress);
      return paidInvoices?.length === invoices.length;
    };
    return timer(PAYMENT_CHECK_INTERVAL_MS, PAYMENT_CHECK_INTERVAL_MS).pipe(
      exhaustMap(() => this.findSettledInvoices(invoices, club)),
      filter(areAllPaid),
      map((settledInvoices = []) => createOutcome(settledInvoices)),
    );
  }

  /** Checks whether the invoices were paid after the answer got lost. */
  private async checkAfterLostAnswer(invoices: Invoice[], club: string): Promise<PaymentOutcome | false> {
    await wait(SETTLING_TIME_MS);
    const settledInvoices = await this.findSettledInvoices(invoices, club);
    if (!settledInvoices) {
      await this.alerts.showMessage(undefined, 'checkout.unsure');
      return createOutcome([]);
    }
    if (!settledInvoices.length) {
      await this.alerts.showMessage(undefined, 'checkout.notPaid');
      return false;
    }
    return createOutcome(settledInvoices);
  }

  /**
   * Returns those invoices that are no longer due, because they have been paid or deferred. Returns undefined if the app
   * can't find this out.
   */
  private async findSettledInvoices(invoices: Invoice[], club: string): Promise<Invoice[] | undefined> {
    // The ids are sent as a list, because a list can include a child who has left the club.
    const dueInvoices = await withTimeout(
      this.payerInvoices.getPaymentsDue(getPayerIds(invoices)),
      PAYMENT_CHECK_TIMEOUT_MS,
      false as const,
    );
    // If the user has changed to another club, the list is for that club.
    const isOtherClub = this.account.clubService.getCurrentClub().club !== club;
    if (!dueInvoices || isOtherClub) return undefined;

    const dueInvoicesById = new Map(dueInvoices.map((invoice) => [invoice.stripeInvoiceId, invoice]));
    const isAnyUnknown = invoices.some(
      (invoice) => isOnMonthlyStatement(invoice) && !dueInvoicesById.has(invoice.stripeInvoiceId),
    );
    if (isAnyUnknown) return undefined;

    return invoices.flatMap((invoice) => {
      const dueInvoice = dueInvoicesById.get(invoice.stripeInvoiceId);
      if (dueInvoice) return hasBeenSettled(invoice, dueInvoice) ? dueInvoice : [];
      // Removes the old status, which may say that the payment was deferred.
      return { ...invoice, paidTimestamp: Date.now(), goCardlessStatus: null };
    });
  }

  private showRefusal({ message, reason }: RequestError): false {
    if (reason !== 'signedOut') {
      void this.toasts.presentError(REFUSAL_TOAST_ID, message, 'checkout.error');
    }
    return false;
  }
}

const getPayerIds = (invoices: Invoice[]) => [...new Set(invoices.map(({ userAccountId }) => userAccountId))];

/** Returns the invoice with its latest amount and status, or undefined if it no longer has to be paid. */
function getLatestVersion(invoice: Invoice, dueInvoices: Invoice[]): Invoice | undefined {
  const dueInvoice = dueInvoices.find(({ stripeInvoiceId }) => stripeInvoiceId === invoice.stripeInvoiceId);
  if (!dueInvoice) return isOnMonthlyStatement(invoice) ? invoice : undefined;
  if (hasBankPayment(dueInvoice)) return undefined;

  // The invoice may now be for another membership, or somebody may have deferred it on another device.
  const { amount, invoiceProducts, goCardlessStatus, deferredById } = dueInvoice;
  return { ...invoice, amount, invoiceProducts, goCardlessStatus, deferredById };
}

/** Whether the invoice is part of a monthly payment. Such invoices aren't in the list of payments due. */
const isOnMonthlyStatement = ({ autoPayStatementId = 0 }: Invoice) => autoPayStatementId > 0;

const createOutcome = (settledInvoices: Invoice[]): PaymentOutcome => ({
  ...emptyOutcome,
  paymentsMade: settledInvoices.filter((invoice) => !isDeferredInvoice(invoice)),
  deferredInvoices: settledInvoices.filter(isDeferredInvoice),
});

/** Whether the invoice is being paid, or has been deferred in the meantime. */
function hasBeenSettled(previousInvoice: Invoice, currentInvoice: Invoice): boolean {
  const isNewlyDeferred = isDeferredInvoice(currentInvoice) && !isDeferredInvoice(previousInvoice);
  return isNewlyDeferred || isPaymentInProgress(currentInvoice);
}
