import {
  hasBankPayment,
  isCredit,
  isDeferredInvoice,
  isForCancelledEvent,
  type ReceivingAccounts,
  receivingAccounts,
} from '@common/invoices';
import { sumAmounts } from '@common/money';
import { REQUIRES_ACTION } from '@common/wire/payments/checkout';
import type { Reply } from '@common/wire/wire';
import { isDeepStrictEqual } from 'node:util';
import { type HandlerRequest, Refusal, refuseUnless, type Session, type UntrustedId } from '../../handlers';
import { isMissingId, matchesId } from '../../record-access';
import { mandatesOf } from '../accounts/mandates';
import { deferredBalances } from '../invoices/deferred-balances';
import {
  deferringUserId,
  ledgerOf,
  type PaymentProgress,
  paymentTotalOf,
  type StoredInvoice,
} from '../invoices/ledger';
import { reservePlaces } from '../invoices/places';
import { visibleInvoicesFor } from '../invoices/rights';
import { productsAndConcessionsOf } from '../products/shelf';
import { openInvoiceToPay } from '../record-access';
import { checkRequestedTeams } from './joining';
import { type CardPayment, type Intent, providerOf } from './provider';
import { ownWallet } from './wallet';

const totalAmount = (invoices: readonly StoredInvoice[]) => sumAmounts(invoices.map(({ amount }) => amount));
const ledgerOfSession = ({ world, club }: Session) => ledgerOf(world)(club);

/** Pays invoices by card or direct debit. If the club allows it, some are deferred and paid later. */
export function makePayments(
  request: HandlerRequest<'makePayments'>,
  session: Session,
): Reply<'makePayments'> {
  const ledger = ledgerOfSession(session);
  const invoiceIds = checkRequestedInvoices(request, session);
  const chosenTeams = checkRequestedTeams(request.userTeams, session);
  if (chosenTeams.userTeams) {
    for (const id of invoiceIds) {
      ledger.saveProgress(id, chosenTeams);
    }
  }

  settleSuccessfulPayments(invoiceIds, session);
  const invoices = invoiceIds.map((id) => ledger.getInvoice(id));
  const toVisibleInvoices = visibleInvoicesFor(session);
  const paidBefore = toVisibleInvoices(invoices.filter(({ paidTimestamp }) => paidTimestamp > 0));
  const unpaidInvoices = invoices.filter(({ paidTimestamp }) => paidTimestamp < 1);
  reservePlaces(unpaidInvoices, session);

  const { goCardlessMandateId } = request;
  const isDirectDebit = !!goCardlessMandateId && !isMissingId(goCardlessMandateId);
  const accountField = isDirectDebit ? 'goCardlessAccountId' : 'stripeConnectedAccountId';
  const { payNow, payLater } = splitByDeferral(unpaidInvoices, accountField, session);
  if (!payNow.length) return { paymentsMade: paidBefore, ...deferInvoices(payLater, session) };

  // Only defer the other invoices after the payment has succeeded. Otherwise, a second attempt would charge the
  // deferred invoices, too.
  if (isDirectDebit) {
    const collectedInvoices = toVisibleInvoices(startDirectDebits(payNow, goCardlessMandateId, session));
    return { paymentsMade: [...paidBefore, ...collectedInvoices], ...deferInvoices(payLater, session) };
  }

  const { paymentsMade, ...reply } = payByCard(payNow, payLater, session);
  return { ...reply, paymentsMade: [...paidBefore, ...paymentsMade] };
}

/** Charges the signed-in person’s card for some invoices, and then defers the others. */
function payByCard(
  payNow: StoredInvoice[],
  payLater: StoredInvoice[],
  session: Session,
): Reply<'makePayments'> {
  const toVisibleInvoices = visibleInvoicesFor(session);
  const { isPaid, invoices } = chargeCard(payNow, session);
  const deferral = deferInvoices(payLater, session);
  if (isPaid) return { paymentsMade: toVisibleInvoices(invoices), ...deferral };

  // The card’s owner still has to confirm the payment with their bank. The app only needs one of the invoices for this.
  const { stripeCustomerId } = ownWallet(session).customer;
  const [invoiceToConfirm] = toVisibleInvoices(invoices.slice(0, 1));
  return {
    paymentsMade: invoiceToConfirm ? [{ ...invoiceToConfirm, stripeCustomerId }] : [],
    responseMessage: `This payment ${REQUIRES_ACTION}`,
    ...deferral,
  };
}

