import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { CardBillingDetails } from '@common/card-provider';
import { wait } from '@common/wait';
import {
  type PaymentIntentInfo,
  REQUIRES_ACTION,
  type SetupIntentInfo,
  type StripeCustomer,
} from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Paying } from '../checkout.screens';
import { type CardOutcome, CardProviderService } from './card-provider.service';
import { StripeService } from './stripe.service';

const successLasts = 2500;
/** So often a person may ask the provider again. */
const mostRetries = 10;
/** After that the device goes on telling by itself. */
const patience = 20_000;

/** Saves cards and pays with them, with the bank's question to the card's owner where one is needed. */
@Injectable({ providedIn: 'root' })
export class StripeMkIIService {
  private readonly wss = inject(WebsocketService);
  private readonly alerts = inject(AlertsService);
  private readonly analytics = inject(AnalyticsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly provider = inject(CardProviderService);
  private readonly account = inject(UserAccountService);
  private readonly stripeKeys = inject(StripeService);
  private readonly toasts = inject(ToastService);

  /** Begins to save a card. Fails when the server refuses. */
  createSetupIntent(): Promise<SetupIntentInfo> {
    return this.wss.request('createSetupIntentMkII', { livemode: this.livemode, ...sent() });
  }

  /** Asks for a card and saves it at the provider. */
  async createPaymentFlow(
    clientSecret: string,
    billing: CardBillingDetails,
    paying?: Paying,
  ): Promise<'saved' | 'canceled' | false> {
    const { publishableKey } = this.stripeKeys.getKeys();
    const { status } = await this.provider.saveCard(publishableKey, clientSecret, billing, paying);
    if (status === 'unknown') return (await this.retrieveSetupIntent(clientSecret, 'saved')) ?? false;
    return status === 'completed' ? 'saved' : status === 'canceled' && status;
  }

  /** Nobody knows whether the card was saved, so the person may ask once more, and again. */
  async retrieveSetupIntent<Success>(
    clientSecret: string,
    success: Success,
    attempt = 0,
  ): Promise<Success | undefined> {
    const triesAgain = await this.alerts.confirm(
      'checkout.apologies',
      'checkout.cardNetworkError',
      'checkout.retry',
      'Cancel',
      { backdropDismiss: false },
    );
    if (!triesAgain) return undefined;

    const { status } = await this.provider.retrieve({
      key: this.stripeKeys.getKeys().publishableKey,
      clientSecret,
    });
    console.info('The provider says of the card', status);
    if (status === 'completed') return success;
    return attempt > mostRetries ? undefined : this.retrieveSetupIntent(clientSecret, success, attempt + 1);
  }

  /** Makes a card that the provider has saved the one that pays. Says how it went. */
  async registerCustomerDetails(
    intentId: string,
    currency: string,
    stripeEmail: string,
    quietly = false,
  ): Promise<StripeCustomer | undefined> {
    const request = this.wss.request('registerCustomerDetailsMkII', {
      currency,
      description: 'brivel2 customer',
      livemode: this.livemode,
      stripeCard: { defaultCard: true },
      stripeEmail,
      intentId,
      ...sent(),
    });
    const { stripeCustomer } = await request.catch((error: unknown) => {
      if (!(error instanceof RequestError)) throw error;
      return { stripeCustomer: undefined };
    });
    if (stripeCustomer && quietly) return stripeCustomer;
    if (stripeCustomer) {
      void this.toasts.presentToast('checkout.saved');
    } else {
      void this.toasts.presentToast('checkout.tryAgain', 'checkout.authenticationError');
    }
    return stripeCustomer;
  }

  /** One more card. Shows what the server says. */
  async saveCard(intentId: string, stripesCustomerId: string): Promise<void> {
    const request = this.wss.request('addCardMkII', {
      intentId,
      livemode: this.livemode,
      stripesCustomerId,
      stripeCard: { defaultCard: true },
      ...sent(),
    });
    const answer = await toastOnError(this.toasts, request);
    if (answer && answer.responseMessage) {
      void this.toasts.presentToast(answer.responseMessage);
    }
  }

  /** For trying out: pays one invoice, never with real money. Fails when the server refuses. */
  async payInvoice({ stripeInvoiceId }: Invoice): Promise<Invoice[]> {
    const request = { livemode: false, stripeInvoiceIds: [stripeInvoiceId] };
    const { paymentsMade, responseMessage } = await this.wss.request('makePayments', request);
    if (!responseMessage?.includes(REQUIRES_ACTION)) {
      void this.toasts.presentToast('checkout.paid');
      return paymentsMade;
    }

    const waiting = paymentsMade.at(-1);
    if (!waiting) return [];

    const { stripeConnectedAccountId = 0, stripeCustomerId = '', stripeTransactionId } = waiting;
    const paid = await this.confirmPaymentIntent(
      [waiting],
      stripeConnectedAccountId,
      stripeCustomerId,
      stripeTransactionId,
    );
    return [...paymentsMade.slice(0, -1), ...(paid ?? [])];
  }

  /** Lets the bank ask the card's owner, and marks the invoices as paid. Nothing when the owner or the bank said no. */
  async confirmPaymentIntent(
    invoices: Invoice[],
    stripeConnectedAccountId: number,
    stripeCustomerId: string,
    stripeTransactionId = '',
  ): Promise<Invoice[] | undefined> {
    if (!stripeTransactionId) {
      throw new Error('Attempting confirmPaymentIntent with no stripeTransactionId');
    }

    const intent = await this.getPaymentIntent(stripeTransactionId, stripeConnectedAccountId);
    const { status } = await this.askBank(intent);
    if (status !== 'completed' && status !== 'unknown') return undefined;

    // Where the bank's answer got lost, the server can ask the provider for it.
    const paid = await this.confirmPaidViaClient(
      intent.paymentIntentId,
      stripeConnectedAccountId,
      stripeCustomerId,
      invoices,
      status === 'completed',
    );
    if (!paid?.length) return paid;

    // What follows changes nothing about the payment.
    this.renewMembers(paid).catch((error: unknown) => console.warn('The members stay as they were', error));
    void this.paymentDone();
    return paid;
  }

  getPaymentIntent(intentId: string, stripeConnectedAccountId: number): Promise<PaymentIntentInfo> {
    const account = { intentId, stripeConnectedAccountId };
    return this.wss.request('getPaymentIntent', { ...account, livemode: this.livemode, ...sent() });
  }

  /** The payment's id once the bank has agreed. Says so when it did not. */
  async stripeCsPay(intent: PaymentIntentInfo): Promise<string | undefined> {
    const { status } = await this.askBank(intent);
    return status === 'completed' ? intent.paymentIntentId : undefined;
  }

  /**
   * The device tells the server that the bank has paid until it knows, also after a restart. So these count as paid
   * whatever it answers now, unless nobody `isSure`: then the server finds out. Without invoices even that isn't known.
   */
  async confirmPaidViaClient(
    intentId: string,
    stripeConnectedAccountId: number,
    stripeCustomerId: string,
    invoices: Invoice[],
    isSure = true,
  ): Promise<Invoice[] | undefined> {
    const { userAccountId: paidById } = this.account.getCurrentUser();
    const request = {
      stripeConnectedAccountId,
      livemode: this.livemode,
      stripeCustomerId,
      intentId,
      paidById,
      stripeInvoiceIds: invoices.map(({ stripeInvoiceId }) => stripeInvoiceId),
      ...sent(),
    };
    const { club } = this.account.clubService.getCurrentClub();
    try {
      const options = { club, persisted: true, timeLimit: patience };
      const { stripeInvoices } = await this.wss.request('confirmPaidViaClient', request, options);
      void this.toasts.presentToast('checkout.paymentCompleted');
      return stripeInvoices ?? invoices;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      const isRefused = error.reason === 'refused';
      const text = isSure ? 'checkout.paidButUnknown' : isRefused ? 'checkout.notPaid' : 'checkout.unsure';
      void this.toasts.presentToastWithOptions(text);
      return isSure ? invoices : isRefused ? undefined : [];
    }
  }

  async getUserStripeCustomer(): Promise<StripeCustomer> {
    const { livemode } = this;
    const { stripeCustomer } = await this.wss.request('getUserStripeCustomer', { livemode });
    if (!stripeCustomer) throw new RequestError(this.language.text('checkout.tryAgain'));
    return stripeCustomer;
  }

  /** Shows a tick, and answers once it is gone. */
  async paymentDone(text = this.language.text('checkout.paymentCompleted')): Promise<void> {
    const shown = wait(successLasts);
    await this.loader.withLoader(() => shown, undefined, {
      offline: true,
      spinner: null,
      translucent: true,
      cssClass: 'paymentPopSuccess',
      message: markup`<svg viewBox="0 0 52 52"><circle cx="26" cy="26" r="24" /><path d="M14 27l8 8 16-17" /></svg>${text}`,
    });
  }

  private get livemode(): boolean {
    return this.stripeKeys.checkLiveMode();
  }

  private async askBank(intent: PaymentIntentInfo): Promise<CardOutcome> {
    const { clientSecret, paymentMethodId, accountId: account } = intent;
    const key = this.stripeKeys.getKeys().publishableKey;
    let outcome: CardOutcome;
    try {
      outcome = await this.provider.confirmPayment({ key, clientSecret, paymentMethodId, account });
    } catch (error) {
      this.note('confirmPaymentIntentCatch', error instanceof Error ? error.message : undefined);
      outcome = { status: 'unknown' };
    }
    if (outcome.status === 'completed') return outcome;

    this.note('confirmPaymentIntentError', outcome.error);
    if (outcome.status === 'unknown') return outcome;

    await this.alerts.tell(
      'checkout.error',
      outcome.error ?? 'checkout.failedAuthentication',
      'validate.okButton',
    );
    return outcome;
  }

  /** Who paid for a team is on it now. */
  private async renewMembers(paid: Invoice[]): Promise<void> {
    const members = paid.flatMap(({ userTeams = [] }) => userTeams.map(({ userAccountId }) => userAccountId));
    for (const userAccountId of new Set(members)) {
      const contacts = await this.addressBook.getMissingContact(userAccountId, true);
      if (contacts.length) {
        void this.toasts.presentToast('checkout.userUpdated');
      }
    }
  }

  /** Statistics never stop a payment. */
  private note(event: string, error = 'Generic error'): void {
    try {
      this.analytics.emitEvent('payments', event, error);
    } catch (failure) {
      console.warn('The event was not counted', failure);
    }
  }
}

const sent = () => ({ objectData: { sentTime: Date.now() } });
