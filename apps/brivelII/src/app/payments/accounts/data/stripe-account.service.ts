import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { EndpointHostsService } from '@app/platform/data/endpoint-hosts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { stickyToastOnError, toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import type { CardBillingDetails } from '@common/card-provider';
import { Environment } from '@common/environment';
import { fullName } from '@common/members';
import type { StripeConnectedAccount } from '@common/wire/payments/accounts';
import type { DeferredBalance, StripeCard, StripeCustomer, UserTeams } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Reply, Request } from '@common/wire/wire';
import { BehaviorSubject, type Observable } from 'rxjs';
import type { PaymentToConfirm } from '../../checkout/checkout.screens';
import { cardName, hasExpired } from '../../checkout/data/card-details';
import { CardProviderService } from '../../checkout/data/card-provider.service';
import { MakePaymentsService, type PaymentOutcome } from '../../checkout/data/make-payments.service';
import { StripeMkIIService } from '../../checkout/data/stripe-mk-ii.service';
import { StripeService } from '../../checkout/data/stripe.service';
import { CurrencyUtilsService } from './currency-utils.service';
import { getPaymentAvailability, type PaymentAvailability } from './payment-availability';
import { PaymentMessagesService } from './payment-messages.service';
import { getInvoiceName } from './statements';

/** These countries share the code "GB". */
const countriesInGB = ['England', 'Wales', 'Scotland'];

const emailPattern =
  /^([^<>()[\]\\.,;:\s@"]+(\.[^<>()[\]\\.,;:\s@"]+)*|"[^"]+")@(\[\d{1,3}(\.\d{1,3}){3}\]|([\p{L}\d-]+\.)+\p{L}{2,})$/u;

/** Manages the cards of members and the clubs' accounts for card payments, and pays by card. */
@Injectable({ providedIn: 'root' })
export class StripeAccountService {
  private readonly wss = inject(WebsocketService);
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cards = inject(StripeMkIIService);
  private readonly currencyUtils = inject(CurrencyUtilsService);
  private readonly hosts = inject(EndpointHostsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly payments = inject(MakePaymentsService);
  private readonly provider = inject(CardProviderService);
  private readonly account = inject(UserAccountService);
  private readonly sheets = inject(SheetsService);
  private readonly stripeKeys = inject(StripeService);
  private readonly toasts = inject(ToastService);
  private readonly paymentMessages = inject(PaymentMessagesService);

  private STRIPE_MK_II = true;
  private readonly stripeAddedSuccess = new BehaviorSubject(false);
  /** The cached answers, by club and country. */
  private readonly availabilityCache = new Map<string, PaymentAvailability>();

  /**
   * Lets the user add a card, which becomes their default. With `paying`, it is used for that payment at once. Returns
   * undefined if the user cancels or the card is refused.
   */
  addNewStripeAccount(paying?: PaymentToConfirm): Promise<StripeCustomer | undefined> {
    return this.STRIPE_MK_II ? this.openScaModal(paying) : this.openCheckoutModal(paying);
  }

  /** Asks for an email address first if the user has none, because receipts are sent there. */
  async openScaModal(paying?: PaymentToConfirm): Promise<StripeCustomer | undefined> {
    return this.currentUser.email || (await this.askForEmail()) ? this.getCardMkii(paying) : undefined;
  }

  async getCardMkii(paying?: PaymentToConfirm): Promise<StripeCustomer | undefined> {
    const intent = await toastOnError(this.toasts, this.cards.createSetupIntent());
    if (!intent) return undefined;

    const saved = await this.cards.createPaymentFlow(intent.clientSecret, this.getBillingDetails(), paying);
    if (saved === 'canceled') return undefined;
    if (!saved) {
      await this.showMessage('payments.stripeService.tryCardAgain', 'payments.stripeService.cardEntryFailed');
      return undefined;
    }

    const { currency } = this.account.clubService.getCurrentClub();
    // If the card is used for a payment, the user sees the result of the payment instead.
    return this.cards.registerCustomerDetails(
      intent.setupIntentId,
      currency,
      this.currentUser.email,
      !!paying,
    );
  }

  /** The older way to add a card, with a token. */
  async openCheckoutModal(paying?: PaymentToConfirm): Promise<StripeCustomer | undefined> {
    const { publishableKey, livemode } = this.stripeKeys.getKeys();
    const token = await this.provider.createToken(publishableKey, this.getBillingDetails(), paying);
    if (!token) return undefined;

    const { card } = token;
    const request = this.wss.request('registerCustomerDetails', {
      stripeToken: token.id,
      stripeEmail: this.currentUser.email,
      description: 'brivel customer',
      livemode,
      currency: this.account.clubService.getCurrentClub().currency,
      stripeCard: {
        cardType: card.brand,
        lastFourDigits: card.last4,
        description: card.funding,
        expiry: formatExpiry(card),
        defaultCard: true,
        stripeId: card.id,
      },
    });
    this.userActions.record('addedPaymentCard');
    try {
      return (await request).stripeCustomer;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        void this.toasts.presentToastWithOptions(
          getCardErrorKey(error),
          'payments.stripeService.stripeError',
        );
      }
      return undefined;
    }
  }

