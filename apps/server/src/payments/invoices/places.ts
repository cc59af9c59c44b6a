import {
  coveredMemberIds,
  firstInstalments,
  isCredit,
  isDeferredInvoice,
  isPaid,
  isPaymentExpected,
  isPaymentInProgress,
} from '@common/invoices';
import { ProductType } from '@common/product-type';
import { MINUTE_MS } from '@common/time';
import type { InvoiceItem } from '@common/wire/payments/invoices';
import { eventsOf, type StoredEvent } from '../../events/state';
import { refuseUnless, type Session } from '../../handlers';
import { providerOf } from '../checkout/provider';
import { shopOf } from '../products/shop';
import { ledgerOf, productTypeOf, type StoredInvoice } from './ledger';

/** A buyer has this time to confirm the payment for a ticket with their bank. Until then, the place is reserved. */
const RESERVATION_MS = 15 * MINUTE_MS;

type ClubContext = Pick<Session, 'world' | 'club'>;

const isTicket = ({ stripeInvoiceProduct }: InvoiceItem) =>
  stripeInvoiceProduct.stripeProductTypeId === ProductType.Ticket;

const countTickets = (invoices: readonly StoredInvoice[]): number =>
  invoices.flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems).filter(isTicket).length;

/** The number of event places that are paid with these invoices, or reserved for a payment. */
export function countTakenPlaces(invoices: readonly StoredInvoice[], context: ClubContext): number {
  // A ticket that is paid in instalments is on several invoices, but takes only one place.
  const invoicesWithPlace = firstInstalments(invoices).filter((invoice) => reservesPlace(invoice, context));
  return countTickets(invoicesWithPlace);
}

export const countPlacesTakenAt = (eventFixtureId: number, context: ClubContext): number =>
  countTakenPlaces(invoicesForEvent(eventFixtureId, context), context);

/** Whether an invoice reserves a place at an event. An unpaid invoice only does so if its payment has already begun. */
function reservesPlace(invoice: StoredInvoice, { world }: ClubContext): boolean {
  const isRefundedOrMoved = invoice.refundedTimestamp > -1;
  if (isRefundedOrMoved) return false;

  // Members who are allowed to pay later keep their place, even if their card is refused later.
  if (isPaid(invoice) || isPaymentInProgress(invoice) || isDeferredInvoice(invoice)) return true;

  const payment = providerOf(world).findIntent(invoice.stripeTransactionId ?? '');
  if (!payment) return false;

  const isNew = payment.startedAt > Date.now() - RESERVATION_MS;
  const waitsForBank = payment.status === 'requires_action' && isNew;
  return waitsForBank || payment.status === 'succeeded';
}

/** What was sold for an event. */
export interface SoldPlaces {
  takenCount: number;
  /** When each person has paid, also for a guest, by their id. The time is 0 if they still have to pay. */
  paymentTimes: Map<number, number>;
  /** When each person’s own place was paid, by their id. The time is 0 if it still has to be paid. */
  ownPaymentTimes: Map<number, number>;
}

type PlacesByEvent = Map<number, SoldPlaces>;

/**
 * The sold places of all events, by event id. With `countsPasses`, people with a valid pass are included, although they
 * haven’t paid for the single event.
 */
export function soldPlacesByEvent(context: ClubContext, { countsPasses = false } = {}): PlacesByEvent {
  const { world, club } = context;
  const placesByEvent: PlacesByEvent = new Map();
  const isPass = (invoice: StoredInvoice) => productTypeOf(invoice) === ProductType.Pass;
  const invoices = ledgerOf(world)(club).findInvoices(
    (invoice) => invoice.eventFixtureId > 0 || (countsPasses && isPass(invoice)),
  );
  const firstInvoices = new Set(firstInstalments(invoices));
  for (const invoice of invoices) {
    if (invoice.eventFixtureId < 1) continue;

    const places = findOrCreatePlaces(placesByEvent, invoice.eventFixtureId);
    if (firstInvoices.has(invoice) && reservesPlace(invoice, context)) {
      places.takenCount += countTickets([invoice]);
    }
    if (paysForPlace(invoice)) {
      addPaymentTimes(places, invoice);
    }
  }
  if (countsPasses) {
    addPasses(placesByEvent, invoices.filter(isPass), context);
  }
  return placesByEvent;
}

function findOrCreatePlaces(placesByEvent: PlacesByEvent, eventFixtureId: number): SoldPlaces {
  const places = placesByEvent.get(eventFixtureId) ?? {
    takenCount: 0,
    paymentTimes: new Map<number, number>(),
    ownPaymentTimes: new Map<number, number>(),
  };
  placesByEvent.set(eventFixtureId, places);
  return places;
}

