import { isOnSale, isPaid, taxIn } from '@common/invoices';
import { ageOf } from '@common/members';
import { isPrice, sumOf } from '@common/money';
import { ProductType } from '@common/product-type';
import type {
  CreateInvoicesRequest,
  Invoice,
  InvoiceItem,
  InvoiceProduct,
} from '@common/wire/payments/invoices';
import type { Concession, Product } from '@common/wire/payments/products';
import { withThoseBelow } from '../../events/state';
import { EventView } from '../../events/view';
import { insist, type Session } from '../../handlers';
import type { World } from '../../world';
import { invoicedProduct, isLive, shopOf } from '../products/shop';
import { isUnderWay, ledgerOf } from './ledger';
import { mayAsk } from './rights';
import { tellPayer } from './telling';

const freeAmount: number[] = [ProductType.Fine, ProductType.Donation];

interface Line extends InvoiceItem {
  product: Product;
  price: Product | Concession;
}

/**
 * Asks a member to pay: one invoice, or one for each instalment. `mayCharge` is for who has proved already that they
 * may, as the managers of an event.
 */
export function createInvoices(wish: CreateInvoicesRequest, session: Session, mayCharge = false): Invoice[] {
  const { world, club } = session;
  const { targetUserAccountId, eventFixtureId, sendNotification } = wish;
  insist(wish.invoiceItems.length && world.membership(club, targetUserAccountId), 'There is no such member');
  const lines = wish.invoiceItems.map((item) => lineOf(item, session));
  if (!mayCharge) insistRight(targetUserAccountId, lines, session);
  insistTreasurersOwn(lines, session);
  if (eventFixtureId > 0) insistPlaces(eventFixtureId, lines, session);

  const invoices = ledgerOf(world)(club).add(plan(wish, lines, session));
  if (sendNotification) tellPayer(invoices, session);
  return invoices;
}

/** Who collects the club's money asks for it, and members buy for their family. */
export function insistRight(payer: number, lines: Line[], session: Session): void {
  if (mayAsk(session, payer)) return;
  insist(session.speaksFor(payer), 'You may not ask this member to pay');
  for (const line of lines) insistMayBuy(line, session);
}

export function insistTreasurersOwn(lines: Line[], session: Session): void {
  const isFree = lines.every(({ product, price }) => !product.treasurerProduct && !price.treasurerProduct);
  insist(session.treasurer || isFree, 'Only treasurers assign this');
}

export function lineOf(item: CreateInvoicesRequest['invoiceItems'][number], { world, club }: Session): Line {
  const { stripeInvoiceProductId, userAccountId, notes, amount } = item;
  const found = shopOf(world)(club).priced(stripeInvoiceProductId);
  const price = found?.concession ?? found?.product;
  insist(
    found && price && isLive(found.product) && isLive(price),
    'The club does not sell this at this price',
  );
  insist(userAccountId <= 0 || world.membership(club, userAccountId), 'There is no such member');
  const stripeInvoiceProduct = invoicedProduct(found.product, found.concession);
  if (freeAmount.includes(found.product.stripeProductTypeId)) {
    const asked = amount || stripeInvoiceProduct.cost;
    insist(isPrice(asked) && asked > 0, 'Please enter an amount');
    Object.assign(stripeInvoiceProduct, { cost: asked, costCash: asked });
  }
  return { userAccountId, notes, stripeInvoiceProduct, product: found.product, price };
}

/** What members may buy for themselves, their children and guests. */
function insistMayBuy({ product, userAccountId }: Line, session: Session): void {
  const { world, club } = session;
  const { stripeProductTypeId, contactLabelIds, displayOptions } = product;
  insist(stripeProductTypeId !== ProductType.Fine, 'You may not ask this member to pay');
  insist(isOnSale(product), 'This is not on sale now');
  if (userAccountId <= 0) return;
  insist(session.speaksFor(userAccountId), 'You may not buy this for another member');
  const teams = new Set(withThoseBelow({ world, club }, contactLabelIds));
  const { roles = [], waiting } = world.membership(club, userAccountId) ?? {};
  const own = [...roles.map(({ teamId }) => teamId), waiting?.teamId ?? 0];
  insist(!teams.size || own.some((teamId) => teams.has(teamId)), 'This is for other teams');
  const age = ageOf(world.personIn(club, userAccountId)?.dob);
  const minimumAge = displayOptions?.minimumAge ?? -1;
  insist(minimumAge < 1 || age === 'Unknown' || age >= minimumAge, `This is from ${minimumAge} years`);
}

/** Sells no more tickets than there are. Who hasn't paid yet keeps nobody out. */
function insistPlaces(eventFixtureId: number, lines: Line[], session: Session): void {
  const { spacesAvailable = 0 } = new EventView(session).find(eventFixtureId);
  const wanted = lines.filter(isTicket).length;
  if (!wanted || spacesAvailable < 1) return;
  const taken = spacesTaken(eventFixtureId, session);
  insist(taken + wanted <= spacesAvailable, 'There are not so many places left');
}

const isTicket = ({ stripeInvoiceProduct }: InvoiceItem) =>
  stripeInvoiceProduct.stripeProductTypeId === ProductType.Ticket;

