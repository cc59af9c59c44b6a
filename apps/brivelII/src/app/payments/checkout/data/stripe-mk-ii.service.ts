import { inject, Service } from '@angular/core';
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
import type { PaymentToConfirm } from '../checkout.screens';
import { type CardOutcome, CardProviderService } from './card-provider.service';
import { StripeService } from './stripe.service';

const SUCCESS_DURATION_MS = 2500;
/** How often the user can check again whether a card was saved. */
const MAX_RETRIES = 10;
/**
 * After this time, the app stops waiting for the server. The device continues to send the confirmation in the
 * background.
 */
const CONFIRMATION_TIMEOUT_MS = 20_000;

/** Saves cards and pays with them. If the bank requires it, the owner has to confirm the payment. */
@Service()
export class StripeMkIIService {
  private readonly socket = inject(WebsocketService);
  private readonly alerts = inject(AlertsService);
  private readonly analytics = inject(AnalyticsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly provider = inject(CardProviderService);
  private readonly account = inject(UserAccountService);
  private readonly stripeKeys = inject(StripeService);
  private readonly toasts = inject(ToastService);

  /** Begins to save a card. Throws an error if the server refuses. */
  createSetupIntent(): Promise<SetupIntentInfo> {
    return this.socket.request('createSetupIntentMkII', {
      livemode: this.livemode,
      ...createSentTimeField(),
    });
  }

  /** Asks for the details of a card, and saves it with the payment provider. */
  async createPaymentFlow(
    clientSecret: string,
    billing: CardBillingDetails,
    payment?: PaymentToConfirm,
  ): Promise<'saved' | 'canceled' | false> {
    const { publishableKey } = this.stripeKeys.getKeys();
    const { status } = await this.provider.saveCard(publishableKey, clientSecret, billing, payment);
    if (status === 'unknown') {
      const result = await this.retrieveSetupIntent<'saved'>(clientSecret, 'saved');
      return result ?? false;
    }
    if (status === 'completed') return 'saved';
    return status === 'canceled' ? 'canceled' : false;
  }

  /** Lets the user check whether the card was saved after the provider's answer got lost. */
  async retrieveSetupIntent<Success>(
    clientSecret: string,
    success: Success,
    attempt = 0,
  ): Promise<Success | undefined> {
    const isTryingAgain = await this.alerts.confirm(
      'checkout.apologies',
      'checkout.cardNetworkError',
      'checkout.retry',
      'Cancel',
      { backdropDismiss: false },
    );
    if (!isTryingAgain) return undefined;

    const { publishableKey: key } = this.stripeKeys.getKeys();
    const { status } = await this.provider.checkIntent({ key, clientSecret });
    console.info('The provider says of the card', status);
    if (status === 'completed') return success;
    if (attempt > MAX_RETRIES) return undefined;
    return this.retrieveSetupIntent(clientSecret, success, attempt + 1);
  }

  /** Makes a saved card the one that the member pays with, and shows the result. */
  async registerCustomerDetails(
    intentId: string,
    currency: string,
    stripeEmail: string,
    quietly = false,
  ): Promise<StripeCustomer | undefined> {
    const request = this.socket.request('registerCustomerDetailsMkII', {
      currency,
      description: 'brivel2 customer',
      livemode: this.livemode,
      stripeCard: { defaultCard: true },
      stripeEmail,
      intentId,
      ...createSentTimeField(),
    });
    const { stripeCustomer } = await request.catch((error: unknown) => {
      if (!(error instanceof RequestError)) throw error;
      return { stripeCustomer: undefined };
    });
    if (!stripeCustomer) {
      void this.toasts.presentToast('checkout.tryAgain', 'checkout.authenticationError');
    } else if (!quietly) {
      void this.toasts.presentToast('checkout.saved');
    }
    return stripeCustomer;
  }

  /** Adds another card, and shows the server's answer. */
  async saveCard(intentId: string, stripesCustomerId: string): Promise<void> {
    const request = this.socket.request('addCardMkII', {
      intentId,
      livemode: this.livemode,
      stripesCustomerId,
      stripeCard: { defaultCard: true },
      ...createSentTimeField(),
    });
    const answer = await toastOnError(this.toasts, request);
    if (answer && answer.responseMessage) {
      void this.toasts.presentToast(answer.responseMessage);
    }
  }

  /** Pays one invoice in test mode, without real money. Throws an error if the server refuses. */
  async payInvoice({ stripeInvoiceId }: Invoice): Promise<Invoice[]> {
    const request = { livemode: false, stripeInvoiceIds: [stripeInvoiceId] };
    const { paymentsMade, responseMessage } = await this.socket.request('makePayments', request);
    const needsBankConfirmation = responseMessage?.includes(REQUIRES_ACTION);
    if (!needsBankConfirmation) {
      void this.toasts.presentToast('checkout.paid');
      return paymentsMade;
    }

    const unconfirmedPayment = paymentsMade.at(-1);
    if (!unconfirmedPayment) return [];

    const { stripeConnectedAccountId = 0, stripeCustomerId = '', stripeTransactionId } = unconfirmedPayment;
    const confirmedInvoices = await this.confirmPaymentIntent(
      [unconfirmedPayment],
      stripeConnectedAccountId,
      stripeCustomerId,
      stripeTransactionId,
    );
    const completedPayments = paymentsMade.slice(0, -1);
    return [...completedPayments, ...(confirmedInvoices ?? [])];
  }

  /**
   * Lets the owner of the card confirm the payment with the bank, and marks the invoices as paid. Returns undefined if
   * the owner or the bank refuses.
   */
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
    const { status } = await this.confirmWithBank(intent);
    const isConfirmed = status === 'completed';
    const isUnknown = status === 'unknown';
    if (!isConfirmed && !isUnknown) return undefined;

    // If the bank's answer got lost, the server asks the payment provider.
    const paidInvoices = await this.confirmPaidViaClient(
      intent.paymentIntentId,
      stripeConnectedAccountId,
      stripeCustomerId,
      invoices,
      isConfirmed,
    );
    if (!paidInvoices?.length) return paidInvoices;

    // The payment is complete, so an error in the next steps doesn't matter.
    this.reloadMembers(paidInvoices).catch((error: unknown) =>
      console.warn('The members stay as they were', error),
    );
    void this.paymentDone();
    return paidInvoices;
  }

