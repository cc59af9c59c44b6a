import { isCancelled, isExistingEvent, isUpcoming } from './events';
import { fromMinorUnits, sumAmounts, toMinorUnits } from './money';
import { ProductType } from './product-type';
import { DAY_MS } from './time';
import type { Invoice, InvoiceItem, InvoiceProduct, ShownSum } from './wire/payments/invoices';
import type { ClubSeason, Product } from './wire/payments/products';

/** The most instalments that a plan can have. Each of them is a separate invoice. */
export const MAX_INSTALMENTS = 60;

/** The total price of something that is paid in instalments. */
export function planTotal(
  product: Pick<Product, 'cost'> & Partial<Pick<Product, 'instalmentCost' | 'instalmentCount'>>,
): number {
  const { cost, instalmentCost = cost, instalmentCount = 1 } = product;
  if (instalmentCount <= 1) return cost;

  const laterInstalments = toMinorUnits(instalmentCost) * (instalmentCount - 1);
  return fromMinorUnits(toMinorUnits(cost) + laterInstalments);
}

/** 1 for the first instalment, and for something that is paid at once. */
export function instalmentNumber(
  invoice: Pick<Invoice, 'stripeInvoiceId' | 'firstInstalmentInvoiceId'>,
): number {
  const firstId = invoice.firstInstalmentInvoiceId ?? 0;
  return firstId > 0 ? invoice.stripeInvoiceId - firstId + 1 : 1;
}

/** Keeps only the first instalment of each plan. If the club has deleted that one, the next one takes its place. */
export function firstInstalments<
  Row extends Pick<Invoice, 'stripeInvoiceId'> & { firstInstalmentInvoiceId?: number },
>(invoices: readonly Row[]): Row[] {
  const firstByPlan = new Map<number, Row>();
  for (const invoice of invoices) {
    const first = firstByPlan.get(planId(invoice));
    if (!first || invoice.stripeInvoiceId < first.stripeInvoiceId) {
      firstByPlan.set(planId(invoice), invoice);
    }
  }
  return invoices.filter((invoice) => firstByPlan.get(planId(invoice)) === invoice);
}

/** The id that all instalments of a plan share. This is the id of the first one, even if that has been deleted. */
export function planId(
  invoice: Pick<Invoice, 'stripeInvoiceId'> & { firstInstalmentInvoiceId?: number },
): number {
  const firstId = invoice.firstInstalmentInvoiceId ?? 0;
  return firstId > 0 ? firstId : invoice.stripeInvoiceId;
}

/** The products on an invoice, each as often as it was ordered. */
export function invoiceLines(
  invoice: Pick<Invoice, 'stripeInvoiceItems' | 'invoiceProducts'>,
): InvoiceProduct[] {
  const items = invoice.stripeInvoiceItems;
  if (!items.length) return invoice.invoiceProducts;
  return items.map((item) => item.stripeInvoiceProduct);
}

/** The names of the products on an invoice. A name is mentioned only once, even if some people pay a lower price. */
export function invoiceTitle(invoice: Pick<Invoice, 'invoiceProducts'>): string {
  const titles = invoice.invoiceProducts.map((product) => product.title);
  return [...new Set(titles)].join(', ');
}

/** Whether everybody on an invoice pays the same. In a family, some may pay less. */
export function hasSinglePrice(invoice: Parameters<typeof invoiceLines>[0]): boolean {
  const prices = invoiceLines(invoice).map((line) => `${line.stripeInvoiceProductId} ${line.cost}`);
  return new Set(prices).size < 2;
}

/** The amount that was or will be paid. The price in cash may be different, and some things can only be paid in cash. */
export function chargedAmount(invoice: Pick<Invoice, 'amount' | 'amountCash' | 'paymentType'>): number {
  const { amount, amountCash = amount } = invoice;
  const isCashPayment = invoice.paymentType === 'CASH' || isCashOnly({ amount, amountCash });
  return isCashPayment ? amountCash : amount;
}

/**
 * The amounts that a screen shows. They are sent along with a change, so that the server can refuse it if somebody else has
 * changed the amounts meanwhile.
 */
export function displayedAmounts(invoice: Pick<Invoice, 'amount' | 'amountCash'>): ShownSum {
  const { amount, amountCash = amount } = invoice;
  return { amount, amountCash };
}

/** Whether something can only be paid in cash: it has a price in cash, and its price online is 0. */
export const isCashOnly = ({ amount, amountCash = 0 }: Partial<Pick<Invoice, 'amount' | 'amountCash'>>) =>
  amount === 0 && amountCash > 0;

