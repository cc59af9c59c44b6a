import { inject, Service } from '@angular/core';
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
import type { CardBillingDetails } from '@common/card-provider';
import { Environment } from '@common/environment';
import { fullName } from '@common/members';
import type { Contact, ProfileUpdate } from '@common/wire/contacts';
import type { StripeConnectedAccount } from '@common/wire/payments/accounts';
import type { DeferredBalance, StripeCard, StripeCustomer, UserTeams } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import type { CurrentUser } from '@common/wire/session';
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
@Service()
export class StripeAccountService {
  private readonly socket = inject(WebsocketService);
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cards = inject(StripeMkIIService);
  private readonly currencyUtils = inject(CurrencyUtilsService);
  private readonly hosts = inject(EndpointHostsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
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
   * Lets the user add a card, which becomes their default. With a payment, the card is used for it at once. Returns
   * undefined if the user cancels or the card is refused.
   */
  addNewStripeAccount(payment?: PaymentToConfirm): Promise<StripeCustomer | undefined> {
    return this.STRIPE_MK_II ? this.openScaModal(payment) : this.openCheckoutModal(payment);
  }

  /** Asks for an email address first if the user has none, because receipts are sent there. */
  async openScaModal(payment?: PaymentToConfirm): Promise<StripeCustomer | undefined> {
    const hasEmail = !!this.currentUser.email;
    if (!hasEmail) {
      const isEmailSaved = await this.askForEmail();
      if (!isEmailSaved) return undefined;
    }
    return this.getCardMkii(payment);
  }

  /** Asks for the user's email address, until it is saved or the user cancels. */
  private async askForEmail(): Promise<boolean> {
    const saveEmail = async (text: string) => {
      const email = text.trim().toLowerCase();
      if (!this.validateEmail(email)) {
        void this.toasts.presentToast('payments.stripeService.invalidEmail');
        return;
      }
      const isSaved = await this.updateEmailFull(email);
      if (isSaved) {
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
            void saveEmail(email);
            const closesAlert = false;
            return closesAlert;
          },
        },
      ],
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    return role === 'saved';
  }

  async getCardMkii(payment?: PaymentToConfirm): Promise<StripeCustomer | undefined> {
    const intent = await toastOnError(this.toasts, this.cards.createSetupIntent());
    if (!intent) return undefined;

    const billing = this.getBillingDetails();
    const result = await this.cards.createPaymentFlow(intent.clientSecret, billing, payment);
    if (result === 'canceled') return undefined;
    if (!result) {
      await this.showMessage('payments.stripeService.tryCardAgain', 'payments.stripeService.cardEntryFailed');
      return undefined;
    }

    const { currency } = this.account.clubService.getCurrentClub();
    const { email } = this.currentUser;
    // If the card is used for a payment, the user sees the result of the payment instead.
    const isForPayment = !!payment;
    return this.cards.registerCustomerDetails(intent.setupIntentId, currency, email, isForPayment);
  }

  /** The older way to add a card, with a token. */
  async openCheckoutModal(payment?: PaymentToConfirm): Promise<StripeCustomer | undefined> {
    const { publishableKey, livemode } = this.stripeKeys.getKeys();
    const token = await this.provider.createToken(publishableKey, this.getBillingDetails(), payment);
    if (!token) return undefined;

    const { card } = token;
    const request = this.socket.request('registerCustomerDetails', {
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
      const { stripeCustomer } = await request;
      return stripeCustomer;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        const message = getCardErrorKey(error);
        void this.toasts.presentToastWithOptions(message, 'payments.stripeService.stripeError');
      }
      return undefined;
    }
  }

  /** Saves the user's email address. Returns whether it was saved; if not, a message says why. */
  async updateEmailFull(email: string, password?: string): Promise<boolean> {
    // The request replaces the whole profile, so it needs the latest version. The profile may have changed on another
    // device.
    const latestContact = await this.addressBook.requestContact(this.currentUser.userAccountId);
    const newEmail = email || this.currentUser.email;
    const profile = createProfileUpdate(latestContact ?? this.currentUser, newEmail, password);
    const saving = this.loader.withLoader(() => this.addressBook.updateProfile(profile), undefined, {
      spinner: 'bubbles',
    });
    const result = await saving.catch((error: unknown) => {
      if (!(error instanceof TimeOutError)) throw error;
      void this.toasts.presentToast(error.message);
      return 'unknownError' as const;
    });

    const isSaved = result === 'continue';
    const needsPassword = typeof result === 'object';
    if (isSaved) {
      const updatedUser = { ...this.currentUser, email: email || this.currentUser.email };
      this.account.updateCheckedProfile(updatedUser);
    } else if (needsPassword) {
      void this.toasts.presentToast('passwordRequired.passwordRequired');
    }
    return isSaved;
  }

