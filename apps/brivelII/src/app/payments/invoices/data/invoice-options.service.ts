import { computed, inject, Service, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import type { Markup } from '@app/platform/data/markup';
import { MoneyService } from '@app/platform/data/money.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RightsService } from '@app/session/data/rights.service';
import '@app/shared/icons';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { emailBranding } from '@common/branding';
import { Environment } from '@common/environment';
import { amountDue, chargedAmount, displayedAmounts, instalmentNumber, isCredit } from '@common/invoices';
import { fullName, guardianIdsOf } from '@common/members';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Concession, Product } from '@common/wire/payments/products';
import type { CurrentUser } from '@common/wire/session';
import type { Reply, Request } from '@common/wire/wire';
import { ClubProductsService } from '../../products/data/club-products.service';
import {
  type ChangedAmounts,
  type Credit,
  type CreditInputs,
  creditNote,
  editInvoiceAmounts,
  markInstalmentsPaid,
} from '../invoices.screens';
import { ClubInvoicesService } from './club-invoices.service';
import { PayerInvoicesService } from './payer-invoices.service';
import { priceIdOf, productOfInvoice } from './price-of-invoice';

/** The result of an action on an invoice, with the updated invoices. */
export interface InvoiceActionResult {
  action: 'paid' | 'deleted' | 'creditNoteApplied' | 'concessionChanged' | 'unpaid' | 'edited';
  invoice?: Invoice;
  /** The instalments that were recorded as paid together. */
  invoices?: Invoice[];
  /** The unpaid invoice from which a credit was subtracted. */
  stripeInvoice?: Invoice;
  /** The paid invoice whose money was used for the credit. */
  existingStripeInvoice?: Invoice;
  creditStripeInvoice?: Invoice;
}

/** The ways to pay a club outside the app: cash, bank transfer or card terminal. */
export type ManualPaymentMethod = 'cash' | 'bacs' | 'POS';

/** The member who has received a payment outside the app. */
type Collector = Pick<CurrentUser, 'userAccountId'>;

const MANUAL_PAYMENT_METHODS = {
  cash: { icon: 'cash-outline', prompt: 'paidCashPrompt', done: 'confirmPaidCash', type: 'CASH' },
  bacs: {
    icon: 'swap-horizontal-outline',
    prompt: 'paidByBacsPrompt',
    done: 'confirmPaidByBacs',
    type: 'BACS',
  },
  POS: { icon: 'card-outline', prompt: 'paidByPOSPrompt', done: 'confirmPaidByPOS', type: 'POS' },
} as const;

/** The longest time for which a request blocks the screen. It continues in the background after that. */
const SHORT_WAIT_MS = 2000;
const LONG_WAIT_MS = 5000;

