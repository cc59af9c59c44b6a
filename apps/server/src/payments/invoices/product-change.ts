import { allowsMonthlyPayment, isSameCurrency } from '@common/auto-pay';
import {
  amountDue,
  instalmentNumber,
  invoiceLines,
  isCredit,
  isOpenInvoice,
  receivingAccounts,
} from '@common/invoices';
import { toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import { isDeepStrictEqual } from 'node:util';
import { type HandlerRequest, refuseUnless, type Session } from '../../handlers';
import { matchesId } from '../../record-access';
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { removeFromStatements } from '../accounts/statements';
import { checkRequestedTeams } from '../checkout/joining';
import { checkAndPriceItems, type SaleLine } from '../products/offer';
import { shopOf } from '../products/shop';
import { openInvoice } from '../record-access';
import { ledgerOf, productTypeOf, type StoredInvoice } from './ledger';
import { createInvoices, instalmentFields, isSuggestedDonation, newDueDates } from './making';
import { refuseIfAmountChanged } from './payment-checks';
import { paidFields, PARTLY_PAID_MESSAGE, subtractFromPrice } from './payment-fields';
import { canCollectInvoice, isLeftToTreasurer } from './rights';
import { invoiceName, sendPaymentRequest } from './telling';

/** Subtracts what was already paid in parts from the new price of an invoice. */
function subtractPartPayments(
  newFields: Partial<StoredInvoice>,
  invoice: StoredInvoice,
): Partial<StoredInvoice> {
  const { partPayments } = invoice;
  if (!partPayments) return newFields;

  const { amount = 0, amountCash = amount, invoiceProducts = [] } = newFields;
  const price = { amount, amountCash };
  refuseUnless(partPayments.sum <= amountDue(price), PARTLY_PAID_MESSAGE);
  const remaining = subtractFromPrice(price, toMinorUnits(partPayments.sum), invoiceProducts);
  const isPaidCompletely = !remaining.amount && !remaining.amountCash;
  const payment = isPaidCompletely ? paidFields(invoice, 'CREDIT') : {};
  return { ...newFields, ...remaining, ...payment };
}

/** What changes on the invoices of a plan when the member gets another product or price. */
interface ProductReplacement {
  /** The invoice whose product or price the person wants to change. */
  invoice: StoredInvoice;
  /** All instalments of the invoice’s plan, also paid ones. */
  instalments: StoredInvoice[];
  newLines: [SaleLine, ...SaleLine[]];
  description: string;
  isOnlyPriceChange: boolean;
  firstDueDate: number;
  /** Whether the new product offers the same teams as the old one. */
  hasSameTeams: boolean;
}

/**
 * Replaces the product or the price on a member’s invoice. If the number of instalments stays the same, the existing
 * invoices are changed. Otherwise, new invoices replace them.
 */
export function replaceInvoiceProduct(
  request: HandlerRequest<'transferInvoicesProduct'>,
  session: Session,
): StoredInvoice[] {
  const { invoice, isCollector } = openReplaceableInvoice(request, session);
  const instalments = ledgerOf(session.world)(session.club).instalmentsOf(invoice);
  const isUntouched = instalments.every(isOpenInvoice);
  refuseUnless(isUntouched || (isCollector && isOpenInvoice(invoice)), PARTLY_PAID_MESSAGE);
  const [firstInstalment = invoice] = instalments;
  const newLines = priceNewProduct(request, invoice, instalments, session);
  const [{ product: newProduct, stripeInvoiceProduct: newPrice }] = newLines;
  const isSameType = newProduct.stripeProductTypeId === productTypeOf(invoice);
  refuseUnless(isSameType || isCollector, 'You can only change this to something of the same kind');

  // Compare with the number of instalments that the plan had at first, because the club may have deleted some of them.
  const instalmentCounts = invoiceLines(firstInstalment).map(({ instalmentCount = 1 }) => instalmentCount);
  const hasSameInstalments = newPrice.instalmentCount === Math.max(...instalmentCounts);
  const hasPartPayments = instalments.some(({ partPayments }) => partPayments);
  refuseUnless(hasSameInstalments || (isUntouched && !hasPartPayments), PARTLY_PAID_MESSAGE);

  const previousName = invoiceName(invoice);
  const replacement = describeReplacement(invoice, instalments, newLines, session);
  const newInvoices = hasSameInstalments
    ? changeInstalments(replacement, request, session)
    : createNewInstalments(replacement, request, session);
  if (request.notifyUser) {
    sendPaymentRequest(newInvoices, session, previousName);
  }
  return newInvoices;
}

/** Finds the invoice whose product is replaced, and checks that the person may do this. */
function openReplaceableInvoice(request: HandlerRequest<'transferInvoicesProduct'>, session: Session) {
  const invoice = openInvoice(session, request.stripeInvoiceId, 'see');
  refuseIfAmountChanged(invoice, request.before);
  const isCollector = canCollectInvoice(session, invoice) && !isLeftToTreasurer(session, invoice);
  // Members may only replace their membership themselves. Other products may only be replaced by people who collect
  // money for the club.
  const canReplace = isCollector || productTypeOf(invoice) === ProductType.Membership;
  refuseUnless(canReplace, 'Only people who collect money for the club can do this');
  const isOfMember = matchesId(request.targetUserAccountId, invoice.userAccountId);
  refuseUnless(isOfMember, 'This belongs to another member');
  refuseUnless(!isCredit(invoice), 'This is a credit, so there’s nothing to pay');
  return { invoice, isCollector };
}

/** Checks that the new product can be sold to the people on the invoice, and returns it with its price. */
function priceNewProduct(
  { stripeInvoiceProductId }: HandlerRequest<'transferInvoicesProduct'>,
  invoice: StoredInvoice,
  instalments: readonly StoredInvoice[],
  session: Session,
): [SaleLine, ...SaleLine[]] {
  const [firstInstalment = invoice] = instalments;
  const items = firstInstalment.stripeInvoiceItems.map(({ userAccountId, notes = '' }) => ({
    stripeInvoiceProductId,
    userAccountId,
    notes,
  }));
  const sale = {
    payerId: invoice.userAccountId,
    event: firstInstalment.invoiceEvent ?? undefined,
    clubSeasonId: invoice.clubSeasonId,
    isEventManager: canCollectInvoice(session, invoice),
    replacedInvoiceIds: instalments.map(({ stripeInvoiceId }) => stripeInvoiceId),
  };
  return checkAndPriceItems(items, sale, session);
}

function describeReplacement(
  invoice: StoredInvoice,
  instalments: StoredInvoice[],
  newLines: [SaleLine, ...SaleLine[]],
  session: Session,
): ProductReplacement {
  const [firstInstalment = invoice] = instalments;
  const previousProducts = invoiceLines(instalments.find(isOpenInvoice) ?? firstInstalment);
  const newProducts = newLines.map(({ stripeInvoiceProduct }) => stripeInvoiceProduct);
  // If the description is only the name of the old product, remove it.
  const isNamedAfterProduct = previousProducts.some(({ title }) => title === invoice.description);
  const isOnlyPriceChange = hasSameProductAndTerms(previousProducts, newLines, session);
  return {
    invoice,
    instalments,
    newLines,
    description: isNamedAfterProduct ? '' : invoice.description,
    isOnlyPriceChange,
    firstDueDate: firstDueDateOf(firstInstalment, newLines[0], isOnlyPriceChange),
    hasSameTeams: isDeepStrictEqual(selectableTeamIds(previousProducts), selectableTeamIds(newProducts)),
  };
}

/**
 * Changes the product on all unpaid instalments. If the monthly payment can’t take a changed instalment, the instalment
 * is removed from its monthly statement.
 */
function changeInstalments(
  replacement: ProductReplacement,
  request: HandlerRequest<'transferInvoicesProduct'>,
  session: Session,
): StoredInvoice[] {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  // This also checks all instalments, so it has to happen before the first one is changed.
  const changes = createInstalmentChanges(replacement, request, session);
  const changedInvoices = changes.map(({ stripeInvoiceId, fields }) =>
    ledger.changeInvoice(stripeInvoiceId, fields, session),
  );

  const monthlyRules = monthlyPaymentRules(world, club);
  const leavesStatement = (invoice: StoredInvoice) => {
    const isDueLater = !replacement.isOnlyPriceChange && invoice.paymentDueTimestamp > Date.now();
    const isPaidByHand = !!monthlyRules && !allowsMonthlyPayment(invoice, monthlyRules);
    return isDueLater || isPaidByHand;
  };
  removeFromStatements(changedInvoices.filter(leavesStatement), session);
  return changedInvoices.map(({ stripeInvoiceId }) => ledger.getInvoice(stripeInvoiceId));
}

/** Returns the new fields of all unpaid instalments. Refuses a price below what was already paid. */
function createInstalmentChanges(
  replacement: ProductReplacement,
  request: HandlerRequest<'transferInvoicesProduct'>,
  session: Session,
): { stripeInvoiceId: number; fields: Partial<StoredInvoice> }[] {
  const { invoice, instalments, newLines, isOnlyPriceChange, firstDueDate } = replacement;
  const { clubRecord } = session;
  const [{ product }] = newLines;
  const openInstalments = instalments.filter(isOpenInvoice);
  const newDates = isOnlyPriceChange
    ? new Map<number, number>()
    : newDueDates(product, instalments, firstDueDate, clubRecord.timezone);
  // A part payment can’t be subtracted from a price in another currency. The club may have changed its currency.
  const hasPartPaymentInOtherCurrency = openInstalments.some(
    ({ partPayments, currency }) => partPayments && !isSameCurrency(currency, clubRecord.currency),
  );
  refuseUnless(!hasPartPaymentInOtherCurrency, PARTLY_PAID_MESSAGE);

  const sharedFields = newProductFields(replacement, request, session);
  const items = newLines.map(({ userAccountId, notes, stripeInvoiceProduct }) => ({
    userAccountId,
    notes,
    stripeInvoiceProduct,
  }));
  return openInstalments.map((instalment) => {
    const { stripeInvoiceId, paymentDueTimestamp } = instalment;
    const newPrice = instalmentFields(items, invoice.userAccountId, instalmentNumber(instalment) - 1);
    const fields = {
      ...subtractPartPayments(newPrice, instalment),
      ...sharedFields,
      paymentDueTimestamp: newDates.get(stripeInvoiceId) ?? paymentDueTimestamp,
    };
    return { stripeInvoiceId, fields };
  });
}

/** The new fields that are the same for all instalments. */
function newProductFields(
  { invoice, newLines, description, hasSameTeams }: ProductReplacement,
  request: HandlerRequest<'transferInvoicesProduct'>,
  session: Session,
): Partial<StoredInvoice> {
  const { clubRecord } = session;
  const [{ product }] = newLines;
  // With this date, the app tells the member that the club has changed the amount. Members who have made the change
  // themselves don’t need to be told.
  const isOwnChoice = session.canActFor(invoice.userAccountId);
  const fields: Partial<StoredInvoice> = {
    currency: clubRecord.currency.toLowerCase(),
    clubSeasonId: product.clubSeasonId,
    description,
    amendedAmountTimestamp: isOwnChoice ? -1 : Date.now(),
    ...receivingAccounts(product, clubRecord),
  };
  const hasSameType = product.stripeProductTypeId === productTypeOf(invoice);
  if (!hasSameType) {
    fields.isSuggestedDonation = isSuggestedDonation(product, invoice.userAccountId, session);
  }
  if (!hasSameTeams) {
    // The new product offers other teams, so the buyer has to choose again.
    fields.userTeams = undefined;
  }
  return { ...fields, ...checkRequestedTeams(request.userTeams, session) };
}

/** Replaces all invoices of a plan, because the new product has more or fewer instalments. */
function createNewInstalments(
  replacement: ProductReplacement,
  request: HandlerRequest<'transferInvoicesProduct'>,
  session: Session,
): StoredInvoice[] {
  const ledger = ledgerOf(session.world)(session.club);
  const { invoice, instalments, newLines, description, firstDueDate, hasSameTeams } = replacement;
  const { stripeInvoiceProductId } = request;
  const [firstInstalment = invoice] = instalments;
  const previousTeams = hasSameTeams ? firstInstalment.userTeams : undefined;
  const replacedInvoiceIds = instalments.map(({ stripeInvoiceId }) => stripeInvoiceId);
  const newRequest = {
    targetUserAccountId: invoice.userAccountId,
    eventFixtureId: invoice.eventFixtureId,
    description,
    sendNotification: false,
    userTeams: request.userTeams ?? previousTeams,
    paymentDueDate: firstDueDate,
    invoiceItems: newLines.map(({ userAccountId, notes = '' }) => ({
      stripeInvoiceProductId,
      userAccountId,
      notes,
    })),
  };
  const newInvoices = createInvoices(newRequest, session, { replacedInvoiceIds });
  for (const id of replacedInvoiceIds) {
    ledger.deleteInvoice(id, session);
  }
  return newInvoices;
}

/**
 * The due date of the first instalment after a product was replaced. If the old invoice was late, the new plan begins
 * today, so that the member isn’t late with several instalments at once.
 */
function firstDueDateOf(
  { paymentDueTimestamp }: StoredInvoice,
  { product, stripeInvoiceProduct }: SaleLine,
  isOnlyPriceChange: boolean,
): number {
  const { paymentDueDateTimestamp = -1 } = product;
  const hasNewDueDate = !isOnlyPriceChange && paymentDueDateTimestamp > Date.now();
  if (hasNewDueDate) return paymentDueDateTimestamp;

  const hasInstalments = (stripeInvoiceProduct.instalmentCount ?? 1) > 1;
  const isLate = paymentDueTimestamp < Date.now();
  return isLate && hasInstalments ? Date.now() : paymentDueTimestamp;
}

/** Whether the product and the time between its instalments stay the same, and only the price changes. */
function hasSameProductAndTerms(
  previousProducts: readonly InvoiceProduct[],
  newLines: readonly SaleLine[],
  { world, club }: Session,
): boolean {
  const shop = shopOf(world)(club);
  const instalmentTermsOf = (product: InvoiceProduct) => {
    const { instalmentCount = 1, instalmentPeriod, instalmentPeriodType } = product;
    return instalmentCount > 1 ? [instalmentPeriod, instalmentPeriodType] : [];
  };
  const isSameProduct = (previous: InvoiceProduct, { product, stripeInvoiceProduct }: SaleLine) => {
    const previousProduct = shop.findSoldProduct(previous.stripeProductId);
    const hasSameTerms = isDeepStrictEqual(
      instalmentTermsOf(previous),
      instalmentTermsOf(stripeInvoiceProduct),
    );
    return previousProduct?.stripeProductId === product.stripeProductId && hasSameTerms;
  };
  return newLines.every((line) => previousProducts.every((previous) => isSameProduct(previous, line)));
}

/** The teams from which the buyer of these products can choose. */
function selectableTeamIds(products: readonly InvoiceProduct[]): number[] {
  const teamIds = new Set(products.flatMap(({ boughtContactLabelIds = [] }) => boughtContactLabelIds));
  return [...teamIds].sort((a, b) => a - b);
}
