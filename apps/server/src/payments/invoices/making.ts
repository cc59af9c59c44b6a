import { includedTax, instalmentNumber, receivingAccounts } from '@common/invoices';
import { sumAmounts } from '@common/money';
import type { CreateInvoicesRequest, InvoiceItem, InvoiceProduct } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import { DateTime } from 'luxon';
import { event as eventDoor } from '../../events/record-access';
import { refuseUnless, type Session, type UntrustedId } from '../../handlers';
import { isMissingId } from '../../record-access';
import { isValidTimestamp, stringOrEmpty } from '../../values';
import type { World } from '../../world';
import { checkRequestedTeams, type RequestedTeams } from '../checkout/joining';
import { checkAndPriceItems, type RequestedItem, type SaleLine } from '../products/offer';
import { openPayer } from '../record-access';
import { ledgerOf, type StoredInvoice } from './ledger';
import { refuseIfSoldOut } from './places';
import { canChargeAtEvent, canRequestPayment } from './rights';
import { sendPaymentRequest } from './telling';

type InvoiceRequest = Omit<
  CreateInvoicesRequest,
  'targetUserAccountId' | 'eventFixtureId' | 'invoiceItems' | 'userTeams'
> & {
  targetUserAccountId: UntrustedId | number;
  eventFixtureId: UntrustedId | number;
  invoiceItems: readonly RequestedItem[];
  userTeams?: RequestedTeams;
};

/**
 * Creates invoices for a member, one for each instalment. `isEventManager` means that the caller has already checked the right
 * to charge people at this event. `replaced` are the invoices that the new ones replace.
 */
export function createInvoices(
  wish: InvoiceRequest,
  session: Session,
  { isEventManager = false, replaced = [] }: { isEventManager?: boolean; replaced?: readonly number[] } = {},
): StoredInvoice[] {
  const { world, club } = session;
  const { eventFixtureId: named, sendNotification } = wish;
  const { userAccountId: payer } = openPayer(session, wish.targetUserAccountId, 'see');
  const event = isMissingId(named) ? undefined : eventDoor(session, named, 'see');
  const people = wish.invoiceItems.map(({ userAccountId: id }) =>
    isMissingId(id) ? payer : openPayer(session, id, 'see').userAccountId,
  );
  const isByEvent = isEventManager || (!!event && canChargeAtEvent(event, payer, people, session));
  const lines = checkAndPriceItems(
    wish.invoiceItems,
    { payer, event, isEventManager: isByEvent, replaced },
    session,
  );
  if (event) {
    refuseIfSoldOut(event, lines, session);
  }
  const { eventFixtureId = -1 } = event ?? {};

  const userTeams = checkRequestedTeams(wish.userTeams, session);
  const asked = createInstalments({ ...wish, payer, eventFixtureId }, lines, session);
  const ledger = ledgerOf(world)(club);
  // If the replaced invoices had put somebody on a team and they were removed since, they stay off.
  const joinedTeams = replaced.flatMap((id) => ledger.getInvoice(id).joinedTeams ?? []);
  const invoices = ledger.addInvoices(asked.map((one) => ({ ...one, ...userTeams, joinedTeams })));
  if (sendNotification) {
    sendPaymentRequest(invoices, session);
  }
  return invoices;
}

/** Creates one invoice for each instalment, with consecutive ids. */
function createInstalments(
  wish: InvoiceRequest & { payer: number; eventFixtureId: number },
  lines: [SaleLine, ...SaleLine[]],
  session: Session,
): StoredInvoice[] {
  const { eventFixtureId, description, payer: userAccountId } = wish;
  const [{ product }] = lines;
  const count = Math.max(
    ...lines.map(({ stripeInvoiceProduct: { instalmentCount = 1 } }) => instalmentCount),
  );
  const ids = Array.from({ length: count }, () => nextInvoiceId(session.world));
  // Only people who may request payments can choose the due date. Buyers can’t.
  const paymentDueDate = canRequestPayment(session, userAccountId) ? wish.paymentDueDate : -1;
  refuseUnless(isValidTimestamp(paymentDueDate), 'This isn’t a valid date');
  // An invoice is due today at the earliest, so that nobody is late at once.
  const first =
    paymentDueDate > 0 ? paymentDueDate : Math.max(product.paymentDueDateTimestamp ?? -1, Date.now());
  const items = lines.map(({ userAccountId: id, notes, stripeInvoiceProduct }) => ({
    userAccountId: id,
    notes,
    stripeInvoiceProduct,
  }));
  return ids.map((stripeInvoiceId, at) => ({
    ...createBlankInvoice(session, stripeInvoiceId),
    userAccountId,
    eventFixtureId,
    description: stringOrEmpty(description),
    clubSeasonId: product.clubSeasonId,
    notes: joinItemNotes(lines),
    ...instalmentFields(items, userAccountId, at),
    paymentDueTimestamp: instalmentDueDate(product, first, at, session.clubRecord.timezone),
    firstInstalmentInvoiceId: at ? (ids[0] ?? 0) : 0,
    ...receivingAccounts(product, session.clubRecord),
  }));
}