/** What treasurers and coaches can do with an invoice. All actions return undefined if the user cancels. */
@Service()
export class InvoiceOptionsService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly products = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly rights = inject(RightsService).rights;
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  private readonly busyInvoiceIds = signal<ReadonlySet<number>>(new Set());

  /** Whether an action for this invoice is running. Lists then show a spinner instead of the amount. */
  isActionRunning({ stripeInvoiceId }: Pick<Invoice, 'stripeInvoiceId'>): boolean {
    return this.busyInvoiceIds().has(stripeInvoiceId);
  }

  paidCash(invoice: Invoice, collector: Collector) {
    return this.recordPayment(invoice, collector, 'cash');
  }

  paidByBacs(invoice: Invoice, collector: Collector) {
    return this.recordPayment(invoice, collector, 'bacs');
  }

  paidByPOS(invoice: Invoice, collector: Collector) {
    return this.recordPayment(invoice, collector, 'POS');
  }

  /** Asks which instalments were paid, and records them. Returns the recorded ones, even if others fail. */
  async paidCashOrBACSMultiple(
    instalments: Invoice[],
    contact: Contact | undefined,
    collector: Collector,
    method: ManualPaymentMethod,
  ): Promise<InvoiceActionResult | undefined> {
    const [firstInstalment] = instalments;
    const payer = contact ?? (firstInstalment && this.payerOf(firstInstalment));
    const message = this.language.text(`teamPayments.receievedInstalments${method}`, {
      contact: fullNameOrEmpty(payer),
    });
    const recordedInvoices: Invoice[] = [];
    const formRequest = this.createFormRequest<(Invoice | false)[]>(firstInstalment);
    const save = async (selectedInstalments: Invoice[]) => {
      const answers = await formRequest.start(() =>
        Promise.all(selectedInstalments.map((invoice) => this.sendPayment(invoice, collector, method))),
      );
      const paidInvoices = selectedInstalments.flatMap((invoice, index) => {
        const paidInvoice = answers[index];
        return paidInvoice ? { ...paidInvoice, contact: invoice.contact ?? contact } : [];
      });
      recordedInvoices.push(...paidInvoices);
      const failedInstalments = selectedInstalments.filter((_, index) => !answers[index]);
      if (!failedInstalments.length) return paidInvoices;

      const reloadedInstalments = await this.reloadFailedInstalments(failedInstalments);
      return [...paidInvoices, ...reloadedInstalments];
    };
    const inputs = {
      header: 'teamPayments.markInstalmentsPaid',
      message,
      invoices: instalments,
      kind: method,
      save,
    };
    await this.modals.open(markInstalmentsPaid, inputs, { ...bottomSheet, backdropDismiss: false });
    await formRequest.finish();
    return recordedInvoices.length ? { action: 'paid', invoices: recordedInvoices } : undefined;
  }

  /**
   * Tells the user which instalments couldn't be recorded as paid. Then it loads these again, because somebody else may
   * have recorded or changed them.
   */
  private async reloadFailedInstalments(failedInstalments: Invoice[]): Promise<Invoice[]> {
    const refs = failedInstalments.map(({ reference }) => reference).join(', ');
    void this.toasts.presentToast(this.language.text('teamPayments.instalmentsFailed', { refs }));

    const payerId = failedInstalments[0]!.userAccountId;
    const history = await this.payerInvoices.getPaymentsHistory(payerId, []);
    const paymentsDue = await this.payerInvoices.getPaymentsDue([payerId], true);
    const invoices = [...(history ? history.stripeInvoices : []), ...(paymentsDue || [])];
    const failedIds = new Set(failedInstalments.map(({ stripeInvoiceId }) => stripeInvoiceId));
    return invoices.filter(({ stripeInvoiceId }) => failedIds.has(stripeInvoiceId));
  }

  /** Subtracts a credit from an unpaid invoice. */
  applyCreditNote(
    listedInvoice: Invoice,
    currentUser: CurrentUser,
  ): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(listedInvoice, async () => {
      const invoice = await this.reloadInvoice(listedInvoice);
      if (!invoice) return undefined;

      const user = this.payerOf(invoice);
      const event = invoice.invoiceEvent ?? undefined;
      const answer = await this.openCreditForm(
        { invoice, user, currentUser, event, fromAdmin: true },
        (credit) => ({
          stripeInvoiceId: invoice.stripeInvoiceId,
          existingStripeInvoiceId: credit.stripeInvoiceId ?? -1,
          amount: Number(credit.amount) || -1,
          clubIncome: Number(credit.clubIncome) || -1,
          notes: credit.notes,
        }),
      );
      if (!answer || !answer.stripeInvoice) return undefined;

      const stripeInvoice = { ...answer.stripeInvoice, contact: invoice.contact };
      return { action: 'creditNoteApplied', ...answer, stripeInvoice };
    });
  }

  /**
   * Gives a credit that isn't for a certain invoice, so the member's next monthly payment is lower. Without a member,
   * the form asks for one.
   */
  async giveCredit(member: Contact | undefined, currentUser: CurrentUser): Promise<boolean> {
    const answer = await this.openCreditForm({ user: member, currentUser, fromAdmin: true }, (credit) => ({
      stripeInvoiceId: -1,
      existingStripeInvoiceId: -1,
      clubIncome: -1,
      targetUserAccountId: credit.contact?.userAccountId,
      amount: Number(credit.amount),
      notes: credit.notes,
    }));
    return !!answer;
  }

  /** Opens the form for a credit, and returns the server's answer. Returns false if no credit was given. */
  private async openCreditForm(
    inputs: Omit<CreditInputs, 'save'>,
    createRequest: (credit: Credit) => Request<'recordPartPayment'>,
  ): Promise<Reply<'recordPartPayment'> | false> {
    const formRequest = this.createFormRequest<Reply<'recordPartPayment'> | false>(inputs.invoice);
    const trackedInvoice = inputs.invoice && this.trackInvoice(inputs.invoice);
    const save = async (credit: Credit) => {
      const answer = await formRequest.start(() =>
        this.invoices.applyCreditNote(createRequest(credit), trackedInvoice?.invoice()),
      );
      if (!answer) {
        await trackedInvoice?.reload();
      }
      return !!answer;
    };
    const formInputs = { ...inputs, amountDueText: trackedInvoice?.amountText, save };
    await this.modals.open(creditNote, formInputs, { backdropDismiss: false });
    const answer = await formRequest.finish();
    return answer ?? false;
  }

  deleteInvoice(invoice: Invoice): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(invoice, async () => {
      const header = isCredit(invoice) ? undefined : 'Delete Invoice';
      const questionKey = isCredit(invoice)
        ? 'teamPayments.clearPaymentcredit'
        : 'teamPayments.deleteInvoicePrompt';
      const question = this.language.text(questionKey, this.invoiceTexts(invoice));
      const isConfirmed = await this.confirmAction(question, { header, yes: 'teamPayments.delete' });
      if (!isConfirmed) return undefined;

      const deletedId = await this.blockScreenDuring(this.invoices.deleteStripeInvoice(invoice));
      return deletedId ? { action: 'deleted' } : undefined;
    });
  }

  /** Changes the amount of an invoice, with a reason. */
  editInvoice(listedInvoice: Invoice): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(listedInvoice, async () => {
      const invoice = await this.reloadInvoice(listedInvoice);
      if (!invoice) return undefined;

      const { stripeInvoiceId, contact } = invoice;
      const trackedInvoice = this.trackInvoice(invoice);
      const formRequest = this.createFormRequest<Invoice | false>(invoice);
      // The notes as the form shows them. They stay the same when the invoice is loaded again. The server compares them
      // with the stored notes, to notice what other people have changed.
      const previousNotes = (invoice.notes ?? '').trim();
      const save = async (changes: ChangedAmounts) => {
        const savedInvoice = await formRequest.start(() =>
          this.invoices.editInvoice({
            stripeInvoiceId,
            amount: Number(changes.cardCost),
            amountCash: Number(changes.cashCost),
            notes: changes.notes,
            before: { ...displayedAmounts(trackedInvoice.invoice()), notes: previousNotes },
          }),
        );
        if (!savedInvoice) {
          await trackedInvoice.reload();
        }
        return !!savedInvoice;
      };
      const inputs = {
        header: 'teamPayments.editInvoice',
        amountDueText: trackedInvoice.amountText,
        invoice,
        currentInvoice: trackedInvoice.invoice,
        save,
      };
      await this.modals.open(editInvoiceAmounts, inputs, bottomSheet);
      const updatedInvoice = await formRequest.finish();
      return updatedInvoice ? { action: 'edited', invoice: { ...updatedInvoice, contact } } : undefined;
    });
  }

  /** Changes the invoice to a concession, or back to the full price. */
  changeConcession(invoice: Invoice): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(invoice, async () => {
      const { offline } = await this.offlineCheck.checkNow();
      if (offline) return undefined;

      const products = await this.blockScreenDuring(this.getLatestProducts());
      if (!products) return undefined;

      const baseProduct = this.getBaseProduct(invoice, products);
      if (!baseProduct) {
        void this.toasts.presentToast('teamPayments.noBaseProductFound');
        return undefined;
      }
      if (!baseProduct.concessionaryProducts.length) {
        await this.explainMissingConcessions();
        return undefined;
      }
      return this.changeConcessionMenu(invoice, baseProduct);
    });
  }

  private async getLatestProducts(): Promise<Product[] | false | undefined> {
    const season = await this.products.getLatestClubSeason();
    return season ? this.products.getProducts(season.clubSeasonId) : undefined;
  }

  /** Explains that the product has no concessions, and offers to show the administrators, who can add some. */
  private async explainMissingConcessions(): Promise<void> {
    const wantsAdministrators = await this.alerts.confirm(
      'teamPayments.noConcessions',
      'teamPayments.noConcessionsMessage',
      'clubProducts.showMeAdmins',
      'clubProducts.cancel',
    );
    if (wantsAdministrators) {
      await this.pageOpener.open({ appPath: '/app/contacts/contactAdmins' });
    }
  }

  /** The product that the invoice is for, with all its prices. */
  getBaseProduct(invoice: Invoice, products: readonly Product[]): Product | undefined {
    return productOfInvoice(invoice, products);
  }

  async changeConcessionMenu(
    invoice: Invoice,
    baseProduct: Product,
  ): Promise<InvoiceActionResult | undefined> {
    const contact = fullNameOrEmpty(this.payerOf(invoice));
    const header = this.language.text('events.assignMatchFees.setRate', { contact });
    const fullPriceName = baseProduct.displayName || baseProduct.title;
    const fullPriceChoice = this.priceChoice(fullPriceName, baseProduct, baseProduct, FULL_PRICE);
    const concessions = baseProduct.concessionaryProducts.filter((row) => row.deletedTimestamp === -1);
    const concessionChoices = concessions.map((row) => {
      const concessionName = row.displayName || row.concession.concessionType;
      return this.priceChoice(concessionName, row, baseProduct, row.concession.stripeConcessionId);
    });
    const concessionId = await this.sheets.choose(header, [fullPriceChoice, ...concessionChoices]);
    if (concessionId === undefined) return undefined;

    return this.setConcession(concessionId, invoice, baseProduct);
  }

  /** A price in the menu. Some prices can only be chosen by treasurers. */
  private priceChoice(
    name: string,
    price: Pick<Concession, 'cost' | 'treasurerProduct'>,
    baseProduct: Product,
    concessionId: number,
  ) {
    const label = `${name} ${this.money.format(price.cost, baseProduct.currency)}`;
    const isForTreasurers = price.treasurerProduct || baseProduct.treasurerProduct;
    const disabled = isForTreasurers && !this.rights().canManagePayments;
    const reason = disabled ? ` · ${this.language.text('payments.memberships.treasurerOnly')}` : '';
    return { label: label + reason, disabled, value: concessionId };
  }

  /** Changes the price of an invoice. Use 0 for the full price. */
  async setConcession(
    stripeConcessionId: number,
    invoice: Invoice,
    baseProduct: Product,
  ): Promise<InvoiceActionResult | undefined> {
    const priceId = priceIdOf(baseProduct, stripeConcessionId);
    const currentPriceId = invoice.invoiceProducts[0]?.stripeInvoiceProductId;
    if (!priceId || priceId === currentPriceId) return undefined;

    const { stripeInvoiceId, contact } = invoice;
    const request = this.invoices.transferInvoicesProduct({
      stripeInvoiceId,
      stripeInvoiceProductId: priceId,
      targetUserAccountId: invoice.userAccountId,
      notifyUser: false,
      eventFixtureId: invoice.eventFixtureId,
      before: displayedAmounts(invoice),
    });
    const updatedInvoices = await this.blockScreenDuring(request, SHORT_WAIT_MS);
    if (!updatedInvoices) return undefined;

    const updatedInvoice =
      updatedInvoices.find((updated) => updated.stripeInvoiceId === stripeInvoiceId) ?? updatedInvoices[0];
    if (!updatedInvoice) return undefined;

    return { action: 'concessionChanged', invoice: { ...updatedInvoice, contact } };
  }

  /** Undoes a payment. `kind` is the way in which it was made. */
  clearPayment(
    invoice: Invoice,
    kind: ManualPaymentMethod | 'credit' | 'moved',
  ): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(invoice, async () => {
      const { stripeInvoiceId, contact } = invoice;
      const paidAmount = this.formatAmount(invoice, chargedAmount(invoice));
      const question = this.language.text(`teamPayments.clearPayment${kind}`, {
        ...this.invoiceTexts(invoice),
        fmtAmount: paidAmount,
      });
      const isConfirmed = await this.confirmAction(question);
      if (!isConfirmed) return undefined;

      const request = this.invoices.clearPayment(stripeInvoiceId);
      const unpaidInvoice = await this.blockScreenDuring(request, SHORT_WAIT_MS);
      if (!unpaidInvoice) return undefined;

      const message = this.language.text('teamPayments.clearedPayment', this.invoiceTexts(invoice));
      void this.toasts.presentToast(message);
      return { action: 'unpaid', invoice: { ...unpaidInvoice, contact } };
    });
  }

  /** Emails the receipt to the member or to their guardian. */
  async emailReceipt(invoice: Invoice): Promise<void> {
    const payer = this.payerOf(invoice);
    const email = payer ? payer.email || (await this.getGuardianEmail(payer)) : '';
    // Some treasurers can't see email addresses. In that case, the server finds the address.
    const canSeeEmail = this.rights().canSeeAllDetails;
    if (!email && canSeeEmail) {
      await this.toasts.presentToast('No email linked to account');
      return;
    }

    const isSent = await this.invoices.sendEmail({
      templateId: Environment.receiptTemplate,
      name: fullNameOrEmpty(payer),
      email,
      targetUserAccountId: invoice.userAccountId,
      dataMap: this.receiptData(invoice, payer),
    });
    if (isSent) {
      void this.toasts.presentToast('teamPayments.receiptEmailed');
    }
  }

  /** The values that the template of the email contains. */
  private receiptData(invoice: Invoice, payer: Contact | undefined) {
    const { reference, paidTimestamp, paymentType } = invoice;
    const product = invoice.invoiceProducts.map((line) => receiptLine(line, invoice)).join(',<br/>');
    return {
      ...emailBranding(this.clubs.getCurrentClub()),
      reference,
      invoice_number: reference,
      product,
      product_description: product,
      firstName: payer?.firstName ?? '',
      lastName: payer?.lastName ?? '',
      invoice_date: this.dates.toFormat(paidTimestamp, 'd/L/y'),
      invoice_amount: this.formatAmount(invoice, chargedAmount(invoice)),
      paymentMethod: paymentType ?? '',
    };
  }

  /** Returns the email address of the member's first guardian who has one, or an empty text. */
  async getGuardianEmail(member: Pick<Contact, 'guardians'>): Promise<string> {
    const { addressBookId } = this.clubs.getCurrentClub();
    for (const guardianId of guardianIdsOf(member, addressBookId)) {
      const [guardian] = await this.addressBook.getMissingContact(guardianId);
      if (guardian?.email) return guardian.email;
    }
    return '';
  }

  /** Loads the invoice again, because another treasurer may have changed it. Returns undefined offline. */
  private async reloadInvoice(listedInvoice: Invoice): Promise<Invoice | undefined> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return undefined;

    const { stripeInvoiceId, userAccountId, contact } = listedInvoice;
    // Helpers may take money for tickets, although they can't see what else somebody owes.
    const request = this.payerInvoices.requestUnpaidInvoices([userAccountId]).catch(() => []);
    const unpaidInvoices = await withTimeout(request, SHORT_WAIT_MS, []);
    const latestInvoice = unpaidInvoices.find((invoice) => invoice.stripeInvoiceId === stripeInvoiceId);
    return latestInvoice ? { ...latestInvoice, contact } : listedInvoice;
  }

  /**
   * Keeps the latest version of an invoice for a form, with a text that says how much is due. If the server refuses a
   * change, `reload()` loads the invoice again.
   */
  private trackInvoice(initialInvoice: Invoice) {
    const invoice = signal(initialInvoice);
    const amountText = computed(() =>
      this.language.text('teamPayments.editInvoiceMessage', this.invoiceTexts(invoice())),
    );
    const reload = async () => {
      const latestInvoice = await this.reloadInvoice(invoice());
      if (latestInvoice) {
        invoice.set(latestInvoice);
      }
    };
    return { invoice: invoice.asReadonly(), amountText, reload };
  }

  /** Records a payment outside the app after a confirmation. */
  private recordPayment(
    listedInvoice: Invoice,
    collector: Collector,
    method: ManualPaymentMethod,
  ): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(listedInvoice, async () => {
      const invoice = await this.reloadInvoice(listedInvoice);
      if (!invoice) return undefined;

      const { icon, prompt, done, type: paymentType } = MANUAL_PAYMENT_METHODS[method];
      const amount = chargedAmount({ ...invoice, paymentType });
      const texts = { ...this.invoiceTexts(invoice), fmtAmount: this.formatAmount(invoice, amount) };
      const question = this.language.text(`teamPayments.${prompt}`, texts);
      const isConfirmed = await this.confirmAction(question, { icon });
      if (!isConfirmed) return undefined;

      const request = this.sendPayment(invoice, collector, method);
      const paidInvoice = await this.blockScreenDuring(request, SHORT_WAIT_MS);
      if (!paidInvoice) return undefined;

      void this.toasts.presentToast(this.language.text(`teamPayments.${done}`, texts));
      return { action: 'paid', invoice: { ...paidInvoice, contact: invoice.contact } };
    });
  }

  private sendPayment(
    invoice: Invoice,
    collector: Collector,
    method: ManualPaymentMethod,
  ): Promise<Invoice | false> {
    const { stripeInvoiceId, userAccountId: payerId } = invoice;
    const paymentType = MANUAL_PAYMENT_METHODS[method].type;
    const amount = chargedAmount({ ...invoice, paymentType });
    const payment = { stripeInvoiceId, collectorId: collector.userAccountId, amount };
    switch (method) {
      case 'cash':
        return this.invoices.markCashPayment(payment, payerId);
      case 'bacs':
        return this.invoices.paidByBACS(payment, payerId);
      case 'POS':
        return this.invoices.paidByPOS(payment, payerId);
    }
  }

  /** Runs an action, unless another one for the same invoice is running. Otherwise, a second tap might pay it twice. */
  private async runUnlessBusy<T>(
    { stripeInvoiceId }: Invoice,
    action: () => Promise<T>,
  ): Promise<T | undefined> {
    if (this.busyInvoiceIds().has(stripeInvoiceId)) return undefined;

    this.busyInvoiceIds.update((ids) => new Set(ids).add(stripeInvoiceId));
    try {
      return await action();
    } finally {
      this.busyInvoiceIds.update((ids) => new Set([...ids].filter((id) => id !== stripeInvoiceId)));
    }
  }

  /**
   * Returns functions for the request of a form. The form sends its data with `start()`. When the form has closed,
   * `finish()` waits for the answer. If the user has closed the form early, a message tells them when it is done.
   */
  private createFormRequest<Answer>(invoice: Invoice | undefined) {
    let pendingAnswer: Promise<Answer> | undefined;
    let isPending = false;

    const start = (sendRequest: () => Promise<Answer>): Promise<Answer> => {
      isPending = true;
      pendingAnswer = this.sendFormData(sendRequest).finally(() => {
        isPending = false;
      });
      return pendingAnswer;
    };
    const finish = async (): Promise<Answer | undefined> => {
      const wasClosedEarly = isPending;
      // The code that sent the request already shows the error.
      const answer = await pendingAnswer?.catch(() => undefined);
      const hasSucceeded = Array.isArray(answer) ? answer.some(Boolean) : !!answer;
      if (wasClosedEarly && hasSucceeded && invoice) {
        const message = this.language.text('teamPayments.doneLate', this.invoiceTexts(invoice));
        void this.toasts.presentToast(message);
      }
      return answer;
    };
    return { start, finish };
  }

  /** Sends the data of a form. Offline, it throws an error instead of waiting for a connection. */
  private async sendFormData<T>(sendRequest: () => Promise<T>): Promise<T> {
    await this.loader.requireConnection();
    return this.blockScreenDuring(sendRequest(), LONG_WAIT_MS);
  }

  /** Blocks the screen during a request, but at most for the given time. Always waits for the answer. */
  private async blockScreenDuring<T>(request: Promise<T>, timeoutMs?: number): Promise<T> {
    try {
      await this.loader.withLoader(() => request, timeoutMs);
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
    }
    return request;
  }

  private async confirmAction(
    question: string | Markup,
    { header, yes = 'teamPayments.confirm', icon }: { header?: string; yes?: string; icon?: string } = {},
  ): Promise<boolean> {
    const alert = await this.alerts.create({
      header,
      message: question,
      backdropDismiss: false,
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: yes, role: 'confirm' },
      ],
    });
    await alert.present();
    if (icon) {
      addIconAbove(alert, icon);
    }
    const { role } = await alert.onDidDismiss();
    return role === 'confirm';
  }

  private payerOf({ contact, userAccountId }: Invoice): Contact | undefined {
    return contact ?? this.addressBook.getContactSync(userAccountId);
  }

  /** The values that the texts about an invoice contain: the member's name, the reference and the amount due. */
  private invoiceTexts(invoice: Invoice): { contact: string; ref: string; fmtAmount: string } {
    return {
      contact: fullNameOrEmpty(this.payerOf(invoice)),
      ref: invoice.reference,
      fmtAmount: this.formatAmount(invoice, amountDue(invoice)),
    };
  }

  private formatAmount({ currency }: Invoice, amount: number): string {
    return this.money.format(amount, currency);
  }
}

/** Stands for the full price, in place of a concession's id. */
const FULL_PRICE = 0;

const fullNameOrEmpty = (contact: Pick<Contact, 'firstName' | 'lastName'> | undefined) =>
  contact ? fullName(contact) : '';

/** The name of a product on a receipt, such as "Junior membership, Instal.: 2 of 3". */
function receiptLine(product: Invoice['invoiceProducts'][number], invoice: Invoice): string {
  const { title, instalmentCount = 1 } = product;
  if (instalmentCount <= 1) return title;
  return `${title}, Instal.: ${instalmentNumber(invoice)} of ${instalmentCount}`;
}

function addIconAbove(alert: HTMLIonAlertElement, iconName: string): void {
  const icon = document.createElement('ion-icon');
  icon.name = iconName;
  icon.style.cssText = 'display: block; margin: 0 auto 8px; font-size: 40px';
  alert.querySelector('.alert-message')?.prepend(icon);
}
