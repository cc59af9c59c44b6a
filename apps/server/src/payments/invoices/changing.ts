import {
  amountDue,
  canWithdrawOrder,
  chargedAmount,
  displayedAmounts,
  includedTax,
  instalmentNumber,
  isCredit,
  isPaid,
  isPastDue,
  isPayable,
  isPaymentReceived,
  receivingAccounts,
} from '@common/invoices';
import { isValidPrice, sumAmounts } from '@common/money';
import type { InvoicesMethods, ShownSum } from '@common/wire/payments/invoices';
import type { Reply } from '@common/wire/wire';
import { isDeepStrictEqual } from 'node:util';
import { runLater } from '../../background';
import {
  allow,
  type HandlerRequest,
  type Handlers,
  refuseUnless,
  type Session,
  type UntrustedId,
} from '../../handlers';
import { shopOf } from '../products/shop';
import { openInvoice } from '../record-access';
import { type InvoicePrice, ledgerOf, type StoredInvoice } from './ledger';
import { instalmentFields } from './making';
import { TIME_TO_CORRECT_MS, withdrawIfBuyerWasDeclined } from './not-joining';
import { remindOfInvoices } from './overdue';
import { cancelCredit, returnMovedMoney, savePartPayment, withdrawInvoice } from './part-payments';
import {
  openInvoiceToCollect,
  refuseIfAmountChanged,
  refuseIfMoneyMoved,
  refuseIfPaid,
  refuseUnlessOwed,
  reserveEventPlace,
} from './payment-checks';
import {
  isWaivedInvoice,
  manualPaymentFields,
  type ManualPaymentType,
  paidFields,
  PARTLY_PAID_MESSAGE,
  taxFieldIfChanged,
  UNPAID_FIELDS,
} from './payment-fields';
import { replaceInvoiceProduct } from './product-change';
import {
  canCollectFromAllBuyers,
  canCollectInvoice,
  isInOwnFamily,
  isLeftToTreasurer,
  OWN_DEBT_MESSAGE,
  refuseUnlessTreasurer,
  visibleInvoice,
  visibleInvoicesFor,
} from './rights';
import {
  notifyOfHigherAmount,
  notifyOfPaymentRequest,
  notifyOfRemovedPayment,
  notifyOfUndonePayment,
} from './telling';

const MAX_NOTES_LENGTH = 2000;

