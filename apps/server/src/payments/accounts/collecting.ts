import { isCredit } from '@common/invoices';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { refuseUnless, type Session } from '../../handlers';
import { providerOf } from '../checkout/provider';
import { walletOfMember } from '../checkout/wallet';
import { ledgerOf, paymentTotalOf, type StoredInvoice } from '../invoices/ledger';
import { mandatesOf } from './mandates';
import { monthlyPaymentRules } from './monthly-payment';
import { keepInvoicesOnStatement, splitStatement, statementsOf, type StoredStatement } from './statements';

/** Tries to take a monthly payment, and stores the result. */
export function collectMonthlyPayment(statement: StoredStatement, session: Session): StoredStatement {
  const tried = chargeStatement(statement, session);
  if (tried.paid > statement.paid)
    return keepInvoicesOnStatement(
      tried.stripeInvoices,
      { ...tried, stripeInvoices: statement.stripeInvoices },
      session,
    );
  statementsOf(session.world).set(statement.autoPayStatementId, tried);
  return tried;
}

/**
 * Takes a monthly payment from the card or bank account of the person who has agreed to pay for the member. Returns the
 * statement with the result.
 */
export function chargeStatement(statement: StoredStatement, session: Session): StoredStatement {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const { included, total: amount, excluded } = splitStatement(statement, session);
  const bills = included.filter((invoice) => !isCredit(invoice));
  const credits = included.filter(isCredit);
  refuseUnless(bills.length || excluded.length, 'There is nothing left to charge');
  const monthly = monthlyPaymentRules(world, club);
  refuseUnless(monthly, 'The club no longer collects monthly payments. Please pay this yourself.');
  const { payerId, limit } = monthly.agreementFor(statement.userAccountId);
  refuseUnless(limit > 0, 'Nobody has agreed to pay this monthly');
  refuseUnless(bills.length, 'This is more than the monthly limit');
  const paid = (stripeInvoices: StoredInvoice[]) => ({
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
      return ledger.changeInvoice(credit.stripeInvoiceId, rest ? left : fields, session);
    });
    const creditIds = credits.map(({ stripeInvoiceId }) => stripeInvoiceId);
    const settled = bills.map(({ stripeInvoiceId, amount: sum }) => {
      const settledBy = { paidById: payerId, goCardlessStatus: null, usedCredits: { sum, creditIds } };
      return ledger.changeInvoice(stripeInvoiceId, { ...fields, ...settledBy }, session);
    });
    return paid([...settled, ...used.filter(({ paidTimestamp }) => paidTimestamp > 0)]);
  }

  if (monthly.handler === 'GOCARDLESS') {
    return paid(startMonthlyDirectDebits(bills, credits, { payerId, accountId: monthly.accountId }, session));
  }

  const card = walletOfMember(session, payerId).defaultCard;
  refuseUnless(card, 'There’s no card to charge');
  for (const invoice of bills) {
    ledger.cancelPayment(invoice);
  }
  const payment = providerOf(world).chargeCard(payerId, card.stripeId, {
    ...paymentTotalOf(included),
    account: String(monthly.accountId),
  });
  if (payment.status !== 'succeeded') {
    const info = payment.error ?? 'The bank wants to ask the owner of the card.';
    providerOf(world).cancelPayment(payment.id);
    for (const { stripeInvoiceId } of bills) {
      ledger.saveProgress(stripeInvoiceId, { goCardlessStatus: 'FAILED' });
    }
    return { ...statement, failed: Date.now(), info };
  }

  for (const { stripeInvoiceId } of included) {
    const stripeConnectedAccountId = monthly.accountId;
    ledger.saveProgress(stripeInvoiceId, { stripeTransactionId: payment.id, stripeConnectedAccountId });
  }
  return paid(ledger.settlePayment(payment));
}

/** Starts a direct debit, which takes the bank some days. Credits reduce the amount that the club receives. */
function startMonthlyDirectDebits(
  bills: StoredInvoice[],
  credits: StoredInvoice[],
  { payerId, accountId }: { payerId: number; accountId: number },
  session: Session,
): StoredInvoice[] {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const mandate = mandatesOf(world)
    .ofUser(payerId)
    .find(({ status }) => status === 'ACTIVE');
  refuseUnless(mandate, 'There’s no bank account to charge');
  let credit = toMinorUnits(sumAmounts(credits.map(({ amount }) => amount)));
  const creditIds = credits.map(({ stripeInvoiceId }) => stripeInvoiceId);
  const collected = bills.map(({ stripeInvoiceId, amount }) => {
    const part = Math.min(credit, toMinorUnits(amount));
    credit -= part;
    const credited = { sum: fromMinorUnits(part), creditIds };
    ledger.startDirectDebit(stripeInvoiceId, mandate.goCardlessMandateId, payerId, credited);
    return ledger.saveProgress(stripeInvoiceId, { goCardlessAccountId: accountId });
  });
  const fields = { paymentType: 'CREDIT', paidTimestamp: Date.now(), clubIncome: 0 } as const;
  return [...collected, ...credits.map((one) => ledger.changeInvoice(one.stripeInvoiceId, fields, session))];
}
