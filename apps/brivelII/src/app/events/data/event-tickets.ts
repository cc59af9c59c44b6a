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

/** One payment for an event: whom it covers, and how far it is. */
export interface HeldTicket {
  invoice: Invoice;
  status: 'PAID' | 'PENDING' | 'DEFERRED';
  covered: CoveredPerson[];
}

/** A member by id, or a guest by name. */
export interface CoveredPerson {
  userAccountId: number;
  name: string;
}

export interface TicketState {
  /** What can be bought, in the order of the event. */
  ticketProducts: Product[];
  /** They are good for this event among others. */
  passProducts: Product[];
  usersPaid: HeldTicket[];
  /** Ordered, and still to be paid. */
  outstandingInvoices: Invoice[];
  /** Who of the people has no place and no order yet. */
  usersNotPaid: number[];
  paidCount: number;
}

/** The passes that can still be bought. */
export const passesOnSale = ({ passProducts }: Pick<TicketState, 'passProducts'>): Product[] =>
  passProducts.filter(({ deletedTimestamp }) => deletedTimestamp === -1);

interface Known {
  event: EventFixture;
  /** The signed-in person, and those for whom they answer. */
  userAccountId: number;
  people: number[];
  products: readonly Product[];
  summary: EventInvoiceSummary | undefined;
  paidCount: number;
}

/** What a family has of an event's tickets, and what they can get. */
export function ticketStateOf({
  event,
  userAccountId,
  people,
  products,
  summary,
  paidCount,
}: Known): TicketState {
  const listed = (event.stripeProductIds ?? []).flatMap(
    (id) => products.find(({ stripeProductId }) => stripeProductId === id) ?? [],
  );
  const ofType = (type: ProductType) =>
    listed.filter(({ stripeProductTypeId }) => stripeProductTypeId === type);
  const family = new Set([userAccountId, ...people]);
  // Who charges a whole team has made its invoices, which are the members' own.
  const isOurs = (invoice: Invoice) =>
    family.has(invoice.userAccountId) ||
    invoice.stripeInvoiceItems.some((item) => people.includes(item.userAccountId));
  // Of a ticket in instalments the first one stands for its place; the others are paid when they are due.
  const ours = firstInstalments([...(summary?.paidInvoices ?? []), ...(summary?.owingInvoices ?? [])]).filter(
    (invoice) => isTicket(invoice) && isOurs(invoice),
  );
  const usersPaid = ours.flatMap((invoice): HeldTicket[] => {
    const status = statusOf(invoice);
    return status ? [{ invoice, status, covered: coveredBy(invoice) }] : [];
  });
  // Whom a friend wants to bring along pays nothing of it, and can book until the friend has.
  const isForUs = (invoice: Invoice) =>
    family.has(invoice.userAccountId) ||
    invoice.stripeInvoiceItems.some(
      (item) => item.userAccountId !== userAccountId && people.includes(item.userAccountId),
    );
  const outstandingInvoices = ours.filter(
    (invoice) => isOwed(invoice) && !isPaymentExpected(invoice) && isForUs(invoice),
  );
  const served = new Set(
    [...usersPaid.flatMap(({ covered }) => covered), ...outstandingInvoices.flatMap(coveredBy)].map(
      (person) => person.userAccountId,
    ),
  );
  return {
    ticketProducts: ofType(ProductType.Ticket).filter((ticket) => isOnSale(ticket)),
    // Also those that the club doesn't sell any more: people still have them.
    passProducts: ofType(ProductType.Pass),
    usersPaid,
    outstandingInvoices,
    paidCount,
    usersNotPaid: people.filter((id) => !served.has(id)),
  };
}

const isTicket = ({ invoiceProducts }: Invoice) =>
  invoiceProducts.some(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Ticket);

/** Nothing for what is still owed, or was given back. */
function statusOf(invoice: Invoice): HeldTicket['status'] | undefined {
  if (isPaid(invoice)) return 'PAID';
  if (invoice.refundedTimestamp > -1) return undefined;
  if (invoice.goCardlessStatus?.includes('PAID')) return 'PAID';
  if (isPaymentInProgress(invoice)) return 'PENDING';
  return isPaymentExpected(invoice) ? 'DEFERRED' : undefined;
}

/** A parent who pays for a child alone names nobody on the item. */
export function coveredBy(invoice: Invoice): CoveredPerson[] {
  return invoice.stripeInvoiceItems.map(({ userAccountId, notes = '' }: InvoiceItem) => {
    if (userAccountId > 0) return { userAccountId, name: '' };
    const isForChild = invoice.creatorId !== invoice.userAccountId && invoice.stripeInvoiceItems.length === 1;
    return isForChild
      ? { userAccountId: invoice.userAccountId, name: '' }
      : { userAccountId: 0, name: notes };
  });
}

/** What an invoice asks for somebody's own place. Others may stand on it, and guests whom they bring. */
export function askedFor(invoice: Invoice, userAccountId: number): number {
  const covered = coveredBy(invoice);
  const { amount, partPaid = 0, stripeInvoiceItems: items } = invoice;
  const costOf = (some: readonly InvoiceItem[]) =>
    sumAmounts(some.map(({ stripeInvoiceProduct: { cost } }) => cost));
  const own = items.filter((_, at) => covered[at]?.userAccountId === userAccountId);
  const [part, all] = costOf(items) ? [costOf(own), costOf(items)] : [own.length, items.length || 1];
  return fromMinorUnits(Math.round((toMinorUnits(sumAmounts([amount, partPaid])) * part) / all));
}

/** Somebody for whom a place may be booked. */
export interface BookingRow {
  /** The member's id, or below 0 for a guest. */
  key: number;
  /** 0 for a guest who is no member. */
  userAccountId: number;
  /** Of a guest. */
  name: string;
  /** Counts the guests; 0 for members of the family. */
  guestIndex: number;
  ticketProduct: Price;
  includeInSubtotal: boolean;
  /** It was ticked without the person. */
  isOwnTick?: boolean;
}

/**
 * A place for each of the family, with what was chosen for them before, and the guests after them. What was ticked by
 * itself, for who is alone, is no choice.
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

/** Of these people, those for whom the invoices hold a ticket. */
export function alreadyServed(invoices: readonly Invoice[], people: readonly number[]): HeldTicket[] {
  return invoices.filter(isTicket).flatMap((invoice): HeldTicket[] => {
    const status = statusOf(invoice);
    const covered = coveredBy(invoice).filter(({ userAccountId }) => people.includes(userAccountId));
    return status && covered.length ? [{ invoice, status, covered }] : [];
  });
}

/** How many more can be booked; undefined for any number. */
export function placesLeft(
  { spacesAvailable = 0 }: Pick<EventFixture, 'spacesAvailable'>,
  paidCount: number,
  rows: readonly BookingRow[] = [],
): number | undefined {
  if (spacesAvailable < 1) return undefined;
  return Math.max(0, spacesAvailable - paidCount - rows.filter((row) => row.includeInSubtotal).length);
}

/** The guests count on without a gap. */
export function numbered(rows: readonly BookingRow[], before: number): BookingRow[] {
  let last = before;
  return rows.map((row) => (row.guestIndex ? { ...row, guestIndex: ++last } : row));
}
