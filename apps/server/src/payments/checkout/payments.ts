import { isCalledOff, isCredit } from '@common/invoices';
import { fromMinor, inMinor, sumOf } from '@common/money';
import { type DeferredBalance, REQUIRES_ACTION } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Reply, Request } from '@common/wire/wire';
import { day } from '../../demo/tools';
import { insist, Refusal, type Session } from '../../handlers';
import { mandatesOf } from '../accounts/mandates';
import { ledgerOf } from '../invoices/ledger';
import { madeInvoices } from '../invoices/made';
import { productsOf } from '../products/shelf';
import { providerOf } from './provider';
import { ownWallet } from './wallet';

const sum = (invoices: Invoice[]) => sumOf(invoices.map(({ amount }) => amount));

/** Takes what is owed from a card or a bank account, or puts it off where the club allows that. */
export function makePayments(wish: Request<'makePayments'>, session: Session): Reply<'makePayments'> {
  const { stripeInvoiceIds, livemode, goCardlessMandateId, userTeams = [] } = wish;
  const invoices = [...new Set(stripeInvoiceIds)].map((id) => payable(session, id));
  insist(invoices.length, 'There is nothing to pay');
  if (userTeams.length) for (const invoice of invoices) Object.assign(invoice, { userTeams });

  // The bank may have agreed to a payment whose end the app never told.
  const settled = invoices.filter((invoice) => settleAgreed(invoice, session));
  const open = invoices.filter((invoice) => !settled.includes(invoice));
  const { later, now } = defer(open, session);
  const balances = later.length ? { deferredInvoices: later, deferredBalances: balancesOf(session) } : {};
  if (!now.length) return { paymentsMade: settled, ...balances };

  if (goCardlessMandateId) collect(now, goCardlessMandateId, session);
  else if (!charge(now, livemode, session)) {
    const { stripeCustomerId } = ownWallet(session, livemode).customer;
    const waiting = now.slice(0, 1).map((invoice) => ({ ...invoice, stripeCustomerId }));
    return {
      paymentsMade: [...settled, ...waiting],
      responseMessage: `This payment ${REQUIRES_ACTION}`,
      ...balances,
    };
  }
  return { paymentsMade: [...settled, ...now], ...balances };
}

/** Marks all that was paid with an intent, once the provider says that it was. */
export function confirmPaid({ intentId }: Request<'confirmPaidViaClient'>, session: Session): Invoice[] {
  const intent = providerOf(session.world).intent(intentId);
  insist(intent?.userAccountId === session.userId, 'There is no such payment');
  insist(intent.status === 'succeeded', 'The bank has not agreed to this payment');
  const paid = madeInvoices(session.world)(session.club).filter(
    ({ stripeTransactionId }) => stripeTransactionId === intentId,
  );
  for (const invoice of paid) settleAgreed(invoice, session);
  return paid;
}

export function markPaid(invoice: Invoice, session: Session): void {
  const now = Date.now();
  // A credit made the payment less, and brought the club nothing.
  const isMoney = !isCredit(invoice);
  const stripeFee = isMoney ? feeFor(invoice, session) : 0;
  Object.assign(invoice, {
    ...{ paymentType: isMoney ? 'STRIPE' : 'CREDIT', paidTimestamp: now, editedTimestamp: now },
    ...{ paidById: session.userId, goCardlessStatus: null, stripeChargeError: undefined, stripeFee },
    clubIncome: isMoney ? fromMinor(inMinor(invoice.amount) - inMinor(stripeFee)) : 0,
  });
  join(invoice, session);
}

/** What the provider keeps. The fixed part is for the charge, however many invoices are paid with it. */
function feeFor({ amount, stripeTransactionId: charge }: Invoice, { world, club }: Session): number {
  const isCounted =
    !!charge &&
    madeInvoices(world)(club).some(
      (other) => other.stripeTransactionId === charge && !!other.stripeFee && other.paidTimestamp > 0,
    );
  return fromMinor(Math.min(inMinor(amount), Math.round(inMinor(amount) * 0.015) + (isCounted ? 0 : 20)));
}

/** One of the club that the person may pay and that nobody has. */
export function payable(session: Session, stripeInvoiceId: number): Invoice {
  const invoice = madeInvoices(session.world)(session.club).find(
    (one) => one.stripeInvoiceId === stripeInvoiceId,
  );
  insist(invoice && session.speaksFor(invoice.userAccountId), 'There is no such payment');
  insist(!isCredit(invoice), 'This is a credit, which nobody has to pay');
  const isTaken = invoice.paidTimestamp > 0 || ['PENDING', 'PAID'].includes(invoice.goCardlessStatus ?? '');
  insist(!isTaken, 'This is paid already');
  const shown = ledgerOf(session.world)(session.club).find(stripeInvoiceId);
  insist(!isCalledOff(shown), 'The event is cancelled: there is nothing to pay');
  return invoice;
}

function settleAgreed(invoice: Invoice, session: Session): boolean {
  const intent = providerOf(session.world).intent(invoice.stripeTransactionId ?? '');
  if (intent?.status !== 'succeeded') return false;
  if (invoice.paidTimestamp <= 0) markPaid(invoice, session);
  return true;
}