/** What has to be paid: the price online, or the price in cash if it can only be paid in cash. */
export const amountDue = (invoice: Pick<Invoice, 'amount' | 'amountCash'>): number =>
  isCashOnly(invoice) ? (invoice.amountCash ?? 0) : invoice.amount;

export function isPaid(invoice: Pick<Invoice, 'paidTimestamp' | 'refundedTimestamp'>): boolean {
  const isRefunded = invoice.refundedTimestamp !== -1;
  return invoice.paidTimestamp > -1 && !isRefunded;
}

/** Whether money was received for an invoice. If a credit settled it, it counts as paid, but no money was received. */
export const isPaymentReceived = (
  invoice: Pick<Invoice, 'paidTimestamp' | 'refundedTimestamp' | 'paymentType'>,
): boolean => isPaid(invoice) && invoice.paymentType !== 'CREDIT';

export const isSettledByCredit = (
  invoice: Pick<Invoice, 'paidTimestamp' | 'refundedTimestamp' | 'paymentType'>,
): boolean => isPaid(invoice) && invoice.paymentType === 'CREDIT';

/** Whether an invoice is a credit: money that the club owes a member. It reduces what the member has to pay. */
export function isCredit(invoice: Pick<Invoice, 'invoiceProducts'>): boolean {
  return invoice.invoiceProducts[0]?.stripeProductTypeId === ProductType.Credit;
}

/**
 * Whether somebody can cancel an unpaid invoice themselves, because it is a donation or they ordered the product. In a
 * plan, cancelling the first instalment cancels all of them.
 */
export function canWithdrawOrder(
  invoice: Pick<Invoice, 'creatorId' | 'firstInstalmentInvoiceId' | 'invoiceProducts' | 'orderFulfilled'>,
  userAccountId: number,
): boolean {
  const productType = invoice.invoiceProducts[0]?.stripeProductTypeId ?? 0;
  if (productType === ProductType.Donation) return true;

  const isOwnOrder = invoice.creatorId === userAccountId && typesThatMembersOrder.includes(productType);
  const isLaterInstalment = !!invoice.firstInstalmentInvoiceId;
  const isDelivered = (invoice.orderFulfilled ?? -1) >= 1;
  return isOwnOrder && !isLaterInstalment && !isDelivered;
}

const typesThatMembersOrder: number[] = [ProductType.Merchandise, ProductType.Pass, ProductType.Ticket];

/** Whether a bank has collected the money, or is about to. Several statuses mean this. */
export const hasBankPayment = (invoice: Pick<Invoice, 'goCardlessStatus'>): boolean =>
  /PENDING|PAID/.test(invoice.goCardlessStatus ?? '');

export const isPaymentInProgress = (invoice: Pick<Invoice, 'goCardlessStatus' | 'inProgress'>): boolean =>
  !!invoice.inProgress || hasBankPayment(invoice);

/** Whether an invoice is unpaid and can still be changed. This can also be a credit. */
export const isOpenInvoice = (
  invoice: Pick<Invoice, 'paidTimestamp' | 'goCardlessStatus' | 'inProgress'>,
): boolean => invoice.paidTimestamp === -1 && !isPaymentInProgress(invoice);

/** Whether somebody can pay an invoice. They may not have to, because it can be a suggested donation. */
export const isPayable = (
  invoice: Parameters<typeof isOpenInvoice>[0] &
    Parameters<typeof isForCancelledEvent>[0] &
    Pick<Invoice, 'refundedTimestamp'>,
): boolean =>
  isOpenInvoice(invoice) &&
  invoice.refundedTimestamp === -1 &&
  !isCredit(invoice) &&
  !isForCancelledEvent(invoice);

/**
 * Whether somebody still has to pay an invoice. This doesn't check whether it is due yet, was deferred, or is part of the
 * monthly payment.
 */
export const isOwed = (
  invoice: Parameters<typeof isPayable>[0] & Pick<Invoice, 'isSuggestedDonation'>,
): boolean => isPayable(invoice) && !invoice.isSuggestedDonation;

/** Whether the club lets somebody pay an invoice later. This doesn't change if a bank asks for a confirmation meanwhile. */
export function isDeferredInvoice(invoice: Pick<Invoice, 'goCardlessStatus' | 'deferredById'>): boolean {
  const wasDeferred = (invoice.deferredById ?? 0) > 0;
  const isConfirmationNeeded = invoice.goCardlessStatus === 'requires_action';
  return invoice.goCardlessStatus === 'DEFERRED' || (wasDeferred && isConfirmationNeeded);
}

