import { getPriceOptions } from '@app/payments/products/data/ordered-options';
import {
  coveredPeople,
  type CoveredPerson,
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

export interface TicketState {
  /** The tickets on sale, in the event's order. */
  ticketProducts: Product[];
  /** The passes that are valid for this event. They may be valid for other events, too. */
  passProducts: Product[];
  usersPaid: FamilyTicket[];
  /** Invoices that the family still has to pay. */
  outstandingInvoices: Invoice[];
  /** Unpaid orders for a relative that only somebody else can pay, such as the other parent. */
  unpaidOrdersOfOthers: Invoice[];
  /** The people who have neither a place nor an invoice yet. */
  usersNotPaid: number[];
  paidCount: number;
}

/** The passes that can still be bought. */
export const passesOnSale = ({ passProducts }: Pick<TicketState, 'passProducts'>): Product[] =>
  passProducts.filter(({ deletedTimestamp }) => deletedTimestamp === -1);

interface TicketSources {
  event: EventFixture;
  /** The id of the signed-in person. */
  userAccountId: number;
  /** The ids of the family members for whom this person can buy tickets. */
  people: number[];
  products: readonly Product[];
  summary: EventInvoiceSummary | undefined;
  paidCount: number;
}

/** The tickets that a family has for an event, and those that it can buy. */
export function familyTickets(sources: TicketSources): TicketState {
  const { event, userAccountId, people, products, summary, paidCount } = sources;
  const eventProducts = (event.stripeProductIds ?? []).flatMap(
    (id) => products.find(({ stripeProductId }) => stripeProductId === id) ?? [],
  );
  const productsOfType = (type: ProductType) =>
    eventProducts.filter(({ stripeProductTypeId }) => stripeProductTypeId === type);

  const invoices = ticketInvoicesOf(people, userAccountId, summary);
  const usersPaid = invoices.flatMap((invoice): FamilyTicket[] => {
    const status = ticketStatus(invoice);
    return status ? [{ invoice, status, covered: coveredPeople(invoice) }] : [];
  });
  const unpaidInvoices = invoices.filter((invoice) => isOwed(invoice) && !isPaymentExpected(invoice));
  const isPaidByFamily = (invoice: Invoice) => [userAccountId, ...people].includes(invoice.userAccountId);
  const outstandingInvoices = unpaidInvoices.filter(isPaidByFamily);
  const peopleWithTicket = [
    ...usersPaid.flatMap(({ covered }) => covered),
    ...outstandingInvoices.flatMap(coveredPeople),
  ];
  const idsWithTicket = new Set(peopleWithTicket.map((person) => person.userAccountId));
  const usersNotPaid = people.filter((id) => !idsWithTicket.has(id));
  // Orders that only somebody else can pay. Those for the signed-in person alone come from friends and aren't shown.
  const relativesWithoutTicket = usersNotPaid.filter((id) => id !== userAccountId);
  const unpaidOrdersOfOthers = unpaidInvoices.filter(
    (invoice) =>
      !isPaidByFamily(invoice) &&
      invoice.stripeInvoiceItems.some((item) => relativesWithoutTicket.includes(item.userAccountId)),
  );
  return {
    ticketProducts: productsOfType(ProductType.Ticket).filter((ticket) => isOnSale(ticket)),
    // Passes that aren't sold any more are included, because people still have them.
    passProducts: productsOfType(ProductType.Pass),
    usersPaid,
    outstandingInvoices,
    unpaidOrdersOfOthers,
    paidCount,
    usersNotPaid,
  };
}

/** The invoices for tickets that somebody of the family pays or uses. */
function ticketInvoicesOf(
  people: readonly number[],
  userAccountId: number,
  summary: EventInvoiceSummary | undefined,
): Invoice[] {
  const payerIds = [userAccountId, ...people];
  // If a manager has charged a whole team, the invoices belong to the members themselves, and not to their parents.
  const isOfFamily = (invoice: Invoice) =>
    payerIds.includes(invoice.userAccountId) ||
    invoice.stripeInvoiceItems.some((item) => people.includes(item.userAccountId));
  const allInvoices = [...(summary?.paidInvoices ?? []), ...(summary?.owingInvoices ?? [])];
  // A ticket that is paid in instalments counts once, with its first instalment.
  return firstInstalments(allInvoices).filter((invoice) => isTicket(invoice) && isOfFamily(invoice));
}

const isTicket = ({ invoiceProducts }: Invoice) =>
  invoiceProducts.some(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Ticket);

/** The state of an invoice. Undefined if it still has to be paid, or was refunded. */
function ticketStatus(invoice: Invoice): FamilyTicket['status'] | undefined {
  if (isPaid(invoice)) return 'PAID';
  if (invoice.refundedTimestamp > -1) return undefined;
  if (invoice.goCardlessStatus?.includes('PAID')) return 'PAID';
  if (isPaymentInProgress(invoice)) return 'PENDING';
  return isPaymentExpected(invoice) ? 'DEFERRED' : undefined;
}

/** The part of an invoice that is for this person's own place. Other members and guests may be on the same invoice. */
export function shareOfInvoice(invoice: Invoice, userAccountId: number): number {
  const { amount, partPaid = 0, stripeInvoiceItems: items } = invoice;
  const people = coveredPeople(invoice);
  const ownItems = items.filter((_, index) => people[index]?.userAccountId === userAccountId);
  const costOf = (someItems: readonly InvoiceItem[]) =>
    sumAmounts(someItems.map(({ stripeInvoiceProduct }) => stripeInvoiceProduct.cost));
  const totalCost = costOf(items);
  // If the items cost nothing by themselves, each has the same part of the invoice.
  const ownShare = totalCost ? costOf(ownItems) : ownItems.length;
  const allShares = totalCost || items.length || 1;
  const invoiceTotal = toMinorUnits(sumAmounts([amount, partPaid]));
  return fromMinorUnits(Math.round((invoiceTotal * ownShare) / allShares));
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
  /** True if the app has ticked this row by itself, because there is nobody else to choose. */
  isOwnTick?: boolean;
}

/**
 * The rows of all family members, with what was chosen for them before, followed by the guests. If there is only one
 * family member, `ticksAlone` ticks them. That tick is removed when there is a choice.
 */
export function bookingRows(
  people: readonly number[],
  product: Product,
  previousRows: readonly BookingRow[],
  ticksAlone: boolean,
): BookingRow[] {
  const prices = getPriceOptions(product);
  const withCurrentPrice = (row: BookingRow) => {
    const { stripeProductId } = row.ticketProduct;
    const price = prices.find((option) => option.stripeProductId === stripeProductId);
    return { ...row, ticketProduct: price ?? product };
  };
  const isOwnTick = ticksAlone && people.length === 1;
  const familyRows = people.map((userAccountId): BookingRow => {
    const previousRow = previousRows.find((row) => row.key === userAccountId && !row.isOwnTick);
    if (previousRow) return withCurrentPrice(previousRow);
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
  const guestRows = previousRows.filter(({ guestIndex }) => guestIndex > 0).map(withCurrentPrice);
  return [...familyRows, ...guestRows];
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
  const isLimited = spacesAvailable >= 1;
  if (!isLimited) return undefined;

  const selectedCount = rows.filter((row) => row.includeInSubtotal).length;
  return Math.max(0, spacesAvailable - paidCount - selectedCount);
}

/** Numbers the guests among the rows without gaps. The first guest gets the number after `lastNumber`. */
export function numberGuests(rows: readonly BookingRow[], lastNumber: number): BookingRow[] {
  let guestIndex = lastNumber;
  return rows.map((row) => {
    const isGuest = row.guestIndex > 0;
    if (!isGuest) return row;
    guestIndex++;
    return { ...row, guestIndex };
  });
}
