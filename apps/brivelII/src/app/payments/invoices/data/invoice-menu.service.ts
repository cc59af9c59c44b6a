/*
 * Builds the action menu for one invoice, runs the chosen action and hands its result to the
 * caller. Opening the menu loads related instalments where they matter, works out which actions
 * apply from the invoice's state and the user's rights, and shows them in a sheet. The choice goes
 * through a single switch, which leaves the changes themselves to InvoiceOptionsService. That
 * service also keeps the busy state that decides whether the menu opens at all. Emailing a receipt
 * and showing the details give undefined, just as cancelling does, so a caller can't tell these
 * apart.
 */
import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import {
  amountDue,
  hasBankPayment,
  hasSinglePrice,
  isCredit,
  isOpenInvoice,
  isPaid,
  isSettledByCredit,
} from '@common/invoices';
import { fullName } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { invoiceDetail } from '../invoices.screens';
import {
  type InvoiceActionResult,
  InvoiceOptionsService,
  type ManualPaymentMethod,
} from './invoice-options.service';
import { PayerInvoicesService } from './payer-invoices.service';

type InvoiceAction =
  | 'cash'
  | 'bacs'
  | 'POS'
  | 'instalments'
  | 'credit'
  | 'rate'
  | 'edit'
  | 'delete'
  | 'unpaid'
  | 'receipt'
  | 'show';

/** The payments that a treasurer or coach has recorded. Payments in the app aren't in this list. */
const manualMethodByType: Partial<Record<NonNullable<Invoice['paymentType']>, ManualPaymentMethod>> = {
  CASH: 'cash',
  BACS: 'bacs',
  POS: 'POS',
};

/**
 * Gives all instalments of one purchase the same key. An invoice without a first instalment id
 * uses its own id: invoice 70 without one gives 70, and invoice 71 that refers to 70 also gives
 * 70.
 */
const firstInstalmentId = (invoice: Invoice) => invoice.firstInstalmentInvoiceId || invoice.stripeInvoiceId;