/** Whether a product is a place at an event, which is worth nothing if the event is cancelled. */
export const isTicketOrFee = (productType?: number): boolean =>
  productType === ProductType.Ticket || productType === ProductType.MatchFee;

/**
 * Whether the money is on its way, or will be taken later. If a deferred payment has failed, the invoice is due like any
 * other.
 */
export const isPaymentExpected = (
  invoice: Parameters<typeof isPaymentInProgress>[0] & Pick<Invoice, 'deferredById' | 'handlerChargeError'>,
): boolean => isPaymentInProgress(invoice) || (isDeferredInvoice(invoice) && !invoice.handlerChargeError);

/**
 * Whether an unpaid invoice is for a cancelled or deleted event. It only has to be paid if the event takes place after all.
 */
export function isForCancelledEvent(
  invoice: Pick<Invoice, 'invoiceEvent' | 'invoiceProducts' | 'paidTimestamp' | 'goCardlessStatus'>,
): boolean {
  const event = invoice.invoiceEvent;
  const isEventOff = !!event && (isCancelled(event) || !isExistingEvent(event));
  const isForPlaceAtEvent = isTicketOrFee(invoice.invoiceProducts[0]?.stripeProductTypeId);
  const isUnpaid = invoice.paidTimestamp === -1 && !hasBankPayment(invoice);
  return isEventOff && isForPlaceAtEvent && isUnpaid;
}

/**
 * What somebody bought but can't use, because the club doesn't accept them as a member. Past events and seasons are
 * left out, because the person has already used them.
 */
export function unusablePurchases<Row extends Omit<Invoice, 'unseen'>>(
  invoices: readonly Row[],
  userAccountId: number,
  seasons: readonly Pick<ClubSeason, 'clubSeasonId' | 'endTimestamp'>[],
): Row[] {
  const now = Date.now();
  const pastSeasons = seasons.filter((season) => season.endTimestamp > 0 && season.endTimestamp < now);
  const pastSeasonIds = new Set(pastSeasons.map((season) => season.clubSeasonId));
  const isStillToCome = (invoice: Row) =>
    invoice.invoiceEvent ? isUpcoming(invoice.invoiceEvent, now) : !pastSeasonIds.has(invoice.clubSeasonId);

  return invoices.filter((invoice) => {
    const isFine = invoice.invoiceProducts[0]?.stripeProductTypeId === ProductType.Fine;
    const isDelivered = (invoice.orderFulfilled ?? -1) >= 1;
    return isOnlyFor(invoice, userAccountId) && !isFine && !isDelivered && isStillToCome(invoice);
  });
}

/** Whether somebody can get their money back for an invoice. Donations aren't refunded. */
export function isRefundable(invoice: Omit<Invoice, 'unseen'>): boolean {
  const isDonation = invoice.invoiceProducts[0]?.stripeProductTypeId === ProductType.Donation;
  const isRefunded = invoice.refundedTimestamp !== -1;
  const wasPaid = isPaymentReceived(invoice) || hasBankPayment(invoice);
  return wasPaid && !isRefunded && !isDonation;
}

/** A member with an id, or a guest with a name. */
export interface CoveredPerson {
  userAccountId: number;
  name: string;
}

/**
 * The people whom an invoice covers. If a parent pays for a single child, the item names nobody, and the invoice itself
 * belongs to the child.
 */
export function coveredPeople(
  invoice: Pick<Invoice, 'stripeInvoiceItems' | 'creatorId' | 'userAccountId'>,
): CoveredPerson[] {
  const hasSingleItem = invoice.stripeInvoiceItems.length === 1;
  const isForSingleChild = hasSingleItem && invoice.creatorId !== invoice.userAccountId;
  return invoice.stripeInvoiceItems.map(({ userAccountId, notes = '' }: InvoiceItem) => {
    if (userAccountId > 0) return { userAccountId, name: '' };
    if (isForSingleChild) return { userAccountId: invoice.userAccountId, name: '' };
    return { userAccountId: 0, name: notes };
  });
}

/** The ids of the members who get something with an invoice. Guests have no id, and don’t count as the person who pays. */
export function coveredMemberIds(invoice: Parameters<typeof coveredPeople>[0]): number[] {
  if (!invoice.stripeInvoiceItems.length) return [invoice.userAccountId];
  return coveredPeople(invoice).flatMap(({ userAccountId }) => userAccountId || []);
}

/**
 * Whether an invoice is for this person alone, and not for their children, for example. Guests count as the person who pays.
 */
