/*
 * Turns a row of the payment report into text, for the table on the page and for its spreadsheet.
 * A row is an invoice or the total of a day, and isSubTotal decides which path it takes. For the
 * table, cellText formats amounts as money, writes the invoice's own fields, and leaves the
 * remaining keys to memberCellText. For the spreadsheet, spreadsheetCells writes plain numbers for
 * amounts and reuses cellText for the other columns. The club, currency, products, members and
 * visible columns are signals of the table, read whenever a cell is written.
 */
import { computed, inject, type Signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { chargedAmount, instalmentNumber } from '@common/invoices';
import { fullName, guardianIdsOf, labelsById } from '@common/members';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { paymentStatusKey } from './invoice-state';
import { membershipRow } from './membership-rows';
import {
  accountsReferenceOf,
  type DailySubTotal,
  isSubTotal,
  netAmountOf,
  type ReportInvoice,
  type ReportRow,
  spreadsheetAmounts,
  vatOwedFor,
} from './report-rows';

/** What the cells of a report need to know about the table. */
interface ReportTable {
  club: Signal<ClubRecord>;
  currency: Signal<string>;
  products: Signal<readonly Product[]>;
  membersById: Signal<ReadonlyMap<number, Contact>>;
  /**
   * The order matters: the text of a daily total goes into the first of these columns that isn't
   * an amount.
   */
  visibleColumns: Signal<readonly { key: string }[]>;
}

/**
 * A key in this list is formatted as money, and the text of a total skips its column. A new key
 * also needs a case in amountInColumn, which otherwise returns the net amount, and an entry in the
 * amounts of subTotalCellText and amountForSpreadsheet.
 */
export const amountColumns = ['amount', 'transFee', 'brivelFee', 'vatAmount', 'netAmount'];

/** Writes the cells of the payment report, in the table and in its spreadsheet. */
export class ReportCells {
  private readonly table: ReportTable;
  /**
   * These fields call inject and toSignal while the object is built, so it has to be created in an
   * injection context, such as a field initializer of a component.
   */
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  private readonly roles = inject(RoleNamesService);
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);

  /**
   * Until the labels have arrived the signal is undefined, and the map is built from an empty
   * list.
   */
  private readonly labelsById = computed(() => labelsById(this.labels() ?? []));

  constructor(table: ReportTable) {
    this.table = table;
  }

  /**
   * Totals have to be handled first, because they lack the fields of an invoice that the rest of
   * the method reads.
   */
  cellText(key: string, row: ReportRow): string {
    if (isSubTotal(row)) return this.subTotalCellText(key, row);
    if (amountColumns.includes(key)) return this.formatAmount(this.amountInColumn(key, row));

    switch (key) {
      case 'created':
        return this.formatDay(row.createdTimestamp);
      case 'dueDate':
        return this.formatDay(row.paymentDueTimestamp);
      case 'paidDate':
        return this.formatDay(row.paidTimestamp);
      case 'refundedDate':
        return this.formatDay(row.refundedTimestamp);
      case 'reference':
        return row.reference;
      case 'productDetail':
        return this.productDetailText(row);
      case 'productDescription':
        return row.invoiceProducts.flatMap(({ description }) => description || []).join(', ');
      case 'accRef':
        return accountsReferenceOf(row, this.table.products());
      case 'notes':
        return row.notes ?? '';
      case 'failNotes':
        return this.translateFailNotes(row.failNotes);
      case 'method':
        return this.paymentMethodText(row);
      default:
        return this.memberCellText(key, row);
    }
  }

  private amountInColumn(key: string, invoice: ReportInvoice): number | undefined {
    switch (key) {
      case 'amount':
        return chargedAmount(invoice);
      case 'transFee':
        return invoice.stripeFee;
      case 'brivelFee':
        return invoice.brivelFee;
      case 'vatAmount':
        // If no VAT is owed for the invoice, the table shows the VAT stored with it. The
        // spreadsheet uses only vatOwedFor, so there the same cell can be 0.00.
        return vatOwedFor(invoice) || invoice.amountVat;
      default:
        return netAmountOf(invoice);
    }
  }

  /** Translates why a deferred payment failed. If its date has passed, the bank’s reason follows after a colon. */
  private translateFailNotes(failNotes = ''): string {
    // Splitting an empty text gives one empty part, which the filter removes, so nothing is sent
    // to the translation. Each reason is translated on its own and joined with the same separator.
    const reasons = failNotes.split(' : ').filter(Boolean);
    return reasons.map((reason) => this.language.translateServerMessage(reason)).join(' : ');
  }

  /** The name of the product, with what has happened to the invoice, such as a refund. */
  private productDetailText(invoice: ReportInvoice): string {
    const texts: string[] = [];
    // A timestamp of -1 means that it hasn't happened. A missing one counts as -1 too.
    const isAmended = (invoice.amendedAmountTimestamp ?? -1) > -1;
    if (isAmended) {
      texts.push(this.centreText('amended'));
    }
    if (invoice.refundedTimestamp > -1) {
      texts.push(this.language.text(`payments.status.${invoice.isMoved ? 'moved' : 'refunded'}`));
    }
    // Commas join what describes the product, and dots separate the events around it. The second
    // of three instalments for a product "Kit" gives "Kit, 2 of 3", with "amended" or "refunded"
    // before it and the person who took the money after it.
    const productTexts = [invoice.productTitle, this.instalmentText(invoice), invoice.invoiceEvent?.title];
    texts.push(productTexts.filter(Boolean).join(', '));
    if (invoice.collectedByContact) {
      texts.push(this.centreText('takenBy', { name: fullName(invoice.collectedByContact) }));
    }
    return texts.filter(Boolean).join(' · ');
  }

  /** How the invoice was paid or, if it is unpaid, the status of its payment. */
  private paymentMethodText(invoice: ReportInvoice): string {
    if (invoice.paymentType) return this.language.text(`payments.types.${invoice.paymentType}`);

    const statusKey = paymentStatusKey(invoice);
    return statusKey ? this.language.text(statusKey) : '';
  }

  /** The number of the instalment, such as "2 of 3". */
  private instalmentText(invoice: ReportInvoice): string {
    // A missing count is treated as one payment, which needs no number.
    const count = invoice.invoiceProducts[0]?.instalmentCount ?? 1;
    if (count < 2) return '';

    const number = instalmentNumber(invoice);
    return this.language.text('payments.invoiceDetail.instalmentOf', { number, count });
  }

  private memberCellText(key: string, { userAccountId, contact }: ReportInvoice): string {
    // The id comes from the invoice, so it can still be shown when the contact is gone. Every
    // column after the name needs the contact and stays empty without it.
    if (key === 'memberId') return String(userAccountId);
    if (key === 'memberName') return contact ? fullName(contact) : this.centreText('deletedMember');
    if (!contact) return '';
    if (key === 'guardians') return this.guardianNames(contact);

    const rowOptions = {
      labels: this.labelsById(),
      managerLetter: this.roles.managerLetter,
      // Only the teams, sections and age of this row are used, so its dates needn't be formatted.
      formatDate: () => '',
    };
    const { teams, sections, age } = membershipRow(contact, [], rowOptions);
    if (key === 'teams') return teams;
    if (key === 'sections') return sections;
    // This is the last fallback of cellText too: a key that no case handles ends up here and shows
    // the age.
    return age === 'unknown' ? '' : String(age);
  }

  private guardianNames(contact: Contact): string {
    const guardianIds = guardianIdsOf(contact, this.table.club().addressBookId);
    // Guardians who aren't among the loaded members are skipped, since flatMap drops the empty
    // array.
    const guardians = guardianIds.flatMap((id) => this.table.membersById().get(id) ?? []);
    return guardians.map((guardian) => fullName(guardian)).join(', ');
  }

  private subTotalCellText(key: string, subTotal: DailySubTotal): string {
    // The summary takes the place of whatever this column normally shows. Other columns without an
    // amount find no entry below, and formatAmount turns that into an empty cell.
    if (key === this.subTotalTextColumn()) return this.subTotalSummary(subTotal);

    const amounts: Record<string, number> = {
      amount: subTotal.totalAmount,
      transFee: subTotal.totalStripeFee,
      brivelFee: subTotal.totalBrivelFees,
      vatAmount: subTotal.totalVatAmount,
      netAmount: subTotal.totalClubIncome,
    };
    return this.formatAmount(amounts[key]);
  }

  /**
   * The key of the first column without an amount. The text of a total begins there and continues over the next
   * columns.
   */
  private readonly subTotalTextColumn = computed(
    () => this.table.visibleColumns().find(({ key }) => !amountColumns.includes(key))?.key ?? 'paidDate',
  );

  /** The date and number of payments in a total, and how much of it the payment provider will pay out. */
  private subTotalSummary(subTotal: DailySubTotal): string {
    const { totalAmount, byHand, credits, refunds } = subTotal;
    const texts = [
      this.formatDay(subTotal.paidTimestamp),
      this.centreText('payments', { count: subTotal.invoicePaidCount }),
    ];
    // Money taken by hand, credits and refunds aren't part of the payout. With a total of 50, of
    // which 20 by hand, 10 in credits and 5 in refunds, 15 remains and the expected day is shown.
    // If everything was paid by hand, the result is 0 and the day is left out.
    const paidOutAmount = sumAmounts([totalAmount, -byHand, -credits, -refunds]);
    if (paidOutAmount > 0) {
      const payoutDay = this.dates.toFormat(subTotal.expected, 'EEE d MMM');
      texts.push(this.centreText('expected', { day: payoutDay }));
    }
    // The names of these fields are also the keys of their texts under "within". Parts that are
    // zero aren't mentioned.
    const otherAmounts = (['byHand', 'credits', 'refunds'] as const).filter((key) => subTotal[key]);
    if (otherAmounts.length) {
      const parts = otherAmounts.map((key) =>
        this.centreText(`within.${key}`, { amount: this.formatAmount(subTotal[key]) }),
      );
      texts.push(this.centreText('within.all', { parts: parts.join(', ') }));
    }
    return texts.join(' · ');
  }

  /** The headings for a column of the table. In a spreadsheet, credits and refunds have their own columns. */
  spreadsheetHeadings(key: string): string[] {
    const heading = this.language.text(`manageClub.paymentsCenter.reportsSegment.${key}`);
    if (key !== 'amount') return [heading];
    // The three headings must stay in the order in which spreadsheetCells returns its three
    // values, or the columns shift.
    return [heading, this.centreText('creditsColumn'), this.centreText('refundsColumn')];
  }

  spreadsheetCells(key: string, row: ReportRow): string[] {
    if (key === 'amount') {
      const { amount, credits, refunds } = spreadsheetAmounts(row);
      return [amount, credits, refunds].map((value) => (value || 0).toFixed(2));
    }
    const isAmount = amountColumns.includes(key);
    return [isAmount ? this.amountForSpreadsheet(key, row) : this.cellText(key, row)];
  }

  /** Formats an amount without a currency, so that a spreadsheet can add it up. */
  private amountForSpreadsheet(key: string, row: ReportRow): string {
    // The amount column is missing here because spreadsheetCells has already split it into three
    // cells.
    const amounts: Record<string, number | undefined> = isSubTotal(row)
      ? {
          transFee: row.totalStripeFee,
          brivelFee: row.totalBrivelFees,
          vatAmount: row.totalVatAmount,
          netAmount: row.totalClubIncome,
        }
      : {
          transFee: row.stripeFee,
          brivelFee: row.brivelFee,
          vatAmount: vatOwedFor(row),
          netAmount: netAmountOf(row),
        };
    return (amounts[key] ?? 0).toFixed(2);
  }

  private formatDay(time: number): string {
    // Both 0 and -1 stand for no date and give an empty cell.
    return time > 0 ? this.dates.toFormat(time, 'dd/MM/yy') : '';
  }

  formatAmount(amount = 0): string {
    // Zero gives an empty cell in the table, whereas the spreadsheet writes 0.00.
    return amount ? this.money.format(amount, this.table.currency()) : '';
  }

  private centreText(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`paymentCentre.${key}`, values);
  }
}