/**
 * Checks that the signed-in person may pay these invoices, and has agreed to the current amounts. Returns the ids of
 * the invoices.
 */
function checkRequestedInvoices(
  { stripeInvoiceIds, amounts }: HandlerRequest<'makePayments'>,
  session: Session,
): number[] {
  const invoices = stripeInvoiceIds.map((id) => openUnpaidInvoice(session, id));
  const isAgreed = invoices.every(({ amount }, index) => {
    const agreedAmount = amounts?.[index] ?? amount;
    return amount <= agreedAmount;
  });
  refuseUnless(isAgreed, 'Somebody has just changed this amount. Please check it again.');
  refuseUnless(invoices.length, 'There is nothing to pay');
  return [...new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId))];
}

/**
 * Marks invoices as paid if an earlier payment has succeeded. The app may have been closed before it could tell the
 * server.
 */
function settleSuccessfulPayments(invoiceIds: readonly number[], session: Session): void {
  const ledger = ledgerOfSession(session);
  const paymentIds = new Set(invoiceIds.map((id) => ledger.getInvoice(id).stripeTransactionId ?? ''));
  for (const paymentId of paymentIds) {
    const payment = providerOf(session.world).findIntent(paymentId);
    if (payment?.status === 'succeeded') {
      ledger.settlePayment(payment);
    }
  }
}

/** Marks the invoices of a payment as paid, if the provider confirms it. */
export function settleConfirmedPayment(
  { intentId }: HandlerRequest<'confirmPaidViaClient'>,
  session: Session,
): StoredInvoice[] {
  const payment = providerOf(session.world).findIntent(intentId);
  refuseUnless(payment?.userAccountId === session.userId, 'We can’t find this payment');
  return ledgerOfSession(session).settlePayment(payment);
}

/** Marks invoices as paid by card, for testing. */
export function simulatePayment(stripeInvoiceIds: readonly UntrustedId[], session: Session): StoredInvoice[] {
  const ledger = ledgerOfSession(session);
  const invoices = [...new Set(stripeInvoiceIds)].map((id) => openUnpaidInvoice(session, id));
  const payment = providerOf(session.world).createTestPayment(session.userId, {
    ...paymentTotalOf(invoices),
    account: '0',
  });
  for (const invoice of invoices) {
    ledger.cancelPayment(invoice);
    ledger.saveProgress(invoice.stripeInvoiceId, { stripeTransactionId: payment.id });
  }
  return ledger.settlePayment(payment);
}

/** Finds an unpaid invoice that the person may pay. */
function openUnpaidInvoice(session: Session, stripeInvoiceId: UntrustedId): StoredInvoice {
  const invoice = openInvoiceToPay(session, stripeInvoiceId, 'see');
  refuseUnless(!isCredit(invoice), 'This is a credit, so there’s nothing to pay');
  refuseUnless(invoice.paidTimestamp < 1, 'This has already been paid');
  refuseUnless(!hasBankPayment(invoice), 'A payment for this is on its way');
  refuseUnless(!isForCancelledEvent(invoice), 'The event was cancelled, so there’s nothing to pay');
  return invoice;
}

