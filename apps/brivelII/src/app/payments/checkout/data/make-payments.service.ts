import { inject, Injectable } from '@angular/core';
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
import { ClubInvoicesService } from '../../invoices/data/club-invoices.service';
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
@Injectable({ providedIn: 'root' })
export class MakePaymentsService {
  private readonly wss = inject(WebsocketService);
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly passes = inject(PassProductUpdateService);
  private readonly cards = inject(StripeMkIIService);
  private readonly account = inject(UserAccountService);
  private readonly stripeKeys = inject(StripeService);
  private readonly toasts = inject(ToastService);

  private readonly invoiceIdsInProgress = new Set<number>();

  /** Pays the invoices. Returns false if nothing was paid, which shows a message. */
  async pay(invoices: Invoice[], way: PaymentOptions = {}): Promise<PaymentOutcome | false> {
    const ids = invoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
    if (this.refuseIfInProgress(ids)) return false;
    for (const id of ids) {
      this.invoiceIdsInProgress.add(id);
    }
    try {
      if (await this.warnIfAlreadyPaid(ids)) return emptyOutcome;
      // Offline, the payment isn't kept to be sent later, because the member may pay in cash meanwhile.
      return !(await this.offlineCheck.checkNow()).offline && (await this.sendPayment(invoices, way));
    } finally {
      for (const id of ids) {
        this.invoiceIdsInProgress.delete(id);
      }
    }
  }

  /**
   * Asks the user to confirm the payment, and returns the latest version of the invoices. If the club changes an amount
   * meanwhile, it asks again. Returns false if the user refuses, or if an invoice is no longer due, for example because
   * the other parent has paid it.
   */
  async confirmWithUser(
    shown: Invoice[],
    ask: (invoices: Invoice[], shown: Invoice[]) => Promise<boolean>,
  ): Promise<Invoice[] | false> {
    if (this.refuseIfInProgress(shown.map(({ stripeInvoiceId }) => stripeInvoiceId))) return false;

    const invoices = await this.getLatestInvoices(shown);
    if (!invoices || !(await ask(invoices, shown))) return false;

    const now = await this.getLatestInvoices(invoices);
    const isSame = now && now.every(({ amount }, at) => amount === invoices[at]?.amount);
    return isSame ? now : now && this.confirmWithUser(invoices, ask);
  }

  /**
   * Returns true and shows a message if one of the invoices is already being paid. Several screens can offer the same
   * payment.
   */
  private refuseIfInProgress(ids: number[]): boolean {
    const isBeingPaid = ids.some((id) => this.invoiceIdsInProgress.has(id));
    if (isBeingPaid) {
      void this.toasts.presentToast('checkout.underWay');
    }
    return isBeingPaid;
  }

  private async getLatestInvoices(invoices: Invoice[]): Promise<Invoice[] | false> {
    const payers = [...new Set(invoices.map(({ userAccountId }) => userAccountId))];
    const due = await withTimeout(this.invoices.getPaymentsDue(payers, true), SETTLING_TIME_MS);
    // If the latest version can't be loaded, the payment continues. The server checks it in any case.
    if (!due) return invoices;

    const latest = invoices.flatMap((invoice) => {
      const now = due.find(({ stripeInvoiceId }) => stripeInvoiceId === invoice.stripeInvoiceId);
      if (!now && isOnMonthlyStatement(invoice)) return invoice;
      if (!now || hasBankPayment(now)) return [];
      // The invoice may now be for another membership, or somebody may have deferred it on another device.
      const { amount, invoiceProducts, goCardlessStatus, deferredById } = now;
      return { ...invoice, amount, invoiceProducts, goCardlessStatus, deferredById };
    });
    if (latest.length === invoices.length) return latest;

    this.invoices.refreshInvoices();
    const isOnItsWay = due.some(
      (now) => hasBankPayment(now) && invoices.some((one) => one.stripeInvoiceId === now.stripeInvoiceId),
    );
    void this.toasts.presentError(REFUSAL_TOAST_ID, isOnItsWay ? 'checkout.underWay' : 'checkout.settled');
    return false;
  }

  private async sendPayment(invoices: Invoice[], way: PaymentOptions): Promise<PaymentOutcome | false> {
    void this.toasts.dismiss(REFUSAL_TOAST_ID);
    const { club } = this.account.clubService.getCurrentClub();
    const stripeInvoiceIds = invoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
    const amounts = invoices.map(({ amount }) => amount);
    const livemode = this.stripeKeys.checkLiveMode();
    const request = { stripeInvoiceIds, amounts, livemode, ...way };
    let outcome: PaymentOutcome | false;
    try {
      // The payment belongs to this club, even if the user changes to another one before the answer arrives.
      const answer = this.wss.request('makePayments', request, { club, timeLimit: SEND_TIMEOUT_MS });
      const first = await firstValueFrom(race(answer, this.watchUntilPaid(invoices, club)));
      outcome = 'needsReload' in first ? first : await this.completePayment(invoices, first);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      // The club may have withdrawn the invoice while the user was about to pay.
      if (error.reason === 'refused' && !(await this.getLatestInvoices(invoices))) return false;
      if (error.reason !== 'lost') return this.showRefusal(error);
      outcome = await this.checkAfterLostAnswer(invoices, club);
    }
    this.invoices.refreshInvoices();
    if (outcome) {
      this.passes.bumpPPPBSifPass(outcome.paymentsMade);
    }
    return outcome;
  }

