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

export interface ChosenPayment {
  /** The teams that members join with it. */
  userTeams?: UserTeams;
  /** From a bank account, else from the card. */
  goCardlessMandateId?: number;
}

/** What was paid or put off. */
export interface PaymentOutcome {
  paymentsMade: Invoice[];
  deferredInvoices: Invoice[];
  deferredBalances: DeferredBalance[];
  /** Only the server knows how the payments stand now. */
  needsReload: boolean;
  /** The person saw already that it went well. */
  isCelebrated?: boolean;
}

const nothingNew: PaymentOutcome = {
  paymentsMade: [],
  deferredInvoices: [],
  deferredBalances: [],
  needsReload: true,
};

/** Answers about what is due are shared for less than this, and the server may still be at it. */
const settling = 3500;
/** What hasn't left by then never does. Providers answer sooner. */
const limit = 300_000;
/** After this the answer may have got lost though the connection stands, so the app looks what became of it, too. */
const doubt = 20_000;
/** Without a connection nobody can tell, and the person shouldn't wait for it. */
const patience = 30_000;
/** The message that nothing was paid. */
const refusal = 'payment-refused';

/** Pays invoices, once. */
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

  private readonly underWay = new Set<number>();

  /** False when nothing was paid, which the person was told. */
  async pay(invoices: Invoice[], way: ChosenPayment = {}): Promise<PaymentOutcome | false> {
    const ids = invoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
    if (this.isBeingPaid(ids)) return false;
    for (const id of ids) {
      this.underWay.add(id);
    }
    try {
      if (await this.isAgreed(ids)) return nothingNew;
      // Whoever agreed just when the network went may pay in cash instead.
      return !(await this.offlineCheck.checkNow()).offline && (await this.payOnce(invoices, way));
    } finally {
      for (const id of ids) {
        this.underWay.delete(id);
      }
    }
  }

  /**
   * With what each asks now, once the person has agreed to that: the club may change it while they look for their card.
   * False when they didn't, or when one isn't due any more, since the other parent has paid it, which they are told.
   */
  async agreed(
    shown: Invoice[],
    ask: (invoices: Invoice[], shown: Invoice[]) => Promise<boolean>,
  ): Promise<Invoice[] | false> {
    if (this.isBeingPaid(shown.map(({ stripeInvoiceId }) => stripeInvoiceId))) return false;

    const invoices = await this.asItIs(shown);
    if (!invoices || !(await ask(invoices, shown))) return false;

    const now = await this.asItIs(invoices);
    const isSame = now && now.every(({ amount }, at) => amount === invoices[at]?.amount);
    return isSame ? now : now && this.agreed(invoices, ask);
  }

  /** Two screens may offer the same payment, and so may the button that pays all. */
  private isBeingPaid(ids: number[]): boolean {
    const isBeingPaid = ids.some((id) => this.underWay.has(id));
    if (isBeingPaid) {
      void this.toasts.presentToast('checkout.underWay');
    }
    return isBeingPaid;
  }

  private async asItIs(invoices: Invoice[]): Promise<Invoice[] | false> {
    const payers = [...new Set(invoices.map(({ userAccountId }) => userAccountId))];
    const due = await withTimeout(this.invoices.getPaymentsDue(payers, true), settling);
    // Then the server says what it thinks of it.
    if (!due) return invoices;

    const latest = invoices.flatMap((invoice) => {
      const now = due.find(({ stripeInvoiceId }) => stripeInvoiceId === invoice.stripeInvoiceId);
      if (!now && isMonthly(invoice)) return invoice;
      if (!now || hasBankPayment(now)) return [];
      // It may be another membership by now, and what was put off elsewhere is paid at once.
      const { amount, invoiceProducts, goCardlessStatus, deferredById } = now;
      return { ...invoice, amount, invoiceProducts, goCardlessStatus, deferredById };
    });
    if (latest.length === invoices.length) return latest;

    this.invoices.invoicesChanged();
    const isOnItsWay = due.some(
      (now) => hasBankPayment(now) && invoices.some((one) => one.stripeInvoiceId === now.stripeInvoiceId),
    );
    void this.toasts.presentRefusal(refusal, isOnItsWay ? 'checkout.underWay' : 'checkout.settled');
    return false;
  }

  private async payOnce(invoices: Invoice[], way: ChosenPayment): Promise<PaymentOutcome | false> {
    void this.toasts.dismiss(refusal);
    const { club } = this.account.clubService.getCurrentClub();
    const stripeInvoiceIds = invoices.map(({ stripeInvoiceId }) => stripeInvoiceId);
    const amounts = invoices.map(({ amount }) => amount);
    const livemode = this.stripeKeys.checkLiveMode();
    const request = { stripeInvoiceIds, amounts, livemode, ...way };
    let outcome: PaymentOutcome | false;
    try {
      // Who changes to another club meanwhile has paid all the same.
      const answer = this.wss.request('makePayments', request, { club, timeLimit: limit });
      const first = await firstValueFrom(race(answer, this.seenPaid(invoices, club)));
      outcome = 'needsReload' in first ? first : await this.finish(invoices, first);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      // The club may have taken it back while the person was about to pay.
      if (error.reason === 'refused' && !(await this.asItIs(invoices))) return false;
      if (error.reason !== 'lost') return this.refused(error);
      outcome = await this.lookUp(invoices, club);
    }
    this.invoices.invoicesChanged();
    if (outcome) {
      this.passes.bumpPPPBSifPass(outcome.paymentsMade);
    }
    return outcome;
  }

  /** The bank has paid one of these already, and the device is still about to tell the server. */
  private async isAgreed(ids: number[]): Promise<boolean> {
    const kept = await firstValueFrom(this.wss.persistedQueue);
    const isAgreed = kept.some(
      ({ wsSendData: { method, stripeInvoiceIds } }) =>
        method === 'confirmPaidViaClient' && ids.some((id) => (stripeInvoiceIds as number[]).includes(id)),
    );
    if (isAgreed) {
      await this.alerts.tell(undefined, 'checkout.paidButUnknown');
    }
    return isAgreed;
  }

  private async finish(invoices: Invoice[], answer: Reply<'makePayments'>): Promise<PaymentOutcome | false> {
    const { paymentsMade, responseMessage, deferredInvoices = [], deferredBalances = [] } = answer;
    const deferred = { deferredInvoices, deferredBalances };
    if (!responseMessage?.includes(REQUIRES_ACTION)) {
      // An answer isn't a payment yet.
      if (!paymentsMade.length && !deferredInvoices.length) {
        return this.refused(new RequestError(responseMessage || 'checkout.tryAgain'));
      }
      return { paymentsMade, ...deferred, needsReload: false };
    }

    const waiting = paymentsMade.at(-1);
    const done = paymentsMade.slice(0, -1);
    const settled = new Set([...done, ...deferredInvoices].map(({ stripeInvoiceId }) => stripeInvoiceId));
    const open = invoices.filter(({ stripeInvoiceId }) => !settled.has(stripeInvoiceId));
    const confirmed = waiting && (await this.confirm(open, waiting));
    if (!confirmed && !done.length && !deferredInvoices.length) return false;
    return {
      paymentsMade: [...done, ...(confirmed || [])],
      ...deferred,
      needsReload: !confirmed?.length || confirmed.some(({ paidTimestamp }) => paidTimestamp <= 0),
      isCelebrated: !!confirmed,
    };
  }

  private async confirm(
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
      this.refused(error);
      return undefined;
    }
  }

  /** Once all of it was taken. */
  private seenPaid(invoices: Invoice[], club: string): Observable<PaymentOutcome> {
    return timer(doubt, doubt).pipe(
      exhaustMap(() => this.takenOf(invoices, club)),
      // What is still being paid may yet be refused.
      filter((taken) => taken?.filter(({ inProgress }) => !inProgress).length === invoices.length),
      map((taken = []) => outcomeOf(taken)),
    );
  }

  /** Nobody heard what became of it. */
  private async lookUp(invoices: Invoice[], club: string): Promise<PaymentOutcome | false> {
    await wait(settling);
    const taken = await this.takenOf(invoices, club);
    if (!taken) {
      await this.alerts.tell(undefined, 'checkout.unsure');
    } else if (!taken.length) {
      await this.alerts.tell(undefined, 'checkout.notPaid');
    }
    return !taken || taken.length ? outcomeOf(taken ?? []) : false;
  }

  /** What isn't due any more was paid. Undefined when nobody can tell. */
  private async takenOf(invoices: Invoice[], club: string): Promise<Invoice[] | undefined> {
    const payers = [...new Set(invoices.map(({ userAccountId }) => userAccountId))];
    // As a list, which may name a child who has left the club.
    const list = await withTimeout(this.invoices.getPaymentsDue(payers), patience, false as const);
    // Another club has another one.
    if (!list || this.account.clubService.getCurrentClub().club !== club) return undefined;

    const due = new Map(list.map((invoice) => [invoice.stripeInvoiceId, invoice]));
    if (invoices.some((one) => isMonthly(one) && !due.has(one.stripeInvoiceId))) return undefined;
    return invoices.flatMap((invoice) => {
      const now = due.get(invoice.stripeInvoiceId);
      // It may have been put off before.
      const paid = { ...invoice, paidTimestamp: Date.now(), goCardlessStatus: null };
      return isTaken(invoice, now) ? (now ?? paid) : [];
    });
  }

  private refused({ message, reason }: RequestError): false {
    if (reason !== 'signedOut') {
      void this.toasts.presentRefusal(refusal, message, 'checkout.error');
    }
    return false;
  }
}

/** What only a monthly payment takes is in no list of what is due. */
const isMonthly = ({ autoPayStatementId = 0 }: Invoice) => autoPayStatementId > 0;

const outcomeOf = (taken: Invoice[]): PaymentOutcome => ({
  ...nothingNew,
  paymentsMade: taken.filter((one) => !isDeferredInvoice(one)),
  deferredInvoices: taken.filter(isDeferredInvoice),
});

/** Gone from what is due, on its way, or put off. */
function isTaken(before: Invoice, now?: Invoice): boolean {
  return !now || isPaymentInProgress(now) || (isDeferredInvoice(now) && !isDeferredInvoice(before));
}
