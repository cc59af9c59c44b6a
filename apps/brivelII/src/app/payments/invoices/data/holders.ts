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
  return (invoice.deletedTimestamp ?? -1) > 0 ? 'deleted' : 'due';
}

const isPending = (invoice: Invoice) => invoiceStateOf(invoice) === 'pending';

/** Whether the invoice wasn't refunded. */
const isNotRefunded = ({ refundedTimestamp }: Invoice) => refundedTimestamp < 1;

/** Groups members by the status of their membership. Those who have paid the first instalment count as paid. */
export function groupByMembershipStatus(holders: readonly MemberWithInvoices[], listsAll: boolean) {
  return createGroups(['paid', 'outstanding', 'noPass'], holders, ({ contact, invoices }) => {
    const first = invoices.find(isNotRefunded);
    if (!first) return listsAll || invoices.length ? [['noPass', createRow(contact, invoices)]] : [];
    const isHeld = first.paidTimestamp > 1 || isPending(first);
    return [[isHeld ? 'paid' : 'outstanding', createRow(contact, invoices)]];
  });
}

/**
 * Groups members by the status of their passes. A member can be in two groups, with one paid and one unpaid pass.
 * Passes that aren't due yet count as paid.
 */
export function groupByPassStatus(
  holders: readonly MemberWithInvoices[],
  listsAll: boolean,
  now = Date.now(),
) {
  return createGroups(['outstanding', 'noPass', 'paid'], holders, ({ contact, invoices }) => {
    const isHeld = (invoice: Invoice) =>
      invoice.paidTimestamp > 1 || invoice.paymentDueTimestamp > now || isPending(invoice);
    const standing = invoices.filter(isNotRefunded);
    const held = standing.filter(isHeld);
    const owed = standing.filter((invoice) => !isHeld(invoice));
    if (!standing.length)
      return listsAll || invoices.length ? [['noPass', createRow(contact, invoices)]] : [];
    return [
      ...(held.length ? [['paid', createRow(contact, held)] as const] : []),
      ...(owed.length ? [['outstanding', createRow(contact, owed)] as const] : []),
    ];
  });
}

function createRow(contact: Contact, invoices: Invoice[]): MemberPaymentsRow {
  const standing = invoices.filter(isNotRefunded);
  const shares = standing.map((one) => memberShareOf(one, contact.userAccountId));
  const parts = shares.map(({ partPaid = 0 }) => partPaid);
  const sumIf = (isMeant: (invoice: Invoice) => boolean) =>
    sumAmounts(shares.filter(isMeant).map(chargedAmount));
  const isDue = ({ paymentDueTimestamp }: Invoice) => paymentDueTimestamp <= Date.now();
  const total = sumAmounts([sumIf(() => true), ...parts]);
  const refunded = invoices.filter((invoice) => !isNotRefunded(invoice));
  return {
    contact,
    invoices: [...standing, ...refunded],
    totalAmount: total,
    paidOrDueAmount: sumAmounts([sumIf(isPaid), ...parts]) || sumIf(isDue) || total,
  };
}

const collator = new Intl.Collator();
const compareNames = ({ contact: one }: MemberPaymentsRow, { contact: other }: MemberPaymentsRow) =>
  collator.compare(`${one.lastName} ${one.firstName}`, `${other.lastName} ${other.firstName}`);

function createGroups(
  order: readonly PaymentGroup[],
  holders: readonly MemberWithInvoices[],
  placesOf: (holder: MemberWithInvoices) => (readonly [PaymentGroup, MemberPaymentsRow])[],
): { group: PaymentGroup; rows: MemberPaymentsRow[] }[] {
  const places = holders.flatMap(placesOf);
  return order
    .map((group) => ({
      group,
      rows: places.flatMap(([place, row]) => (place === group ? row : [])).sort(compareNames),
    }))
    .filter(({ rows }) => rows.length);
}
