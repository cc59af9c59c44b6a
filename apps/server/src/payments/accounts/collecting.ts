/*
 * Turns one monthly statement into a payment and returns the statement as paid or failed.
 * chargeStatement first works out which invoices fit, who pays and up to which limit, and then
 * takes one of three ways: credits alone, direct debits or the payer’s card. Each way changes the
 * invoices in the club’s ledger, while the statement itself is stored only by
 * collectMonthlyPayment. The refusals written here come before the first change to the ledger, so
 * a new check belongs above those changes too.
 */
import { isCredit } from '@common/invoices';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { refuseUnless, type Session } from '../../handlers';
import { providerOf } from '../checkout/provider';
import { walletOfMember } from '../checkout/wallet';
import {
  ledgerOf,
  paymentTotalOf,
  statementsOf,
  type StoredInvoice,
  type StoredStatement,
} from '../invoices/ledger';
import { mandatesOf } from './mandates';
import { monthlyPaymentRules } from './monthly-payment';
import { keepOnlyInvoices, splitStatement } from './statements';

/** One monthly payment: the invoices, who pays them, and which of the club’s accounts gets the money. */
interface MonthlyCharge {
  statement: StoredStatement;
  /**
   * In major units with the credits already taken off, so it can be zero or negative.
   */
  total: number;
  /** The invoices to pay, and the credits that reduce the total. */
  invoices: StoredInvoice[];
  /**
   * Can differ from the statement’s userAccountId, because another person may have agreed to pay
   * for the member.
   */
  payerId: number;
  /**
   * Comes from the monthly payment rules, and is a Stripe or a GoCardless account depending on
   * their handler.
   */
  accountId: number;
}

/** Tries to take a monthly payment, and stores on the statement whether this worked. */
export function collectMonthlyPayment(statement: StoredStatement, session: Session): StoredStatement {
  const result = chargeStatement(statement, session);
  // A failed charge copies the old paid time, and a successful one sets it to now, so only success
  // makes it greater.
  const isPaid = result.paid > statement.paid;
  if (isPaid) {
    const paidInvoices = result.stripeInvoices;
    // The result lists only what was paid. keepOnlyInvoices also needs the full earlier list, to
    // see which invoices were left out.
    const statementWithAllInvoices = { ...result, stripeInvoices: statement.stripeInvoices };
    return keepOnlyInvoices(paidInvoices, statementWithAllInvoices, session);
  }
  statementsOf(session.world).set(statement.autoPayStatementId, result);
  return result;
}

/**
 * Takes a monthly payment from the card or bank account of the person who has agreed to pay for the member. Returns the
 * changed statement without storing it.
 */
export function chargeStatement(statement: StoredStatement, session: Session): StoredStatement {
  const { world, club } = session;
  const { included: invoices, total, excluded } = splitStatement(statement, session);
  // For an empty list every() returns true, so a statement without included invoices has no bills
  // either.
  const hasBills = !invoices.every(isCredit);
  refuseUnless(hasBills || excluded.length, 'There is nothing left to charge');
  const rules = monthlyPaymentRules(world, club);
  refuseUnless(rules, 'The club no longer collects monthly payments. Please pay this yourself.');
  const { payerId, limit } = rules.agreementFor(statement.userAccountId);
  refuseUnless(limit > 0, 'Nobody has agreed to pay this monthly');
  // Without bills, this line is reached only if something was excluded. It comes after the check
  // of the agreement, so that a missing agreement isn’t reported as a limit that is too low.
  refuseUnless(hasBills, 'This is more than the monthly limit');

  const charge = { statement, total, invoices, payerId, accountId: rules.accountId };
  // With bills of 30 and credits of 50, the total is -20, and there is nothing to take from a card
  // or bank account.
  const isCoveredByCredits = total <= 0;
  if (isCoveredByCredits) return createPaidStatement(charge, payWithCredits(charge, session));
  if (rules.handler === 'GOCARDLESS') {
    // The statement counts as paid as soon as the debits have been started.
    return createPaidStatement(charge, startMonthlyDirectDebits(charge, session));
  }
  return chargePayersCard(charge, session);
}

/**
 * Builds the paid statement for all three ways of paying. A total of -20 is stored as 0, and the
 * reason for an earlier failure is cleared.
 */
function createPaidStatement(
  { statement, total }: MonthlyCharge,
  paidInvoices: StoredInvoice[],
): StoredStatement {
  return {
    ...statement,
    invoiceTotal: Math.max(0, toMinorUnits(total)),
    paid: Date.now(),
    info: '',
    stripeInvoices: paidInvoices,
  };
}

