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
import { deferringUserId, ledgerOf, paymentTotalOf, type StoredInvoice } from '../invoices/ledger';
import { reservePlaces } from '../invoices/places';
import { visibleInvoicesFor } from '../invoices/rights';
import { productsAndConcessionsOf } from '../products/shelf';
import { openInvoiceToPay } from '../record-access';
import { checkRequestedTeams } from './joining';
import { providerOf } from './provider';
import { ownWallet } from './wallet';

const totalAmount = (invoices: readonly StoredInvoice[]) => sumAmounts(invoices.map(({ amount }) => amount));
const ledgerOfSession = ({ world, club }: Session) => ledgerOf(world)(club);

/** Pays invoices by card or direct debit, or defers them if the club allows it. */
export function makePayments(wish: HandlerRequest<'makePayments'>, session: Session): Reply<'makePayments'> {
  const { stripeInvoiceIds, amounts, goCardlessMandateId } = wish;
  const ledger = ledgerOfSession(session);
  const wanted = stripeInvoiceIds.map((id) => openUnpaidInvoice(session, id));
  const isAgreed = wanted.every(({ amount }, at) => amount <= (amounts?.[at] ?? amount));
  refuseUnless(isAgreed, 'Somebody has just changed this amount. Please check it again.');
  const ids = [...new Set(wanted.map(({ stripeInvoiceId }) => stripeInvoiceId))];
  refuseUnless(ids.length, 'There is nothing to pay');
  const chosen = checkRequestedTeams(wish.userTeams, session);
  if (chosen.userTeams) {
    for (const id of ids) {
      ledger.saveProgress(id, chosen);
    }
  }

  // The bank may have confirmed an earlier payment, although the app never reported it.
  const payments = new Set(ids.map((id) => ledger.getInvoice(id).stripeTransactionId ?? ''));
  for (const id of payments) {
    const payment = providerOf(session.world).findIntent(id);
    if (payment?.status === 'succeeded') {
      ledger.settlePayment(payment);
    }
  }
  const asked = ids.map((id) => ledger.getInvoice(id));
  const show = visibleInvoicesFor(session);
  const paid = show(asked.filter(({ paidTimestamp }) => paidTimestamp > 0));
  const open = asked.filter(({ paidTimestamp }) => paidTimestamp < 1);
  reservePlaces(open, session);
  const isDebit = !!goCardlessMandateId && !isMissingId(goCardlessMandateId);
  const way = isDebit ? 'goCardlessAccountId' : 'stripeConnectedAccountId';
  const { later, now } = splitByDeferral(open, way, session);
  if (!now.length) return { paymentsMade: paid, ...deferInvoices(later, session) };

  // Defer the rest only after the payment, because it may fail. Otherwise, a second attempt would have to take
  // everything.
  if (isDebit) {
    const collected = show(startDirectDebits(now, goCardlessMandateId, session));
    return { paymentsMade: [...paid, ...collected], ...deferInvoices(later, session) };
  }

  const charged = chargeCard(now, session);
  const balances = deferInvoices(later, session);
  if (charged.isPaid) return { paymentsMade: [...paid, ...show(charged.invoices)], ...balances };

  const { stripeCustomerId } = ownWallet(session).customer;
  const waiting = show(charged.invoices.slice(0, 1)).map((invoice) => ({ ...invoice, stripeCustomerId }));
  return {
    paymentsMade: [...paid, ...waiting],
    responseMessage: `This payment ${REQUIRES_ACTION}`,
    ...balances,
  };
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

/** Charges the person’s card. `isPaid` is false if the bank first wants to ask the card’s owner. */
export function chargeCard(
  invoices: StoredInvoice[],
  session: Session,
): { isPaid: boolean; invoices: StoredInvoice[] } {
  const { world, clubRecord, userId } = session;
  const accounts = new Set(
    invoices.map((invoice) => receivingAccounts(invoice, clubRecord).stripeConnectedAccountId),
  );
  const [account = 0] = accounts;
  refuseUnless(!accounts.has(0), 'You can’t pay for this by card');
  refuseUnless(accounts.size === 1, 'These go to different accounts. Please pay them one by one.');
  const card = ownWallet(session).defaultCard;
  refuseUnless(card, 'Please add a card first');

  const ledger = ledgerOfSession(session);
  const payment = { ...paymentTotalOf(invoices), account: String(account) };
  const open = providerOf(world).findIntent(invoices[0]?.stripeTransactionId ?? '');
  const isSame =
    open?.status === 'requires_action' &&
    open.userAccountId === userId &&
    open.card?.id === card.stripeId &&
    isDeepStrictEqual(open.payment, payment) &&
    invoices.every(({ stripeTransactionId }) => stripeTransactionId === open.id);
  if (!isSame) {
    for (const invoice of invoices) {
      ledger.cancelPayment(invoice);
    }
  }
  const intent = isSame ? open : providerOf(world).chargeCard(userId, card.stripeId, payment);
  const isRefused = intent.status !== 'succeeded' && intent.status !== 'requires_action';
  const noted = invoices.map(({ stripeInvoiceId }) => {
    const invoice = ledger.getInvoice(stripeInvoiceId);
    // If somebody tries to pay a deferred invoice early and the card is refused, it stays deferred.
    const goCardlessStatus = isRefused && deferringUserId(invoice) ? 'DEFERRED' : intent.status;
    return ledger.saveProgress(stripeInvoiceId, {
      stripeTransactionId: intent.id,
      ...receivingAccounts(invoice, clubRecord),
      ...(intent.status !== 'succeeded' && { goCardlessStatus, stripeChargeError: intent.error }),
    });
  });
  if (intent.status === 'succeeded') return { isPaid: true, invoices: ledger.settlePayment(intent) };
  if (intent.error && intent.status !== 'requires_action') throw new Refusal(intent.error);
  return { isPaid: false, invoices: noted };
}

/** Starts a direct debit, which takes the bank some days. */
function startDirectDebits(
  invoices: StoredInvoice[],
  mandateId: UntrustedId,
  session: Session,
): StoredInvoice[] {
  const { world, userId, clubRecord } = session;
  refuseUnless(!session.pass, 'Please sign in to pay by direct debit');
  const mandate = mandatesOf(world)
    .ofUser(userId)
    .find((one) => matchesId(mandateId, one.goCardlessMandateId));
  refuseUnless(mandate?.status === 'ACTIVE', 'This direct debit isn’t active');
  const { goCardlessMandateId } = mandate;
  const takesDebits = (one: StoredInvoice) => receivingAccounts(one, clubRecord).goCardlessAccountId > 0;
  refuseUnless(invoices.every(takesDebits), 'You can’t pay for this by direct debit');
  return invoices.map((one) =>
    ledgerOfSession(session).startDirectDebit(one.stripeInvoiceId, goCardlessMandateId, userId),
  );
}

/**
 * Divides invoices into those that can be deferred and those that have to be paid now. Members may owe the club up to a
 * limit. If they reach it, they have to pay everything that goes to the same account.
 */
function splitByDeferral(
  invoices: StoredInvoice[],
  way: keyof ReceivingAccounts,
  session: Session,
): { later: StoredInvoice[]; now: StoredInvoice[] } {
  const { deferredPaymentLimit = 0 } = session.clubRecord;
  // Deferred payments are later taken from the member’s own card. Somebody who came by a link may be another person.
  if (session.pass) return { later: [], now: invoices };

  const products = productsAndConcessionsOf(session.world)(session.club);
  const mayWait = (invoice: StoredInvoice) =>
    !isDeferredInvoice(invoice) &&
    invoice.invoiceProducts.every(
      (line) => products.find(({ stripeProductId }) => stripeProductId === line.stripeProductId)?.canDefer,
    );
  const waiting = deferredPaymentLimit > 0 ? invoices.filter(mayWait) : [];
  if (!waiting.length) return { later: [], now: invoices };

  const ids = new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  const owed = invoicesDeferredByUser(session).filter(({ stripeInvoiceId }) => !ids.has(stripeInvoiceId));
  if (sumAmounts([totalAmount(owed), totalAmount(waiting)]) >= deferredPaymentLimit) {
    const accountOf = (invoice: StoredInvoice) => receivingAccounts(invoice, session.clubRecord)[way];
    const accounts = new Set(invoices.map(accountOf));
    return { later: [], now: [...invoices, ...owed.filter((one) => accounts.has(accountOf(one)))] };
  }
  return { later: waiting, now: invoices.filter((invoice) => !waiting.includes(invoice)) };
}

/**
 * Defers invoices, as long as the total stays below the limit. Invoices for which the bank still wants to ask the owner
 * count, too.
 */
function deferInvoices(
  wanted: StoredInvoice[],
  session: Session,
): Pick<Reply<'makePayments'>, 'deferredInvoices' | 'deferredBalances'> {
  const { deferredPaymentLimit = 0 } = session.clubRecord;
  let owed = totalAmount(invoicesDeferredByUser(session));
  const invoices = wanted.filter(({ amount }) => {
    const total = sumAmounts([owed, amount]);
    if (total >= deferredPaymentLimit) return false;
    owed = total;
    return true;
  });
  if (!invoices.length) return {};

  const marks = {
    goCardlessStatus: 'DEFERRED',
    deferred: Date.now(),
    deferredById: session.userId,
    // Deferred invoices need no reminder, and errors of earlier attempts no longer matter.
    overdueScanned: undefined,
    stripeChargeError: undefined,
    handlerChargeError: undefined,
  };
  const later = invoices.map(({ stripeInvoiceId }) =>
    ledgerOfSession(session).saveProgress(stripeInvoiceId, marks),
  );
  return {
    deferredInvoices: visibleInvoicesFor(session)(later),
    deferredBalances: deferredBalances(invoicesDeferredByUser(session), session),
  };
}

const invoicesDeferredByUser = (session: Session): StoredInvoice[] =>
  ledgerOfSession(session).findInvoices((invoice) => deferringUserId(invoice) === session.userId);
