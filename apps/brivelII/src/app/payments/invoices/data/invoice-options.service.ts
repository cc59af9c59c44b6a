import { computed, inject, Injectable, signal } from '@angular/core';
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
import { priceIdOf, productOfInvoice } from './rates';

/** The result of an action on an invoice, with the updated invoices. */
export interface InvoiceActionResult {
  action: 'paid' | 'deleted' | 'creditNoteApplied' | 'concessionChanged' | 'unpaid' | 'edited';
  invoice?: Invoice;
  /** The instalments that were recorded as paid together. */
  invoices?: Invoice[];
  /** The invoices that a credit note changes: the unpaid one, the earlier paid one, and the credit itself. */
  stripeInvoice?: Invoice;
  existingStripeInvoice?: Invoice;
  creditStripeInvoice?: Invoice;
}

/** The ways to pay a club outside the app: cash, bank transfer or card terminal. */
export type ManualPaymentMethod = 'cash' | 'bacs' | 'POS';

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
@Injectable({ providedIn: 'root' })
export class InvoiceOptionsService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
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
    kind: ManualPaymentMethod,
  ): Promise<InvoiceActionResult | undefined> {
    const [first] = instalments;
    const payer = contact ?? (first && this.payerOf(first));
    const message = this.language.text(`teamPayments.receievedInstalments${kind}`, {
      contact: fullNameOrEmpty(payer),
    });
    const invoices: Invoice[] = [];
    const sending = this.createFormRequest<(Invoice | false)[]>(first);
    const save = async (chosen: Invoice[]) => {
      const answers = await sending.start(() =>
        Promise.all(chosen.map((invoice) => this.sendPayment(invoice, collector, kind))),
      );
      const noted = chosen.flatMap((invoice, at) => {
        const answer = answers[at];
        return answer ? { ...answer, contact: invoice.contact ?? contact } : [];
      });
      invoices.push(...noted);
      const failed = chosen.filter((_, at) => !answers[at]);
      if (!failed.length) return noted;

      const refs = failed.map(({ reference }) => reference).join(', ');
      void this.toasts.presentToast(this.language.text('teamPayments.instalmentsFailed', { refs }));
      // Loads the failed instalments again, because somebody else may have recorded or changed them.
      const payer = failed[0]!.userAccountId;
      const paid = await this.invoices.getPaymentsHistory(payer, []);
      const due = await this.invoices.getPaymentsDue([payer], true);
      const isFailed = ({ stripeInvoiceId }: Invoice) =>
        failed.some((one) => one.stripeInvoiceId === stripeInvoiceId);
      return [...noted, ...[...((paid && paid.stripeInvoices) || []), ...(due || [])].filter(isFailed)];
    };
    const inputs = { header: 'teamPayments.markInstalmentsPaid', message, invoices: instalments, kind, save };
    await this.modals.open(markInstalmentsPaid, inputs, { ...bottomSheet, backdropDismiss: false });
    await sending.end();
    return invoices.length ? { action: 'paid', invoices } : undefined;
  }

  applyCreditNote(listed: Invoice, currentUser: CurrentUser): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(listed, async () => {
      const invoice = await this.reloadInvoice(listed);
      if (!invoice) return undefined;

      const user = this.payerOf(invoice);
      const event = invoice.invoiceEvent ?? undefined;
      const answer = await this.openCreditForm(
        { invoice, user, currentUser, event, fromAdmin: true },
        ({ stripeInvoiceId = -1, amount, clubIncome, notes }) => ({
          stripeInvoiceId: invoice.stripeInvoiceId,
          existingStripeInvoiceId: stripeInvoiceId,
          amount: Number(amount) || -1,
          clubIncome: Number(clubIncome) || -1,
          notes,
        }),
      );
      return answer && answer.stripeInvoice
        ? {
            action: 'creditNoteApplied',
            ...answer,
            stripeInvoice: { ...answer.stripeInvoice, contact: invoice.contact },
          }
        : undefined;
    });
  }

  /**
   * Gives a credit that isn't for a certain invoice, so the member's next monthly payment is lower. Without a member,
   * the form asks for one.
   */
  async giveCredit(user: Contact | undefined, currentUser: CurrentUser): Promise<boolean> {
    const answer = await this.openCreditForm(
      { user, currentUser, fromAdmin: true },
      ({ contact, amount, notes }) => ({
        stripeInvoiceId: -1,
        existingStripeInvoiceId: -1,
        clubIncome: -1,
        targetUserAccountId: contact?.userAccountId,
        amount: Number(amount),
        notes,
      }),
    );
    return !!answer;
  }

  private async openCreditForm(
    inputs: Omit<CreditInputs, 'save'>,
    requestOf: (wish: Credit) => Request<'recordPartPayment'>,
  ): Promise<Reply<'recordPartPayment'> | false> {
    const sending = this.createFormRequest<Reply<'recordPartPayment'> | false>(inputs.invoice);
    const shown = inputs.invoice && this.trackInvoice(inputs.invoice);
    const save = async (wish: Credit) => {
      const credit = () => this.invoices.applyCreditNote(requestOf(wish), shown?.invoice());
      const isSaved = !!(await sending.start(credit));
      if (!isSaved) {
        await shown?.renew();
      }
      return isSaved;
    };
    const owes = shown?.owes;
    await this.modals.open(creditNote, { ...inputs, owes, save }, { backdropDismiss: false });
    return (await sending.end()) ?? false;
  }

  deleteInvoice(invoice: Invoice): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(invoice, async () => {
      const text = this.language.text(
        isCredit(invoice) ? 'teamPayments.clearPaymentcredit' : 'teamPayments.deleteInvoicePrompt',
        this.invoiceTexts(invoice),
      );
      const header = isCredit(invoice) ? undefined : 'Delete Invoice';
      const isSure = await this.confirmAction(text, { header, yes: 'teamPayments.delete' });
      const gone = isSure && (await this.blockScreenDuring(this.invoices.deleteStripeInvoice(invoice)));
      return gone ? { action: 'deleted' } : undefined;
    });
  }

  /** Changes the amount of an invoice, with a reason. */
  editInvoice(listed: Invoice): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(listed, async () => {
      const invoice = await this.reloadInvoice(listed);
      if (!invoice) return undefined;

      const { stripeInvoiceId, contact } = invoice;
      const shown = this.trackInvoice(invoice);
      const sending = this.createFormRequest<Invoice | false>(invoice);
      const save = async (typed: ChangedAmounts) => {
        const edit = () =>
          this.invoices.editInvoice({
            stripeInvoiceId,
            amount: Number(typed.cardCost),
            amountCash: Number(typed.cashCost),
            notes: typed.notes,
            // The form began with the notes from the first version, so changes are compared with these.
            before: { ...displayedAmounts(shown.invoice()), notes: (invoice.notes ?? '').trim() },
          });
        const isSaved = !!(await sending.start(edit));
        if (!isSaved) {
          await shown.renew();
        }
        return isSaved;
      };
      const { owes, invoice: latest } = shown;
      const inputs = { header: 'teamPayments.editInvoice', owes, invoice, latest, save };
      await this.modals.open(editInvoiceAmounts, inputs, bottomSheet);
      const updated = await sending.end();
      return updated ? { action: 'edited', invoice: { ...updated, contact } } : undefined;
    });
  }

  /** Changes the invoice to a concession, or back to the full price. */
  changeConcession(invoice: Invoice): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(invoice, async () => {
      if ((await this.offlineCheck.checkNow()).offline) return undefined;

      const products = await this.blockScreenDuring(this.getLatestProducts());
      if (!products) return undefined;

      const base = this.getBaseProduct(invoice, products);
      if (!base) {
        void this.toasts.presentToast('teamPayments.noBaseProductFound');
        return undefined;
      }
      if (!base.concessionaryProducts.length) return void (await this.explainMissingConcessions());
      return this.changeConcessionMenu(invoice, base);
    });
  }

  /** The product that the invoice is for, with all its prices. */
  getBaseProduct(invoice: Invoice, products: readonly Product[]): Product | undefined {
    return productOfInvoice(invoice, products);
  }

  async changeConcessionMenu(invoice: Invoice, base: Product): Promise<InvoiceActionResult | undefined> {
    const rateOf = (
      name: string,
      cost: number,
      { treasurerProduct }: Pick<Concession, 'treasurerProduct'>,
    ) => {
      const label = `${name} ${this.money.format(cost, base.currency)}`;
      const disabled = !this.rights().canManagePayments && (treasurerProduct || base.treasurerProduct);
      const reason = disabled ? ` · ${this.language.text('payments.memberships.treasurerOnly')}` : '';
      return { label: label + reason, disabled };
    };
    const contact = fullNameOrEmpty(this.payerOf(invoice));
    const header = this.language.text('events.assignMatchFees.setRate', { contact });
    const chosen = await this.sheets.choose(header, [
      { ...rateOf(base.displayName || base.title, base.cost, base), value: 0 },
      ...base.concessionaryProducts
        .filter(({ deletedTimestamp }) => deletedTimestamp === -1)
        .map((row) => ({
          ...rateOf(row.displayName || row.concession.concessionType, row.cost, row),
          value: row.concession.stripeConcessionId,
        })),
    ]);
    return chosen === undefined ? undefined : this.setConcession(chosen, invoice, base);
  }

  /** Changes the price of an invoice. Use 0 for the full price. */
  async setConcession(
    stripeConcessionId: number,
    invoice: Invoice,
    base: Product,
  ): Promise<InvoiceActionResult | undefined> {
    const price = priceIdOf(base, stripeConcessionId);
    if (!price || price === invoice.invoiceProducts[0]?.stripeInvoiceProductId) return undefined;

    const { stripeInvoiceId, userAccountId, eventFixtureId, contact } = invoice;
    const request = { stripeInvoiceId, stripeInvoiceProductId: price, targetUserAccountId: userAccountId };
    const updated = await this.blockScreenDuring(
      this.invoices.transferInvoicesProduct({
        ...request,
        notifyUser: false,
        eventFixtureId,
        before: displayedAmounts(invoice),
      }),
      SHORT_WAIT_MS,
    );
    const changed = updated && (updated.find((one) => one.stripeInvoiceId === stripeInvoiceId) ?? updated[0]);
    return changed ? { action: 'concessionChanged', invoice: { ...changed, contact } } : undefined;
  }

  /** Undoes a payment. `kind` is the way in which it was made. */
  clearPayment(
    invoice: Invoice,
    kind: ManualPaymentMethod | 'credit' | 'moved',
  ): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(invoice, async () => {
      const paid = {
        ...this.invoiceTexts(invoice),
        fmtAmount: this.formatAmount(invoice, chargedAmount(invoice)),
      };
      if (!(await this.confirmAction(this.language.text(`teamPayments.clearPayment${kind}`, paid))))
        return undefined;

      const { stripeInvoiceId, contact } = invoice;
      const cleared = await this.blockScreenDuring(
        this.invoices.clearPayment(stripeInvoiceId),
        SHORT_WAIT_MS,
      );
      if (!cleared) return undefined;

      void this.toasts.presentToast(
        this.language.text('teamPayments.clearedPayment', this.invoiceTexts(invoice)),
      );
      return { action: 'unpaid', invoice: { ...cleared, contact } };
    });
  }

  /** Emails the receipt to the member or to their guardian. */
  async emailReceipt(invoice: Invoice): Promise<void> {
    const payer = this.payerOf(invoice);
    const email = payer?.email || (payer && (await this.getGuardianEmail(payer)));
    // Some treasurers can't see email addresses. In that case, the server finds the address.
    const isHidden = !email && !this.rights().canSeeAllDetails;
    if (!email && !isHidden) return this.toasts.presentToast('No email linked to account');

    const product = invoice.invoiceProducts.map((line) => receiptLine(line, invoice)).join(',<br/>');
    const { reference, paidTimestamp, paymentType } = invoice;
    const sent = await this.invoices.sendEmail({
      templateId: Environment.receiptTemplate,
      name: fullNameOrEmpty(payer),
      email: email || '',
      targetUserAccountId: invoice.userAccountId,
      dataMap: {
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
      },
    });
    if (sent) {
      void this.toasts.presentToast('teamPayments.receiptEmailed');
    }
  }

  /** Returns the email address of the member's first guardian who has one, or an empty text. */
  async getGuardianEmail(member: Pick<Contact, 'guardians'>): Promise<string> {
    const { addressBookId } = this.clubs.getCurrentClub();
    for (const id of guardianIdsOf(member, addressBookId)) {
      const [guardian] = await this.addressBook.getMissingContact(id);
      if (guardian?.email) return guardian.email;
    }
    return '';
  }

  /** Loads the invoice again, because another treasurer may have changed it. Returns undefined offline. */
  private async reloadInvoice(listed: Invoice): Promise<Invoice | undefined> {
    if ((await this.offlineCheck.checkNow()).offline) return undefined;
    const { stripeInvoiceId, userAccountId, contact } = listed;
    const due = await withTimeout(this.invoices.getPaymentsDue([userAccountId], true), SHORT_WAIT_MS);
    const now = (due || []).find((one) => one.stripeInvoiceId === stripeInvoiceId);
    return now ? { ...now, contact } : listed;
  }

  /** The data of the invoice for a form. If the server refuses a change, `renew()` loads the latest version. */
  private trackInvoice(first: Invoice) {
    const invoice = signal(first);
    return {
      invoice: invoice.asReadonly(),
      owes: computed(() =>
        this.language.text('teamPayments.editInvoiceMessage', this.invoiceTexts(invoice())),
      ),
      renew: async () => invoice.set((await this.reloadInvoice(invoice())) ?? invoice()),
    };
  }

  private recordPayment(
    listed: Invoice,
    collector: Collector,
    kind: ManualPaymentMethod,
  ): Promise<InvoiceActionResult | undefined> {
    return this.runUnlessBusy(listed, async () => {
      const invoice = await this.reloadInvoice(listed);
      if (!invoice) return undefined;

      const { icon, prompt, done, type } = MANUAL_PAYMENT_METHODS[kind];
      const { contact } = invoice;
      const about = {
        ...this.invoiceTexts(invoice),
        fmtAmount: this.formatAmount(invoice, chargedAmount({ ...invoice, paymentType: type })),
      };
      if (!(await this.confirmAction(this.language.text(`teamPayments.${prompt}`, about), { icon })))
        return undefined;

      const paid = await this.blockScreenDuring(this.sendPayment(invoice, collector, kind), SHORT_WAIT_MS);
      if (!paid) return undefined;

      void this.toasts.presentToast(this.language.text(`teamPayments.${done}`, about));
      return { action: 'paid', invoice: { ...paid, contact } };
    });
  }

  private sendPayment(
    invoice: Invoice,
    collector: Collector,
    kind: ManualPaymentMethod,
  ): Promise<Invoice | false> {
    const { stripeInvoiceId, userAccountId: payer } = invoice;
    const amount = chargedAmount({ ...invoice, paymentType: MANUAL_PAYMENT_METHODS[kind].type });
    const taken = { stripeInvoiceId, collectorId: collector.userAccountId, amount };
    if (kind === 'cash') return this.invoices.markCashPayment(taken, payer);
    return kind === 'bacs' ? this.invoices.paidByBACS(taken, payer) : this.invoices.paidByPOS(taken, payer);
  }

  private async runUnlessBusy<T>(
    { stripeInvoiceId }: Invoice,
    work: () => Promise<T>,
  ): Promise<T | undefined> {
    // A second tap must not repeat the action, because somebody might pay twice.
    if (this.busyInvoiceIds().has(stripeInvoiceId)) return undefined;
    this.busyInvoiceIds.update((ids) => new Set(ids).add(stripeInvoiceId));
    try {
      return await work();
    } finally {
      this.busyInvoiceIds.update((ids) => new Set([...ids].filter((id) => id !== stripeInvoiceId)));
    }
  }

  /**
   * Handles the request of a form. If the user closes the form before the answer arrives, they get a message when it is
   * done.
   */
  private createFormRequest<Answer>(invoice: Invoice | undefined) {
    let answer: Promise<Answer> | undefined;
    let isWaiting = false;
    return {
      start: (work: () => Promise<Answer>): Promise<Answer> => {
        isWaiting = true;
        answer = this.sendFormData(work).finally(() => (isWaiting = false));
        return answer;
      },
      end: async (): Promise<Answer | undefined> => {
        const wasLeft = isWaiting;
        // The code that sent the request already shows the error.
        const done = await answer?.catch(() => undefined);
        const isDone = Array.isArray(done) ? done.some(Boolean) : !!done;
        if (wasLeft && isDone && invoice) {
          void this.toasts.presentToast(
            this.language.text('teamPayments.doneLate', this.invoiceTexts(invoice)),
          );
        }
        return done;
      },
    };
  }

  /** Sends the data of a form. Offline, it throws an error instead of waiting for a connection. */
  private async sendFormData<T>(work: () => Promise<T>): Promise<T> {
    await this.loader.requireConnection();
    return this.blockScreenDuring(work(), LONG_WAIT_MS);
  }

  /** Blocks the screen during a request, but at most for the given time. Always waits for the answer. */
  private async blockScreenDuring<T>(work: Promise<T>, limit?: number): Promise<T> {
    await this.loader
      .withLoader(() => work, limit)
      .catch((error: unknown) => {
        if (!(error instanceof TimeOutError)) throw error;
      });
    return work;
  }

  private async confirmAction(
    message: string | Markup,
    { header, yes = 'teamPayments.confirm', icon }: { header?: string; yes?: string; icon?: string } = {},
  ): Promise<boolean> {
    const alert = await this.alerts.create({
      header,
      message,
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
    return (await alert.onDidDismiss()).role === 'confirm';
  }

  private async explainMissingConcessions(): Promise<void> {
    const isSure = await this.alerts.confirm(
      'teamPayments.noConcessions',
      'teamPayments.noConcessionsMessage',
      'clubProducts.showMeAdmins',
      'clubProducts.cancel',
    );
    if (!isSure) return;
    await this.pageOpener.open({ appPath: '/app/contacts/contactAdmins' });
  }

  private async getLatestProducts(): Promise<Product[] | false | undefined> {
    const season = await this.cps.getLatestClubSeason();
    return season ? this.cps.getProducts(season.clubSeasonId) : undefined;
  }

  private payerOf({ contact, userAccountId }: Invoice): Contact | undefined {
    return contact ?? this.addressBook.getContactSync(userAccountId);
  }

  private invoiceTexts(invoice: Invoice): { contact: string; ref: string; fmtAmount: string } {
    const fmtAmount = this.formatAmount(invoice, amountDue(invoice));
    return { contact: fullNameOrEmpty(this.payerOf(invoice)), ref: invoice.reference, fmtAmount };
  }

  private formatAmount({ currency }: Invoice, amount: number): string {
    return this.money.format(amount, currency);
  }
}

const fullNameOrEmpty = (contact: Pick<Contact, 'firstName' | 'lastName'> | undefined) =>
  contact ? fullName(contact) : '';

function receiptLine(
  { title, instalmentCount = 1 }: Invoice['invoiceProducts'][number],
  invoice: Invoice,
): string {
  return instalmentCount > 1
    ? `${title}, Instal.: ${instalmentNumber(invoice)} of ${instalmentCount}`
    : title;
}

function addIconAbove(alert: HTMLIonAlertElement, name: string): void {
  const icon = document.createElement('ion-icon');
  icon.name = name;
  icon.style.cssText = 'display: block; margin: 0 auto 8px; font-size: 40px';
  alert.querySelector('.alert-message')?.prepend(icon);
}