  /** Saves the user's email address. Returns whether it was saved; if not, a message says why. */
  async updateEmailFull(email: string, password?: string): Promise<boolean> {
    // The request replaces the whole profile, so it needs the latest version. The profile may have changed on another
    // device.
    const known = (await this.addressBook.requestContact(this.currentUser.userAccountId)) ?? this.currentUser;
    const { firstName, lastName, gender, dob, occupation, address } = known;
    const profile = {
      firstName,
      lastName,
      gender,
      occupation,
      email: email || this.currentUser.email,
      dob: dob || null,
      ...(address && { address: { ...address, contactAccount: false } }),
      ...(password && { password }),
      sendConfirmationEmail: false,
    };
    const saving = this.loader.withLoader(() => this.addressBook.updateProfile(profile), undefined, {
      spinner: 'bubbles',
    });
    const result = await saving.catch((error: unknown) => {
      if (!(error instanceof TimeOutError)) throw error;
      void this.toasts.presentToast(error.message);
      return 'unknownError' as const;
    });
    if (result === 'continue') {
      this.account.updateContactIsMe(
        { ...this.currentUser, email: email || this.currentUser.email },
        false,
        true,
      );
      return true;
    }

    if (typeof result === 'object') {
      void this.toasts.presentToast('passwordRequired.passwordRequired');
    }
    return false;
  }

  validateEmail(text: string): boolean {
    return emailPattern.test(text.toLowerCase());
  }

  /** Returns the saved cards of a member. If the request fails, it shows a message and returns false. */
  async getAccountDetails(targetUserAccountId: number): Promise<StripeCard[] | false> {
    const request = this.wss.request('getUsersCards', { targetUserAccountId, livemode: this.livemode });
    const answer = await toastOnError(this.toasts, request);
    return answer && answer.stripeCards;
  }

  makeDefaultStripeCard(stripeCardId: number): Promise<Reply<'makeCardDefault'> | false> {
    return this.stickyToastOnError(
      this.wss.request('makeCardDefault', { stripeCardId, livemode: this.livemode }),
    );
  }

  deleteStripeCard(stripeCardId: number): Promise<Reply<'deleteUsersCard'> | false> {
    return this.stickyToastOnError(
      this.wss.request('deleteUsersCard', { stripeCardId, livemode: this.livemode }),
    );
  }

  /** Returns the club's accounts, without those that were removed. */
  async getClubConnectedAccounts(): Promise<StripeConnectedAccount[] | false> {
    const request = this.wss.request('getClubConnectedAccounts', { livemode: this.livemode });
    const answer = await this.stickyToastOnError(request);
    const isLive = ({ deletedTimestamp }: { deletedTimestamp: number }) => deletedTimestamp === -1;
    return (
      answer &&
      answer.stripeConnectedAccounts.filter(isLive).map((account) => ({
        ...account,
        clubConnectedAccounts: account.clubConnectedAccounts.filter(isLive),
      }))
    );
  }

  /** Deletes an account. Its products and payments move to the replacement. */
  async deleteAccount(
    stripeConnectedAccountId: number,
    replacementStripeConnectedAccountId: number,
  ): Promise<boolean> {
    const accounts = { stripeConnectedAccountId, replacementStripeConnectedAccountId };
    const request = this.wss.request('deleteStripeConnectedAccount', { ...accounts, deauthorise: true });
    if (!(await toastOnError(this.toasts, request))) return false;
    void this.showMessage('payments.stripeService.accountDeleted');
    return true;
  }

