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
import { type KeptInvoice, ledgerOf, putOffBy, totalOf } from '../invoices/ledger';
import { takePlaces } from '../invoices/places';
import { billsFor } from '../invoices/rights';
import { productsOf } from '../products/shelf';
import { due } from '../record-access';
import { teamsIn } from './joining';
import { providerOf } from './provider';
import { ownWallet } from './wallet';

const sum = (invoices: readonly KeptInvoice[]) => sumAmounts(invoices.map(({ amount }) => amount));
const booksOf = ({ world, club }: Session) => ledgerOf(world)(club);

/** Pays invoices by card or direct debit, or defers them if the club allows it. */
export function makePayments(wish: HandlerRequest<'makePayments'>, session: Session): Reply<'makePayments'> {
  const { stripeInvoiceIds, amounts, goCardlessMandateId } = wish;
  const ledger = booksOf(session);
  const wanted = stripeInvoiceIds.map((id) => payable(session, id));
  const isAgreed = wanted.every(({ amount }, at) => amount <= (amounts?.[at] ?? amount));
  refuseUnless(isAgreed, 'Somebody has just changed this amount. Please check it again.');
  const ids = [...new Set(wanted.map(({ stripeInvoiceId }) => stripeInvoiceId))];
  refuseUnless(ids.length, 'There is nothing to pay');
  const chosen = teamsIn(wish.userTeams, session);
  if (chosen.userTeams) {
    for (const id of ids) {
      ledger.note(id, chosen);
    }
  }

  // The bank may have confirmed an earlier payment, although the app never reported it.
  const payments = new Set(ids.map((id) => ledger.find(id).stripeTransactionId ?? ''));
  for (const id of payments) {
    const payment = providerOf(session.world).intent(id);
    if (payment?.status === 'succeeded') {
      ledger.settle(payment);
    }
  }
  const asked = ids.map((id) => ledger.find(id));
  const show = billsFor(session);
  const paid = show(asked.filter(({ paidTimestamp }) => paidTimestamp > 0));
  const open = asked.filter(({ paidTimestamp }) => paidTimestamp < 1);
  takePlaces(open, session);
  const isDebit = !!goCardlessMandateId && !isMissingId(goCardlessMandateId);
  const way = isDebit ? 'goCardlessAccountId' : 'stripeConnectedAccountId';
  const { later, now } = divided(open, way, session);
  if (!now.length) return { paymentsMade: paid, ...putOff(later, session) };

  // Defer the rest only after the payment, because it may fail. Otherwise, a second attempt would have to take
  // everything.
  if (isDebit) {
    const collected = show(collect(now, goCardlessMandateId, session));
    return { paymentsMade: [...paid, ...collected], ...putOff(later, session) };
  }

  const charged = charge(now, session);
  const balances = putOff(later, session);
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
export function confirmPaid(
  { intentId }: HandlerRequest<'confirmPaidViaClient'>,
  session: Session,
): KeptInvoice[] {
  const payment = providerOf(session.world).intent(intentId);
  refuseUnless(payment?.userAccountId === session.userId, 'We can’t find this payment');
  return booksOf(session).settle(payment);
}

/** Marks invoices as paid by card, for testing. */
export function simulate(stripeInvoiceIds: readonly UntrustedId[], session: Session): KeptInvoice[] {
  const ledger = booksOf(session);
  const invoices = [...new Set(stripeInvoiceIds)].map((id) => payable(session, id));
  const payment = providerOf(session.world).simulate(session.userId, { ...totalOf(invoices), account: '0' });
  for (const invoice of invoices) {
    ledger.endPayment(invoice);
    ledger.note(invoice.stripeInvoiceId, { stripeTransactionId: payment.id });
  }
  return ledger.settle(payment);
}

/** Finds an unpaid invoice that the person may pay. */
function payable(session: Session, stripeInvoiceId: UntrustedId): KeptInvoice {
  const invoice = due(session, stripeInvoiceId, 'see');
  refuseUnless(!isCredit(invoice), 'This is a credit, so there’s nothing to pay');
  refuseUnless(invoice.paidTimestamp < 1, 'This has already been paid');
  refuseUnless(!hasBankPayment(invoice), 'A payment for this is on its way');
  refuseUnless(!isForCancelledEvent(invoice), 'The event was cancelled, so there’s nothing to pay');
  return invoice;
}

/** Charges the person’s card. `isPaid` is false if the bank first wants to ask the card’s owner. */
export function charge(
  invoices: KeptInvoice[],
  session: Session,
): { isPaid: boolean; invoices: KeptInvoice[] } {
  const { world, clubRecord, userId } = session;
  const accounts = new Set(
    invoices.map((invoice) => receivingAccounts(invoice, clubRecord).stripeConnectedAccountId),
  );
  const [account = 0] = accounts;
  refuseUnless(!accounts.has(0), 'You can’t pay for this by card');
  refuseUnless(accounts.size === 1, 'These go to different accounts. Please pay them one by one.');
  const card = ownWallet(session).paying;
  refuseUnless(card, 'Please add a card first');

  const ledger = booksOf(session);
  const payment = { ...totalOf(invoices), account: String(account) };
  const open = providerOf(world).intent(invoices[0]?.stripeTransactionId ?? '');
  const isSame =
    open?.status === 'requires_action' &&
    open.userAccountId === userId &&
    open.card?.id === card.stripeId &&
    isDeepStrictEqual(open.payment, payment) &&
    invoices.every(({ stripeTransactionId }) => stripeTransactionId === open.id);
  if (!isSame) {
    for (const invoice of invoices) {
      ledger.endPayment(invoice);
    }
  }
  const intent = isSame ? open : providerOf(world).charge(userId, card.stripeId, payment);
  const isRefused = intent.status !== 'succeeded' && intent.status !== 'requires_action';
  const noted = invoices.map(({ stripeInvoiceId }) => {
    const invoice = ledger.find(stripeInvoiceId);
    // If somebody tries to pay a deferred invoice early and the card is refused, it stays deferred.
    const goCardlessStatus = isRefused && putOffBy(invoice) ? 'DEFERRED' : intent.status;
    return ledger.note(stripeInvoiceId, {
      stripeTransactionId: intent.id,
      ...receivingAccounts(invoice, clubRecord),
      ...(intent.status !== 'succeeded' && { goCardlessStatus, stripeChargeError: intent.error }),
    });
  });
  if (intent.status === 'succeeded') return { isPaid: true, invoices: ledger.settle(intent) };
  if (intent.error && intent.status !== 'requires_action') throw new Refusal(intent.error);
  return { isPaid: false, invoices: noted };
}

/** Starts a direct debit, which takes the bank some days. */
function collect(invoices: KeptInvoice[], mandateId: UntrustedId, session: Session): KeptInvoice[] {
  const { world, userId, clubRecord } = session;
  refuseUnless(!session.pass, 'Please sign in to pay by direct debit');
  const mandate = mandatesOf(world)
    .of(userId)
    .find((one) => matchesId(mandateId, one.goCardlessMandateId));
  refuseUnless(mandate?.status === 'ACTIVE', 'This direct debit isn’t active');
  const { goCardlessMandateId } = mandate;
  const takesDebits = (one: KeptInvoice) => receivingAccounts(one, clubRecord).goCardlessAccountId > 0;
  refuseUnless(invoices.every(takesDebits), 'You can’t pay for this by direct debit');
  return invoices.map((one) => booksOf(session).collect(one.stripeInvoiceId, goCardlessMandateId, userId));
}

/**
 * Divides invoices into those that can be deferred and those that have to be paid now. Members may owe the club up to a
 * limit. If they reach it, they have to pay everything that goes to the same account.
 */
function divided(
  invoices: KeptInvoice[],
  way: keyof ReceivingAccounts,
  session: Session,
): { later: KeptInvoice[]; now: KeptInvoice[] } {
  const { deferredPaymentLimit = 0 } = session.clubRecord;
  // Deferred payments are later taken from the member’s own card. Somebody who came by a link may be another person.
  if (session.pass) return { later: [], now: invoices };

  const products = productsOf(session.world)(session.club);
  const mayWait = (invoice: KeptInvoice) =>
    !isDeferredInvoice(invoice) &&
    invoice.invoiceProducts.every(
      (line) => products.find(({ stripeProductId }) => stripeProductId === line.stripeProductId)?.canDefer,
    );
  const waiting = deferredPaymentLimit > 0 ? invoices.filter(mayWait) : [];
  if (!waiting.length) return { later: [], now: invoices };

  const ids = new Set(invoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  const owed = putOffOf(session).filter(({ stripeInvoiceId }) => !ids.has(stripeInvoiceId));
  if (sumAmounts([sum(owed), sum(waiting)]) >= deferredPaymentLimit) {
    const accountOf = (invoice: KeptInvoice) => receivingAccounts(invoice, session.clubRecord)[way];
    const accounts = new Set(invoices.map(accountOf));
    return { later: [], now: [...invoices, ...owed.filter((one) => accounts.has(accountOf(one)))] };
  }
  return { later: waiting, now: invoices.filter((invoice) => !waiting.includes(invoice)) };
}

/**
 * Defers invoices, as long as the total stays below the limit. Invoices for which the bank still wants to ask the owner
 * count, too.
 */
function putOff(
  wanted: KeptInvoice[],
  session: Session,
): Pick<Reply<'makePayments'>, 'deferredInvoices' | 'deferredBalances'> {
  const { deferredPaymentLimit = 0 } = session.clubRecord;
  let owed = sum(putOffOf(session));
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
  const later = invoices.map(({ stripeInvoiceId }) => booksOf(session).note(stripeInvoiceId, marks));
  return {
    deferredInvoices: billsFor(session)(later),
    deferredBalances: deferredBalances(putOffOf(session), session),
  };
}

const putOffOf = (session: Session): KeptInvoice[] =>
  booksOf(session).live((invoice) => putOffBy(invoice) === session.userId);