  validateEmail(text: string): boolean {
    return emailPattern.test(text.toLowerCase());
  }

  /** Returns the saved cards of a member. If the request fails, it shows a message and returns false. */
  async getAccountDetails(targetUserAccountId: number): Promise<StripeCard[] | false> {
    const request = this.socket.request('getUsersCards', { targetUserAccountId, livemode: this.livemode });
    const reply = await toastOnError(this.toasts, request);
    return reply ? reply.stripeCards : false;
  }

  makeDefaultStripeCard(stripeCardId: number): Promise<Reply<'makeCardDefault'> | false> {
    const request = this.socket.request('makeCardDefault', { stripeCardId, livemode: this.livemode });
    return this.stickyToastOnError(request);
  }

  deleteStripeCard(stripeCardId: number): Promise<Reply<'deleteUsersCard'> | false> {
    const request = this.socket.request('deleteUsersCard', { stripeCardId, livemode: this.livemode });
    return this.stickyToastOnError(request);
  }

  /** Returns the club's accounts, without those that were removed. */
  async getClubConnectedAccounts(): Promise<StripeConnectedAccount[] | false> {
    const request = this.socket.request('getClubConnectedAccounts', { livemode: this.livemode });
    const reply = await this.stickyToastOnError(request);
    if (!reply) return false;

    const isCurrent = ({ deletedTimestamp }: { deletedTimestamp: number }) => deletedTimestamp === -1;
    const currentAccounts = reply.stripeConnectedAccounts.filter(isCurrent);
    return currentAccounts.map((account) => ({
      ...account,
      clubConnectedAccounts: account.clubConnectedAccounts.filter(isCurrent),
    }));
  }

  /** Deletes an account. Its products and payments move to the replacement. */
  async deleteAccount(
    stripeConnectedAccountId: number,
    replacementStripeConnectedAccountId: number,
  ): Promise<boolean> {
    const request = this.socket.request('deleteStripeConnectedAccount', {
      stripeConnectedAccountId,
      replacementStripeConnectedAccountId,
      deauthorise: true,
    });
    const reply = await toastOnError(this.toasts, request);
    if (!reply) return false;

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
      const reply = await this.socket.request('sendConnectEmail', request);
      void this.account.getLatestDravoVoucher(club);
      return reply;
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
    const checkedCountry = country ?? countryCode;
    const cacheKey = `${club} ${checkedCountry}`;
    const cachedAvailability = this.availabilityCache.get(cacheKey);
    if (cachedAvailability) return cachedAvailability;

    const countriesWithCardPayments = await this.currencyUtils.getStripeCountrySpecs();
    const countries = await this.currencyUtils.getOtherCountrySpecs();
    const availability = getPaymentAvailability(checkedCountry, countriesWithCardPayments, countries);
    this.availabilityCache.set(cacheKey, availability);
    return availability;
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
    this.STRIPE_MK_II = !this.STRIPE_MK_II;
    return this.STRIPE_MK_II;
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
    shownInvoices: Invoice[],
    payerId: number,
    userTeams?: UserTeams,
    needsReload = false,
  ): Promise<PaymentOutcome | false> {
    // Offline, the payment isn't kept to be sent later, when the user may have forgotten it.
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const askUser = async (invoices: Invoice[], previousInvoices: Invoice[]) => {
      const cards = await this.getAccountDetails(payerId);
      return cards ? this.confirmCardPayment(invoices, cards, previousInvoices) : false;
    };
    const confirmedInvoices = await this.payments.confirmWithUser(shownInvoices, askUser);
    if (!confirmedInvoices) return false;

    const outcome = await this.payments.pay(confirmedInvoices, { userTeams });
    return this.paymentMessages.showPaymentResult(outcome, needsReload);
  }

  /**
   * Shows the amount and the card, and lets the user confirm the payment. Entering a new card counts as a confirmation.
   */
  private async confirmCardPayment(
    invoices: Invoice[],
    cards: StripeCard[],
    previousInvoices: Invoice[],
  ): Promise<boolean> {
    const description = await this.paymentMessages.describePayment(
      invoices,
      previousInvoices,
      'stripeConnectedAccountId',
    );
    if (!description) return false;

    const names = new Set(invoices.map(getInvoiceName));
    const payment = { ...description, invoiceNames: [...names].join(', ') };
    const card = cards.find(({ defaultCard }) => defaultCard) ?? cards[0];
    if (!card) {
      const customer = await this.addNewStripeAccount(payment);
      return !!customer;
    }

    const choice = await this.askToPayWith(card, payment);
    if (choice === 'another') return this.useAnotherCard(cards, card, payment);
    return choice === 'pay';
  }