/** False when the bank wants to ask the card's owner first. */
function charge(invoices: Invoice[], livemode: boolean, session: Session): boolean {
  const { world, clubRecord, userId: userAccountId } = session;
  const accounts = new Set(
    invoices.map((invoice) => invoice.stripeConnectedAccountId || clubRecord.stripeConnectedAccountId || 0),
  );
  const [account = 0] = accounts;
  insist(account > 0, 'The club takes no cards');
  insist(accounts.size === 1, 'These go to different accounts. Please pay them one by one.');
  const card = ownWallet(session, livemode).paying;
  insist(card, 'Please add a card first');

  const provider = providerOf(world);
  const amount = sum(invoices);
  const [open, ...others] = waitingFor(invoices, session);
  const isSame =
    !others.length &&
    open?.userAccountId === userAccountId &&
    open.card?.id === card.stripeId &&
    open.payment?.amount === amount;
  if (!isSame) giveUp(invoices, session);
  const payment = { amount, currency: clubRecord.currency, account: String(account) };
  const intent = (isSame && open) || provider.charge({ userAccountId, livemode }, card.stripeId, payment);
  for (const invoice of invoices) {
    Object.assign(invoice, { stripeTransactionId: intent.id, stripeConnectedAccountId: account });
    if (intent.status === 'succeeded') markPaid(invoice, session);
    else Object.assign(invoice, { goCardlessStatus: intent.status, stripeChargeError: intent.error });
  }
  if (intent.error && intent.status !== 'requires_action') throw new Refusal(intent.error);
  return intent.status === 'succeeded';
}

/** The payments of these about which a bank has still to hear from the card's owner. */
function waitingFor(invoices: Invoice[], { world }: Session) {
  const ids = new Set(invoices.map(({ stripeTransactionId = '' }) => stripeTransactionId));
  return [...ids].flatMap((id) => {
    const intent = providerOf(world).intent(id);
    return intent?.status === 'requires_action' ? [intent] : [];
  });
}

/** Another payment takes their place, so nobody may agree to them any more. */
function giveUp(invoices: Invoice[], session: Session): void {
  for (const intent of waitingFor(invoices, session)) {
    const error = 'This was paid in another way.';
    Object.assign(intent, { status: 'requires_payment_method', challenge: undefined, error });
  }
}

/** Banks take some days. */
function collect(invoices: Invoice[], goCardlessMandateId: number, session: Session): void {
  const { world, userId, clubRecord } = session;
  insist(!session.pass, 'Please sign in to pay by direct debit');
  const mandate = mandatesOf(world).find(userId, goCardlessMandateId);
  insist(mandate?.status === 'ACTIVE', 'This mandate is not active');
  insist((clubRecord.goCardlessAccountId ?? 0) > 0, 'The club takes no direct debits');
  giveUp(invoices, session);
  for (const invoice of invoices) {
    Object.assign(invoice, {
      ...{ paymentType: 'GOCARDLESS', goCardlessStatus: 'PENDING', goCardlessMandateId },
      ...{ paidById: userId, editedTimestamp: Date.now() },
    });
    join(invoice, session);
  }
}

/** A club lets its members owe up to a limit. Who reaches it pays all of it. */
function defer(invoices: Invoice[], session: Session): { later: Invoice[]; now: Invoice[] } {
  const { deferredPaymentLimit = 0 } = session.clubRecord;
  const products = productsOf(session.world)(session.club);
  const mayWait = ({ goCardlessStatus, invoiceProducts }: Invoice) =>
    goCardlessStatus !== 'DEFERRED' &&
    invoiceProducts.every(
      (line) => products.find(({ stripeProductId }) => stripeProductId === line.stripeProductId)?.canDefer,
    );
  const later = deferredPaymentLimit > 0 ? invoices.filter(mayWait) : [];
  if (!later.length) return { later, now: invoices };
  const owed = deferredOf(session).filter((invoice) => !invoices.includes(invoice));
  if (sum(owed) + sum(later) >= deferredPaymentLimit) return { later: [], now: [...invoices, ...owed] };
  for (const invoice of later) {
    const deferred = Date.now();
    const marks = { goCardlessStatus: 'DEFERRED', deferred, deferredById: session.userId, overdueScanned: 0 };
    Object.assign(invoice, marks, { editedTimestamp: deferred });
  }
  return { later, now: invoices.filter((invoice) => !later.includes(invoice)) };
}

function deferredOf({ world, club, userId }: Session): Invoice[] {
  return madeInvoices(world)(club).filter(
    ({ goCardlessStatus, deferredById }) => goCardlessStatus === 'DEFERRED' && deferredById === userId,
  );
}

function balancesOf(session: Session): DeferredBalance[] {
  const invoices = deferredOf(session);
  const oldestDeferment = Math.min(...invoices.map(({ deferred = 0 }) => deferred));
  const { deferredPaymentDays = 0 } = session.clubRecord;
  const deferredDueDate = deferredPaymentDays > 0 ? oldestDeferment + deferredPaymentDays * day : -1;
  return [{ balance: sum(invoices), oldestDeferment, deferredDueDate, paymentType: 'STRIPE' }];
}

/** A buyer joins only teams to which what they bought leads. */
function join({ userTeams = [], invoiceProducts }: Invoice, session: Session): void {
  const { world, club } = session;
  const offered = invoiceProducts.flatMap(({ boughtContactLabelIds = [] }) => boughtContactLabelIds);
  for (const { userAccountId, teams } of userTeams) {
    const member = world.membership(club, userAccountId);
    if (!member || !session.speaksFor(userAccountId)) continue;
    for (const team of teams) if (offered.includes(team)) world.assign(member, team, 'Player');
    member.edited = Date.now();
  }
}
