import { inject, Injectable } from '@angular/core';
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
import { ClubInvoicesService } from './club-invoices.service';
import {
  type InvoiceActionResult,
  InvoiceOptionsService,
  type ManualPaymentMethod,
} from './invoice-options.service';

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

const manualMethodByType: Partial<Record<NonNullable<Invoice['paymentType']>, ManualPaymentMethod>> = {
  CASH: 'cash',
  BACS: 'bacs',
  POS: 'POS',
};

const firstInstalmentId = ({ firstInstalmentInvoiceId, stripeInvoiceId }: Invoice) =>
  firstInstalmentInvoiceId || stripeInvoiceId;

/** Shows treasurers and coaches a menu with everything that they can do with an invoice. */
@Injectable({ providedIn: 'root' })
export class InvoiceMenuService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly modals = inject(ModalService);
  private readonly options = inject(InvoiceOptionsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly rights = inject(RightsService).rights;
  private readonly sheets = inject(SheetsService);
  private readonly account = inject(UserAccountService);

  /** Returns the result of the selected action, or undefined if the user cancels. */
  async openMenu(invoice: Invoice): Promise<InvoiceActionResult | undefined> {
    if (this.options.isActionRunning(invoice)) return undefined;

    const isPart = (invoice.invoiceProducts[0]?.instalmentCount ?? 1) > 1 && invoice.paidTimestamp === -1;
    const plan = isPart ? await this.getInstalments(invoice) : [];
    // The name helps to notice a wrong tap in a list with many equal fees.
    const member = invoice.contact ?? this.addressBook.getContactSync(invoice.userAccountId);
    const parts = [member && fullName(member), invoice.invoiceProducts[0]?.title, invoice.reference];
    const header = parts.filter(Boolean).join(' · ');
    const choice = await this.sheets.choose(
      header,
      this.availableActions(invoice, plan).map((value) => ({
        label: `invoiceMenu.${value}`,
        value,
        role: value === 'delete' ? ('destructive' as const) : undefined,
      })),
    );
    return choice && this.runAction(choice, invoice, plan);
  }

  /** Returns all instalments of the same product, both paid and unpaid. */
  private async getInstalments(invoice: Invoice): Promise<Invoice[]> {
    const { userAccountId } = invoice;
    const [due, history] = await Promise.all([
      this.invoices.getPaymentsDue([userAccountId]),
      this.invoices.getPaymentsHistory(userAccountId, []),
    ]);
    const open = (due || []).filter((one) => !hasBankPayment(one));
    const paid = (history && history.stripeInvoices.filter(isPaid)) || [];
    const ids = new Set(open.map(({ stripeInvoiceId }) => stripeInvoiceId));
    return [...open, ...paid.filter(({ stripeInvoiceId }) => !ids.has(stripeInvoiceId))]
      .filter((one) => firstInstalmentId(one) === firstInstalmentId(invoice))
      .sort((one, other) => one.stripeInvoiceId - other.stripeInvoiceId);
  }

  private availableActions(invoice: Invoice, plan: Invoice[]): InvoiceAction[] {
    // A credit is money that the club owes the member, or has subtracted from another invoice.
    if (isCredit(invoice)) {
      const isGiven = !!invoice.creditedInvoiceId && this.rights().canManagePayments;
      return invoice.paidTimestamp === -1 || isGiven ? ['show', 'delete'] : ['show'];
    }

    const isLeft = isOpenInvoice(invoice);
    // An invoice that was settled by a credit or costs nothing can be reopened, in case that was a mistake.
    const isByHand = isSettledByCredit(invoice) && !invoice.autoPayStatementId;
    const isFree = isByHand && !amountDue(invoice);
    const kind = invoice.invoiceProducts[0]?.stripeProductTypeId;
    const hasTerminal = this.clubs.clubCanUsePOS(this.clubs.getCurrentClub().club);
    const choices: [InvoiceAction, boolean][] = [
      ['cash', isLeft],
      ['bacs', isLeft],
      ['POS', isLeft && hasTerminal],
      ['instalments', plan.filter(({ paidTimestamp }) => paidTimestamp === -1).length > 1],
      ['credit', isLeft && this.rights().canManagePayments],
      [
        'rate',
        isLeft && hasSinglePrice(invoice) && kind !== ProductType.Fine && kind !== ProductType.Donation,
      ],
      ['edit', isLeft || isFree],
      [
        'unpaid',
        isPaid(invoice) &&
          (!!manualMethodByType[invoice.paymentType ?? 'CREDIT'] ||
            !!invoice.movedFromId ||
            (isByHand && !isFree)),
      ],
      ['receipt', isPaid(invoice)],
      ['show', true],
      ['delete', isLeft],
    ];
    return choices.filter(([, isOffered]) => isOffered).map(([choice]) => choice);
  }

  /** Records several instalments as paid at once, for example in cash. */
  private async recordSeveralInstalments(
    plan: Invoice[],
    { contact }: Invoice,
  ): Promise<InvoiceActionResult | undefined> {
    const hasTerminal = this.clubs.clubCanUsePOS(this.clubs.getCurrentClub().club);
    const kinds: ManualPaymentMethod[] = ['cash', 'bacs', ...(hasTerminal ? (['POS'] as const) : [])];
    const kind = await this.sheets.choose(
      'invoiceMenu.instalments',
      kinds.map((value) => ({ label: `invoiceMenu.${value}`, value })),
    );
    return kind && this.options.paidCashOrBACSMultiple(plan, contact, this.account.getCurrentUser(), kind);
  }

  private async runAction(
    choice: InvoiceAction,
    invoice: Invoice,
    plan: Invoice[],
  ): Promise<InvoiceActionResult | undefined> {
    const { options } = this;
    const me = this.account.getCurrentUser();
    switch (choice) {
      case 'cash':
        return options.paidCash(invoice, me);
      case 'bacs':
        return options.paidByBacs(invoice, me);
      case 'POS':
        return options.paidByPOS(invoice, me);
      case 'instalments':
        return this.recordSeveralInstalments(plan, invoice);
      case 'credit':
        return options.applyCreditNote(invoice, me);
      case 'rate':
        return options.changeConcession(invoice);
      case 'edit':
        return options.editInvoice(invoice);
      case 'delete':
        return options.deleteInvoice(invoice);
      case 'unpaid':
        return options.clearPayment(
          invoice,
          invoice.movedFromId ? 'moved' : (manualMethodByType[invoice.paymentType ?? 'CREDIT'] ?? 'credit'),
        );
      case 'receipt':
        return void (await options.emailReceipt(invoice));
      case 'show':
        await this.modals.open(
          invoiceDetail,
          { invoice, currentClub: this.clubs.getCurrentClub() },
          { cssClass: 'invoice-modal' },
        );
        return undefined;
    }
  }
}