/**
 * Joins the notes of all items. If somebody buys several pieces, their note appears once. Guests are listed separately,
 * because they may have the same name.
 */
function joinItemNotes(lines: readonly SaleLine[]): string {
  const said = new Map(
    lines.map(({ userAccountId, notes }, at) => [`${userAccountId > 0 ? '' : at} ${notes}`, notes]),
  );
  return [...said.values()].filter(Boolean).join(', ');
}

export const nextInvoiceId = (world: World) => 900_000 + world.nextId('invoice');

export function createBlankInvoice(
  { userId, clubRecord }: Pick<Session, 'userId' | 'clubRecord'>,
  id: number,
): StoredInvoice {
  const time = Date.now();
  // All fields are written out, because thousands of these are created for the demo, and this is fastest.
  return {
    stripeInvoiceId: id,
    reference: `M${id}`,
    userAccountId: 0,
    creatorId: userId,
    description: '',
    amount: 0,
    amountCash: 0,
    amountVat: 0,
    currency: clubRecord.currency.toLowerCase(),
    paymentType: null,
    goCardlessStatus: null,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    paymentDueTimestamp: time,
    createdTimestamp: time,
    editedTimestamp: time,
    clubSeasonId: -1,
    eventFixtureId: -1,
    firstInstalmentInvoiceId: 0,
    deferred: 0,
    deferredById: 0,
    overdueScanned: 0,
    unseen: true,
    deletedTimestamp: -1,
    invoiceProducts: [],
    stripeInvoiceItems: [],
  };
}

/** The amounts and items of one instalment. If it is free, it counts as paid by the payer. */
export function instalmentFields(
  items: InvoiceItem[],
  payer: number,
  instalment: number,
): Partial<StoredInvoice> {
  const prices = items
    .map(({ stripeInvoiceProduct }) => stripeInvoiceProduct)
    .filter(({ instalmentCount = 1 }) => instalment < instalmentCount);
  const online = ({ cost, instalmentCost = 0 }: InvoiceProduct) => (instalment ? instalmentCost : cost);
  const cash = (price: InvoiceProduct) =>
    (instalment ? price.instalmentCostCash : price.costCash) ?? online(price);
  const amount = sumAmounts(prices.map(online));
  const amountCash = sumAmounts(prices.map(cash));
  return {
    amount,
    amountCash,
    amountVat: sumAmounts(prices.map((price) => includedTax(online(price), price.vat))),
    invoiceProducts: [...new Map(prices.map((one) => [one.stripeInvoiceProductId, one])).values()],
    stripeInvoiceItems: items.filter(({ stripeInvoiceProduct }) => prices.includes(stripeInvoiceProduct)),
    ...(!amount &&
      !amountCash &&
      ({ paymentType: 'CREDIT', paidTimestamp: Date.now(), paidById: payer } as const)),
  };
}

/**
 * Calculates new due dates for the open instalments of a plan, after its product has changed. `first` is the date of
 * the first one. The others follow the last paid one. If somebody is late, only one instalment is due today, and not
 * all.
 */
export function newDueDates(
  product: Product,
  plan: readonly StoredInvoice[],
  first: number,
  zone: string | undefined,
): Map<number, number> {
  let [since, before] = [0, first];
  const days = plan.map((invoice, at) => {
    const instalment = instalmentNumber(invoice) - 1;
    if (!at) {
      since = instalment;
    }
    const isAsked = invoice.paidTimestamp === -1;
    const due = isAsked
      ? instalmentDueDate(product, before, instalment, zone, since)
      : invoice.paymentDueTimestamp;
    const day = isAsked && at ? Math.max(due, Date.now()) : due;
    // The next instalments are counted from this one.
    if (!isAsked || day > due) {
      [since, before] = [instalment, day];
    }
    return [invoice.stripeInvoiceId, day] as const;
  });
  return new Map(days);
}

/**
 * The due date of an instalment: the day that the club has fixed, or a certain time after the first one. If a month is
 * too short for the day, it is the month’s last day. `since` is the instalment that is due on `first`.
 */
function instalmentDueDate(
  product: Product,
  first: number,
  instalment: number,
  zone: string | undefined,
  since = 0,
): number {
  const { instalmentPeriod, instalmentPeriodType, displayOptions } = product;
  const fixed = displayOptions?.fixedInstalmentDates?.[instalment];
  if (fixed) return Math.max(fixed, Date.now());

  const unit = instalmentPeriodType.toLowerCase() as Lowercase<typeof instalmentPeriodType>;
  const ahead = { [unit]: Math.max(1, instalmentPeriod) * (instalment - since) };
  // Use the club’s time zone, so that the day stays the same there.
  return DateTime.fromMillis(first, { zone }).plus(ahead).toMillis();
}