  /** Emails the link with which a club connects its account. */
  async sendConnectEmail(
    fields: Pick<Request<'sendConnectEmail'>, 'stripeEmail' | 'currency'>,
    club: string,
  ): Promise<Reply<'sendConnectEmail'> | false> {
    try {
      const request = { ...fields, livemode: this.livemode, voucherDefault: true } as const;
      const answer = await this.wss.request('sendConnectEmail', request);
      void this.account.getLatestDravoVoucher(club);
      return answer;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        void this.showMessage(error.message, 'payments.stripeService.pleaseTryAgain');
      }
      return false;
    }
  }

  /** Returns the types of payment that are available in a country, by default in the club's own. */
  async getStripeGoCardlessAvailable(country?: string): Promise<PaymentAvailability> {
    const { club, countryCode } = this.account.clubService.getCurrentClub();
    const checked = country ?? countryCode;
    const key = `${club} ${checked}`;
    const known = this.availabilityCache.get(key);
    if (known) return known;

    const supported = await this.currencyUtils.getStripeCountrySpecs();
    const answer = getPaymentAvailability(
      checked,
      supported,
      await this.currencyUtils.getOtherCountrySpecs(),
    );
    this.availabilityCache.set(key, answer);
    return answer;
  }

  /** Emits true when the club connects an account from now on. */
  getStripeAddedSuccess(): Observable<boolean> {
    this.stripeAddedSuccess.next(false);
    return this.stripeAddedSuccess;
  }

  setStripeAddedSuccess(isAdded: boolean): void {
    this.stripeAddedSuccess.next(isAdded);
  }

  toggleMkII(): boolean {
    return (this.STRIPE_MK_II = !this.STRIPE_MK_II);
  }

  getMkII(): boolean {
    return this.STRIPE_MK_II;
  }

  paymentDone(text?: string): Promise<void> {
    return this.cards.paymentDone(text);
  }

  /** Shows which payments were deferred, and when they will be collected. */
  payDeferredModal(
    balances: DeferredBalance[],
    deferredInvoices: Invoice[],
    paymentsMade: Invoice[],
  ): Promise<void> {
    return this.paymentMessages.payDeferredModal(balances, deferredInvoices, paymentsMade);
  }

  /**
   * Pays by card, and asks for one first if the user has none. Returns false if nothing was paid. With `needsReload`,
   * the caller always has to load the payments again.
   */
  async checkCardsAndPay(
    shown: Invoice[],
    payer: number,
    userTeams?: UserTeams,
    needsReload = false,
  ): Promise<PaymentOutcome | false> {
    // Offline, the payment isn't kept to be sent later, when the user may have forgotten it.
    if ((await this.offlineCheck.checkNow()).offline) return false;
    const invoices = await this.payments.confirmWithUser(shown, async (now, before) => {
      const known = await this.getAccountDetails(payer);
      return !!known && this.confirmCardPayment(now, known, before);
    });
    return (
      invoices &&
      this.paymentMessages.showPaymentResult(await this.payments.pay(invoices, { userTeams }), needsReload)
    );
  }

  /**
   * Shows the amount and the card, and lets the user confirm the payment. Entering a new card counts as a confirmation.
   */
  private async confirmCardPayment(
    invoices: Invoice[],
    cards: StripeCard[],
    shown: Invoice[],
  ): Promise<boolean> {
    const card = cards.find(({ defaultCard }) => defaultCard) ?? cards[0];
    const asked = await this.paymentMessages.describePayment(invoices, shown, 'stripeConnectedAccountId');
    if (!asked) return false;

    const { amount, remarks, buttonTextKey } = asked;
    const paying = { ...asked, invoiceNames: [...new Set(invoices.map(getInvoiceName))].join(', ') };
    if (!card) return !!(await this.addNewStripeAccount(paying));

    const pay = this.language.text(buttonTextKey, { amount });
    const isOver = hasExpired(card.expiry);
    const from = this.language.text(`payments.stripeService.${isOver ? 'cardExpired' : 'payFrom'}`, {
      card: cardName(card),
    });
    const message = [from, ...remarks].join('\n');
    const ways = { pay: isOver ? undefined : pay, another: 'payments.stripeService.anotherCard' };
    const way = await this.alerts.ask(pay, message, ways);
    return way === 'pay' || (way === 'another' && (await this.useAnotherCard(cards, card, paying)));
  }

  /** Lets the user choose another saved card or add a new one. It becomes their default card. */
  private async useAnotherCard(
    cards: StripeCard[],
    now: StripeCard,
    paying: PaymentToConfirm,
  ): Promise<boolean> {
    const others = cards.filter((card) => card !== now && !hasExpired(card.expiry));
    const chosen = others.length
      ? await this.sheets.choose('payments.stripeService.anotherCard', [
          ...others.map((card) => ({ label: cardName(card), value: card.stripeCardId })),
          { label: 'payments.stripeService.newCard', value: 0 },
        ])
      : 0;
    if (chosen === undefined) return false;
    return !!(await (chosen ? this.makeDefaultStripeCard(chosen) : this.addNewStripeAccount(paying)));
  }

  /** Asks an administrator who tests the app whether to simulate the payment. */
  async askAdminSimulate(): Promise<boolean> {
    const isTestInstance = this.hosts.isTestInstanceApp() || this.hosts.isTestInstance();
    const { devApp, cardPayments } = Environment;
    if (!devApp && location.host !== cardPayments.debugHost && !isTestInstance) return false;
    return this.alerts.confirm(
      'payments.simulate.adminOnly',
      'payments.simulate.question',
      'payments.simulate.yes',
      'payments.simulate.no',
    );
  }

  /**
   * Simulates a payment, and returns the invoices that now count as paid. The server asks for a code that only
   * administrators have.
   */
  async simulateStripePayment(stripeInvoiceIds: number[]): Promise<Invoice[]> {
    const authCode = await this.alerts.prompt(
      'payments.simulate.enterCode',
      'payments.simulate.enterTheCode',
      { placeholder: 'payments.simulate.codeHint' },
      'payments.simulate.submit',
    );
    if (!authCode) return [];

    let problem: string | undefined;
    try {
      const answer = await this.wss.request('simulateStripePayment', { stripeInvoiceIds, authCode });
      if (answer.stripeInvoices) {
        void this.paymentDone();
        return answer.stripeInvoices;
      }
      problem = answer.message;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      problem = error.message;
    }
    console.warn('The payment was not simulated', problem);
    void this.showMessage(problem ?? '', 'payments.stripeService.pleaseTryAgain');
    return [];
  }

  private get currentUser() {
    return this.account.getCurrentUser();
  }

  private get livemode(): boolean {
    return this.stripeKeys.checkLiveMode();
  }

  private getBillingDetails(): CardBillingDetails {
    const { firstName, lastName, address } = this.currentUser;
    const country = address?.country ?? '';
    return {
      userName: fullName({ firstName, lastName }),
      lineOne: address?.address1 ?? '',
      lineTwo: address?.address2 ?? '',
      city: address?.city ?? '',
      postCode: address?.postCode ?? '',
      state: address?.state ?? '',
      countryCode: countriesInGB.includes(country) ? 'GB' : country,
    };
  }

  /** Asks for the user's email address, until it is saved or the user cancels. */
  private async askForEmail(): Promise<boolean> {
    const save = async (text: string) => {
      const email = text.trim().toLowerCase();
      if (!this.validateEmail(email)) {
        void this.toasts.presentToast('payments.stripeService.invalidEmail');
      } else if (await this.updateEmailFull(email)) {
        await alert.dismiss(undefined, 'saved');
      }
    };
    const alert = await this.alerts.create({
      header: 'payments.stripeService.emailRequired',
      message: 'payments.stripeService.addEmail',
      backdropDismiss: false,
      inputs: [{ name: 'email', type: 'email', placeholder: 'name@example.com' }],
      buttons: [
        { text: 'checkout.cancel', role: 'cancel' },
        {
          text: 'payments.stripeService.update',
          handler: ({ email = '' }: { email?: string }) => {
            void save(email);
            return false;
          },
        },
      ],
    });
    await alert.present();
    return (await alert.onDidDismiss()).role === 'saved';
  }

  /** Shows a message if the request fails. It stays until the user closes it. */
  private stickyToastOnError<T>(answer: Promise<T>): Promise<T | false> {
    return stickyToastOnError(this.toasts, 'card-refused', answer);
  }

  private showMessage(message: string, header?: string): Promise<void> {
    return this.alerts.showMessage(header, message, 'Ok', { backdropDismiss: false });
  }
}

/** Formats an expiry date, such as "03/2030". */
export function formatExpiry({ expMonth, expYear }: { expMonth: number; expYear: number }): string {
  return `${String(expMonth).padStart(2, '0')}/${expYear}`;
}

function getCardErrorKey({ message, serverMessage }: RequestError): string {
  if (serverMessage.includes('card') && serverMessage.includes('declined')) {
    return 'payments.stripeService.payError.cardDeclined';
  }
  return serverMessage.includes('request-id:') ? 'payments.stripeService.payError.getSupport' : message;
}