  /** Loads the members again, because they have joined teams with their payment. */
  private async reloadMembers(paidInvoices: Invoice[]): Promise<void> {
    const joinedTeams = paidInvoices.flatMap(({ userTeams = [] }) => userTeams);
    const memberIds = new Set(joinedTeams.map(({ userAccountId }) => userAccountId));
    for (const memberId of memberIds) {
      const member = await this.addressBook.reloadContact(memberId);
      if (member) {
        void this.toasts.presentToast('checkout.userUpdated');
      }
    }
  }

  getPaymentIntent(intentId: string, stripeConnectedAccountId: number): Promise<PaymentIntentInfo> {
    return this.socket.request('getPaymentIntent', {
      intentId,
      stripeConnectedAccountId,
      livemode: this.livemode,
      ...createSentTimeField(),
    });
  }

  /** Returns the payment's id if the bank accepts it. Otherwise, it shows a message. */
  async stripeCsPay(intent: PaymentIntentInfo): Promise<string | undefined> {
    const { status } = await this.confirmWithBank(intent);
    return status === 'completed' ? intent.paymentIntentId : undefined;
  }

  /**
   * Tells the server that the bank has paid. The device repeats this until it succeeds, even after a restart, so the
   * invoices count as paid in any case. If `isSure` is false, the server first checks the payment. An empty list then
   * means that the result is unknown.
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
      ...createSentTimeField(),
    };
    const { club } = this.account.clubService.getCurrentClub();
    try {
      const options = { club, persisted: true, timeLimit: CONFIRMATION_TIMEOUT_MS };
      const { stripeInvoices } = await this.socket.request('confirmPaidViaClient', request, options);
      void this.toasts.presentToast('checkout.paymentCompleted');
      return stripeInvoices ?? invoices;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isSure) {
        void this.toasts.presentToastWithOptions('checkout.paidButUnknown');
        return invoices;
      }
      const isRefused = error.reason === 'refused';
      void this.toasts.presentToastWithOptions(isRefused ? 'checkout.notPaid' : 'checkout.unsure');
      return isRefused ? undefined : [];
    }
  }

  async getUserStripeCustomer(): Promise<StripeCustomer> {
    const { livemode } = this;
    const { stripeCustomer } = await this.socket.request('getUserStripeCustomer', { livemode });
    if (!stripeCustomer) throw new RequestError(this.language.text('checkout.tryAgain'));
    return stripeCustomer;
  }

  /** Shows a tick for a moment. */
  async paymentDone(text = this.language.text('checkout.paymentCompleted')): Promise<void> {
    const waiting = wait(SUCCESS_DURATION_MS);
    await this.loader.withLoader(() => waiting, undefined, {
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

  private async confirmWithBank(intent: PaymentIntentInfo): Promise<CardOutcome> {
    const { clientSecret, paymentMethodId, accountId: account } = intent;
    const { publishableKey: key } = this.stripeKeys.getKeys();
    let outcome: CardOutcome;
    try {
      outcome = await this.provider.confirmPayment({ key, clientSecret, paymentMethodId, account });
    } catch (error) {
      const message = error instanceof Error ? error.message : undefined;
      this.recordEvent('confirmPaymentIntentCatch', message);
      outcome = { status: 'unknown' };
    }
    if (outcome.status === 'completed') return outcome;

    this.recordEvent('confirmPaymentIntentError', outcome.error);
    if (outcome.status !== 'unknown') {
      const message = outcome.error ?? 'checkout.failedAuthentication';
      await this.alerts.showMessage('checkout.error', message, 'validate.okButton');
    }
    return outcome;
  }

  /** Records an event for the statistics. An error there must not stop the payment. */
  private recordEvent(event: string, error = 'Generic error'): void {
    try {
      this.analytics.emitEvent('payments', event, error);
    } catch (failure) {
      console.warn('The event was not counted', failure);
    }
  }
}

const createSentTimeField = () => ({ objectData: { sentTime: Date.now() } });