  /**
   * Returns true and shows a message if the bank has already accepted a payment for one of the invoices, but the server
   * doesn't know it yet.
   */
  private async warnIfAlreadyPaid(ids: number[]): Promise<boolean> {
    const kept = await firstValueFrom(this.wss.persistedQueue);
    const isAgreed = kept.some(
      ({ wsSendData: { method, stripeInvoiceIds } }) =>
        method === 'confirmPaidViaClient' && ids.some((id) => (stripeInvoiceIds as number[]).includes(id)),
    );
    if (isAgreed) {
      await this.alerts.showMessage(undefined, 'checkout.paidButUnknown');
    }
    return isAgreed;
  }

  private async completePayment(
    invoices: Invoice[],
    answer: Reply<'makePayments'>,
  ): Promise<PaymentOutcome | false> {
    const { paymentsMade, responseMessage, deferredInvoices = [], deferredBalances = [] } = answer;
    const deferred = { deferredInvoices, deferredBalances };
    if (!responseMessage?.includes(REQUIRES_ACTION)) {
      // The server has answered, but nothing was paid.
      if (!paymentsMade.length && !deferredInvoices.length) {
        return this.showRefusal(new RequestError(responseMessage || 'checkout.tryAgain'));
      }
      return { paymentsMade, ...deferred, needsReload: false };
    }

    const waiting = paymentsMade.at(-1);
    const done = paymentsMade.slice(0, -1);
    const settled = new Set([...done, ...deferredInvoices].map(({ stripeInvoiceId }) => stripeInvoiceId));
    const open = invoices.filter(({ stripeInvoiceId }) => !settled.has(stripeInvoiceId));
    const confirmed = waiting && (await this.confirmWithBank(open, waiting));
    if (!confirmed && !done.length && !deferredInvoices.length) return false;
    return {
      paymentsMade: [...done, ...(confirmed || [])],
      ...deferred,
      needsReload: !confirmed?.length || confirmed.some(({ paidTimestamp }) => paidTimestamp <= 0),
      isSuccessShown: !!confirmed,
    };
  }

  private async confirmWithBank(
    invoices: Invoice[],
    waiting: Invoice & { stripeCustomerId?: string },
  ): Promise<Invoice[] | undefined> {
    const { stripeConnectedAccountId = 0, stripeCustomerId = '', stripeTransactionId } = waiting;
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
    return timer(PAYMENT_CHECK_INTERVAL_MS, PAYMENT_CHECK_INTERVAL_MS).pipe(
      exhaustMap(() => this.findSettledInvoices(invoices, club)),
      // A payment in progress doesn't count, because the bank may still refuse it.
      filter((taken) => taken?.filter(({ inProgress }) => !inProgress).length === invoices.length),
      map((taken = []) => createOutcome(taken)),
    );
  }

  /** Checks whether the invoices were paid after the answer got lost. */
  private async checkAfterLostAnswer(invoices: Invoice[], club: string): Promise<PaymentOutcome | false> {
    await wait(SETTLING_TIME_MS);
    const taken = await this.findSettledInvoices(invoices, club);
    if (!taken) {
      await this.alerts.showMessage(undefined, 'checkout.unsure');
    } else if (!taken.length) {
      await this.alerts.showMessage(undefined, 'checkout.notPaid');
    }
    return !taken || taken.length ? createOutcome(taken ?? []) : false;
  }

  /**
   * Returns those invoices that are no longer due, because they have been paid. Returns undefined if that can't be
   * found out.
   */
  private async findSettledInvoices(invoices: Invoice[], club: string): Promise<Invoice[] | undefined> {
    const payers = [...new Set(invoices.map(({ userAccountId }) => userAccountId))];
    // The ids are sent as a list, because a list can include a child who has left the club.
    const list = await withTimeout(
      this.invoices.getPaymentsDue(payers),
      PAYMENT_CHECK_TIMEOUT_MS,
      false as const,
    );
    // If the user has changed to another club, the list is for that club.
    if (!list || this.account.clubService.getCurrentClub().club !== club) return undefined;

    const due = new Map(list.map((invoice) => [invoice.stripeInvoiceId, invoice]));
    if (invoices.some((one) => isOnMonthlyStatement(one) && !due.has(one.stripeInvoiceId))) return undefined;
    return invoices.flatMap((invoice) => {
      const now = due.get(invoice.stripeInvoiceId);
      // Removes the old status, which may say that the payment was deferred.
      const paid = { ...invoice, paidTimestamp: Date.now(), goCardlessStatus: null };
      return isNoLongerDue(invoice, now) ? (now ?? paid) : [];
    });
  }

  private showRefusal({ message, reason }: RequestError): false {
    if (reason !== 'signedOut') {
      void this.toasts.presentError(REFUSAL_TOAST_ID, message, 'checkout.error');
    }
    return false;
  }
}

/** Whether the invoice is part of a monthly payment. Such invoices aren't in the list of payments due. */
const isOnMonthlyStatement = ({ autoPayStatementId = 0 }: Invoice) => autoPayStatementId > 0;

const createOutcome = (taken: Invoice[]): PaymentOutcome => ({
  ...emptyOutcome,
  paymentsMade: taken.filter((one) => !isDeferredInvoice(one)),
  deferredInvoices: taken.filter(isDeferredInvoice),
});

/** Whether the invoice is no longer due: it was paid, is being paid, or has been deferred. */
function isNoLongerDue(before: Invoice, now?: Invoice): boolean {
  return !now || isPaymentInProgress(now) || (isDeferredInvoice(now) && !isDeferredInvoice(before));
}