/** Whether an invoice pays for a place at an event. Fines don’t, and neither do credits and refunded payments. */
function paysForPlace(invoice: StoredInvoice): boolean {
  const isFine = productTypeOf(invoice) === ProductType.Fine;
  const isRefunded = invoice.refundedTimestamp > -1;
  return !isFine && !isCredit(invoice) && !isRefunded;
}

/** Adds the owners of paid passes to all events at which their pass is valid. */
function addPasses(
  placesByEvent: PlacesByEvent,
  passes: readonly StoredInvoice[],
  { world, club }: ClubContext,
): void {
  const paidPasses = passes.filter((pass) => paymentTimeOf(pass) && pass.refundedTimestamp === -1);
  if (!paidPasses.length) return;

  for (const { eventFixtureId, stripeProductIds } of eventsOf(world)(club).values()) {
    if (!stripeProductIds?.length) continue;

    const productIds = shopOf(world)(club).idsWithConcessions(stripeProductIds);
    for (const pass of paidPasses) {
      const [product] = pass.invoiceProducts;
      if (product && productIds.has(product.stripeProductId)) {
        addPaymentTimes(findOrCreatePlaces(placesByEvent, eventFixtureId), pass);
      }
    }
  }
}

/** When an invoice was paid, or 0 if it still has to be paid. */
function paymentTimeOf(invoice: StoredInvoice): number {
  const { paidTimestamp, createdTimestamp } = invoice;
  if (paidTimestamp > -1) return paidTimestamp;

  return isPaymentExpected(invoice) ? createdTimestamp : 0;
}

/** Stores when the people on an invoice have paid. If somebody has several invoices, the latest payment counts. */
function addPaymentTimes({ paymentTimes, ownPaymentTimes }: SoldPlaces, invoice: StoredInvoice): void {
  const addTime = (times: Map<number, number>, id: number) =>
    times.set(id, Math.max(paymentTimeOf(invoice), times.get(id) ?? 0));
  const memberIds = coveredMemberIds(invoice);
  for (const id of memberIds) {
    addTime(ownPaymentTimes, id);
  }
  const hasGuests = invoice.stripeInvoiceItems.length > memberIds.length;
  for (const id of hasGuests ? [...memberIds, invoice.userAccountId] : memberIds) {
    addTime(paymentTimes, id);
  }
}

const invoicesForEvent = (eventFixtureId: number, { world, club }: ClubContext): StoredInvoice[] =>
  ledgerOf(world)(club).findInvoices((invoice) => invoice.eventFixtureId === eventFixtureId);

/** Refuses to sell more tickets than there are places. Tickets that nobody has paid yet don’t count. */
export function refuseIfSoldOut(
  event: StoredEvent,
  items: readonly InvoiceItem[],
  context: ClubContext,
): void {
  const { eventFixtureId, spacesAvailable = 0 } = event;
  const ticketCount = items.filter(isTicket).length;
  const hasLimit = spacesAvailable > 0;
  if (!ticketCount || !hasLimit) return;

  const takenCount = countPlacesTakenAt(eventFixtureId, context);
  refuseUnless(takenCount + ticketCount <= spacesAvailable, 'There aren’t enough places left');
}

/**
 * Reserves places for the tickets that somebody is paying for, or refuses the payment if too few places are left. Also
 * cancels the payments of buyers whose reservation has expired.
 */
export function reservePlaces(
  invoices: readonly StoredInvoice[],
  context: ClubContext,
  /** Set this if the club already has the money. Then the tickets are accepted, even if the event is full. */
  { isMoneyReceived = false } = {},
): void {
  const { world, club } = context;
  const paidIds = new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  const isBeingPaid = ({ stripeInvoiceId }: StoredInvoice) => paidIds.has(stripeInvoiceId);
  const eventIds = new Set(invoices.map(({ eventFixtureId }) => eventFixtureId));
  for (const eventId of eventIds) {
    const { spacesAvailable = 0 } = eventsOf(world)(club).get(eventId) ?? {};
    if (spacesAvailable < 1) continue;

    const eventInvoices = firstInstalments(invoicesForEvent(eventId, context));
    const withPlace = eventInvoices.filter((invoice) => reservesPlace(invoice, context));
    const withoutPlace = eventInvoices.filter((invoice) => !withPlace.includes(invoice));
    const neededCount = countTickets(withoutPlace.filter(isBeingPaid));
    if (!neededCount) continue;

    const hasEnoughPlaces = countTickets(withPlace) + neededCount <= spacesAvailable;
    refuseUnless(isMoneyReceived || hasEnoughPlaces, 'There aren’t enough places left');
    const otherUnpaidInvoices = withoutPlace.filter(
      (invoice) => !isBeingPaid(invoice) && invoice.paidTimestamp === -1,
    );
    for (const invoice of otherUnpaidInvoices) {
      ledgerOf(world)(club).cancelPayment(invoice);
    }
  }
}