/** Pays invoices with the member’s credits alone. The member can use the rest of the credits later. */
function payWithCredits({ invoices, payerId }: MonthlyCharge, session: Session): StoredInvoice[] {
  const ledger = ledgerOf(session.world)(session.club);
  const bills = invoices.filter((invoice) => !isCredit(invoice));
  const credits = invoices.filter(isCredit);
  const paidWithCredit = { paymentType: 'CREDIT', paidTimestamp: Date.now(), clubIncome: 0 } as const;

  // Counts in whole minor units, so that a used-up credit leaves exactly 0 and not a tiny
  // fraction.
  let unpaidMinorUnits = toMinorUnits(sumAmounts(bills.map(({ amount }) => amount)));
  // Uses up the credits in their order. With 3000 to pay and credits of 2000 and 2500, the first
  // is used up, and the second gives 1000 and keeps 1500. A credit that is no longer needed keeps
  // its whole amount.
  const changedCredits = credits.map((credit) => {
    const creditMinorUnits = toMinorUnits(credit.amount);
    const usedMinorUnits = Math.min(unpaidMinorUnits, creditMinorUnits);
    unpaidMinorUnits -= usedMinorUnits;
    const remainingAmount = fromMinorUnits(creditMinorUnits - usedMinorUnits);
    // Statement id 0 takes the rest of the credit off this statement, so that a later one can use
    // it.
    const smallerCredit = { amount: remainingAmount, amountCash: remainingAmount, autoPayStatementId: 0 };
    const fields = remainingAmount ? smallerCredit : paidWithCredit;
    return ledger.changeInvoice(credit.stripeInvoiceId, fields, session);
  });

  const creditIds = credits.map(({ stripeInvoiceId }) => stripeInvoiceId);
  const paidBills = bills.map(({ stripeInvoiceId, amount }) => {
    // Names all credits of the statement on each bill, and not which credit paid which part.
    const usedCredits = { sum: amount, creditIds };
    const fields = { ...paidWithCredit, paidById: payerId, goCardlessStatus: null, usedCredits };
    return ledger.changeInvoice(stripeInvoiceId, fields, session);
  });
  // A credit with something left isn’t paid, so it doesn’t belong on the paid statement.
  const usedUpCredits = changedCredits.filter(({ paidTimestamp }) => paidTimestamp > 0);
  return [...paidBills, ...usedUpCredits];
}

/** Charges the payer’s card. Returns the statement as paid, or as failed with the reason. */
function chargePayersCard(charge: MonthlyCharge, session: Session): StoredStatement {
  const { statement, invoices, payerId, accountId } = charge;
  const ledger = ledgerOf(session.world)(session.club);
  const provider = providerOf(session.world);
  const card = walletOfMember(session, payerId).defaultCard;
  refuseUnless(card, 'There’s no card to charge');

  const bills = invoices.filter((invoice) => !isCredit(invoice));
  for (const bill of bills) {
    // Ends earlier attempts before the new charge, so that a bill can’t be paid twice.
    ledger.cancelPayment(bill);
  }
  // The total is made from bills and credits together, so the card is charged only for the
  // difference.
  const payment = provider.chargeCard(payerId, card.stripeId, {
    ...paymentTotalOf(invoices),
    account: String(accountId),
  });
  if (payment.status !== 'succeeded') {
    const info = payment.error ?? 'The bank wants to ask the owner of the card.';
    // Without this, the owner could still approve the payment after the statement has been marked
    // as failed.
    provider.cancelPayment(payment.id);
    // Marks only the bills. The credits stay unchanged for the next attempt.
    for (const { stripeInvoiceId } of bills) {
      ledger.saveProgress(stripeInvoiceId, { goCardlessStatus: 'FAILED' });
    }
    return { ...statement, failed: Date.now(), info };
  }

  // Has to be saved on the invoices, credits included, before settlePayment, which is given only
  // the payment and not the invoices.
  const progress = { stripeTransactionId: payment.id, stripeConnectedAccountId: accountId };
  for (const { stripeInvoiceId } of invoices) {
    ledger.saveProgress(stripeInvoiceId, progress);
  }
  return createPaidStatement(charge, ledger.settlePayment(payment));
}

/** Starts a direct debit for each invoice. If the member has credits, less is taken from the bank account. */
function startMonthlyDirectDebits(charge: MonthlyCharge, session: Session): StoredInvoice[] {
  const { invoices, payerId, accountId } = charge;
  const ledger = ledgerOf(session.world)(session.club);
  // A mandate that is pending or cancelled doesn’t allow a debit.
  const mandate = mandatesOf(session.world)
    .ofUser(payerId)
    .find(({ status }) => status === 'ACTIVE');
  refuseUnless(mandate, 'There’s no bank account to charge');

  const bills = invoices.filter((invoice) => !isCredit(invoice));
  const credits = invoices.filter(isCredit);
  const creditIds = credits.map(({ stripeInvoiceId }) => stripeInvoiceId);
  let unusedCreditMinorUnits = toMinorUnits(sumAmounts(credits.map(({ amount }) => amount)));
  // Spreads the credits over the bills in their order. With credits of 3500 and bills of 3000 and
  // 2000, the reductions are 3000 and 500, which leaves 1500 to debit for the second bill.
  const collectedBills = bills.map(({ stripeInvoiceId, amount }) => {
    const reductionMinorUnits = Math.min(unusedCreditMinorUnits, toMinorUnits(amount));
    unusedCreditMinorUnits -= reductionMinorUnits;
    const usedCredits = { sum: fromMinorUnits(reductionMinorUnits), creditIds };
    ledger.startDirectDebit(stripeInvoiceId, mandate.goCardlessMandateId, payerId, usedCredits);
    return ledger.saveProgress(stripeInvoiceId, { goCardlessAccountId: accountId });
  });

  // All credits can be marked as used up, because chargeStatement comes here only if the bills are
  // greater than the credits.
  const usedUp = { paymentType: 'CREDIT', paidTimestamp: Date.now(), clubIncome: 0 } as const;
  const usedUpCredits = credits.map(({ stripeInvoiceId }) =>
    ledger.changeInvoice(stripeInvoiceId, usedUp, session),
  );
  return [...collectedBills, ...usedUpCredits];
}
