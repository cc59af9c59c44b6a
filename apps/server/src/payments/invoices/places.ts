import {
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
import { eventsOf, type KeptEvent } from '../../events/state';
import { refuseUnless, type Session } from '../../handlers';
import { providerOf } from '../checkout/provider';
import { shopOf } from '../products/shop';
import { ledgerOf, productTypeOf, type StoredInvoice } from './ledger';

/** How long a place is reserved while the bank asks somebody to confirm a payment. */
const RESERVATION_MS = 15 * MINUTE_MS;

type ClubContext = Pick<Session, 'world' | 'club'>;

const isTicket = ({ stripeInvoiceProduct }: InvoiceItem) =>
  stripeInvoiceProduct.stripeProductTypeId === ProductType.Ticket;

const countTickets = (invoices: readonly StoredInvoice[]) =>
  invoices.flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems.filter(isTicket)).length;

/** The number of places that are paid with these invoices, or reserved for a payment. */
export const countTakenPlaces = (invoices: readonly StoredInvoice[], at: ClubContext): number =>
  countTickets(firstInstalments(invoices).filter((invoice) => isPlaceTaken(invoice, at)));

export const countPlacesTakenAt = (eventFixtureId: number, at: ClubContext): number =>
  countTakenPlaces(invoicesForEvent(eventFixtureId, at), at);

function isPlaceTaken(invoice: StoredInvoice, { world }: ClubContext): boolean {
  // The money was refunded, or moved to another invoice.
  if (invoice.refundedTimestamp > -1) return false;
  // A deferred payment keeps the place, even if the card is later refused. The person can then pay in another way.
  if (isPaid(invoice) || isPaymentInProgress(invoice) || isDeferredInvoice(invoice)) return true;
  const payment = providerOf(world).findIntent(invoice.stripeTransactionId ?? '');
  const isAsked = payment?.status === 'requires_action' && payment.startedAt > Date.now() - RESERVATION_MS;
  return isAsked || payment?.status === 'succeeded';
}

/** The places that were sold for an event. */
export interface SoldPlaces {
  takenCount: number;
  /** When each person has paid or started to pay, or 0 if they still owe the price. */
  paymentTimes: Map<number, number>;
}

/**
 * The sold places of all events, by event id. With `countsPasses`, passes that are valid for an event count as paid
 * places. Without it, people who leave a team aren’t kept on the list by a pass.
 */
export function soldPlacesByEvent(at: ClubContext, countsPasses = false): Map<number, SoldPlaces> {
  const { world, club } = at;
  const found = new Map<number, SoldPlaces>();
  const salesOf = (eventFixtureId: number): SoldPlaces => {
    const event = found.get(eventFixtureId) ?? { takenCount: 0, paymentTimes: new Map<number, number>() };
    found.set(eventFixtureId, event);
    return event;
  };
  const passes: StoredInvoice[] = [];
  const isPass = (invoice: StoredInvoice) => countsPasses && productTypeOf(invoice) === ProductType.Pass;
  const sold = ledgerOf(world)(club).findInvoices((one) => one.eventFixtureId > 0 || isPass(one));
  const first = new Set(firstInstalments(sold));
  for (const invoice of sold) {
    if (isPass(invoice)) {
      passes.push(invoice);
    }
    if (invoice.eventFixtureId < 1) continue;
    const event = salesOf(invoice.eventFixtureId);
    if (first.has(invoice) && isPlaceTaken(invoice, at)) {
      event.takenCount += countTickets([invoice]);
    }
    // These don’t pay for a place: fines, refunded payments, and credits, which only cover a part.
    if (productTypeOf(invoice) === ProductType.Fine || isCredit(invoice) || invoice.refundedTimestamp > -1)
      continue;
    addPaymentTimes(event, invoice);
  }
  const held = passes.filter((invoice) => paymentTimeOf(invoice) && invoice.refundedTimestamp === -1);
  const selling = held.length ? [...eventsOf(world)(club).values()] : [];
  for (const { eventFixtureId, stripeProductIds } of selling) {
    if (!stripeProductIds?.length) continue;
    // A pass is valid for every event that sells it, wherever it was bought.
    const good = shopOf(world)(club).idsWithConcessions(stripeProductIds);
    const valid = held.filter(({ invoiceProducts: [line] }) => line && good.has(line.stripeProductId));
    for (const invoice of valid) {
      addPaymentTimes(salesOf(eventFixtureId), invoice);
    }
  }
  return found;
}

/** When an invoice was paid, or 0 if it is still owed. */
function paymentTimeOf(invoice: StoredInvoice): number {
  const { paidTimestamp, createdTimestamp } = invoice;
  if (paidTimestamp > -1) return paidTimestamp;
  return isPaymentExpected(invoice) ? createdTimestamp : 0;
}

function addPaymentTimes({ paymentTimes }: SoldPlaces, invoice: StoredInvoice): void {
  const { stripeInvoiceItems: items, userAccountId: payer } = invoice;
  const people = items.length ? items.map(({ userAccountId: id }) => (id > 0 ? id : payer)) : [payer];
  for (const id of people) {
    paymentTimes.set(id, Math.max(paymentTimeOf(invoice), paymentTimes.get(id) ?? 0));
  }
}

const invoicesForEvent = (eventFixtureId: number, { world, club }: ClubContext) =>
  ledgerOf(world)(club).findInvoices((invoice) => invoice.eventFixtureId === eventFixtureId);

/** Refuses to sell more tickets than there are places. Unpaid invoices don’t reserve a place. */
export function refuseIfSoldOut(event: KeptEvent, lines: readonly InvoiceItem[], at: ClubContext): void {
  const { eventFixtureId, spacesAvailable = 0 } = event;
  const wanted = lines.filter(isTicket).length;
  if (!wanted || spacesAvailable < 1) return;
  const taken = countPlacesTakenAt(eventFixtureId, at);
  refuseUnless(taken + wanted <= spacesAvailable, 'There aren’t enough places left');
}

/**
 * Checks again when tickets are paid whether there are enough places. People who already have a place keep it. If
 * somebody else has waited too long for their bank, their payment is cancelled and they have to start again.
 */
export function reservePlaces(
  invoices: readonly StoredInvoice[],
  at: ClubContext,
  /** Whether the club already has the money, so that it can’t be refused. */
  { isMoneyReceived = false } = {},
): void {
  const { world, club } = at;
  const paying = new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  for (const id of new Set(invoices.map(({ eventFixtureId }) => eventFixtureId))) {
    const { spacesAvailable = 0 } = eventsOf(world)(club).get(id) ?? {};
    if (spacesAvailable < 1) continue;
    const sold = firstInstalments(invoicesForEvent(id, at));
    const taken = sold.filter((invoice) => isPlaceTaken(invoice, at));
    const others = sold.filter((invoice) => !taken.includes(invoice));
    const isPaying = ({ stripeInvoiceId }: StoredInvoice) => paying.has(stripeInvoiceId);
    const wanted = countTickets(others.filter(isPaying));
    if (!wanted) continue;
    const isLeft = countTickets(taken) + wanted <= spacesAvailable;
    refuseUnless(isMoneyReceived || isLeft, 'There aren’t enough places left');
    const late = others.filter((one) => !isPaying(one) && one.paidTimestamp === -1);
    for (const invoice of late) {
      ledgerOf(world)(club).cancelPayment(invoice);
    }
  }
}
