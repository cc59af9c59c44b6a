import { isCredit } from '@common/invoices';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { refuseUnless, type Session } from '../../handlers';
import { providerOf } from '../checkout/provider';
import { walletIn } from '../checkout/wallet';
import { ledgerOf, totalOf, type KeptInvoice } from '../invoices/ledger';
import { mandatesOf } from './mandates';
import { monthlyPayment } from './monthly-payment';
import { keepOnly, partsOf, statementsOf, type KeptStatement } from './statements';

/** Tries to take a monthly payment, and stores the result. */
export function collectStatement(statement: KeptStatement, session: Session): KeptStatement {
  const tried = takeStatement(statement, session);
  if (tried.paid > statement.paid)
    return keepOnly(tried.stripeInvoices, { ...tried, stripeInvoices: statement.stripeInvoices }, session);
  statementsOf(session.world).set(statement.autoPayStatementId, tried);
  return tried;
}

/**
 * Takes a monthly payment from the card or bank account of the person who has agreed to pay for the member. Returns the
 * statement with the result.
 */
export function takeStatement(statement: KeptStatement, session: Session): KeptStatement {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const { taken, total: amount, tooMuch } = partsOf(statement, session);
  const bills = taken.filter((invoice) => !isCredit(invoice));
  const credits = taken.filter(isCredit);
  refuseUnless(bills.length || tooMuch.length, 'There is nothing left to charge');
  const monthly = monthlyPayment(world, club);
  refuseUnless(monthly, 'The club no longer collects monthly payments. Please pay this yourself.');
  const { payerId, limit } = monthly.agreed(statement.userAccountId);
  refuseUnless(limit > 0, 'Nobody has agreed to pay this monthly');
  refuseUnless(bills.length, 'This is more than the monthly limit');
  const paid = (stripeInvoices: KeptInvoice[]) => ({
    ...statement,
    invoiceTotal: Math.max(0, toMinorUnits(amount)),
    paid: Date.now(),
    info: '',
    stripeInvoices,
  });

  // The credits cover everything. What remains of them stays with the member.
  if (amount <= 0) {
    const fields = { paymentType: 'CREDIT', paidTimestamp: Date.now(), clubIncome: 0 } as const;
    let due = toMinorUnits(sumAmounts(bills.map((bill) => bill.amount)));
    const used = credits.map((credit) => {
      const part = Math.min(due, toMinorUnits(credit.amount));
      due -= part;
      const rest = fromMinorUnits(toMinorUnits(credit.amount) - part);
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

  if (monthly.handler === 'GOCARDLESS') {
    return paid(debited(bills, credits, { payerId, accountId: monthly.accountId }, session));
  }

  const card = walletIn(session, payerId).paying;
  refuseUnless(card, 'There’s no card to charge');
  for (const invoice of bills) {
    ledger.endPayment(invoice);
  }
  const payment = providerOf(world).charge(payerId, card.stripeId, {
    ...totalOf(taken),
    account: String(monthly.accountId),
  });
  if (payment.status !== 'succeeded') {
    const info = payment.error ?? 'The bank wants to ask the owner of the card.';
    providerOf(world).giveUp(payment.id);
    for (const { stripeInvoiceId } of bills) {
      ledger.note(stripeInvoiceId, { goCardlessStatus: 'FAILED' });
    }
    return { ...statement, failed: Date.now(), info };
  }

  for (const { stripeInvoiceId } of taken) {
    const stripeConnectedAccountId = monthly.accountId;
    ledger.note(stripeInvoiceId, { stripeTransactionId: payment.id, stripeConnectedAccountId });
  }
  return paid(ledger.settle(payment));
}

/** Starts a direct debit, which takes the bank some days. Credits reduce the amount that the club receives. */
function debited(
  bills: KeptInvoice[],
  credits: KeptInvoice[],
  { payerId, accountId }: { payerId: number; accountId: number },
  session: Session,
): KeptInvoice[] {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const mandate = mandatesOf(world)
    .of(payerId)
    .find(({ status }) => status === 'ACTIVE');
  refuseUnless(mandate, 'There’s no bank account to charge');
  let credit = toMinorUnits(sumAmounts(credits.map(({ amount }) => amount)));
  const by = credits.map(({ stripeInvoiceId }) => stripeInvoiceId);
  const collected = bills.map(({ stripeInvoiceId, amount }) => {
    const part = Math.min(credit, toMinorUnits(amount));
    credit -= part;
    const credited = { sum: fromMinorUnits(part), by };
    ledger.collect(stripeInvoiceId, mandate.goCardlessMandateId, payerId, credited);
    return ledger.note(stripeInvoiceId, { goCardlessAccountId: accountId });
  });
  const fields = { paymentType: 'CREDIT', paidTimestamp: Date.now(), clubIncome: 0 } as const;
  return [...collected, ...credits.map((one) => ledger.change(one.stripeInvoiceId, fields, session))];
}
