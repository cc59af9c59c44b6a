import { includedTax, instalmentNumber, receivingAccounts } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { CreateInvoicesRequest, InvoiceItem, InvoiceProduct } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import { DateTime } from 'luxon';
import { event as openEvent } from '../../events/record-access';
import { refuseUnless, type Session, type UntrustedId } from '../../handlers';
import { isMissingId } from '../../record-access';
import { isValidTimestamp, stringOrEmpty } from '../../values';
import { checkRequestedTeams, type RequestedTeams } from '../checkout/joining';
import { checkAndPriceItems, type RequestedItem, type SaleLine } from '../products/offer';
import { openPayer } from '../record-access';
import { createBlankInvoice, nextInvoiceId } from './blank-invoice';
import { ledgerOf, type StoredInvoice } from './ledger';
import { refuseIfSoldOut } from './places';
import { canChargeAtEvent, canRequestPayment, isInOwnFamily } from './rights';
import { sendPaymentRequest } from './telling';

/** A request for new invoices, from the app or from other code on the server. */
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
 * Creates invoices for a member, one for each instalment. Set `isEventManager` if the caller has already checked that
 * the signed-in person may charge people at this event.
 */
export function createInvoices(
  request: InvoiceRequest,
  session: Session,
  {
    isEventManager = false,
    replacedInvoiceIds = [],
  }: { isEventManager?: boolean; replacedInvoiceIds?: readonly number[] } = {},
): StoredInvoice[] {
  const { userAccountId: payerId } = openPayer(session, request.targetUserAccountId, 'see');
  const hasEvent = !isMissingId(request.eventFixtureId);
  const event = hasEvent ? openEvent(session, request.eventFixtureId, 'see') : undefined;
  const buyerIds = request.invoiceItems.map(({ userAccountId }) =>
    isMissingId(userAccountId) ? payerId : openPayer(session, userAccountId, 'see').userAccountId,
  );
  const canCharge = isEventManager || (!!event && canChargeAtEvent(event, payerId, buyerIds, session));
  const sale = { payerId, event, isEventManager: canCharge, replacedInvoiceIds };
  const lines = checkAndPriceItems(request.invoiceItems, sale, session);
  if (event) {
    refuseIfSoldOut(event, lines, session);
  }

  const teams = checkRequestedTeams(request.userTeams, session);
  const instalments = createInstalments(request, payerId, event?.eventFixtureId ?? -1, lines, session);
  const ledger = ledgerOf(session.world)(session.club);
  // Keep the list of teams that the buyers have already joined with the replaced invoices. Without it, a buyer whom the
  // club has removed from a team would be added again.
  const joinedTeams = replacedInvoiceIds.flatMap((id) => ledger.getInvoice(id).joinedTeams ?? []);
  const invoices = ledger.addInvoices(
    instalments.map((instalment) => ({ ...instalment, ...teams, joinedTeams })),
  );
  if (request.sendNotification) {
    sendPaymentRequest(invoices, session);
  }
  return invoices;
}

/** Creates one invoice for each instalment, with consecutive ids. */
function createInstalments(
  request: InvoiceRequest,
  payerId: number,
  eventFixtureId: number,
  lines: [SaleLine, ...SaleLine[]],
  session: Session,
): StoredInvoice[] {
  const { world, clubRecord } = session;
  const [{ product }] = lines;
  const instalmentCounts = lines.map(({ stripeInvoiceProduct }) => stripeInvoiceProduct.instalmentCount ?? 1);
  const invoiceIds = Array.from({ length: Math.max(...instalmentCounts) }, () => nextInvoiceId(world));
  const firstDueDate = findFirstDueDate(request, payerId, product, session);
  const items = lines.map(({ userAccountId, notes, stripeInvoiceProduct }) => ({
    userAccountId,
    notes,
    stripeInvoiceProduct,
  }));
  return invoiceIds.map((stripeInvoiceId, index) => ({
    ...createBlankInvoice(session, stripeInvoiceId),
    userAccountId: payerId,
    eventFixtureId,
    description: stringOrEmpty(request.description),
    clubSeasonId: product.clubSeasonId,
    isSuggestedDonation: isSuggestedDonation(product, payerId, session, request),
    notes: joinItemNotes(lines),
    ...instalmentFields(items, payerId, index),
    paymentDueTimestamp: instalmentDueDate(product, firstDueDate, index, clubRecord.timezone),
    // For the first instalment, this is 0.
    firstInstalmentInvoiceId: index > 0 ? (invoiceIds[0] ?? 0) : 0,
    ...receivingAccounts(product, clubRecord),
  }));
}

/**
 * Whether the payer hasn’t promised a donation, because somebody else asks for it. If a coach asks the whole team, this
 * also includes the coach’s own child.
 */
export function isSuggestedDonation(
  product: Product,
  payerId: number,
  session: Session,
  { sendNotification = false } = {},
): boolean {
  const isDonation = product.stripeProductTypeId === ProductType.Donation;
  return isDonation && (sendNotification || !isInOwnFamily(session, payerId));
}

/**
 * The due date of a new invoice. People who request payments can choose it. Otherwise, it is the product’s date, or
 * today if that date has passed.
 */
