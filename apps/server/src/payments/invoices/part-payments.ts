import { isSameCurrency } from '@common/auto-pay';
import {
  amountDue,
  chargedAmount,
  includedTax,
  isCredit,
  isOpenInvoice,
  isPaid,
  isPaymentReceived,
} from '@common/invoices';
import { fromMinorUnits, isValidPrice, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import { websiteLanguage } from '@common/site-pages';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import { type HandlerRequest, refuseUnless, type Session } from '../../handlers';
import { isMissingId } from '../../record-access';
import { shopOf } from '../products/shop';
import { openPayer } from '../record-access';
import { createBlankInvoice, nextInvoiceId } from './blank-invoice';
import { firstBuyerIdOf, ledgerOf, type StoredInvoice } from './ledger';
import {
  openInvoiceToCollect,
  refuseIfAmountChanged,
  refuseIfMoneyMoved,
  refuseUnlessOwed,
  reserveEventPlace,
} from './payment-checks';
import {
  isWaivedInvoice,
  manualPaymentFields,
  paidFields,
  subtractFromPrice,
  taxFieldIfChanged,
  UNPAID_FIELDS,
} from './payment-fields';
import { refuseUnlessTreasurer } from './rights';
import { notifyOfRemovedPayment } from './telling';

/** The paid invoice, the invoice from which the money was moved, and the new credit note. */
interface ChangedInvoices {
  stripeInvoice: StoredInvoice;
  existingStripeInvoice?: StoredInvoice;
  creditStripeInvoice?: StoredInvoice;
}

/**
 * Reduces what a member has to pay for an invoice: by cash, by an amount that the club waives, or by money that was
 * paid for another invoice. If the request names no invoice, creates a credit for the member’s next monthly payment.
 */
export function savePartPayment(
  request: HandlerRequest<'recordPartPayment'>,
  session: Session,
): ChangedInvoices {
  const isForInvoice = !isMissingId(request.stripeInvoiceId);
  if (!isForInvoice) return createMemberCredit(request, session);

  const isPaidFromOtherInvoice = !isMissingId(request.existingStripeInvoiceId);
  return isPaidFromOtherInvoice
    ? moveMoneyFromInvoice(request, session)
    : recordCashOrWaivedAmount(request, session);
}

/** Moves money from a paid invoice, the `source`, to another invoice of the same member. */
function moveMoneyFromInvoice(
  request: HandlerRequest<'recordPartPayment'>,
  session: Session,
): ChangedInvoices {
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
  const movedPayment = { ...moved, ...originalPaymentFields(source) };
  const invoiceFields = isPaidCompletely
    ? fieldsPaidFrom(source, invoice, movedPayment, request.notes)
    : fieldsAfterPartPayment(invoice, movedAmount, request.notes);
  const stripeInvoice = ledger.changeInvoice(invoice.stripeInvoiceId, invoiceFields, session);
  const remainingAmount = fromMinorUnits(availableAmount - movedAmount);
  const sourceFields = fieldsAfterMove(source, remainingAmount, remaining);
  const existingStripeInvoice = ledger.changeInvoice(source.stripeInvoiceId, sourceFields, session);
  if (isPaidCompletely) return { stripeInvoice, existingStripeInvoice };

  // The club has received this money with the `source` invoice, so the amount isn’t waived.
  const partPayment = { ...movedPayment, paidFrom: { invoice: source } };
  const creditNote = createCreditNote(invoice, movedAmount, request.notes, session, partPayment);
  const [creditStripeInvoice] = ledger.addInvoices([creditNote]);
  return { stripeInvoice, existingStripeInvoice, creditStripeInvoice };
}

/** The fields of a payment that stay the same when its money is moved to another invoice. */
function originalPaymentFields(source: StoredInvoice): Partial<StoredInvoice> {
  const { paymentType, paidTimestamp, stripeConnectedAccountId, goCardlessAccountId } = source;
  return {
    paymentType: paymentType ?? 'CASH',
    // Keep the date of the original payment, because the club received the money then.
    paidTimestamp,
    // The money stays in the accounts that have received it, even if the club uses other accounts now.
    stripeConnectedAccountId,
    goCardlessAccountId,
  };
}

/** Checks that the money of a paid invoice, the `source`, can be moved to another invoice. */
function refuseUnlessCanPayFrom(source: StoredInvoice, invoice: StoredInvoice): void {
  refuseUnless(isPaid(source), 'The other invoice hasn’t been paid');
  const isOfSameMember = source.userAccountId === invoice.userAccountId;
  refuseUnless(isOfSameMember, 'The other invoice belongs to another member');
  const hasSameCurrency = isSameCurrency(source.currency, invoice.currency);
  refuseUnless(hasSameCurrency, 'The other invoice is in another currency');
  // Only real money can be moved to another invoice, not a credit.
  const isPaidByCredit = source.paymentType === 'CREDIT' || isCredit(source);
  refuseUnless(!isPaidByCredit, 'A credit can’t be moved');
}

/**
 * Divides the payment of an invoice into the part that is moved to another invoice, and the rest. Real money is moved
 * before credits.
 */
function dividePayment(source: StoredInvoice, movedAmount: number) {
  const { sum: paidWithCredits = 0, creditIds = [] } = source.usedCredits ?? {};
  const creditAmount = toMinorUnits(paidWithCredits);
  const moneyAmount = toMinorUnits(chargedAmount(source)) - creditAmount;
  const movedMoney = Math.min(moneyAmount, movedAmount);
  const movedCredit = movedAmount - movedMoney;
  const toUsedCredits = (amount: number) => (amount ? { sum: fromMinorUnits(amount), creditIds } : undefined);
  // The provider’s fee is subtracted from the part that isn’t moved.
  const providerFee = toMinorUnits(source.stripeFee ?? 0);
  return {
    moved: {
      clubIncome: fromMinorUnits(movedMoney),
      usedCredits: toUsedCredits(movedCredit),
    },
    remaining: {
      clubIncome: fromMinorUnits(moneyAmount - movedMoney - providerFee),
      usedCredits: toUsedCredits(creditAmount - movedCredit),
    },
  };
}

/** The fields of an invoice that was completely paid with money from another invoice, the `source`. */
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
    ...taxFieldIfChanged(invoice.amount, paidAmount, invoice),
    collectedById: source.collectedById,
    notes: appendNotes(invoice, notes),
    paidFrom: { invoice: source, notesBefore: invoice.notes },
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
 * If an invoice was paid with money from another invoice, moves the money back. The other invoice then counts as paid
 * again.
 */
export function returnMovedMoney(invoice: StoredInvoice, session: Session): void {
  const sourceId = invoice.paidFrom?.invoice?.stripeInvoiceId;
  if (sourceId === undefined) return;

  const ledger = ledgerOf(session.world)(session.club);
  const source = ledger.getInvoice(sourceId);
  const wasEmptied = source.refundedTimestamp > -1;
  const remainingAmount = wasEmptied ? 0 : chargedAmount(source);
  const amount = sumAmounts([chargedAmount(invoice), remainingAmount]);
  // What was paid with credits is no income for the club.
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
export function cancelCredit(credit: StoredInvoice, session: Session): void {
  refuseUnlessTreasurer(session);
  const ledger = ledgerOf(session.world)(session.club);
  const creditedInvoice = ledger.findInvoice(credit.creditedInvoiceId ?? 0);
  if (creditedInvoice) {
    addCreditToPrice(credit, creditedInvoice, session);
  }
  returnMovedMoney(credit, session);
}

/** After a credit was cancelled, adds its amount to the price of the invoice again. */
function addCreditToPrice(credit: StoredInvoice, invoice: StoredInvoice, session: Session): void {
  const { partPayments, notes = '', invoiceProducts, refundedTimestamp } = invoice;
  const wasWaived = isWaivedInvoice(invoice);
  const isRestUnpaid = wasWaived || isOpenInvoice(invoice) || refundedTimestamp > -1;
  refuseUnless(isRestUnpaid && partPayments, 'The rest has also been paid. Undo that payment first.');
  refuseIfMoneyMoved(invoice, session);
  const remainingPartPayments = toMinorUnits(partPayments.sum) - toMinorUnits(credit.amount);
  const fields: Partial<StoredInvoice> = {
    ...subtractFromPrice(partPayments.price, remainingPartPayments, invoiceProducts),
    notes: removeLine(notes, credit.notes ?? ''),
  };
  if (wasWaived) {
    Object.assign(fields, UNPAID_FIELDS);
  }
  ledgerOf(session.world)(session.club).changeInvoice(invoice.stripeInvoiceId, fields, session);
}

/** Removes a line from a text. If there are several equal ones, removes the last of them. */
function removeLine(text: string, line: string): string {
  const lines = text.split('\n');
  const lineIndex = lines.lastIndexOf(line);
  return lines.filter((_, index) => index !== lineIndex).join('\n');
}

/** Reduces an invoice by an amount that was either waived or paid in cash. */
function recordCashOrWaivedAmount(
  request: HandlerRequest<'recordPartPayment'>,
  session: Session,
): ChangedInvoices {
  const { amount, clubIncome, notes } = request;
  const { ledger, invoice } = openInvoiceToCollect(request.stripeInvoiceId, session);
  const { stripeInvoiceId } = invoice;
  refuseUnlessOwed(invoice);
  refuseIfAmountChanged(invoice, request.before);
  refuseUnless(isValidPrice(amount) && amount > 0, 'Please enter an amount');
  const isCash = clubIncome > 0;
  refuseUnless(!isCash || clubIncome === amount, 'Please enter an amount');
  // The price in cash can differ from the price online.
  const owedAmount = isCash ? chargedAmount({ ...invoice, paymentType: 'CASH' }) : amountDue(invoice);
  refuseUnless(amount <= owedAmount, 'This is more than the member owes');

  const isPaidCompletely = amount === owedAmount;
  if (isPaidCompletely) {
    reserveEventPlace(invoice, session);
    const payment = isCash ? manualPaymentFields(invoice, 'CASH', session) : paidFields(invoice, 'CREDIT');
    const paidInvoiceFields = {
      ...payment,
      notes: appendNotes(invoice, notes),
      paidFrom: { notesBefore: invoice.notes },
    };
    return { stripeInvoice: ledger.changeInvoice(stripeInvoiceId, paidInvoiceFields, session) };
  }

  const minorUnits = toMinorUnits(amount);
  const fields = fieldsAfterPartPayment(invoice, minorUnits, notes);
  const stripeInvoice = ledger.changeInvoice(stripeInvoiceId, fields, session);
  const cashPayment = { paymentType: 'CASH', clubIncome: amount, collectedById: session.userId } as const;
  const creditNote = createCreditNote(invoice, minorUnits, notes, session, isCash ? cashPayment : undefined);
  const [creditStripeInvoice] = ledger.addInvoices([creditNote]);
  return { stripeInvoice, creditStripeInvoice };
}

/** Creates a credit that reduces the member’s next monthly payment. */
function createMemberCredit(request: HandlerRequest<'recordPartPayment'>, session: Session): ChangedInvoices {
  const { amount, notes } = request;
  const { world, club } = session;
  const { userAccountId } = openPayer(session, request.targetUserAccountId, 'seePayments');
  refuseUnless(isValidPrice(amount) && amount > 0, 'Please enter an amount');
  const currentSeason = shopOf(world)(club).currentSeason({ includesDrafts: true });
  // `createCreditNote` copies details from an invoice. This credit isn’t for an invoice, so use an empty one.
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

/** The fields of an invoice after another part of it was paid. `paidMinorUnits` is this part, in pence or cents. */
function fieldsAfterPartPayment(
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

/** Creates the product on a credit note. Leave out `vat` for a waived amount, because it isn’t taxed. */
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

/** Creates the invoice that shows a part payment or a credit. */
function createCreditNote(
  invoice: StoredInvoice,
  minorUnits: number,
  notes: string,
  session: Session,
  /** How the club received the money. Leave it out if the amount was waived. */
  receivedPayment?: Partial<StoredInvoice>,
): StoredInvoice {
  const { userAccountId, clubSeasonId, eventFixtureId, currency } = invoice;
  const [creditedProduct] = invoice.invoiceProducts;
  const amount = fromMinorUnits(minorUnits);
  const texts = creditTexts[websiteLanguage(session.clubRecord)];
  const product = receivedPayment
    ? createCreditProduct(texts.partPayment(creditedProduct?.title ?? ''), amount, creditedProduct?.vat)
    : createCreditProduct(texts.credit, amount);
  // The credit is for the same person as the invoice, for example for a child whose parent has paid.
  const buyerId = firstBuyerIdOf(invoice);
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

/**
 * Deletes an invoice. Money that came from another invoice goes back to that invoice. Other payments stay in the club’s
 * books.
 */
export function withdrawInvoice(invoice: StoredInvoice, session: Session): void {
  const ledger = ledgerOf(session.world)(session.club);
  ledger.cancelPayment(invoice);
  const partPayments = ledger.findInvoices(
    ({ creditedInvoiceId }) => creditedInvoiceId === invoice.stripeInvoiceId,
  );
  const isReturnable = (partPayment: StoredInvoice) => {
    const isCreditOnly = !isPaymentReceived(partPayment);
    const cameFromOtherInvoice = !!partPayment.paidFrom;
    return isCreditOnly || cameFromOtherInvoice;
  };
  for (const partPayment of partPayments.filter(isReturnable)) {
    returnMovedMoney(partPayment, session);
    ledger.deleteInvoice(partPayment.stripeInvoiceId, session);
  }
  ledger.deleteInvoice(invoice.stripeInvoiceId, session);
  notifyOfRemovedPayment(invoice, session);
}