/** Charges the person’s card. `isPaid` is false if the card’s owner still has to confirm the payment. */
export function chargeCard(
  invoices: StoredInvoice[],
  session: Session,
): { isPaid: boolean; invoices: StoredInvoice[] } {
  const { clubRecord } = session;
  const accountId = findCardAccount(invoices, session);
  const card = ownWallet(session).defaultCard;
  refuseUnless(card, 'Please add a card first');

  const ledger = ledgerOfSession(session);
  const payment = { ...paymentTotalOf(invoices), account: String(accountId) };
  const intent =
    findWaitingPayment(invoices, card.stripeId, payment, session) ??
    startCardPayment(invoices, card.stripeId, payment, session);
  const changedInvoices = invoices.map(({ stripeInvoiceId }) => {
    const invoice = ledger.getInvoice(stripeInvoiceId);
    return ledger.saveProgress(stripeInvoiceId, {
      stripeTransactionId: intent.id,
      ...receivingAccounts(invoice, clubRecord),
      ...cardPaymentStatus(invoice, intent),
    });
  });
  if (intent.status === 'succeeded') return { isPaid: true, invoices: ledger.settlePayment(intent) };
  if (intent.error && intent.status !== 'requires_action') throw new Refusal(intent.error);

  return { isPaid: false, invoices: changedInvoices };
}

/** Finds the account that receives a card payment. A payment can’t be split between several accounts. */
function findCardAccount(invoices: readonly StoredInvoice[], { clubRecord }: Session): number {
  const accountIds = new Set(
    invoices.map((invoice) => receivingAccounts(invoice, clubRecord).stripeConnectedAccountId),
  );
  refuseUnless(!accountIds.has(0), 'You can’t pay for this by card');
  refuseUnless(accountIds.size === 1, 'These go to different accounts. Please pay them one by one.');
  const [accountId = 0] = accountIds;
  return accountId;
}

/**
 * Finds an earlier payment for the same invoices and the same card that isn’t confirmed yet. Using it again makes sure
 * that nobody is charged twice.
 */
function findWaitingPayment(
  invoices: readonly StoredInvoice[],
  cardId: string,
  payment: CardPayment,
  { world, userId }: Session,
): Intent | undefined {
  const earlierPayment = providerOf(world).findIntent(invoices[0]?.stripeTransactionId ?? '');
  const isSamePayment =
    earlierPayment?.status === 'requires_action' &&
    earlierPayment.userAccountId === userId &&
    earlierPayment.card?.id === cardId &&
    isDeepStrictEqual(earlierPayment.payment, payment) &&
    invoices.every(({ stripeTransactionId }) => stripeTransactionId === earlierPayment.id);
  return isSamePayment ? earlierPayment : undefined;
}

function startCardPayment(
  invoices: readonly StoredInvoice[],
  cardId: string,
  payment: CardPayment,
  session: Session,
): Intent {
  const ledger = ledgerOfSession(session);
  for (const invoice of invoices) {
    ledger.cancelPayment(invoice);
  }
  return providerOf(session.world).chargeCard(session.userId, cardId, payment);
}

/** The fields that an invoice gets if a card payment hasn’t succeeded yet. */
function cardPaymentStatus(invoice: StoredInvoice, { status, error }: Intent): PaymentProgress {
  if (status === 'succeeded') return {};

  // If somebody tries to pay a deferred invoice early and the card is refused, the invoice stays deferred.
  const isRefused = status !== 'requires_action';
  const wasDeferred = deferringUserId(invoice) > 0;
  const staysDeferred = isRefused && wasDeferred;
  return { goCardlessStatus: staysDeferred ? 'DEFERRED' : status, stripeChargeError: error };
}

/** Starts direct debits. It takes the bank some days to collect the money. */
function startDirectDebits(
  invoices: StoredInvoice[],
  mandateId: UntrustedId,
  session: Session,
): StoredInvoice[] {
  const { world, userId, clubRecord } = session;
  refuseUnless(!session.pass, 'Please sign in to pay by direct debit');
  const mandate = mandatesOf(world)
    .ofUser(userId)
    .find(({ goCardlessMandateId }) => matchesId(mandateId, goCardlessMandateId));
  refuseUnless(mandate?.status === 'ACTIVE', 'This direct debit isn’t active');
  const allowsDirectDebit = (invoice: StoredInvoice) =>
    receivingAccounts(invoice, clubRecord).goCardlessAccountId > 0;
  refuseUnless(invoices.every(allowsDirectDebit), 'You can’t pay for this by direct debit');
  const ledger = ledgerOfSession(session);
  return invoices.map(({ stripeInvoiceId }) =>
    ledger.startDirectDebit(stripeInvoiceId, mandate.goCardlessMandateId, userId),
  );
}

