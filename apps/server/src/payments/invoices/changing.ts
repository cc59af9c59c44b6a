import { allowsMonthlyPayment, isSameCurrency } from '@common/auto-pay';
import {
  amountDue,
  canWithdrawOrder,
  chargedAmount,
  displayedAmounts,
  includedTax,
  instalmentNumber,
  invoiceLines,
  isCredit,
  isOpenInvoice,
  isPaid,
  isPaymentReceived,
  isSettledByCredit,
  receivingAccounts,
} from '@common/invoices';
import { fromMinorUnits, isValidPrice, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import { websiteLanguage } from '@common/site-pages';
import type { InvoiceProduct, InvoicesMethods, ShownSum } from '@common/wire/payments/invoices';
import type { Reply } from '@common/wire/wire';
import { isDeepStrictEqual } from 'node:util';
import {
  allow,
  refuseUnless,
  type HandlerRequest,
  type Handlers,
  type Session,
  type UntrustedId,
} from '../../handlers';
import { isMissingId, matchesId } from '../../record-access';
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { removeFromStatements } from '../accounts/statements';
import { checkRequestedTeams } from '../checkout/joining';
import { checkAndPriceItems, type SaleLine } from '../products/offer';
import { shopOf } from '../products/shop';
import { openInvoice, openPayer } from '../record-access';
import { ledgerOf, productTypeOf, type InvoicePrice, type StoredInvoice } from './ledger';
import { createBlankInvoice, createInvoices, instalmentFields, newDueDates, nextInvoiceId } from './making';
import { withdrawIfDeclined } from './not-joining';
import { reservePlaces } from './places';
import {
  canCollectFromEverybody,
  canCollectInvoice,
  isResponsibleFor,
  refuseUnlessTreasurer,
  visibleInvoice,
  visibleInvoicesFor,
} from './rights';
import { invoiceName, sendPaymentRequest } from './telling';

/** Ways to pay that a person at the club has to record. */
type ManualPaymentType = 'CASH' | 'POS' | 'BACS';

const MAX_NOTES_LENGTH = 2000;
const PARTLY_PAID_MESSAGE = 'Conflict: part of this has already been paid';

/** The invoices that change when a credit or another invoice pays for one. */
interface CreditResult {
  stripeInvoice: StoredInvoice;
  existingStripeInvoice?: StoredInvoice;
  creditStripeInvoice?: StoredInvoice;
}

/**
 * Handlers with which treasurers and managers change invoices. The signed-in person counts as the collector, whatever
 * the request says.
 */
export const invoiceChangeHandlers: Handlers<InvoicesMethods> = {
  markCashPayment: (request, session) => {
    const paidInvoice = recordPayment(request, 'CASH', session);
    return { markedPaid: visibleInvoice(session, paidInvoice) };
  },
  paidByPOS: (request, session) => {
    const paidInvoice = recordPayment(request, 'POS', session);
    return { stripeInvoice: visibleInvoice(session, paidInvoice) };
  },
  paidByBACS: (request, session) => {
    const paidInvoice = recordPayment(request, 'BACS', session);
    return { stripeInvoice: visibleInvoice(session, paidInvoice) };
  },

  clearPaymentData: ({ stripeInvoiceId }, session) => {
    const { ledger, invoice } = openInvoiceToCollect(stripeInvoiceId, session);
    refuseUnlessPaymentCanBeUndone(invoice, session);
    returnMovedMoney(invoice, session);
    const fields: Partial<StoredInvoice> = {
      ...UNPAID_FIELDS,
      ...currentReceivingAccounts(invoice, session),
      ...changedTax(chargedAmount(invoice), invoice.amount, invoice),
    };
    if (invoice.paidFrom) {
      // The reason why the invoice was paid no longer applies, so the earlier notes return.
      fields.notes = invoice.paidFrom.notes;
    }
    const unpaidInvoice = ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
    withdrawIfDeclined(unpaidInvoice, session);
    return { stripeInvoice: visibleInvoice(session, unpaidInvoice) };
  },

  editInvoice: ({ stripeInvoiceId, ...form }, session) => {
    const { ledger, invoice } = openInvoiceToCollect(stripeInvoiceId, session);
    const { amount, amountCash, notes } = mergeWithCurrentInvoice(form, invoice);
    // If an invoice was reduced to 0 by mistake, the amount can still be changed.
    if (!isWaivedInvoice(invoice)) {
      refuseUnlessOwed(invoice);
    }
    refuseUnless(isValidPrice(amount) && isValidPrice(amountCash), 'Please enter an amount of 0 or more');
    const isFree = !amount && !amountCash;
    if (isFree) {
      reserveEventPlace(invoice, session);
    }
    const isHigher = amount > invoice.amount || amountCash > (invoice.amountCash ?? invoice.amount);
    if (isHigher && !canCollectFromEverybody(session, invoice)) {
      refuseAboveClubPrice(invoice, priceBeforePartPayments({ amount, amountCash }, invoice));
    }
    const fields = editedFields(invoice, { amount, amountCash, notes });
    const updatedInvoice = ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
    return { updatedInvoice: visibleInvoice(session, updatedInvoice) };
  },

  // People who want to join pay before the club accepts them, and can also cancel their order.
  deleteStripeInvoice: allow('waiting', ({ stripeInvoiceId, before }, session) => {
    const invoice = openInvoice(session, stripeInvoiceId, 'see');
    refuseIfAmountChanged(invoice, before);
    if (canCollectInvoice(session, invoice)) {
      deleteRequestedInvoice(invoice, session);
    } else {
      cancelOwnOrder(invoice, session);
    }
    return { deletedStripeInvoiceId: invoice.stripeInvoiceId };
  }),

  transferInvoicesProduct: allow('waiting', (request, session) => {
    const updatedInvoices = replaceInvoiceProduct(request, session);
    return { updatedInvoices: visibleInvoicesFor(session)(updatedInvoices) };
  }),

  recordPartPayment: (request, session) => {
    refuseUnlessTreasurer(session);
    const result = savePartPayment(request, session);
    const { stripeInvoice, existingStripeInvoice, creditStripeInvoice } = result;
    const reply: Reply<'recordPartPayment'> = { stripeInvoice: visibleInvoice(session, stripeInvoice) };
    if (existingStripeInvoice) {
      reply.existingStripeInvoice = visibleInvoice(session, existingStripeInvoice);
    }
    if (creditStripeInvoice) {
      reply.creditStripeInvoice = visibleInvoice(session, creditStripeInvoice);
    }
    return reply;
  },

  invoiceFulfilled: ({ stripeInvoiceId }, session) => {
    const { ledger, invoice } = openInvoiceToCollect(stripeInvoiceId, session);
    const isFulfilled = (invoice.orderFulfilled ?? -1) > 0;
    if (isFulfilled) return { stripeInvoice: visibleInvoice(session, invoice) };

    const fields = { fulfilledById: session.userId, orderFulfilled: Date.now() };
    const fulfilledInvoice = ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
    return { stripeInvoice: visibleInvoice(session, fulfilledInvoice) };
  },
};

/** The price of an invoice before anything was paid in parts. `remaining` is what has to be paid now. */
function priceBeforePartPayments(remaining: InvoicePrice, { partPayments }: StoredInvoice): InvoicePrice {
  const paidAmount = partPayments?.sum ?? 0;
  return {
    amount: sumAmounts([remaining.amount, paidAmount]),
    amountCash: sumAmounts([remaining.amountCash, paidAmount]),
  };
}

/** The fields of an invoice after somebody has changed its amounts or notes. An amount of 0 marks it as paid. */
function editedFields(
  invoice: StoredInvoice,
  { amount, amountCash, notes }: InvoicePrice & { notes: string },
): Partial<StoredInvoice> {
  const fields: Partial<StoredInvoice> = {
    amount,
    amountCash,
    notes: String(notes).slice(0, MAX_NOTES_LENGTH),
    amountVat: includedTax(amount, invoice.invoiceProducts[0]?.vat),
  };
  const isAmended = amount !== invoice.amount || amountCash !== invoice.amountCash;
  if (isAmended) {
    fields.amendedAmountTimestamp = Date.now();
  }
  if (isAmended && invoice.partPayments) {
    const price = priceBeforePartPayments({ amount, amountCash }, invoice);
    fields.partPayments = { ...invoice.partPayments, price };
  }
  if (isAmended && isWaivedInvoice(invoice)) {
    Object.assign(fields, UNPAID_FIELDS);
  }
  const isFree = !amount && !amountCash;
  if (isFree) {
    Object.assign(fields, paidFields(invoice, 'CREDIT'));
  }
  return fields;
}

/** Whether an invoice counts as paid only because somebody has reduced its amount to 0. */
const isWaivedInvoice = (invoice: StoredInvoice): boolean =>
  isSettledByCredit(invoice) && !amountDue(invoice);

/** Deletes an invoice or a credit for somebody who collects money for the club. */
function deleteRequestedInvoice(invoice: StoredInvoice, session: Session): void {
  if (invoice.creditedInvoiceId) {
    cancelCredit(invoice, session);
  } else {
    refuseIfPaid(invoice);
  }
  withdrawInvoice(invoice, session);
}

/** Deletes all instalments of something that the person or their family has ordered. */
function cancelOwnOrder(invoice: StoredInvoice, session: Session): void {
  const isOwnOrder =
    isResponsibleFor(session, invoice.userAccountId) && canWithdrawOrder(invoice, session.userId);
  refuseUnless(isOwnOrder, 'Only people who collect money for the club can do this');
  const ledger = ledgerOf(session.world)(session.club);
  const instalments = ledger.instalmentsOf(invoice);
  for (const instalment of instalments) {
    refuseIfPaid(instalment);
  }
  // Otherwise, money that was already paid or credited for the order would be lost.
  const hasPartPayments = instalments.some(({ partPayments }) => partPayments);
  refuseUnless(!hasPartPayments, PARTLY_PAID_MESSAGE);
  for (const { stripeInvoiceId } of instalments) {
    ledger.deleteInvoice(stripeInvoiceId, session);
  }
}

/**
 * Deletes an invoice. Credits and money from other invoices are returned. Money that the club received for this invoice
 * stays in its books.
 */
export function withdrawInvoice(invoice: StoredInvoice, session: Session): void {
  const ledger = ledgerOf(session.world)(session.club);
  ledger.cancelPayment(invoice);
  const partPayments = ledger.findInvoices(
    ({ creditedInvoiceId }) => creditedInvoiceId === invoice.stripeInvoiceId,
  );
  const isReturnable = (partPayment: StoredInvoice) =>
    !isPaymentReceived(partPayment) || !!partPayment.paidFrom;
  for (const partPayment of partPayments.filter(isReturnable)) {
    returnMovedMoney(partPayment, session);
    ledger.deleteInvoice(partPayment.stripeInvoiceId, session);
  }
  ledger.deleteInvoice(invoice.stripeInvoiceId, session);
}

/** Refuses a change if the amounts have changed since the person saw the invoice. */
function refuseIfAmountChanged(invoice: StoredInvoice, amountsBefore?: ShownSum): void {
  if (!amountsBefore) return;

  const isSameAmount = isDeepStrictEqual(displayedAmounts(amountsBefore), displayedAmounts(invoice));
  refuseUnless(isSameAmount, 'Somebody has just changed this amount. Please check it again.');
}

/**
 * Merges the form with what others have changed since it was opened. Their changes stay, unless the person has changed
 * the same field.
 */
function mergeWithCurrentInvoice(
  { before, ...form }: Omit<HandlerRequest<'editInvoice'>, 'stripeInvoiceId'>,
  invoice: StoredInvoice,
): ShownSum & { notes: string } {
  if (!before) return form;

  const hasNewAmounts = !isDeepStrictEqual(displayedAmounts(form), displayedAmounts(before));
  if (hasNewAmounts) {
    refuseIfAmountChanged(invoice, before);
  }
  const { amount, amountCash } = displayedAmounts(hasNewAmounts ? form : invoice);
  return { amount, amountCash, notes: mergeNotes(form.notes, before.notes, invoice.notes) };
}

/** Joins the notes that somebody typed with those that others have added meanwhile. */
function mergeNotes(typedNotes: string, notesBefore: string, currentNotes = ''): string {
  if (typedNotes === notesBefore) return currentNotes;

  const addedNotes = currentNotes.startsWith(notesBefore) ? currentNotes.slice(notesBefore.length) : '';
  return [typedNotes, addedNotes.trim()].filter(Boolean).join('\n');
}

/** Opens an invoice for somebody who collects money from the member. */
function openInvoiceToCollect(stripeInvoiceId: UntrustedId, session: Session) {
  const ledger = ledgerOf(session.world)(session.club);
  return { ledger, invoice: openInvoice(session, stripeInvoiceId, 'collect') };
}

/** Refuses to change an invoice that is paid, or whose payment is on its way. */
function refuseIfPaid(invoice: StoredInvoice): void {
  refuseUnless(invoice.paidTimestamp === -1, 'This has already been paid');
  refuseUnless(isOpenInvoice(invoice), 'A payment for this is on its way');
}

/**
 * Refuses to change a payment while a part of it pays for another invoice. Otherwise, nobody could tell how much to
 * return.
 */
function refuseIfMoneyMoved({ stripeInvoiceId }: StoredInvoice, { world, club }: Session): void {
  const invoicesPaidFromThis = ledgerOf(world)(club).findInvoices(
    ({ paidFrom }) => paidFrom?.invoice?.stripeInvoiceId === stripeInvoiceId,
  );
  refuseUnless(
    !invoicesPaidFromThis.length,
    'Some of this money was moved to another invoice. Take it back from there first.',
  );
}

/**
 * Refuses an invoice that nobody has to pay, because it is a credit or already paid. A credit belongs to the member.
 */
function refuseUnlessOwed(invoice: StoredInvoice): void {
  refuseUnless(!isCredit(invoice), 'This is a credit, so there’s nothing to pay');
  refuseIfPaid(invoice);
}

/** Refuses to undo a payment that was made online, or of which a part was used for something else. */
function refuseUnlessPaymentCanBeUndone(invoice: StoredInvoice, session: Session): void {
  refuseUnless(isPaid(invoice), 'This hasn’t been paid');
  const isPaidOnline = invoice.paymentType === 'STRIPE' || invoice.paymentType === 'GOCARDLESS';
  const isPaidFromOtherInvoice = !!invoice.paidFrom?.invoice;
  refuseUnless(!isPaidOnline || isPaidFromOtherInvoice, 'This was paid online. Refund it instead.');
  refuseUnless(amountDue(invoice) && !isCredit(invoice), 'There’s nothing to pay for this');
  refuseUnless(
    isPaidFromOtherInvoice || !invoice.usedCredits?.sum,
    'This was paid with a credit that has been used up',
  );
  refuseIfMoneyMoved(invoice, session);
}

/** Refuses a price above the club’s own. Managers of an event can’t ask guests from other teams for more. */
function refuseAboveClubPrice(invoice: StoredInvoice, price: InvoicePrice): void {
  const { stripeInvoiceItems, userAccountId } = invoice;
  const instalmentIndex = instalmentNumber(invoice) - 1;
  const clubPrice = instalmentFields(stripeInvoiceItems, userAccountId, instalmentIndex);
  const { amount: clubAmount = 0, amountCash: clubAmountCash = 0 } = clubPrice;
  const isAllowed = price.amount <= clubAmount && price.amountCash <= Math.max(clubAmount, clubAmountCash);
  refuseUnless(isAllowed, 'People from other teams pay the club’s price');
}

const UNPAID_FIELDS: Partial<StoredInvoice> = {
  paidTimestamp: -1,
  paymentType: null,
  paidById: 0,
  collectedById: 0,
  clubIncome: 0,
  goCardlessStatus: null,
  goCardlessMandateId: 0,
  paidFrom: undefined,
  usedCredits: undefined,
  stripeTransactionId: undefined,
  stripePaymentIntentId: undefined,
};

/** The fields that mark an invoice as paid. */
function paidFields(
  invoice: StoredInvoice,
  paymentType: NonNullable<StoredInvoice['paymentType']>,
): Partial<StoredInvoice> {
  const receivedAmount = paymentType === 'CREDIT' ? 0 : chargedAmount({ ...invoice, paymentType });
  return {
    paymentType,
    paidById: invoice.userAccountId,
    paidTimestamp: Date.now(),
    goCardlessStatus: null,
    deferred: 0,
    deferredById: 0,
    clubIncome: receivedAmount,
  };
}

/**
 * Reserves a place for somebody who pays before the event. After it has begun, people have paid at the door and have
 * their place already. `isMoneyReceived` means that the club already has the money, so it is too late to refuse it.
 */
function reserveEventPlace(invoice: StoredInvoice, session: Session, { isMoneyReceived = false } = {}): void {
  const isBeforeEvent = (invoice.invoiceEvent?.startDate ?? 0) > Date.now();
  if (isBeforeEvent) {
    reservePlaces([invoice], session, { isMoneyReceived });
  }
}

/** Marks an invoice as paid, because the person has received the money or found it in the club’s bank account. */
function recordPayment(
  { stripeInvoiceId, amount }: { stripeInvoiceId: UntrustedId; amount?: number },
  paymentType: ManualPaymentType,
  session: Session,
): StoredInvoice {
  const { ledger, invoice } = openInvoiceToCollect(stripeInvoiceId, session);
  refuseUnlessOwed(invoice);
  const isCurrentAmount = amount === undefined || amount === chargedAmount({ ...invoice, paymentType });
  refuseUnless(isCurrentAmount, 'Somebody has just changed this amount. Please check it again.');
  const isBankTransfer = paymentType === 'BACS';
  reserveEventPlace(invoice, session, { isMoneyReceived: isBankTransfer });
  const fields = collectedFields(invoice, paymentType, session);
  return ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
}

/** The fields that mark an invoice as paid to the signed-in person. */
const collectedFields = (
  invoice: StoredInvoice,
  paymentType: ManualPaymentType,
  { userId }: Session,
): Partial<StoredInvoice> => ({
  ...paidFields(invoice, paymentType),
  collectedById: userId,
  ...changedTax(invoice.amount, chargedAmount({ ...invoice, paymentType }), invoice),
});

/** The tax, if the amount has changed. In cash, the price may be another one. */
function changedTax(
  previousAmount: number,
  newAmount: number,
  { invoiceProducts }: StoredInvoice,
): Pick<StoredInvoice, 'amountVat'> {
  if (previousAmount === newAmount) return {};
  return { amountVat: includedTax(newAmount, invoiceProducts[0]?.vat) };
}

/** Subtracts what was already paid or credited in parts from the new price of an invoice. */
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

/**
 * The fields of an invoice after a part of its price was paid. `paidMinorUnits` is that part, in the currency’s smallest
 * unit.
 */
function subtractFromPrice(
  price: InvoicePrice,
  paidMinorUnits: number,
  [product]: StoredInvoice['invoiceProducts'],
) {
  const subtract = (amount: number) => fromMinorUnits(Math.max(0, toMinorUnits(amount) - paidMinorUnits));
  const amount = subtract(price.amount);
  const remainingCash = subtract(price.amountCash);
  // If cash is cheaper, only the cash price may be covered. Then the rest of the other price is due, also in cash.
  const isCashPriceCovered = price.amountCash > 0 && remainingCash === 0;
  return {
    amount,
    amountCash: isCashPriceCovered ? amount : remainingCash,
    amountVat: includedTax(amount, product?.vat),
    partPayments: paidMinorUnits ? { sum: fromMinorUnits(paidMinorUnits), price } : undefined,
  };
}

/** How the instalments of a plan change when the member gets another product or price. */
interface ProductReplacement {
  /** The invoice that the person has chosen. */
  invoice: StoredInvoice;
  /** All instalments of its plan, also paid ones. */
  instalments: StoredInvoice[];
  newLines: [SaleLine, ...SaleLine[]];
  description: string;
  isOnlyPriceChange: boolean;
  firstDueDate: number;
  /** Whether buyers can choose from the same teams as before. */
  hasSameTeams: boolean;
}

/**
 * Changes what an invoice is for, or only its price. A plan with the same number of instalments keeps its invoices.
 * Only people who collect the club’s money can do this after some instalments were paid.
 */
function replaceInvoiceProduct(
  request: HandlerRequest<'transferInvoicesProduct'>,
  session: Session,
): StoredInvoice[] {
  const invoice = openInvoice(session, request.stripeInvoiceId, 'see');
  refuseIfAmountChanged(invoice, request.before);
  const isCollector = canCollectInvoice(session, invoice);
  // Members can choose another membership for themselves, but can’t replace other invoices with something cheaper.
  const canReplace = isCollector || productTypeOf(invoice) === ProductType.Membership;
  refuseUnless(canReplace, 'Only people who collect money for the club can do this');
  const isOfMember = matchesId(request.targetUserAccountId, invoice.userAccountId);
  refuseUnless(isOfMember, 'This belongs to another member');
  refuseUnless(!isCredit(invoice), 'This is a credit, so there’s nothing to pay');

  const instalments = ledgerOf(session.world)(session.club).instalmentsOf(invoice);
  const isUntouched = instalments.every(isOpenInvoice);
  refuseUnless(isUntouched || (isCollector && isOpenInvoice(invoice)), PARTLY_PAID_MESSAGE);
  const [firstInstalment = invoice] = instalments;
  const newLines = priceNewProduct(request, invoice, instalments, session);
  const [{ product: newProduct, stripeInvoiceProduct: newPrice }] = newLines;
  const isSameType = newProduct.stripeProductTypeId === productTypeOf(invoice);
  refuseUnless(isSameType || isCollector, 'You can only change this to something of the same kind');

  // The club may have deleted some instalments of the plan. These stay deleted.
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

/** Checks whether the new product can replace the old one, for the same people, and returns it with its price. */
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
    payer: invoice.userAccountId,
    event: firstInstalment.invoiceEvent ?? undefined,
    clubSeasonId: invoice.clubSeasonId,
    isEventManager: canCollectInvoice(session, invoice),
    replaced: instalments.map(({ stripeInvoiceId }) => stripeInvoiceId),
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
  // A description that is only the name of the old product would be misleading.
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
 * Changes the product of all open instalments. If the next monthly payment can’t take an instalment any more, it is
 * removed from its statement.
 */
function changeInstalments(
  replacement: ProductReplacement,
  request: HandlerRequest<'transferInvoicesProduct'>,
  session: Session,
): StoredInvoice[] {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  // This checks all instalments before the first one is changed.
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

/** Returns the new fields of all open instalments. Refuses a price that is lower than what was already paid. */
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
  // The club may have changed its currency since.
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

/** The fields that all instalments get with their new product. */
function newProductFields(
  { invoice, newLines, description, hasSameTeams }: ProductReplacement,
  request: HandlerRequest<'transferInvoicesProduct'>,
  session: Session,
): Partial<StoredInvoice> {
  const { clubRecord } = session;
  const [{ product }] = newLines;
  // Members who choose another price for themselves don’t need a note that the amount was changed.
  const isOwnChoice = session.canActFor(invoice.userAccountId);
  const fields: Partial<StoredInvoice> = {
    currency: clubRecord.currency.toLowerCase(),
    clubSeasonId: product.clubSeasonId,
    description,
    amendedAmountTimestamp: isOwnChoice ? -1 : Date.now(),
    ...receivingAccounts(product, clubRecord),
  };
  if (!hasSameTeams) {
    // The buyer has to choose again.
    fields.userTeams = undefined;
  }
  return { ...fields, ...checkRequestedTeams(request.userTeams, session) };
}

/** Replaces all invoices of a plan, because the new product has another number of instalments. */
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
  const replacedIds = instalments.map(({ stripeInvoiceId }) => stripeInvoiceId);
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
  const newInvoices = createInvoices(newRequest, session, { replaced: replacedIds });
  for (const id of replacedIds) {
    ledger.deleteInvoice(id, session);
  }
  return newInvoices;
}

/**
 * The first due date after a product was replaced. If an invoice is late and can now be paid in instalments, only the
 * first one is due today.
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
  return hasInstalments ? Math.max(paymentDueTimestamp, Date.now()) : paymentDueTimestamp;
}

/**
 * Whether only the price changes, and the product and its instalment terms stay the same. Then the due dates stay, too.
 */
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
  const isSame = (previous: InvoiceProduct, { product, stripeInvoiceProduct }: SaleLine) => {
    const previousProduct = shop.findSoldProduct(previous.stripeProductId);
    const hasSameTerms = isDeepStrictEqual(
      instalmentTermsOf(previous),
      instalmentTermsOf(stripeInvoiceProduct),
    );
    return previousProduct?.stripeProductId === product.stripeProductId && hasSameTerms;
  };
  return newLines.every((line) => previousProducts.every((previous) => isSame(previous, line)));
}

/** The teams from which the buyer of these products can choose. */
function selectableTeamIds(products: readonly InvoiceProduct[]): number[] {
  const teamIds = new Set(products.flatMap(({ boughtContactLabelIds = [] }) => boughtContactLabelIds));
  return [...teamIds].sort((a, b) => a - b);
}

/**
 * The accounts that receive the money if an invoice is paid now. The club may have replaced the accounts since the
 * invoice was created.
 */
function currentReceivingAccounts(invoice: StoredInvoice, { world, club, clubRecord }: Session) {
  const [invoiceProduct] = invoice.invoiceProducts;
  if (!invoiceProduct) return receivingAccounts({}, clubRecord);

  const product = shopOf(world)(club).findSoldProduct(invoiceProduct.stripeProductId);
  return receivingAccounts(product ?? invoiceProduct, clubRecord);
}

/** Creates a credit, or pays for an invoice with a credit, with cash or with the payment of another invoice. */
function savePartPayment(request: HandlerRequest<'recordPartPayment'>, session: Session): CreditResult {
  if (isMissingId(request.stripeInvoiceId)) return createMemberCredit(request, session);
  if (isMissingId(request.existingStripeInvoiceId)) return recordCredit(request, session);
  return moveMoneyFromInvoice(request, session);
}

/** Uses the payment of one invoice, the source, to pay another one of the same member. */
function moveMoneyFromInvoice(request: HandlerRequest<'recordPartPayment'>, session: Session): CreditResult {
  const { ledger, invoice } = openInvoiceToCollect(request.stripeInvoiceId, session);
  const { invoice: source } = openInvoiceToCollect(request.existingStripeInvoiceId, session);
  refuseUnlessOwed(invoice);
  refuseIfAmountChanged(invoice, request.before);
  refuseUnlessCanPayFrom(source, invoice);

  const paymentType = source.paymentType ?? 'CASH';
  const availableAmount = toMinorUnits(chargedAmount(source));
  const owedAmount = toMinorUnits(chargedAmount({ ...invoice, paymentType }));
  const movedAmount = Math.min(availableAmount, owedAmount);
  refuseUnless(movedAmount, 'There’s nothing to pay for this');
  const isPaidCompletely = movedAmount === owedAmount;
  if (isPaidCompletely) {
    reserveEventPlace(invoice, session);
  }

  const { moved, remaining } = dividePayment(source, movedAmount);
  const { paidTimestamp, stripeConnectedAccountId, goCardlessAccountId } = source;
  const movedPayment = {
    paymentType,
    // The club has had the money since the first payment, and it was part of that month’s payout.
    paidTimestamp,
    ...moved,
    // The money is already in these accounts, whichever accounts new payments go to.
    stripeConnectedAccountId,
    goCardlessAccountId,
  };
  const invoiceFields = isPaidCompletely
    ? fieldsPaidFrom(source, invoice, movedPayment, request.notes)
    : reducedFields(invoice, movedAmount, request.notes);
  const stripeInvoice = ledger.changeInvoice(invoice.stripeInvoiceId, invoiceFields, session);
  const remainingAmount = fromMinorUnits(availableAmount - movedAmount);
  const sourceFields = fieldsAfterMove(source, remainingAmount, remaining);
  const existingStripeInvoice = ledger.changeInvoice(source.stripeInvoiceId, sourceFields, session);
  if (isPaidCompletely) return { stripeInvoice, existingStripeInvoice };

  // This part counts as paid, because the club already has the money.
  const partPayment = { ...movedPayment, paidFrom: { invoice: source } };
  const creditNote = createCreditNote(invoice, movedAmount, request.notes, session, partPayment);
  const [creditStripeInvoice] = ledger.addInvoices([creditNote]);
  return { stripeInvoice, existingStripeInvoice, creditStripeInvoice };
}

/** Refuses to pay an invoice with the money of another one, the source, if the money doesn’t fit or isn’t there. */
function refuseUnlessCanPayFrom(source: StoredInvoice, invoice: StoredInvoice): void {
  refuseUnless(isPaid(source), 'The other invoice hasn’t been paid');
  const isOfSameMember = source.userAccountId === invoice.userAccountId;
  refuseUnless(isOfSameMember, 'The other invoice belongs to another member');
  const hasSameCurrency = isSameCurrency(source.currency, invoice.currency);
  refuseUnless(hasSameCurrency, 'The other invoice is in another currency');
  // A credit already pays for a part of another invoice, so it would be spent twice.
  const isPaidByCredit = source.paymentType === 'CREDIT' || isCredit(source);
  refuseUnless(!isPaidByCredit, 'A credit can’t be moved');
}

/**
 * Divides a payment into a part that is moved to another invoice, and the rest. Money is moved before credits, which are
 * no income for the club. `movedAmount` is in the currency’s smallest unit.
 */
function dividePayment(source: StoredInvoice, movedAmount: number) {
  const { sum = 0, creditIds = [] } = source.usedCredits ?? {};
  const creditAmount = toMinorUnits(sum);
  const moneyAmount = toMinorUnits(chargedAmount(source)) - creditAmount;
  const movedMoney = Math.min(moneyAmount, movedAmount);
  const movedCredit = movedAmount - movedMoney;
  const toUsedCredits = (amount: number) => (amount ? { sum: fromMinorUnits(amount), creditIds } : undefined);
  // The provider has kept its fee.
  const fee = toMinorUnits(source.stripeFee ?? 0);
  return {
    moved: {
      clubIncome: fromMinorUnits(movedMoney),
      usedCredits: toUsedCredits(movedCredit),
    },
    remaining: {
      clubIncome: fromMinorUnits(moneyAmount - movedMoney - fee),
      usedCredits: toUsedCredits(creditAmount - movedCredit),
    },
  };
}

/** The fields of an invoice that was paid completely with the money of another one, the source. */
function fieldsPaidFrom(
  source: StoredInvoice,
  invoice: StoredInvoice,
  movedPayment: Partial<StoredInvoice>,
  notes: string,
): Partial<StoredInvoice> {
  const paymentType = source.paymentType ?? 'CASH';
  const paidAmount = chargedAmount({ ...invoice, paymentType });
  return {
    ...paidFields(invoice, paymentType),
    ...movedPayment,
    ...onlinePaymentFields(source),
    ...changedTax(invoice.amount, paidAmount, invoice),
    collectedById: source.collectedById,
    notes: appendNotes(invoice, notes),
    paidFrom: { invoice: source, notes: invoice.notes },
  };
}

/** The fields that say how an invoice was paid by card or by direct debit. */
const onlinePaymentFields = ({
  goCardlessStatus,
  goCardlessMandateId,
  stripeTransactionId,
  stripePaymentIntentId,
}: StoredInvoice): Partial<StoredInvoice> => ({
  goCardlessStatus,
  goCardlessMandateId,
  stripeTransactionId,
  stripePaymentIntentId,
});

/** The fields of a paid invoice after some of its money, or all of it, was moved to another invoice. */
function fieldsAfterMove(
  source: StoredInvoice,
  remainingAmount: number,
  { clubIncome, usedCredits }: Pick<StoredInvoice, 'clubIncome' | 'usedCredits'>,
): Partial<StoredInvoice> {
  const { amount, amountCash, amountVat, amendedAmountTimestamp } = source;
  const amountsBefore = { amount, amountCash, amountVat, amendedAmountTimestamp };
  const originalAmounts = source.originalAmounts ?? amountsBefore;
  if (!remainingAmount) {
    return {
      refundedTimestamp: Date.now(),
      isMoved: true,
      clubIncome: 0,
      amountVat: 0,
      usedCredits,
      originalAmounts,
    };
  }
  return {
    amount: remainingAmount,
    amountCash: remainingAmount,
    amountVat: includedTax(remainingAmount, source.invoiceProducts[0]?.vat),
    amendedAmountTimestamp: Date.now(),
    clubIncome,
    usedCredits,
    originalAmounts,
  };
}

/**
 * Returns money to the invoice from which it was moved to this one. That invoice still counts as paid, because nobody
 * can undo its payment while some of the money is here.
 */
function returnMovedMoney(invoice: StoredInvoice, session: Session): void {
  const sourceId = invoice.paidFrom?.invoice?.stripeInvoiceId;
  if (sourceId === undefined) return;

  const ledger = ledgerOf(session.world)(session.club);
  const source = ledger.getInvoice(sourceId);
  const wasEmptied = source.refundedTimestamp > -1;
  const remainingAmount = wasEmptied ? 0 : chargedAmount(source);
  const amount = sumAmounts([chargedAmount(invoice), remainingAmount]);
  // Credits that had reduced the payment aren’t income.
  const credits = [invoice, source].flatMap(({ usedCredits }) => usedCredits ?? []);
  const creditSum = sumAmounts(credits.map(({ sum }) => sum));
  const fields: Partial<StoredInvoice> = {
    refundedTimestamp: -1,
    isMoved: false,
    clubIncome: sumAmounts([amount, -creditSum, -(source.stripeFee ?? 0)]),
    usedCredits: credits[0] && { ...credits[0], sum: creditSum },
  };

  const { originalAmounts } = source;
  const isComplete = originalAmounts && amount === chargedAmount({ ...source, ...originalAmounts });
  if (isComplete) {
    Object.assign(fields, originalAmounts, { originalAmounts: undefined });
  } else {
    const amountVat = includedTax(amount, source.invoiceProducts[0]?.vat);
    Object.assign(fields, { amount, amountCash: amount, amountVat });
  }
  ledger.changeInvoice(source.stripeInvoiceId, fields, session);
}

/** Cancels a credit, so that the member owes the amount again. */
function cancelCredit(credit: StoredInvoice, session: Session): void {
  refuseUnlessTreasurer(session);
  const ledger = ledgerOf(session.world)(session.club);
  const invoice = ledger.findInvoice(credit.creditedInvoiceId ?? 0);
  if (!invoice) {
    returnMovedMoney(credit, session);
    return;
  }

  const { partPayments, notes = '', invoiceProducts, refundedTimestamp } = invoice;
  const wasWaived = isWaivedInvoice(invoice);
  const canOweMore = wasWaived || isOpenInvoice(invoice) || refundedTimestamp > -1;
  refuseUnless(canOweMore && partPayments, 'The rest has also been paid. Undo that payment first.');
  refuseIfMoneyMoved(invoice, session);
  const otherPaidMinorUnits = toMinorUnits(partPayments.sum) - toMinorUnits(credit.amount);
  const fields: Partial<StoredInvoice> = {
    ...subtractFromPrice(partPayments.price, otherPaidMinorUnits, invoiceProducts),
    notes: removeLine(notes, credit.notes ?? ''),
  };
  if (wasWaived) {
    Object.assign(fields, UNPAID_FIELDS);
  }
  ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
  returnMovedMoney(credit, session);
}

/** Removes a line from a text. If there are several equal ones, removes the last of them. */
function removeLine(text: string, line: string): string {
  const lines = text.split('\n');
  const lineIndex = lines.lastIndexOf(line);
  return lines.filter((_, index) => index !== lineIndex).join('\n');
}

/** Reduces an invoice by an amount that was either waived or paid in cash. */
function recordCredit(request: HandlerRequest<'recordPartPayment'>, session: Session): CreditResult {
  const { amount, clubIncome, notes } = request;
  const { ledger, invoice } = openInvoiceToCollect(request.stripeInvoiceId, session);
  const { stripeInvoiceId } = invoice;
  refuseUnlessOwed(invoice);
  refuseIfAmountChanged(invoice, request.before);
  refuseUnless(isValidPrice(amount) && amount > 0, 'Please enter an amount');
  const isCash = clubIncome > 0;
  refuseUnless(!isCash || clubIncome === amount, 'Please enter an amount');
  // In cash, the price may be another one.
  const owedAmount = isCash ? chargedAmount({ ...invoice, paymentType: 'CASH' }) : amountDue(invoice);
  refuseUnless(amount <= owedAmount, 'This is more than the member owes');

  const isPaidCompletely = amount === owedAmount;
  if (isPaidCompletely) {
    reserveEventPlace(invoice, session);
    const payment = isCash ? collectedFields(invoice, 'CASH', session) : paidFields(invoice, 'CREDIT');
    const paidInvoiceFields = {
      ...payment,
      notes: appendNotes(invoice, notes),
      paidFrom: { notes: invoice.notes },
    };
    return { stripeInvoice: ledger.changeInvoice(stripeInvoiceId, paidInvoiceFields, session) };
  }

  const minorUnits = toMinorUnits(amount);
  const fields = reducedFields(invoice, minorUnits, notes);
  const stripeInvoice = ledger.changeInvoice(stripeInvoiceId, fields, session);
  const cashPayment = { paymentType: 'CASH', clubIncome: amount, collectedById: session.userId } as const;
  const creditNote = createCreditNote(invoice, minorUnits, notes, session, isCash ? cashPayment : undefined);
  const [creditStripeInvoice] = ledger.addInvoices([creditNote]);
  return { stripeInvoice, creditStripeInvoice };
}

/** Creates a credit that reduces the member’s next monthly payment. */
function createMemberCredit(request: HandlerRequest<'recordPartPayment'>, session: Session): CreditResult {
  const { amount, notes } = request;
  const { world, club } = session;
  const { userAccountId } = openPayer(session, request.targetUserAccountId, 'seePayments');
  refuseUnless(isValidPrice(amount) && amount > 0, 'Please enter an amount');
  const currentSeason = shopOf(world)(club).currentSeason({ includesDrafts: true });
  // A credit usually belongs to an invoice. This one only needs the member and the season.
  const invoice = {
    ...createBlankInvoice(session, 0),
    userAccountId,
    reference: '',
    clubSeasonId: currentSeason?.clubSeasonId ?? -1,
  };
  const creditNote = createCreditNote(invoice, toMinorUnits(amount), notes, session);
  const unusedCredit = {
    ...creditNote,
    paidTimestamp: -1,
    clubIncome: 0,
    description: creditNote.invoiceProducts[0]?.title ?? '',
  };
  const [stripeInvoice] = ledgerOf(world)(club).addInvoices([unusedCredit]);
  refuseUnless(stripeInvoice, 'The credit couldn’t be saved');
  return { stripeInvoice };
}

const appendNotes = (invoice: StoredInvoice, notes: string): string =>
  [invoice.notes, notes].filter(Boolean).join('\n');

/** The fields of an invoice after another part of it was paid. The part is in the currency’s smallest unit. */
function reducedFields(
  invoice: StoredInvoice,
  paidMinorUnits: number,
  notes: string,
): Partial<StoredInvoice> {
  const { amount, amountCash = amount, partPayments, invoiceProducts } = invoice;
  const price = partPayments?.price ?? { amount, amountCash };
  const allPaidMinorUnits = toMinorUnits(partPayments?.sum ?? 0) + paidMinorUnits;
  return {
    ...subtractFromPrice(price, allPaidMinorUnits, invoiceProducts),
    notes: appendNotes(invoice, notes),
    amendedAmountTimestamp: Date.now(),
  };
}

const creditTexts = {
  en: {
    credit: 'Credit',
    partPayment: (title: string) => `Part payment: ${title}`,
    creditFor: (reference: string) => `Credit for ${reference}`,
  },
  es: {
    credit: 'Abono',
    partPayment: (title: string) => `Pago parcial: ${title}`,
    creditFor: (reference: string) => `Abono para ${reference}`,
  },
};

/** Creates the product on a credit note. A part payment is taxed like the rest, and a waived amount isn’t taxed. */
function createCreditProduct(title: string, amount: number, vat?: number): InvoiceProduct {
  return {
    stripeInvoiceProductId: -1,
    stripeProductId: -1,
    stripeProductTypeId: ProductType.Credit,
    title,
    cost: amount,
    costCash: amount,
    vat,
  };
}

/** Creates an invoice that documents a part payment or a credit. */
function createCreditNote(
  invoice: StoredInvoice,
  minorUnits: number,
  notes: string,
  session: Session,
  /** Only set if the club received money. Otherwise, the amount was waived. */
  receivedPayment?: Partial<StoredInvoice>,
): StoredInvoice {
  const { userAccountId, clubSeasonId, eventFixtureId, currency, stripeInvoiceItems } = invoice;
  const [creditedProduct] = invoice.invoiceProducts;
  const amount = fromMinorUnits(minorUnits);
  const texts = creditTexts[websiteLanguage(session.clubRecord)];
  const product = receivedPayment
    ? createCreditProduct(texts.partPayment(creditedProduct?.title ?? ''), amount, creditedProduct?.vat)
    : createCreditProduct(texts.credit, amount);
  // A parent may have paid for a child, so this names the same person as the invoice.
  const firstPersonId = stripeInvoiceItems[0]?.userAccountId ?? 0;
  const buyerId = firstPersonId > 0 ? firstPersonId : userAccountId;
  const creditNote = {
    ...createBlankInvoice(session, nextInvoiceId(session.world)),
    ...paidFields(invoice, 'CREDIT'),
    userAccountId,
    clubSeasonId,
    eventFixtureId,
    currency,
    amount,
    amountCash: amount,
    notes,
    description: texts.creditFor(invoice.reference),
    creditedInvoiceId: invoice.stripeInvoiceId,
    invoiceProducts: [product],
    stripeInvoiceItems: [{ userAccountId: buyerId, notes, stripeInvoiceProduct: product }],
  };
  if (!receivedPayment) return creditNote;

  return {
    ...creditNote,
    ...receivedPayment,
    creditedTypeId: creditedProduct?.stripeProductTypeId,
    creditedProductId: creditedProduct?.stripeProductId,
    amountVat: includedTax(amount, creditedProduct?.vat),
  };
}