export function isOnlyFor(
  invoice: Pick<Invoice, 'userAccountId' | 'stripeInvoiceItems'>,
  userAccountId: number,
): boolean {
  const payerId = invoice.userAccountId;
  const items = invoice.stripeInvoiceItems;
  if (!items.length) return payerId === userAccountId;

  const recipientIds = items.map((item) => (item.userAccountId > 0 ? item.userAccountId : payerId));
  return recipientIds.every((id) => id === userAccountId);
}

/** The id of the person who took the cash, the bank transfer or the card at a terminal. 0 if it was paid online. */
export function cashCollectorId(
  invoice: Pick<Invoice, 'paymentType' | 'collectedById' | 'amendById'>,
): number {
  const isPaidByHand = ['CASH', 'BACS', 'POS'].includes(invoice.paymentType ?? '');
  if (!isPaidByHand) return 0;
  return invoice.collectedById || invoice.amendById || 0;
}

/** The accounts that receive money by card and by direct debit. 0 means that there is none. */
export type ReceivingAccounts = Partial<Record<'stripeConnectedAccountId' | 'goCardlessAccountId', number>>;

/**
 * The accounts that receive the money for a product or an invoice. If it names no account, the club's own one is used. 0
 * means that it can't be paid in this way.
 */
export function receivingAccounts(
  item: ReceivingAccounts & Partial<Pick<Invoice, 'amount' | 'amountCash'>>,
  club: ReceivingAccounts,
): Required<ReceivingAccounts> {
  const findAccount = (kind: keyof ReceivingAccounts) => {
    const clubAccount = Math.max(0, club[kind] ?? 0);
    if (!clubAccount || isCashOnly(item)) return 0;
    return Math.max(0, item[kind] ?? clubAccount);
  };
  return {
    stripeConnectedAccountId: findAccount('stripeConnectedAccountId'),
    goCardlessAccountId: findAccount('goCardlessAccountId'),
  };
}

export function isPayableInApp(
  item: Parameters<typeof receivingAccounts>[0],
  club: ReceivingAccounts,
): boolean {
  const accounts = Object.values(receivingAccounts(item, club));
  return accounts.some((account) => account > 0);
}

/** Whether an invoice is overdue. Members can still pay in the 24 hours after `paymentDueTimestamp`. */
export function isPastDue(invoice: Pick<Invoice, 'paymentDueTimestamp'>, now = Date.now()): boolean {
  const dueAt = invoice.paymentDueTimestamp;
  return dueAt > 0 && dueAt < now - DAY_MS;
}

/** The tax that an amount includes. `vat` is 0.2 for 20 per cent. */
export function includedTax(amount: number, vat = 0): number {
  const amountWithoutTax = fromMinorUnits(toMinorUnits(amount / (1 + vat)));
  return sumAmounts([amount, -amountWithoutTax]);
}

/** Removes the passes of earlier seasons if the club sells a newer one with the same name. */
export function withoutPreviousPasses<Row extends PassFields>(products: readonly Row[]): Row[] {
  return products.filter((product) => !products.some((other) => isNewerPass(other, product)));
}

type PassFields = Pick<
  Product,
  'title' | 'stripeProductTypeId' | 'clubSeasonId' | 'createdTimestamp' | 'deletedTimestamp'
>;

/** Whether a pass replaces one of another season. */
function isNewerPass(pass: PassFields, previousPass: PassFields): boolean {
  const arePasses = [pass, previousPass].every((one) => one.stripeProductTypeId === ProductType.Pass);
  if (!arePasses || pass.deletedTimestamp !== -1) return false;

  const hasSameTitle = pass.title.trim().toLowerCase() === previousPass.title.trim().toLowerCase();
  const isOfOtherSeason = pass.clubSeasonId !== previousPass.clubSeasonId;
  return hasSameTitle && isOfOtherSeason && pass.createdTimestamp > previousPass.createdTimestamp;
}

export const isArchivedSeason = (season: Pick<ClubSeason, 'archived'>): boolean => season.archived > 0;

/** Whether a product can be bought now. If its start or end is -1, there is no such limit. */
export function isOnSale(
  product: Pick<Product, 'availableFromTimestamp' | 'availableUntilTimestamp' | 'deletedTimestamp'>,
  now = Date.now(),
): boolean {
  const { availableFromTimestamp, availableUntilTimestamp, deletedTimestamp } = product;
  const hasStarted = availableFromTimestamp === -1 || availableFromTimestamp <= now;
  const isStillOn = availableUntilTimestamp === -1 || availableUntilTimestamp >= now;
  return deletedTimestamp === -1 && hasStarted && isStillOn;
}
