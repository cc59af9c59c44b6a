import { chargedAmount, isPaid, isPastDue, isPaymentExpected } from '@common/invoices';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { memberShareOf } from './membership-rows';

/** A member with their invoices for a membership or for passes in a season, by due date. */
export interface MemberWithInvoices {
  contact: Contact;
  invoices: Invoice[];
}

export type PaymentGroup = 'paid' | 'outstanding' | 'noPass';

/** A row in the list. Refunded invoices are last, because the row shows the name of the first one. */
export interface MemberPaymentsRow extends MemberWithInvoices {
  /** The amount that was paid or, if there is none, the amount due now. */
  paidOrDueAmount: number;
  totalAmount: number;
}

export type InvoiceState = 'refunded' | 'moved' | 'paid' | 'pending' | 'overdue' | 'deleted' | 'due';

/** The status of an invoice. An overdue payment that is being processed counts as pending. */
export function invoiceStateOf(invoice: Invoice, now = Date.now()): InvoiceState {
  if (invoice.refundedTimestamp > 0) return invoice.isMoved ? 'moved' : 'refunded';
  if (invoice.paidTimestamp > 1) return 'paid';
  if (isPaymentExpected(invoice)) return 'pending';
  if (isPastDue(invoice, now)) return 'overdue';

  const isDeleted = (invoice.deletedTimestamp ?? -1) > 0;
  return isDeleted ? 'deleted' : 'due';
}

const isPending = (invoice: Invoice) => invoiceStateOf(invoice) === 'pending';

const isNotRefunded = (invoice: Invoice) => invoice.refundedTimestamp < 1;

/** A row, and the group of the list in which it appears. */
interface GroupedRow {
  group: PaymentGroup;
  row: MemberPaymentsRow;
}

/**
 * Groups members by the status of their membership. Those who have paid the first instalment count as paid. With
 * `includeEverybody`, members without any invoice are also listed.
 */
export function groupByMembershipStatus(members: readonly MemberWithInvoices[], includeEverybody: boolean) {
  const groupedRows = members.flatMap((member): GroupedRow[] => {
    const firstInvoice = member.invoices.find(isNotRefunded);
    if (!firstInvoice) return rowsWithoutPass(member, includeEverybody);

    const isPaidOrPending = firstInvoice.paidTimestamp > 1 || isPending(firstInvoice);
    const group = isPaidOrPending ? 'paid' : 'outstanding';
    return [{ group, row: createRow(member.contact, member.invoices) }];
  });
  return createGroups(['paid', 'outstanding', 'noPass'], groupedRows);
}

/**
 * Groups members by the status of their passes. A member can be in two groups, with one paid and one unpaid pass.
 * Passes that aren't due yet count as paid. With `includeEverybody`, members without any invoice are also listed.
 */
export function groupByPassStatus(
  members: readonly MemberWithInvoices[],
  includeEverybody: boolean,
  now = Date.now(),
) {
  const isOutstanding = (invoice: Invoice) => {
    const isPaid = invoice.paidTimestamp > 1;
    const isDueLater = invoice.paymentDueTimestamp > now;
    return !isPaid && !isDueLater && !isPending(invoice);
  };
  const groupedRows = members.flatMap((member): GroupedRow[] => {
    const { contact, invoices } = member;
    const currentInvoices = invoices.filter(isNotRefunded);
    if (!currentInvoices.length) return rowsWithoutPass(member, includeEverybody);

    const outstandingInvoices = currentInvoices.filter(isOutstanding);
    const paidInvoices = currentInvoices.filter((invoice) => !isOutstanding(invoice));
    const rows: GroupedRow[] = [];
    if (paidInvoices.length) {
      rows.push({ group: 'paid', row: createRow(contact, paidInvoices) });
    }
    if (outstandingInvoices.length) {
      rows.push({ group: 'outstanding', row: createRow(contact, outstandingInvoices) });
    }
    return rows;
  });
  return createGroups(['outstanding', 'noPass', 'paid'], groupedRows);
}

/** The row for a member without a pass or membership. It is left out if they never had one, unless all are listed. */
function rowsWithoutPass(member: MemberWithInvoices, includeEverybody: boolean): GroupedRow[] {
  const isListed = includeEverybody || member.invoices.length > 0;
  return isListed ? [{ group: 'noPass', row: createRow(member.contact, member.invoices) }] : [];
}

function createRow(contact: Contact, invoices: Invoice[]): MemberPaymentsRow {
  const currentInvoices = invoices.filter(isNotRefunded);
  const refundedInvoices = invoices.filter((invoice) => !isNotRefunded(invoice));

  // An invoice can be for several people. Only the member's share counts.
  const shares = currentInvoices.map((invoice) => memberShareOf(invoice, contact.userAccountId));
  const paidShares = shares.filter((share) => isPaid(share));
  const dueShares = shares.filter((share) => share.paymentDueTimestamp <= Date.now());
  const partPayments = shares.map(({ partPaid = 0 }) => partPaid);
  const totalAmount = sumAmounts([...shares.map(chargedAmount), ...partPayments]);
  const paidAmount = sumAmounts([...paidShares.map(chargedAmount), ...partPayments]);
  const dueAmount = sumAmounts(dueShares.map(chargedAmount));
  return {
    contact,
    invoices: [...currentInvoices, ...refundedInvoices],
    totalAmount,
    paidOrDueAmount: paidAmount || dueAmount || totalAmount,
  };
}

const collator = new Intl.Collator();

function compareNames(a: MemberPaymentsRow, b: MemberPaymentsRow): number {
  const sortName = ({ contact }: MemberPaymentsRow) => `${contact.lastName} ${contact.firstName}`;
  return collator.compare(sortName(a), sortName(b));
}

/** Collects the rows of each group, sorted by name. Empty groups are left out. */
function createGroups(
  order: readonly PaymentGroup[],
  groupedRows: readonly GroupedRow[],
): { group: PaymentGroup; rows: MemberPaymentsRow[] }[] {
  const groups = order.map((group) => {
    const rows = groupedRows.filter((groupedRow) => groupedRow.group === group).map(({ row }) => row);
    return { group, rows: rows.sort(compareNames) };
  });
  return groups.filter(({ rows }) => rows.length > 0);
}