/**
 * Divides invoices into those to pay now and those to pay later. Members who have reached the club’s limit for deferred
 * payments have to pay everything now.
 */
function splitByDeferral(
  invoices: StoredInvoice[],
  accountField: keyof ReceivingAccounts,
  session: Session,
): { payNow: StoredInvoice[]; payLater: StoredInvoice[] } {
  // Deferred payments are taken from the member’s card. The reader of an emailed link may be somebody else, so
  // everything has to be paid now.
  if (session.pass) return { payNow: invoices, payLater: [] };

  const { clubRecord } = session;
  const { deferredPaymentLimit = 0 } = clubRecord;
  const deferrableInvoices = deferredPaymentLimit > 0 ? findDeferrableInvoices(invoices, session) : [];
  if (!deferrableInvoices.length) return { payNow: invoices, payLater: [] };

  const requestedIds = new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  const deferredBefore = invoicesDeferredByUser(session).filter(
    ({ stripeInvoiceId }) => !requestedIds.has(stripeInvoiceId),
  );
  const newDeferredTotal = sumAmounts([totalAmount(deferredBefore), totalAmount(deferrableInvoices)]);
  if (newDeferredTotal < deferredPaymentLimit) {
    const otherInvoices = invoices.filter((invoice) => !deferrableInvoices.includes(invoice));
    return { payNow: otherInvoices, payLater: deferrableInvoices };
  }

  const accountOf = (invoice: StoredInvoice) => receivingAccounts(invoice, clubRecord)[accountField];
  const accounts = new Set(invoices.map(accountOf));
  const deferredForSameAccounts = deferredBefore.filter((invoice) => accounts.has(accountOf(invoice)));
  return { payNow: [...invoices, ...deferredForSameAccounts], payLater: [] };
}

/** Finds the invoices that members may pay later, because the club allows this for all of their products. */
function findDeferrableInvoices(invoices: StoredInvoice[], { world, club }: Session): StoredInvoice[] {
  const products = productsAndConcessionsOf(world)(club);
  const canDeferProduct = (productId: number) =>
    !!products.find(({ stripeProductId }) => stripeProductId === productId)?.canDefer;
  return invoices.filter(
    (invoice) =>
      !isDeferredInvoice(invoice) &&
      invoice.invoiceProducts.every(({ stripeProductId }) => canDeferProduct(stripeProductId)),
  );
}

/** Defers invoices, as long as the total of all payments that the person has deferred stays below the club’s limit. */
function deferInvoices(
  invoices: StoredInvoice[],
  session: Session,
): Pick<Reply<'makePayments'>, 'deferredInvoices' | 'deferredBalances'> {
  const ledger = ledgerOfSession(session);
  const { deferredPaymentLimit = 0 } = session.clubRecord;
  let deferredTotal = totalAmount(invoicesDeferredByUser(session));
  const invoicesWithinLimit = invoices.filter(({ amount }) => {
    const newTotal = sumAmounts([deferredTotal, amount]);
    if (newTotal >= deferredPaymentLimit) return false;

    deferredTotal = newTotal;
    return true;
  });
  if (!invoicesWithinLimit.length) return {};

  const deferral = {
    goCardlessStatus: 'DEFERRED',
    deferred: Date.now(),
    deferredById: session.userId,
    // Deferred invoices need no reminder, and errors of earlier payments no longer matter.
    overdueScanned: undefined,
    stripeChargeError: undefined,
    handlerChargeError: undefined,
  };
  const deferredInvoices = invoicesWithinLimit.map(({ stripeInvoiceId }) =>
    ledger.saveProgress(stripeInvoiceId, deferral),
  );
  return {
    deferredInvoices: visibleInvoicesFor(session)(deferredInvoices),
    deferredBalances: deferredBalances(invoicesDeferredByUser(session), session),
  };
}

const invoicesDeferredByUser = (session: Session): StoredInvoice[] =>
  ledgerOfSession(session).findInvoices((invoice) => deferringUserId(invoice) === session.userId);
