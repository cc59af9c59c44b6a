import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { stickyToastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import { receivingAccounts } from '@common/invoices';
import type { GoCardlessAccount, GoCardlessMandate } from '@common/wire/payments/accounts';
import type { UserTeams } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import type { Reply } from '@common/wire/wire';
import { MakePaymentsService, type PaymentOutcome } from '../../checkout/data/make-payments.service';
import { PayerInvoicesService } from '../../invoices/data/payer-invoices.service';
import { PaymentMessagesService } from './payment-messages.service';

/** Manages the direct debits of members and the clubs' accounts for them, and pays with them. */
@Service()
export class GoCardlessService {
  private readonly socket = inject(WebsocketService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly payments = inject(MakePaymentsService);
  private readonly account = inject(UserAccountService);
  private readonly paymentMessages = inject(PaymentMessagesService);
  private readonly toasts = inject(ToastService);

  /** The name that the user has entered for their bank account. It is kept in case the external form doesn't open. */
  private readonly typedAccountName = this.account.clubService.createClubState<string>();

  /**
   * Returns a member's direct debits, or by default the user's own. With `updateStatus`, the server first checks their
   * current status. If the request fails, it shows a message and returns false.
   */
  async getMandateDetails(
    targetUserAccountId = this.account.getCurrentUser().userAccountId,
    updateStatus = false,
  ): Promise<GoCardlessMandate[] | false> {
    const sandbox = Environment.sandboxClubs.includes(this.currentClub.club);
    const request = this.socket.request('usersMandates', { targetUserAccountId, sandbox, updateStatus });
    const reply = await this.stickyToastOnError(request);
    return reply ? reply.goCardlessMandates : false;
  }

  /** Like `getMandateDetails()`, but returns the direct debits with their current status. */
  getUpdatedMandates(targetUserAccountId?: number): Promise<GoCardlessMandate[] | false> {
    return this.getMandateDetails(targetUserAccountId, true);
  }

  /**
   * Opens the provider's form for a new direct debit. Always returns false, because the direct debit isn't active yet.
   */
  async addMandate(goCardlessAccountId = this.currentClub.goCardlessAccountId ?? 0): Promise<false> {
    await this.openMandateForm(goCardlessAccountId);
    const isActiveYet = false;
    return isActiveYet;
  }

  /**
   * Opens the provider's form for a new direct debit. Returns false if the user cancels or the form can't be opened.
   */
  private async openMandateForm(goCardlessAccountId: number): Promise<boolean> {
    const accountName = await this.askForAccountName();
    if (accountName === undefined) return false;

    this.typedAccountName.next(accountName);
    const request = this.createMandateRequest(accountName, goCardlessAccountId);
    try {
      const { mandateUrl } = await this.socket.request('mandateUrl', request);
      this.typedAccountName.next(undefined);
      await this.explainAndOpenPage(mandateUrl);
      return true;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        await this.alerts.showMessage('payments.goCardlessService.error', error.message);
      }
      return false;
    }
  }

  /** Explains that the form is on a page outside the app. Ends when the user has opened it. */
  private async explainAndOpenPage(url: string): Promise<void> {
    const alert = await this.alerts.create({
      message: 'payments.goCardlessService.leaveAppToSetup',
      backdropDismiss: false,
      buttons: [{ text: 'Ok', handler: () => void this.browser.sysAppOpenUrl(url) }],
    });
    await alert.present();
    await alert.onDidDismiss();
  }

  private askForAccountName(): Promise<string | undefined> {
    return this.alerts.prompt(
      'payments.goCardlessService.mandateName',
      'payments.goCardlessService.explainMandateName',
      {
        placeholder: 'payments.goCardlessService.mandateNameTitlePlaceholder',
        value: this.typedAccountName.value,
      },
      'payments.goCardlessService.continue',
      { backdropDismiss: false },
    );
  }

  private createMandateRequest(accountName: string, goCardlessAccountId: number) {
    const title = accountName.trim() || this.language.text('payments.goCardlessService.myAccount');
    const { title: clubName } = this.currentClub;
    const description = this.language.text('payments.goCardlessService.paymentsTo', { clubName });
    return { title, goCardlessAccountId, description, address: this.getPostalAddress() };
  }

  private getPostalAddress() {
    const user = this.account.getCurrentUser();
    const address = user.address ?? this.addressBook.getContactSync(user.userAccountId)?.address;
    const { address1: addressLine1 = '', city = '', postCode = '' } = address ?? {};
    return { addressLine1, city, postCode };
  }

  async deleteGoCardlessMandate(goCardlessMandateId: number): Promise<GoCardlessMandate | false> {
    const request = this.socket.request('deleteGoCardlessMandate', { goCardlessMandateId });
    const reply = await this.stickyToastOnError(request);
    if (!reply) return false;

    // Payments that were to be collected by this direct debit are due again.
    this.payerInvoices.refreshInvoices();
    return reply.goCardlessMandate;
  }

  async getClubConnectedAccounts(): Promise<GoCardlessAccount[] | false> {
    const reply = await this.stickyToastOnError(this.socket.request('goCardlessAccounts', {}));
    return reply ? reply.goCardlessAccounts : false;
  }

  getVerificationStatus(goCardlessAccountId: number): Promise<Reply<'verificationStatus'> | false> {
    return this.stickyToastOnError(this.socket.request('verificationStatus', { goCardlessAccountId }));
  }

  /** Deletes an account. Its products and payments move to the replacement. */
  async deleteGoCardlessAccount(
    goCardlessAccountId: number,
    replacementId: number,
  ): Promise<GoCardlessAccount | false> {
    const request = this.socket.request('deleteGoCardlessAccount', { goCardlessAccountId, replacementId });
    const reply = await this.stickyToastOnError(request);
    return reply ? reply.goCardlessAccount : false;
  }

  /** Makes an account the club's default, and returns the updated club. */
  async defaultGoCardlessAccount(goCardlessAccountId: number): Promise<ClubRecord | false> {
    const { club } = this.currentClub;
    const request = this.socket.request('defaultGoCardlessAccount', { goCardlessAccountId });
    const reply = await this.stickyToastOnError(request);
    if (!reply) return false;

    this.account.updateClub(reply.dravoVoucher, club);
    return reply.dravoVoucher;
  }

  /** The URL where the club connects its account. */
  async getOAuthUrl(): Promise<string | false> {
    const request = this.socket.request('oauthUrl', { sandbox: !Environment.production });
    const reply = await this.stickyToastOnError(request);
    return reply ? reply.oauthUrl : false;
  }

  /**
   * Pays by direct debit, and lets the user set one up first if necessary. Returns false if nothing was paid. With
   * `needsReload`, the caller always has to load the payments again.
   */
  async checkMandateAndPay(
    shownInvoices: Invoice[],
    payerId: number,
    userTeams?: UserTeams,
    needsReload = false,
  ): Promise<PaymentOutcome | false> {
    // Offline, the payment isn't kept to be sent later, when the user may have forgotten it.
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const mandates = await this.getActiveMandates(shownInvoices, payerId);
    if (!mandates.length) return false;

    let goCardlessMandateId = 0;
    const askUser = async (invoices: Invoice[], previousInvoices: Invoice[]) => {
      const selectedId = await this.chooseMandate(mandates, invoices, previousInvoices);
      goCardlessMandateId = selectedId ?? 0;
      return goCardlessMandateId > 0;
    };
    const confirmedInvoices = await this.payments.confirmWithUser(shownInvoices, askUser);
    if (!confirmedInvoices) return false;

    const outcome = await this.payments.pay(confirmedInvoices, { userTeams, goCardlessMandateId });
    return this.paymentMessages.showPaymentResult(outcome, needsReload);
  }

  /**
   * Returns the payer's active direct debits. If there are none, it opens the form for one, and continues when the user
   * returns.
   */
  private async getActiveMandates(invoices: Invoice[], payerId: number): Promise<GoCardlessMandate[]> {
    const [firstInvoice = {}] = invoices;
    const { goCardlessAccountId } = receivingAccounts(firstInvoice, this.currentClub);
    const activeMandates = await this.loadActiveMandates(payerId);
    if (!activeMandates) return [];
    if (activeMandates.length) return activeMandates;

    const isFormOpened = await this.openMandateForm(goCardlessAccountId);
    return isFormOpened ? this.waitForNewMandate(payerId) : [];
  }

  /** Asks whether the user has set up their direct debit, until it is active or the user stops. */
  private async waitForNewMandate(payerId: number): Promise<GoCardlessMandate[]> {
    const isSetUp = await this.alerts.confirm(
      'payments.goCardlessService.isSetUp',
      'payments.goCardlessService.isSetUpText',
      'payments.goCardlessService.goOn',
      'payments.goCardlessService.later',
      { backdropDismiss: false },
    );
    if (!isSetUp) return [];

    const activeMandates = await this.loadActiveMandates(payerId);
    if (!activeMandates) return [];
    if (activeMandates.length) return activeMandates;

    void this.toasts.presentToast('payments.goCardlessService.notYet');
    return this.waitForNewMandate(payerId);
  }

  private async loadActiveMandates(payerId: number): Promise<GoCardlessMandate[] | false> {
    const mandates = await this.getUpdatedMandates(payerId);
    if (!mandates) return false;
    return mandates.filter(({ status, cancelled }) => status === 'ACTIVE' && cancelled === -1);
  }

  private get currentClub(): ClubRecord {
    return this.account.clubService.getCurrentClub();
  }

  /** Shows the amount, and lets the user confirm it and choose a bank account. Returns undefined if they cancel. */
  private async chooseMandate(
    mandates: GoCardlessMandate[],
    invoices: Invoice[],
    previousInvoices: Invoice[],
  ): Promise<number | undefined> {
    const payment = await this.paymentMessages.describePayment(
      invoices,
      previousInvoices,
      'goCardlessAccountId',
    );
    if (!payment) return undefined;

    const buttonText = this.language.text(payment.buttonTextKey, { amount: payment.amount });
    const question = this.language.text('payments.goCardlessService.chooseMandate');
    const message = [...payment.remarks, question].join('\n');
    const choices = mandates.map(({ goCardlessMandateId, title, mandate }, index) => ({
      label: title || mandate,
      value: goCardlessMandateId,
      checked: index === 0,
    }));
    return this.alerts.choose(buttonText, message, choices, buttonText);
  }

  /** Returns false and shows a message if the request fails. The message stays until the user closes it. */
  private stickyToastOnError<T>(request: Promise<T>): Promise<T | false> {
    return stickyToastOnError(this.toasts, 'debit-refused', request);
  }
}