/** Shows treasurers and coaches a menu with everything that they can do with an invoice. */
@Service()
export class InvoiceMenuService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly modals = inject(ModalService);
  private readonly options = inject(InvoiceOptionsService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly rights = inject(RightsService).rights;
  private readonly sheets = inject(SheetsService);
  private readonly account = inject(UserAccountService);

  /** Returns the result of the selected action, or undefined if the user cancels. */
  async openMenu(invoice: Invoice): Promise<InvoiceActionResult | undefined> {
    // While an action runs, the options service would ignore a second payment, edit or deletion
    // for the same invoice, so the menu doesn't open.
    if (this.options.isActionRunning(invoice)) return undefined;

    // Only the first product counts here. An invoice without products, or without a count, is
    // treated as a single payment.
    const hasInstalments = (invoice.invoiceProducts[0]?.instalmentCount ?? 1) > 1;
    const isUnpaid = invoice.paidTimestamp === -1;
    // The extra requests are made only for an unpaid invoice with several instalments. In other
    // cases the empty list also keeps the instalments action out of the menu.
    const instalments = hasInstalments && isUnpaid ? await this.getInstalments(invoice) : [];
    const choices = this.availableActions(invoice, instalments).map((action) => ({
      label: `invoiceMenu.${action}`,
      value: action,
      role: action === 'delete' ? ('destructive' as const) : undefined,
    }));
    const action = await this.sheets.choose(this.menuHeader(invoice), choices, this.menuHint(invoice));
    return action ? this.runAction(action, invoice, instalments) : undefined;
  }

  /** The heading of the menu. The member's name helps to notice a wrong tap in a list with many equal fees. */
  private menuHeader(invoice: Invoice): string {
    const member = invoice.contact ?? this.addressBook.getContactSync(invoice.userAccountId);
    const memberName = member ? fullName(member) : '';
    const productTitle = invoice.invoiceProducts[0]?.title;
    // Empty parts are dropped before joining, so an unknown member gives "Title · Reference"
    // without a leading separator.
    return [memberName, productTitle, invoice.reference].filter(Boolean).join(' · ');
  }

  /** Says how to do what people look for in this menu, but what the app doesn't do itself. */
  private menuHint(invoice: Invoice): string | undefined {
    if (isCredit(invoice) || !this.rights().canManagePayments) return undefined;
    if (isOpenInvoice(invoice)) return 'invoiceMenu.hints.moreTime';
    // Depends on the check above: an invoice that reaches this line has no paid time (-1) and yet
    // isn't open, which means that a payment is being processed.
    if (invoice.paidTimestamp === -1) return 'invoiceMenu.hints.processing';
    if (!isPaid(invoice)) return undefined;

    switch (invoice.paymentType) {
      case 'STRIPE':
        return 'invoiceMenu.hints.refundCard';
      case 'GOCARDLESS':
        return 'invoiceMenu.hints.refundDebit';
      case 'CASH':
      case 'BACS':
      case 'POS':
        return 'invoiceMenu.hints.refundByHand';
      default:
        return undefined;
    }
  }

  /** Returns all instalments of the same product, both paid and unpaid. */
  private async getInstalments(invoice: Invoice): Promise<Invoice[]> {
    const { userAccountId } = invoice;
    const [paymentsDue, history] = await Promise.all([
      this.payerInvoices.getPaymentsDue([userAccountId]),
      this.payerInvoices.getPaymentsHistory(userAccountId, []),
    ]);
    // Instalments with a bank payment are left out, so they can't be recorded as paid by hand as
    // well.
    const unpaidInvoices = (paymentsDue || []).filter((other) => !hasBankPayment(other));
    const unpaidIds = new Set(unpaidInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
    const pastInvoices = history ? history.stripeInvoices : [];
    // The two lists are loaded separately and may overlap. An instalment that is in both is kept
    // once, as the unpaid version.
    const paidInvoices = pastInvoices.filter(
      (other) => isPaid(other) && !unpaidIds.has(other.stripeInvoiceId),
    );
    // Invoices of other purchases by the same member drop out here. The order by id matters later,
    // because the options service takes the payer from the first instalment if no contact is
    // given.
    return [...unpaidInvoices, ...paidInvoices]
      .filter((other) => firstInstalmentId(other) === firstInstalmentId(invoice))
      .sort((a, b) => a.stripeInvoiceId - b.stripeInvoiceId);
  }

  /** The actions that the user can choose for this invoice, in the order of the menu. */
  private availableActions(invoice: Invoice, instalments: Invoice[]): InvoiceAction[] {
    if (isCredit(invoice)) return this.availableCreditActions(invoice);

    const isOpen = isOpenInvoice(invoice);
    const { canManagePayments } = this.rights();
    const unpaidInstalments = instalments.filter(({ paidTimestamp }) => paidTimestamp === -1);
    const productType = invoice.invoiceProducts[0]?.stripeProductTypeId;
    const canHaveConcession = productType !== ProductType.Fine && productType !== ProductType.Donation;
    // An invoice that was settled by a credit or costs nothing can be reopened, in case that was a mistake.
    const canBeReopened = isSettledByCredit(invoice) && !invoice.autoPayStatementId;
    // Such an invoice has nothing to pay back, so it is reopened by editing its amount and not by
    // undoing a payment. With 0 due, "edit" is offered, and "unpaid" only if the invoice was also
    // paid manually or moved.
    const isFree = canBeReopened && !amountDue(invoice);
    // A missing payment type becomes CREDIT, which isn't in the table of manual methods, so the
    // result is false.
    const wasPaidManually = !!manualMethodByType[invoice.paymentType ?? 'CREDIT'];
    const canUndoPayment = wasPaidManually || !!invoice.movedFromId || (canBeReopened && !isFree);
    // The order of these keys is the order of the menu, because the list is made from them below.
    // The type requires an entry for each action. Recording instalments together needs at least
    // two unpaid ones; a single one is handled by the ordinary payment actions.
    const isAvailable: Record<InvoiceAction, boolean> = {
      cash: isOpen,
      bacs: isOpen,
      POS: isOpen && this.hasCardTerminal(),
      instalments: unpaidInstalments.length > 1,
      credit: isOpen && canManagePayments,
      rate: isOpen && hasSinglePrice(invoice) && canHaveConcession,
      edit: isOpen || isFree,
      unpaid: isPaid(invoice) && canUndoPayment,
      receipt: isPaid(invoice),
      show: true,
      delete: isOpen,
    };
    const actions = Object.keys(isAvailable) as InvoiceAction[];
    return actions.filter((action) => isAvailable[action]);
  }

  private async runAction(
    action: InvoiceAction,
    invoice: Invoice,
    instalments: Invoice[],
  ): Promise<InvoiceActionResult | undefined> {
    const { options } = this;
    const currentUser = this.account.getCurrentUser();
    switch (action) {
      case 'cash':
        return options.paidCash(invoice, currentUser);
      case 'bacs':
        return options.paidByBacs(invoice, currentUser);
      case 'POS':
        return options.paidByPOS(invoice, currentUser);
      case 'instalments':
        return this.recordSeveralInstalments(instalments, invoice);
      case 'credit':
        return options.applyCreditNote(invoice, currentUser);
      case 'rate':
        return options.changeConcession(invoice);
      case 'edit':
        return options.editInvoice(invoice);
      case 'delete':
        return options.deleteInvoice(invoice);
      case 'unpaid':
        // The kind selects the text of the confirmation question.
        return options.clearPayment(invoice, clearedPaymentKind(invoice));
      case 'receipt':
        await options.emailReceipt(invoice);
        return undefined;
      case 'show':
        await this.showInvoice(invoice);
        return undefined;
    }
  }

  /** The actions for a credit: money that the club owes the member, or has subtracted from another invoice. */
  private availableCreditActions(credit: Invoice): InvoiceAction[] {
    const isUnused = credit.paidTimestamp === -1;
    const isSubtracted = !!credit.creditedInvoiceId;
    // An unused credit can be deleted without the right to manage payments, but one already
    // subtracted from an invoice needs it. A used credit that isn't linked to an invoice can only
    // be shown.
    const canDelete = isUnused || (isSubtracted && this.rights().canManagePayments);
    return canDelete ? ['show', 'delete'] : ['show'];
  }

  private hasCardTerminal(): boolean {
    // Depends on the club that is currently selected, not on the invoice.
    return this.clubs.clubCanUsePOS(this.clubs.getCurrentClub().club);
  }

  /** Records several instalments as paid at once, for example in cash. */
  private async recordSeveralInstalments(
    instalments: Invoice[],
    { contact }: Invoice,
  ): Promise<InvoiceActionResult | undefined> {
    const methods: ManualPaymentMethod[] = ['cash', 'bacs'];
    if (this.hasCardTerminal()) {
      methods.push('POS');
    }
    const choices = methods.map((method) => ({ label: `invoiceMenu.${method}`, value: method }));
    const method = await this.sheets.choose('invoiceMenu.instalments', choices);
    if (!method) return undefined;

    const currentUser = this.account.getCurrentUser();
    // The contact comes from the invoice that was tapped, since the loaded instalments may lack
    // one. The list still includes paid instalments.
    return this.options.paidCashOrBACSMultiple(instalments, contact, currentUser, method);
  }

  private async showInvoice(invoice: Invoice): Promise<void> {
    const currentClub = this.clubs.getCurrentClub();
    await this.modals.open(invoiceDetail, { invoice, currentClub }, { cssClass: 'invoice-modal' });
  }
}

/** How the invoice was paid, for the question whether to undo the payment. */
function clearedPaymentKind(invoice: Invoice): ManualPaymentMethod | 'credit' | 'moved' {
  // Checked first, so a moved invoice that was paid in cash counts as "moved" and not as "cash".
  if (invoice.movedFromId) return 'moved';
  // Types outside the manual table end up as "credit". This fits because the menu offers undoing
  // only for manual payments, moved invoices and those settled by a credit.
  return manualMethodByType[invoice.paymentType ?? 'CREDIT'] ?? 'credit';
}
