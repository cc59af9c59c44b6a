import { orderedOptions } from '@app/payments/products/data/ordered-options';
import {
  firstInstalments,
  isOnSale,
  isOwed,
  isPaid,
  isPaymentExpected,
  isPaymentInProgress,
} from '@common/invoices';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { EventInvoiceSummary, Invoice, InvoiceItem } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';

/** An invoice for an event, with its state and the people whom it covers. */
export interface FamilyTicket {
  invoice: Invoice;
  status: 'PAID' | 'PENDING' | 'DEFERRED';
  covered: CoveredPerson[];
}

/** A member with an id, or a guest with a name. */
export interface CoveredPerson {
  userAccountId: number;
  name: string;
}

export interface TicketState {
  /** The tickets on sale, in the event's order. */
  ticketProducts: Product[];
  /** The passes that are valid for this event, among others. */
  passProducts: Product[];
  usersPaid: FamilyTicket[];
  /** Invoices that still have to be paid. */
  outstandingInvoices: Invoice[];
  /** The people who have neither a place nor an invoice yet. */
  usersNotPaid: number[];
  paidCount: number;
}

/** The passes that can still be bought. */
export const passesOnSale = ({ passProducts }: Pick<TicketState, 'passProducts'>): Product[] =>
  passProducts.filter(({ deletedTimestamp }) => deletedTimestamp === -1);

interface TicketSources {
  event: EventFixture;
  /** The signed-in person. `people` are those for whom they can buy tickets. */
  userAccountId: number;
  people: number[];
  products: readonly Product[];
  summary: EventInvoiceSummary | undefined;
  paidCount: number;
}

/** The tickets that a family has for an event, and those that it can buy. */
export function familyTickets({
  event,
  userAccountId,
  people,
  products,
  summary,
  paidCount,
}: TicketSources): TicketState {
  const listed = (event.stripeProductIds ?? []).flatMap(
    (id) => products.find(({ stripeProductId }) => stripeProductId === id) ?? [],
  );
  const ofType = (type: ProductType) =>
    listed.filter(({ stripeProductTypeId }) => stripeProductTypeId === type);
  const family = new Set([userAccountId, ...people]);
  // If a manager has charged a whole team, the invoices belong to the members.
  const isOurs = (invoice: Invoice) =>
    family.has(invoice.userAccountId) ||
    invoice.stripeInvoiceItems.some((item) => people.includes(item.userAccountId));
  // A ticket that is paid in instalments counts once, with its first instalment.
  const ours = firstInstalments([...(summary?.paidInvoices ?? []), ...(summary?.owingInvoices ?? [])]).filter(
    (invoice) => isTicket(invoice) && isOurs(invoice),
  );
  const usersPaid = ours.flatMap((invoice): FamilyTicket[] => {
    const status = ticketStatus(invoice);
    return status ? [{ invoice, status, covered: coveredPeople(invoice) }] : [];
  });
  // If a friend has ordered a ticket for this person, the friend pays. Until then, the person can still buy one.
  const isForUs = (invoice: Invoice) =>
    family.has(invoice.userAccountId) ||
    invoice.stripeInvoiceItems.some(
      (item) => item.userAccountId !== userAccountId && people.includes(item.userAccountId),
    );
  const outstandingInvoices = ours.filter(
    (invoice) => isOwed(invoice) && !isPaymentExpected(invoice) && isForUs(invoice),
  );
  const served = new Set(
    [...usersPaid.flatMap(({ covered }) => covered), ...outstandingInvoices.flatMap(coveredPeople)].map(
      (person) => person.userAccountId,
    ),
  );
  return {
    ticketProducts: ofType(ProductType.Ticket).filter((ticket) => isOnSale(ticket)),
    // Passes that aren't sold any more are included, because people still have them.
    passProducts: ofType(ProductType.Pass),
    usersPaid,
    outstandingInvoices,
    paidCount,
    usersNotPaid: people.filter((id) => !served.has(id)),
  };
}

const isTicket = ({ invoiceProducts }: Invoice) =>
  invoiceProducts.some(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Ticket);

/** The state of an invoice. Undefined if it has still to be paid, or was refunded. */
function ticketStatus(invoice: Invoice): FamilyTicket['status'] | undefined {
  if (isPaid(invoice)) return 'PAID';
  if (invoice.refundedTimestamp > -1) return undefined;
  if (invoice.goCardlessStatus?.includes('PAID')) return 'PAID';
  if (isPaymentInProgress(invoice)) return 'PENDING';
  return isPaymentExpected(invoice) ? 'DEFERRED' : undefined;
}