  /** Lets the user pay with the card, unless it has expired, or choose another one. */
  private askToPayWith(card: StripeCard, payment: PaymentToConfirm) {
    const payButtonText = this.language.text(payment.buttonTextKey, { amount: payment.amount });
    const isExpired = hasExpired(card.expiry);
    const cardTextKey = `payments.stripeService.${isExpired ? 'cardExpired' : 'payFrom'}`;
    const cardText = this.language.text(cardTextKey, { card: cardName(card) });
    const message = [cardText, ...payment.remarks].join('\n');
    return this.alerts.ask(payButtonText, message, {
      pay: isExpired ? undefined : payButtonText,
      another: 'payments.stripeService.anotherCard',
    });
  }

  /** Lets the user choose another saved card or add a new one. It becomes their default card. */
  private async useAnotherCard(
    cards: StripeCard[],
    currentCard: StripeCard,
    payment: PaymentToConfirm,
  ): Promise<boolean> {
    const otherCards = cards.filter((card) => card !== currentCard && !hasExpired(card.expiry));
    const newCardId = 0;
    let selectedId: number | undefined = newCardId;
    if (otherCards.length) {
      selectedId = await this.sheets.choose('payments.stripeService.anotherCard', [
        ...otherCards.map((card) => ({ label: cardName(card), value: card.stripeCardId })),
        { label: 'payments.stripeService.newCard', value: newCardId },
      ]);
    }
    if (selectedId === undefined) return false;

    if (selectedId === newCardId) {
      const customer = await this.addNewStripeAccount(payment);
      return !!customer;
    }
    const reply = await this.makeDefaultStripeCard(selectedId);
    return !!reply;
  }

  /** Asks an administrator who tests the app whether to simulate the payment. */
  async askAdminSimulate(): Promise<boolean> {
    const { devApp, cardPayments } = Environment;
    const isTestInstance = this.hosts.isTestInstanceApp() || this.hosts.isTestInstance();
    const isDebugHost = location.host === cardPayments.debugHost;
    const canSimulate = devApp || isDebugHost || isTestInstance;
    if (!canSimulate) return false;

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

    let errorMessage: string | undefined;
    try {
      const reply = await this.socket.request('simulateStripePayment', { stripeInvoiceIds, authCode });
      if (reply.stripeInvoices) {
        void this.paymentDone();
        return reply.stripeInvoices;
      }
      errorMessage = reply.message;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      errorMessage = error.message;
    }
    console.warn('The payment was not simulated', errorMessage);
    void this.showMessage(errorMessage ?? '', 'payments.stripeService.pleaseTryAgain');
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

  /** Returns false and shows a message if the request fails. The message stays until the user closes it. */
  private stickyToastOnError<T>(request: Promise<T>): Promise<T | false> {
    return stickyToastOnError(this.toasts, 'card-refused', request);
  }

  private showMessage(message: string, header?: string): Promise<void> {
    return this.alerts.showMessage(header, message, 'Ok', { backdropDismiss: false });
  }
}

/** Formats an expiry date, such as "03/2030". */
export function formatExpiry({ expMonth, expYear }: { expMonth: number; expYear: number }): string {
  return `${String(expMonth).padStart(2, '0')}/${expYear}`;
}

function createProfileUpdate(
  contact: Contact | CurrentUser,
  email: string,
  password: string | undefined,
): ProfileUpdate {
  const { firstName, lastName, gender, dob, occupation, address } = contact;
  const profile: ProfileUpdate = {
    firstName,
    lastName,
    gender,
    occupation,
    email,
    dob: dob || null,
    sendConfirmationEmail: false,
  };
  if (address) {
    const ownAddress = { ...address, contactAccount: false };
    profile.address = ownAddress;
  }
  if (password) {
    profile.password = password;
  }
  return profile;
}

function getCardErrorKey({ message, serverMessage }: RequestError): string {
  const isCardDeclined = serverMessage.includes('card') && serverMessage.includes('declined');
  if (isCardDeclined) return 'payments.stripeService.payError.cardDeclined';

  const needsSupport = serverMessage.includes('request-id:');
  return needsSupport ? 'payments.stripeService.payError.getSupport' : message;
}
