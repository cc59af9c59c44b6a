import { chargedAmount, isPaid, isPastDue, isPaymentExpected } from '@common/invoices';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { shareOf } from './membership-rows';

/** A member with their invoices for a membership or for passes in a season, by due date. */
export interface Holder {
  contact: Contact;
  invoices: Invoice[];
}

export type HolderGroup = 'paid' | 'outstanding' | 'noPass';

/** A row in the list. Refunded invoices are last, because the row shows the name of the first one. */
export interface HolderRow extends Holder {
  /** The amount that was paid or, if there is none, the amount due now. */
  sum: number;
  total: number;
}

export type InvoiceState = 'refunded' | 'moved' | 'paid' | 'pending' | 'overdue' | 'deleted' | 'due';

/** The status of an invoice. An overdue payment that is being processed counts as pending. */
export function stateOf(invoice: Invoice, now = Date.now()): InvoiceState {
  if (invoice.refundedTimestamp > 0) return invoice.isMoved ? 'moved' : 'refunded';
  if (invoice.paidTimestamp > 1) return 'paid';
  if (isPaymentExpected(invoice)) return 'pending';
  if (isPastDue(invoice, now)) return 'overdue';
  return (invoice.deletedTimestamp ?? -1) > 0 ? 'deleted' : 'due';
}

const isPending = (invoice: Invoice) => stateOf(invoice) === 'pending';

/** Whether the invoice wasn't refunded. */
const isStanding = ({ refundedTimestamp }: Invoice) => refundedTimestamp < 1;

/** Groups members by the status of their membership. Those who have paid the first instalment count as paid. */
export function membershipGroups(holders: readonly Holder[], listsAll: boolean) {
  return grouped(['paid', 'outstanding', 'noPass'], holders, ({ contact, invoices }) => {
    const first = invoices.find(isStanding);
    if (!first) return listsAll || invoices.length ? [['noPass', rowOf(contact, invoices)]] : [];
    const isHeld = first.paidTimestamp > 1 || isPending(first);
    return [[isHeld ? 'paid' : 'outstanding', rowOf(contact, invoices)]];
  });
}

/**
 * Groups members by the status of their passes. A member can be in two groups, with one paid and one unpaid pass.
 * Passes that aren't due yet count as paid.
 */
export function passGroups(holders: readonly Holder[], listsAll: boolean, now = Date.now()) {
  return grouped(['outstanding', 'noPass', 'paid'], holders, ({ contact, invoices }) => {
    const isHeld = (invoice: Invoice) =>
      invoice.paidTimestamp > 1 || invoice.paymentDueTimestamp > now || isPending(invoice);
    const standing = invoices.filter(isStanding);
    const held = standing.filter(isHeld);
    const owed = standing.filter((invoice) => !isHeld(invoice));
    if (!standing.length) return listsAll || invoices.length ? [['noPass', rowOf(contact, invoices)]] : [];
    return [
      ...(held.length ? [['paid', rowOf(contact, held)] as const] : []),
      ...(owed.length ? [['outstanding', rowOf(contact, owed)] as const] : []),
    ];
  });
}

function rowOf(contact: Contact, invoices: Invoice[]): HolderRow {
  const standing = invoices.filter(isStanding);
  const shares = standing.map((one) => shareOf(one, contact.userAccountId));
  const parts = shares.map(({ partPaid = 0 }) => partPaid);
  const sumIf = (isMeant: (invoice: Invoice) => boolean) =>
    sumAmounts(shares.filter(isMeant).map(chargedAmount));
  const isDue = ({ paymentDueTimestamp }: Invoice) => paymentDueTimestamp <= Date.now();
  const total = sumAmounts([sumIf(() => true), ...parts]);
  const refunded = invoices.filter((invoice) => !isStanding(invoice));
  return {
    contact,
    invoices: [...standing, ...refunded],
    total,
    sum: sumAmounts([sumIf(isPaid), ...parts]) || sumIf(isDue) || total,
  };
}

const collator = new Intl.Collator();
const byName = ({ contact: one }: HolderRow, { contact: other }: HolderRow) =>
  collator.compare(`${one.lastName} ${one.firstName}`, `${other.lastName} ${other.firstName}`);

function grouped(
  order: readonly HolderGroup[],
  holders: readonly Holder[],
  placesOf: (holder: Holder) => (readonly [HolderGroup, HolderRow])[],
): { group: HolderGroup; rows: HolderRow[] }[] {
  const places = holders.flatMap(placesOf);
  return order
    .map((group) => ({
      group,
      rows: places.flatMap(([place, row]) => (place === group ? row : [])).sort(byName),
    }))
    .filter(({ rows }) => rows.length);
}
