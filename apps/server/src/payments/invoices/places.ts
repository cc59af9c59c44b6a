import { isPaid } from '@common/invoices';
import { ProductType } from '@common/product-type';
import type { InvoiceItem } from '@common/wire/payments/invoices';
import { eventsOf, type KeptEvent } from '../../events/state';
import { insist, type Session } from '../../handlers';
import { providerOf } from '../checkout/provider';
import { isUnderWay, kindOf, ledgerOf, type KeptInvoice } from './ledger';

/** So long a place is kept for somebody whom a bank still asks. */
const HELD = 15 * 60_000;

type Place = Pick<Session, 'world' | 'club'>;

const isTicket = ({ stripeInvoiceProduct }: InvoiceItem) =>
  stripeInvoiceProduct.stripeProductTypeId === ProductType.Ticket;

const ticketsIn = (invoices: readonly Pick<KeptInvoice, 'stripeInvoiceItems'>[]) =>
  invoices.flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems.filter(isTicket)).length;

/** The places that are paid for with these invoices, or about to be. */
export const placesIn = (invoices: readonly KeptInvoice[], at: Place): number =>
  ticketsIn(invoices.filter((invoice) => isTaken(invoice, at)));

export const spacesTaken = (eventFixtureId: number, at: Place): number =>
  placesIn(invoicesOf(eventFixtureId, at), at);

function isTaken(invoice: KeptInvoice, { world }: Place): boolean {
  if (isPaid(invoice) || isUnderWay(invoice) || invoice.goCardlessStatus === 'DEFERRED') return true;
  const payment = providerOf(world).intent(invoice.stripeTransactionId ?? '');
  const isAsked = payment?.status === 'requires_action' && payment.begun > Date.now() - HELD;
  return isAsked || payment?.status === 'succeeded';
}

/** What an event's invoices say of its places. */
export interface SoldPlaces {
  taken: number;
  /** Since when each person has paid, or is about to; 0 for who owes. */
  paid: Map<number, number>;
}

/** By event, for who asks about many. */
export function soldPlaces(at: Place): Map<number, SoldPlaces> {
  const found = new Map<number, SoldPlaces>();
  for (const invoice of ledgerOf(at.world)(at.club).live(({ eventFixtureId }) => eventFixtureId > 0)) {
    const event = found.get(invoice.eventFixtureId) ?? { taken: 0, paid: new Map<number, number>() };
    found.set(invoice.eventFixtureId, event);
    if (isTaken(invoice, at)) event.taken += ticketsIn([invoice]);
    // A fine is for no place, and money that went back pays for none.
    if (kindOf(invoice) === ProductType.Fine || invoice.refundedTimestamp > -1) continue;
    const { stripeInvoiceItems: items, userAccountId: payer, paidTimestamp, createdTimestamp } = invoice;
    const isComing = isUnderWay(invoice) || invoice.goCardlessStatus === 'DEFERRED';
    const since = paidTimestamp > -1 ? paidTimestamp : isComing ? createdTimestamp : 0;
    const people = items.length ? items.map(({ userAccountId: id }) => (id > 0 ? id : payer)) : [payer];
    for (const id of people) event.paid.set(id, Math.max(since, event.paid.get(id) ?? 0));
  }
  return found;
}

const invoicesOf = (eventFixtureId: number, { world, club }: Place) =>
  ledgerOf(world)(club).live((invoice) => invoice.eventFixtureId === eventFixtureId);

/** Sells no more tickets than there are. Who hasn't paid yet keeps nobody out. */
export function insistPlaces(event: KeptEvent, lines: readonly InvoiceItem[], at: Place): void {
  const { eventFixtureId, spacesAvailable = 0 } = event;
  const wanted = lines.filter(isTicket).length;
  if (!wanted || spacesAvailable < 1) return;
  const taken = spacesTaken(eventFixtureId, at);
  insist(taken + wanted <= spacesAvailable, 'There are not so many places left');
}

/** The same when they are paid. Whoever let their bank wait for too long has to begin again. */
export function takePlaces(invoices: readonly KeptInvoice[], at: Place): void {
  const { world, club } = at;
  const paying = new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  for (const id of new Set(invoices.map(({ eventFixtureId }) => eventFixtureId))) {
    const { spacesAvailable = 0 } = eventsOf(world)(club).get(id) ?? {};
    const wanted = ticketsIn(invoices.filter(({ eventFixtureId }) => eventFixtureId === id));
    if (!wanted || spacesAvailable < 1) continue;
    const others = invoicesOf(id, at).filter(({ stripeInvoiceId }) => !paying.has(stripeInvoiceId));
    const taken = others.filter((invoice) => isTaken(invoice, at));
    insist(ticketsIn(taken) + wanted <= spacesAvailable, 'There are not so many places left');
    for (const invoice of others) if (!taken.includes(invoice)) ledgerOf(world)(club).endPayment(invoice);
  }
}
