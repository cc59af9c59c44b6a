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
import { kindOf, ledgerOf, type KeptInvoice } from './ledger';

/** So long a place is kept for somebody whom a bank still asks. */
const HELD = 15 * MINUTE_MS;

type Place = Pick<Session, 'world' | 'club'>;

const isTicket = ({ stripeInvoiceProduct }: InvoiceItem) =>
  stripeInvoiceProduct.stripeProductTypeId === ProductType.Ticket;

const ticketsIn = (invoices: readonly KeptInvoice[]) =>
  invoices.flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems.filter(isTicket)).length;

/** The places that are paid for with these invoices, or about to be. */
export const placesIn = (invoices: readonly KeptInvoice[], at: Place): number =>
  ticketsIn(firstInstalments(invoices).filter((invoice) => isTaken(invoice, at)));

export const spacesTaken = (eventFixtureId: number, at: Place): number =>
  placesIn(invoicesOf(eventFixtureId, at), at);

function isTaken(invoice: KeptInvoice, { world }: Place): boolean {
  // Its money went back, or pays for something else.
  if (invoice.refundedTimestamp > -1) return false;
  // Who put it off keeps it, also when their card is refused that day: they pay in another way, and don't lose it to others.
  if (isPaid(invoice) || isPaymentInProgress(invoice) || isDeferredInvoice(invoice)) return true;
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

/** By event, for who asks about many. Passes are good for a place, but keep nobody's who leaves the team. */
export function soldPlaces(at: Place, countsPasses = false): Map<number, SoldPlaces> {
  const { world, club } = at;
  const found = new Map<number, SoldPlaces>();
  const salesOf = (eventFixtureId: number): SoldPlaces => {
    const event = found.get(eventFixtureId) ?? { taken: 0, paid: new Map<number, number>() };
    found.set(eventFixtureId, event);
    return event;
  };
  const passes: KeptInvoice[] = [];
  const isPass = (invoice: KeptInvoice) => countsPasses && kindOf(invoice) === ProductType.Pass;
  const sold = ledgerOf(world)(club).live((one) => one.eventFixtureId > 0 || isPass(one));
  const first = new Set(firstInstalments(sold));
  for (const invoice of sold) {
    if (isPass(invoice)) {
      passes.push(invoice);
    }
    if (invoice.eventFixtureId < 1) continue;
    const event = salesOf(invoice.eventFixtureId);
    if (first.has(invoice) && isTaken(invoice, at)) {
      event.taken += ticketsIn([invoice]);
    }
    // A fine is for no place, money that went back pays for none, and a credit only for a part.
    if (kindOf(invoice) === ProductType.Fine || isCredit(invoice) || invoice.refundedTimestamp > -1) continue;
    notePaid(event, invoice);
  }
  const held = passes.filter((invoice) => paidSince(invoice) && invoice.refundedTimestamp === -1);
  const selling = held.length ? [...eventsOf(world)(club).values()] : [];
  for (const { eventFixtureId, stripeProductIds } of selling) {
    if (!stripeProductIds?.length) continue;
    // Wherever somebody bought it, a pass is good for each event that sells it.
    const good = shopOf(world)(club).withConcessions(stripeProductIds);
    const valid = held.filter(({ invoiceProducts: [line] }) => line && good.has(line.stripeProductId));
    for (const invoice of valid) {
      notePaid(salesOf(eventFixtureId), invoice);
    }
  }
  return found;
}

/** 0 while it is owed. */
function paidSince(invoice: KeptInvoice): number {
  const { paidTimestamp, createdTimestamp } = invoice;
  if (paidTimestamp > -1) return paidTimestamp;
  return isPaymentExpected(invoice) ? createdTimestamp : 0;
}

function notePaid({ paid }: SoldPlaces, invoice: KeptInvoice): void {
  const { stripeInvoiceItems: items, userAccountId: payer } = invoice;
  const people = items.length ? items.map(({ userAccountId: id }) => (id > 0 ? id : payer)) : [payer];
  for (const id of people) {
    paid.set(id, Math.max(paidSince(invoice), paid.get(id) ?? 0));
  }
}

const invoicesOf = (eventFixtureId: number, { world, club }: Place) =>
  ledgerOf(world)(club).live((invoice) => invoice.eventFixtureId === eventFixtureId);

/** Sells no more tickets than there are. Who hasn't paid yet keeps nobody out. */
export function insistPlaces(event: KeptEvent, lines: readonly InvoiceItem[], at: Place): void {
  const { eventFixtureId, spacesAvailable = 0 } = event;
  const wanted = lines.filter(isTicket).length;
  if (!wanted || spacesAvailable < 1) return;
  const taken = spacesTaken(eventFixtureId, at);
  refuseUnless(taken + wanted <= spacesAvailable, 'There are not so many places left');
}

/**
 * The same when they are paid. Who has a place already keeps it, whatever was sold since. Whoever let their bank wait for too
 * long has to begin again.
 */
export function takePlaces(
  invoices: readonly KeptInvoice[],
  at: Place,
  /** The money is there already, and can't be refused. */
  { isThere = false } = {},
): void {
  const { world, club } = at;
  const paying = new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  for (const id of new Set(invoices.map(({ eventFixtureId }) => eventFixtureId))) {
    const { spacesAvailable = 0 } = eventsOf(world)(club).get(id) ?? {};
    if (spacesAvailable < 1) continue;
    const sold = firstInstalments(invoicesOf(id, at));
    const taken = sold.filter((invoice) => isTaken(invoice, at));
    const others = sold.filter((invoice) => !taken.includes(invoice));
    const isPaying = ({ stripeInvoiceId }: KeptInvoice) => paying.has(stripeInvoiceId);
    const wanted = ticketsIn(others.filter(isPaying));
    if (!wanted) continue;
    const isLeft = ticketsIn(taken) + wanted <= spacesAvailable;
    refuseUnless(isThere || isLeft, 'There are not so many places left');
    const late = others.filter((one) => !isPaying(one) && one.paidTimestamp === -1);
    for (const invoice of late) {
      ledgerOf(world)(club).endPayment(invoice);
    }
  }
}