/**
 * The people whom an invoice covers. If a parent pays for a single child, the item names nobody, and the invoice itself
 * belongs to the child.
 */
export function coveredPeople(invoice: Invoice): CoveredPerson[] {
  return invoice.stripeInvoiceItems.map(({ userAccountId, notes = '' }: InvoiceItem) => {
    if (userAccountId > 0) return { userAccountId, name: '' };
    const isForChild = invoice.creatorId !== invoice.userAccountId && invoice.stripeInvoiceItems.length === 1;
    return isForChild
      ? { userAccountId: invoice.userAccountId, name: '' }
      : { userAccountId: 0, name: notes };
  });
}

/** The part of an invoice that is for this person's own place. Other members and guests may be on the same invoice. */
export function amountFor(invoice: Invoice, userAccountId: number): number {
  const covered = coveredPeople(invoice);
  const { amount, partPaid = 0, stripeInvoiceItems: items } = invoice;
  const costOf = (some: readonly InvoiceItem[]) =>
    sumAmounts(some.map(({ stripeInvoiceProduct: { cost } }) => cost));
  const own = items.filter((_, at) => covered[at]?.userAccountId === userAccountId);
  const [part, all] = costOf(items) ? [costOf(own), costOf(items)] : [own.length, items.length || 1];
  return fromMinorUnits(Math.round((toMinorUnits(sumAmounts([amount, partPaid])) * part) / all));
}

/** A person for whom a place can be booked. */
export interface BookingRow {
  /** The member's id, or a negative number for a guest. */
  key: number;
  /** The member's id, or 0 for a guest. */
  userAccountId: number;
  /** The name of a guest. */
  name: string;
  /** The number of the guest, or 0 for family members. */
  guestIndex: number;
  ticketProduct: Price;
  includeInSubtotal: boolean;
  /** Whether the app has ticked this row, and not the person. */
  isOwnTick?: boolean;
}

/**
 * The rows of all family members, with what was chosen for them before, followed by the guests. If only one person is
 * left, the app ticks them. That isn't kept when others are added.
 */
export function bookingRows(
  people: readonly number[],
  product: Product,
  before: readonly BookingRow[],
  ticksAlone: boolean,
): BookingRow[] {
  const prices = orderedOptions(product);
  const priced = (row: BookingRow) => ({
    ...row,
    ticketProduct:
      prices.find(({ stripeProductId }) => stripeProductId === row.ticketProduct.stripeProductId) ?? product,
  });
  const members = people.map((userAccountId): BookingRow => {
    const known = before.find((row) => row.key === userAccountId && !row.isOwnTick);
    if (known) return priced(known);
    const isOwnTick = ticksAlone && people.length === 1;
    return {
      key: userAccountId,
      userAccountId,
      name: '',
      guestIndex: 0,
      ticketProduct: product,
      includeInSubtotal: isOwnTick,
      isOwnTick,
    };
  });
  return [...members, ...before.filter(({ guestIndex }) => guestIndex).map(priced)];
}

/** The tickets among these invoices that cover any of the given people. */
export function ticketsCovering(invoices: readonly Invoice[], people: readonly number[]): FamilyTicket[] {
  return invoices.filter(isTicket).flatMap((invoice): FamilyTicket[] => {
    const status = ticketStatus(invoice);
    const covered = coveredPeople(invoice).filter(({ userAccountId }) => people.includes(userAccountId));
    return status && covered.length ? [{ invoice, status, covered }] : [];
  });
}

/** How many places can still be booked. Undefined if places aren't limited. */
export function remainingPlaces(
  { spacesAvailable = 0 }: Pick<EventFixture, 'spacesAvailable'>,
  paidCount: number,
  rows: readonly BookingRow[] = [],
): number | undefined {
  if (spacesAvailable < 1) return undefined;
  return Math.max(0, spacesAvailable - paidCount - rows.filter((row) => row.includeInSubtotal).length);
}

/** Numbers the guests without gaps, from `before` on. */
export function numberGuests(rows: readonly BookingRow[], before: number): BookingRow[] {
  let last = before;
  return rows.map((row) => (row.guestIndex ? { ...row, guestIndex: ++last } : row));
}
