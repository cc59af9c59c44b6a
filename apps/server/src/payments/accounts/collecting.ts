import { isCredit } from '@common/invoices';
import { fromMinor, inMinor, sumOf } from '@common/money';
import { insist, type Session } from '../../handlers';
import { providerOf } from '../checkout/provider';
import { walletIn } from '../checkout/wallet';
import { ledgerOf, totalOf, type KeptInvoice } from '../invoices/ledger';
import { mandatesOf } from './mandates';
import { agreedWith, monthlyPayment } from './monthly-payment';
import { isLeft, statementsOf, upToDate, type KeptStatement } from './statements';

/** Tries to take a month's payment, and keeps what came of it. */
export function collectStatement(statement: KeptStatement, session: Session): KeptStatement {
  const tried = takeStatement(upToDate(statement, session), session);
  const { stripeInvoices } = tried.paid > statement.paid ? tried : statement;
  statementsOf(session.world).set(statement.autoPayStatementId, { ...tried, stripeInvoices });
  return tried;
}

/** Takes a month's payment from the card or bank account of who has agreed to pay for the member, and says how that went. */
export function takeStatement(statement: KeptStatement, session: Session): KeptStatement {
  const { world, club, clubRecord } = session;
  const ledger = ledgerOf(world)(club);
  const open = statement.stripeInvoices.flatMap(({ stripeInvoiceId }): KeptInvoice[] => {
    const invoice = ledger.latest(stripeInvoiceId);
    return invoice && isLeft(invoice) ? [invoice] : [];
  });
  const bills = open.filter((invoice) => !isCredit(invoice));
  const credits = open.filter(isCredit);
  insist(bills.length, 'There is nothing left to charge');
  const { payerId, limit, handler } = agreedWith(world, club, statement.userAccountId);
  insist(limit > 0, 'Nobody has agreed to pay this every month');
  const { amount } = totalOf(open);
  insist(amount <= limit, 'This is more than may be taken in a month');
  const paid = (stripeInvoices: KeptInvoice[]) => ({
    ...statement,
    paid: Date.now(),
    info: '',
    stripeInvoices,
  });

  // What is left of the credits stays the member's.
  if (amount <= 0) {
    const fields = { paymentType: 'CREDIT', paidTimestamp: Date.now(), clubIncome: 0 } as const;
    let due = inMinor(sumOf(bills.map((bill) => bill.amount)));
    const used = credits.map((credit) => {
      const part = Math.min(due, inMinor(credit.amount));
      due -= part;
      const rest = fromMinor(inMinor(credit.amount) - part);
      const left = { amount: rest, amountCash: rest, autoPayStatementId: 0 };
      return ledger.change(credit.stripeInvoiceId, rest ? left : fields, session);
    });
    const by = credits.map(({ stripeInvoiceId }) => stripeInvoiceId);
    const settled = bills.map(({ stripeInvoiceId, amount: sum }) => {
      const settledBy = { paidById: payerId, goCardlessStatus: null, credited: { sum, by } };
      return ledger.change(stripeInvoiceId, { ...fields, ...settledBy }, session);
    });
    return paid([...settled, ...used.filter(({ paidTimestamp }) => paidTimestamp > 0)]);
  }

  const monthly = monthlyPayment(world, club);
  // Somebody may try again after the club has ended its monthly payments: then in the way to which the payer agreed.
  if ((monthly?.handler ?? handler) === 'GOCARDLESS') {
    const debits = monthly?.accountId ?? clubRecord.goCardlessAccountId ?? 0;
    insist(debits > 0, 'The club takes no direct debits for this');
    return paid(debited(bills, credits, payerId, session));
  }
  // A card that is there for something else is nobody's word for this.
  insist(handler !== 'GOCARDLESS', 'Nobody has agreed to pay this by card');
  const account = monthly?.accountId ?? clubRecord.stripeConnectedAccountId ?? 0;
  insist(account > 0, 'The club takes no cards for this');
  const card = walletIn(session, payerId).paying;
  insist(card, 'There is no card to take it from');
  for (const invoice of bills) ledger.endPayment(invoice);
  const payment = providerOf(world).charge(payerId, card.stripeId, {
    ...totalOf(open),
    account: String(account),
  });
  if (payment.status !== 'succeeded') {
    const info = payment.error ?? 'The bank wants to ask the owner of the card.';
    providerOf(world).giveUp(payment.id);
    for (const { stripeInvoiceId } of bills) ledger.note(stripeInvoiceId, { goCardlessStatus: 'FAILED' });
    return { ...statement, failed: Date.now(), info };
  }
  for (const { stripeInvoiceId } of open) {
    ledger.note(stripeInvoiceId, { stripeTransactionId: payment.id });
  }
  return paid(ledger.settle(payment));
}

/** Banks take some days. What the credits make it less the club doesn't get. */
function debited(
  bills: KeptInvoice[],
  credits: KeptInvoice[],
  payerId: number,
  session: Session,
): KeptInvoice[] {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const mandate = mandatesOf(world)
    .of(payerId)
    .find(({ status }) => status === 'ACTIVE');
  insist(mandate, 'There is no bank account to take it from');
  let credit = inMinor(sumOf(credits.map(({ amount }) => amount)));
  const by = credits.map(({ stripeInvoiceId }) => stripeInvoiceId);
  const collected = bills.map(({ stripeInvoiceId, amount }) => {
    const part = Math.min(credit, inMinor(amount));
    credit -= part;
    return ledger.collect(stripeInvoiceId, mandate.goCardlessMandateId, payerId, {
      sum: fromMinor(part),
      by,
    });
  });
  const fields = { paymentType: 'CREDIT', paidTimestamp: Date.now(), clubIncome: 0 } as const;
  return [...collected, ...credits.map((one) => ledger.change(one.stripeInvoiceId, fields, session))];
}