/** The places of an event that are paid for, or about to be. */
export function spacesTaken(eventFixtureId: number, { world, club }: Session): number {
  const isTaken = (invoice: Invoice) =>
    isPaid(invoice) || isUnderWay(invoice) || invoice.goCardlessStatus === 'DEFERRED';
  return ledgerOf(world)(club)
    .live((invoice) => invoice.eventFixtureId === eventFixtureId && isTaken(invoice))
    .flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems.filter(isTicket)).length;
}

/** One invoice for each instalment, with ids that count on. */
function plan(wish: CreateInvoicesRequest, lines: Line[], session: Session): Invoice[] {
  const { eventFixtureId, description, paymentDueDate, targetUserAccountId: userAccountId } = wish;
  const [{ product }] = lines as [Line];
  const count = Math.max(
    ...lines.map(({ stripeInvoiceProduct: { instalmentCount = 1 } }) => instalmentCount),
  );
  const ids = Array.from({ length: count }, () => nextInvoiceId(session.world));
  const first =
    [paymentDueDate, product.paymentDueDateTimestamp ?? -1].find((time) => time > 0) ?? Date.now();
  const items = lines.map(({ userAccountId: id, notes, stripeInvoiceProduct }) => ({
    ...{ userAccountId: id, notes, stripeInvoiceProduct },
  }));
  return ids.map((stripeInvoiceId, at) => ({
    ...blankInvoice(session, stripeInvoiceId),
    ...{ userAccountId, eventFixtureId, description, clubSeasonId: product.clubSeasonId },
    notes: lines
      .map(({ notes }) => notes)
      .filter(Boolean)
      .join(', '),
    ...amounts(items, at),
    paymentDueTimestamp: dueDate(product, first, at),
    firstInstalmentInvoiceId: at ? (ids[0] ?? 0) : 0,
    stripeConnectedAccountId: product.stripeConnectedAccountId ?? session.clubRecord.stripeConnectedAccountId,
    goCardlessAccountId: product.goCardlessAccountId ?? session.clubRecord.goCardlessAccountId,
  }));
}

export const nextInvoiceId = (world: World) => 900_000 + world.nextId('invoice');

export function blankInvoice(
  { userId, clubRecord }: Pick<Session, 'userId' | 'clubRecord'>,
  id: number,
): Invoice {
  const time = Date.now();
  return {
    ...{ stripeInvoiceId: id, reference: `M${id}`, userAccountId: 0, creatorId: userId, description: '' },
    ...{ amount: 0, amountCash: 0, amountVat: 0, currency: clubRecord.currency.toLowerCase() },
    ...{ paymentType: null, goCardlessStatus: null, paidTimestamp: -1, refundedTimestamp: -1 },
    ...{ paymentDueTimestamp: time, createdTimestamp: time, editedTimestamp: time, clubSeasonId: -1 },
    ...{ eventFixtureId: -1, firstInstalmentInvoiceId: 0, deferred: 0, deferredById: 0, overdueScanned: 0 },
    ...{ deletedTimestamp: -1, invoiceProducts: [], stripeInvoiceItems: [] },
  };
}

/** What one instalment asks. Who asks for nothing is paid at once. */
export function amounts(items: InvoiceItem[], instalment = 0): Partial<Invoice> {
  const prices = items
    .map(({ stripeInvoiceProduct }) => stripeInvoiceProduct)
    .filter(({ instalmentCount = 1 }) => instalment < instalmentCount);
  const online = ({ cost, instalmentCost = 0 }: InvoiceProduct) => (instalment ? instalmentCost : cost);
  const cash = (price: InvoiceProduct) =>
    (instalment ? price.instalmentCostCash : price.costCash) ?? online(price);
  const amount = sumOf(prices.map(online));
  const amountCash = sumOf(prices.map(cash));
  return {
    ...{ amount, amountCash, amountVat: sumOf(prices.map((price) => taxIn(online(price), price.vat))) },
    invoiceProducts: [...new Map(prices.map((one) => [one.stripeInvoiceProductId, one])).values()],
    stripeInvoiceItems: items.filter(({ stripeInvoiceProduct }) => prices.includes(stripeInvoiceProduct)),
    ...(!amount && !amountCash && ({ paymentType: 'CREDIT', paidTimestamp: Date.now() } as const)),
  };
}

/** On the days that the club has fixed, else so long after the one before. */
function dueDate(product: Product, first: number, instalment: number): number {
  const { instalmentPeriod, instalmentPeriodType, displayOptions } = product;
  const fixed = displayOptions?.fixedInstalmentDates?.[instalment];
  if (fixed) return fixed;
  const date = new Date(first);
  const ahead = Math.max(1, instalmentPeriod) * instalment;
  if (instalmentPeriodType === 'DAYS') date.setDate(date.getDate() + ahead);
  if (instalmentPeriodType === 'WEEKS') date.setDate(date.getDate() + 7 * ahead);
  if (instalmentPeriodType === 'MONTHS') addMonths(date, ahead);
  if (instalmentPeriodType === 'YEARS') addMonths(date, 12 * ahead);
  return date.getTime();
}

/** A month after the 31st is the last day of the next, not one of the month after. */
function addMonths(date: Date, months: number): void {
  const day = date.getDate();
  date.setMonth(date.getMonth() + months, 1);
  const last = new Date(date.getFullYear(), date.getMonth() + 1, 0).getDate();
  date.setDate(Math.min(day, last));
}