/** Handlers with which treasurers and managers change invoices. */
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
      ...taxFieldIfChanged(chargedAmount(invoice), invoice.amount, invoice),
    };
    if (invoice.paidFrom) {
      // Recording the payment had added a remark to the notes, so restore the notes from before.
      fields.notes = invoice.paidFrom.notesBefore;
    }
    const unpaidInvoice = ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
    withdrawIfBuyerWasDeclined(unpaidInvoice, session);
    reportUndonePayment(invoice, invoice.stripeInvoiceId, session);
    return { stripeInvoice: visibleInvoice(session, unpaidInvoice) };
  },

  editInvoice: ({ stripeInvoiceId, ...form }, session) => {
    const { ledger, invoice } = openInvoiceToCollect(stripeInvoiceId, session);
    refuseUnless(!isLeftToTreasurer(session, invoice), OWN_DEBT_MESSAGE);
    const { amount, amountCash, notes } = mergeWithCurrentInvoice(form, invoice);
    // An invoice counts as paid if its amount was reduced to 0. The amount can still be changed, to correct a mistake.
    const wasReducedToZero = isWaivedInvoice(invoice);
    if (!wasReducedToZero) {
      refuseUnlessOwed(invoice);
    }
    refuseUnless(isValidPrice(amount) && isValidPrice(amountCash), 'Please enter an amount of 0 or more');
    const isFree = !amount && !amountCash;
    if (isFree) {
      reserveEventPlace(invoice, session);
    }
    const isHigher = amount > invoice.amount || amountCash > (invoice.amountCash ?? invoice.amount);
    const hasGuestsFromOtherTeams = !canCollectFromAllBuyers(session, invoice);
    if (isHigher && hasGuestsFromOtherTeams) {
      const fullPrice = priceBeforePartPayments({ amount, amountCash }, invoice);
      refuseAboveClubPrice(invoice, fullPrice);
    }
    const fields = editedFields(invoice, { amount, amountCash, notes });
    const updatedInvoice = ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
    if (isFree && !wasReducedToZero) {
      notifyOfRemovedPayment(updatedInvoice, session);
    }
    notifyOfHigherAmount(invoice, updatedInvoice, session);
    return { updatedInvoice: visibleInvoice(session, updatedInvoice) };
  },

  // `waiting` also allows this for people whom the club hasn’t accepted yet. They can already order things, so they can
  // also cancel their orders.
  deleteStripeInvoice: allow('waiting', ({ stripeInvoiceId, before }, session) => {
    const invoice = openInvoice(session, stripeInvoiceId, 'see');
    refuseIfAmountChanged(invoice, before);
    const isCollector = canCollectInvoice(session, invoice);
    if (isCollector && !isLeftToTreasurer(session, invoice)) {
      deleteInvoiceAsCollector(invoice, session);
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

/**
 * Tells a member that a payment no longer counts, unless the treasurer has only corrected a slip. `payment` is the paid
 * invoice or the part payment, and the id is that of the invoice that has to be paid again.
 *
 * To return cash, a treasurer undoes the payment and then deletes the invoice. So this waits a minute, and tells only
 * members who still owe the money. The others get an email when the invoice is deleted.
 */
function reportUndonePayment(payment: StoredInvoice, stripeInvoiceId: number, session: Session): void {
  const isCorrection = Date.now() - payment.paidTimestamp < TIME_TO_CORRECT_MS;
  if (isCorrection) return;

  const isMovedBack = !!payment.paidFrom?.invoice;
  if (!isMovedBack) {
    const undoneAmount = chargedAmount(payment);
    ledgerOf(session.world)(session.club).changeInvoice(stripeInvoiceId, { undoneAmount }, session);
  }

  runLater(TIME_TO_CORRECT_MS, () => {
    const invoice = ledgerOf(session.world)(session.club).findInvoice(stripeInvoiceId);
    if (!invoice || !isPayable(invoice)) return;

    if (!isMovedBack) {
      notifyOfUndonePayment(payment, invoice, session);
    }
    if (isPastDue(invoice)) {
      remindOfInvoices([invoice], session);
    } else {
      notifyOfPaymentRequest(invoice, session);
    }
  });
}

/** The full price of an invoice. `remaining` is the price without the parts that were already paid. */
function priceBeforePartPayments(remaining: InvoicePrice, { partPayments }: StoredInvoice): InvoicePrice {
  const paidAmount = partPayments?.sum ?? 0;
  return {
    amount: sumAmounts([remaining.amount, paidAmount]),
    amountCash: sumAmounts([remaining.amountCash, paidAmount]),
  };
}

/** The fields that change when somebody edits the amounts or notes of an invoice. An amount of 0 marks it as paid. */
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

/** Deletes an unpaid invoice, or cancels a credit. Only people who collect money for the club may do this. */
function deleteInvoiceAsCollector(invoice: StoredInvoice, session: Session): void {
  const isCreditForInvoice = !!invoice.creditedInvoiceId;
  if (isCreditForInvoice) {
    cancelCredit(invoice, session);
    reportCancelledPartPayment(invoice, session);
  } else {
    refuseIfPaid(invoice);
  }
  withdrawInvoice(invoice, session);
}

/** Tells a member that a part payment no longer counts. Credits are left out, because the club hasn’t received them. */
function reportCancelledPartPayment(partPayment: StoredInvoice, session: Session): void {
  const ledger = ledgerOf(session.world)(session.club);
  const partlyPaidInvoice = ledger.findInvoice(partPayment.creditedInvoiceId ?? 0);
  if (partlyPaidInvoice && isPaymentReceived(partPayment)) {
    reportUndonePayment(partPayment, partlyPaidInvoice.stripeInvoiceId, session);
  }
}

/**
 * Cancels an order of the signed-in person or their family, with all its instalments. Guardians can also cancel what
 * their child has ordered, because they have to pay for it.
 */
function cancelOwnOrder(invoice: StoredInvoice, session: Session): void {
  const { userAccountId, creatorId = session.userId } = invoice;
  const buyerId = isInOwnFamily(session, creatorId) ? creatorId : session.userId;
  const isOwnOrder = isInOwnFamily(session, userAccountId) && canWithdrawOrder(invoice, buyerId);
  refuseUnless(
    isOwnOrder,
    canCollectInvoice(session, invoice)
      ? OWN_DEBT_MESSAGE
      : 'Only people who collect money for the club can do this',
  );
  const ledger = ledgerOf(session.world)(session.club);
  const instalments = ledger.instalmentsOf(invoice);
  for (const instalment of instalments) {
    refuseIfPaid(instalment);
  }
  // Members can’t cancel an order that is partly paid, because its payments would be deleted, too.
  const hasPartPayments = instalments.some(({ partPayments }) => partPayments);
  refuseUnless(!hasPartPayments, PARTLY_PAID_MESSAGE);
  for (const { stripeInvoiceId } of instalments) {
    ledger.deleteInvoice(stripeInvoiceId, session);
  }
}

/** Merges the edited invoice with changes that others have saved since the person opened the form. */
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

/** Combines the notes that the person has typed with notes that somebody else has saved meanwhile. */
function mergeNotes(typedNotes: string, notesBefore: string, currentNotes = ''): string {
  if (typedNotes === notesBefore) return currentNotes;

  const addedNotes = currentNotes.startsWith(notesBefore) ? currentNotes.slice(notesBefore.length) : '';
  return [typedNotes, addedNotes.trim()].filter(Boolean).join('\n');
}

/** Refuses to undo a payment that was made online, or whose money was partly moved to another invoice. */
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

/**
 * Refuses a price above the club’s own price. Otherwise, managers of an event could charge guests from other teams too
 * much.
 */
function refuseAboveClubPrice(invoice: StoredInvoice, price: InvoicePrice): void {
  const { stripeInvoiceItems, userAccountId } = invoice;
  const instalmentIndex = instalmentNumber(invoice) - 1;
  const clubPrice = instalmentFields(stripeInvoiceItems, userAccountId, instalmentIndex);
  const { amount: clubAmount = 0, amountCash: clubAmountCash = 0 } = clubPrice;
  const highestCashAmount = Math.max(clubAmount, clubAmountCash);
  const isAllowed = price.amount <= clubAmount && price.amountCash <= highestCashAmount;
  refuseUnless(isAllowed, 'People from other teams pay the club’s price');
}

/**
 * Marks an invoice as paid, because the signed-in person has received the money or has seen it in the club’s bank
 * account.
 */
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
  const fields = manualPaymentFields(invoice, paymentType, session);
  return ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
}

/**
 * The accounts that receive the money if an invoice is paid now. The club may have replaced its accounts since the
 * invoice was created.
 */
function currentReceivingAccounts(invoice: StoredInvoice, { world, club, clubRecord }: Session) {
  const [invoiceProduct] = invoice.invoiceProducts;
  if (!invoiceProduct) return receivingAccounts({}, clubRecord);

  const product = shopOf(world)(club).findSoldProduct(invoiceProduct.stripeProductId);
  return receivingAccounts(product ?? invoiceProduct, clubRecord);
}