function findFirstDueDate(
  { paymentDueDate }: InvoiceRequest,
  payerId: number,
  product: Product,
  session: Session,
): number {
  const requestedDate = canRequestPayment(session, payerId) ? paymentDueDate : -1;
  refuseUnless(isValidTimestamp(requestedDate), 'This isn’t a valid date');
  if (requestedDate > 0) return requestedDate;

  return Math.max(product.paymentDueDateTimestamp ?? -1, Date.now());
}

/**
 * Joins the notes of all items. If several members have the same note, it appears only once. Each guest keeps their own
 * note.
 */
function joinItemNotes(lines: readonly SaleLine[]): string {
  const allNotes: string[] = [];
  const notesOfMembers = new Set<string>();
  for (const { userAccountId, notes } of lines) {
    if (!notes) continue;

    const isGuest = userAccountId <= 0;
    if (isGuest || !notesOfMembers.has(notes)) {
      allNotes.push(notes);
    }
    if (!isGuest) {
      notesOfMembers.add(notes);
    }
  }
  return allNotes.join(', ');
}

/** The price of one instalment if it is paid online. The first one can be more expensive than the others. */
function onlinePriceOf(product: InvoiceProduct, instalmentIndex: number): number {
  const isFirst = instalmentIndex === 0;
  return isFirst ? product.cost : (product.instalmentCost ?? 0);
}

/** The price of one instalment in cash. If the product has no price in cash, this is the price online. */
function cashPriceOf(product: InvoiceProduct, instalmentIndex: number): number {
  const isFirst = instalmentIndex === 0;
  const cashPrice = isFirst ? product.costCash : product.instalmentCostCash;
  return cashPrice ?? onlinePriceOf(product, instalmentIndex);
}

/**
 * The amounts and items of one instalment. `instalmentIndex` is 0 for the first one. A free instalment counts as paid.
 */
export function instalmentFields(
  items: InvoiceItem[],
  payerId: number,
  instalmentIndex: number,
): Partial<StoredInvoice> {
  const instalmentItems = items.filter(
    ({ stripeInvoiceProduct }) => instalmentIndex < (stripeInvoiceProduct.instalmentCount ?? 1),
  );
  const products = instalmentItems.map(({ stripeInvoiceProduct }) => stripeInvoiceProduct);
  const taxes = products.map((product) => includedTax(onlinePriceOf(product, instalmentIndex), product.vat));
  const productsByPriceId = new Map(products.map((product) => [product.stripeInvoiceProductId, product]));
  const fields: Partial<StoredInvoice> = {
    amount: sumAmounts(products.map((product) => onlinePriceOf(product, instalmentIndex))),
    amountCash: sumAmounts(products.map((product) => cashPriceOf(product, instalmentIndex))),
    amountVat: sumAmounts(taxes),
    invoiceProducts: [...productsByPriceId.values()],
    stripeInvoiceItems: instalmentItems,
  };
  const isFree = !fields.amount && !fields.amountCash;
  if (!isFree) return fields;

  return { ...fields, paymentType: 'CREDIT', paidTimestamp: Date.now(), paidById: payerId };
}

/**
 * Calculates new due dates for a plan whose product has changed, by invoice id. If the member is late with several
 * instalments, only one of them is due today, and the others follow later.
 */
export function newDueDates(
  product: Product,
  instalments: readonly StoredInvoice[],
  firstDate: number,
  timezone: string | undefined,
): Map<number, number> {
  const dates = new Map<number, number>();
  // Each due date is calculated from an earlier one, which is stored here.
  let countedFrom = { index: 0, date: firstDate };
  for (const [position, instalment] of instalments.entries()) {
    const index = instalmentNumber(instalment) - 1;
    const isFirst = position === 0;
    if (isFirst) {
      countedFrom = { index, date: firstDate };
    }

    const isUnpaid = instalment.paidTimestamp === -1;
    if (isUnpaid) {
      const plannedDate = instalmentDueDate(product, countedFrom.date, index, timezone, countedFrom.index);
      const date = isFirst ? plannedDate : Math.max(plannedDate, Date.now());
      if (date > plannedDate) {
        countedFrom = { index, date };
      }
      dates.set(instalment.stripeInvoiceId, date);
    } else {
      countedFrom = { index, date: instalment.paymentDueTimestamp };
      dates.set(instalment.stripeInvoiceId, instalment.paymentDueTimestamp);
    }
  }
  return dates;
}

/** The due date of an instalment: a day that the club has fixed, or a certain time after an earlier instalment. */
function instalmentDueDate(
  product: Product,
  earlierDate: number,
  instalmentIndex: number,
  timezone: string | undefined,
  earlierIndex = 0,
): number {
  const { instalmentPeriod, instalmentPeriodType, displayOptions } = product;
  const fixedDate = displayOptions?.fixedInstalmentDates?.[instalmentIndex];
  if (fixedDate) return Math.max(fixedDate, Date.now());

  const unit = instalmentPeriodType.toLowerCase() as Lowercase<typeof instalmentPeriodType>;
  const instalmentsBetween = instalmentIndex - earlierIndex;
  const timeBetween = { [unit]: Math.max(1, instalmentPeriod) * instalmentsBetween };
  // Calculate in the club’s time zone, so that summer time doesn’t move the payment to another day.
  return DateTime.fromMillis(earlierDate, { zone: timezone }).plus(timeBetween).toMillis();
}
