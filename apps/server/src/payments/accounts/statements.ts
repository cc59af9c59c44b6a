import { amountToTotal } from '@common/auto-pay-outstanding';
import { isCredit, isForCancelledEvent, isOpenInvoice } from '@common/invoices';
import { sumAmounts, toMinorUnits } from '@common/money';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Session } from '../../handlers';
import { ledgerOf, statementsOf, type StoredInvoice, type StoredStatement } from '../invoices/ledger';
import { visibleInvoicesFor } from '../invoices/rights';
import { monthlyPaymentRules, type MonthlySplit } from './monthly-payment';

type ClubContext = Pick<Session, 'world' | 'club'>;

/** Prepares a statement for the app, with only those invoices that the signed-in person may see. */
export const visibleStatement = (session: Session, statement: StoredStatement): AutoPayStatement => ({
  ...statement,
  stripeInvoices: visibleInvoicesFor(session)(statement.stripeInvoices),
});

/**
 * Finds out what the payment of a statement would take now. Since the statement was created, the member may have paid
 * some invoices, or the monthly limit may have changed.
 */
export function splitStatement(statement: StoredStatement, { world, club }: ClubContext): MonthlySplit {
  const payableInvoices = currentInvoicesOf(statement, { world, club }).filter(isStillPayable);
  const rules = monthlyPaymentRules(world, club);
  if (!rules) return { included: [], total: 0, excluded: payableInvoices };

  return rules.splitInvoices(statement.userAccountId, payableInvoices);
}

/**
 * Removes all invoices except these from a statement. Members have to pay the removed invoices by hand, or with a later
 * statement.
 */
export function keepOnlyInvoices(
  invoicesToKeep: StoredInvoice[],
  statement: StoredStatement,
  session: ClubContext,
): StoredStatement {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const currentInvoices = currentInvoicesOf(statement, session);
  const idsToKeep = new Set(invoicesToKeep.map(({ stripeInvoiceId }) => stripeInvoiceId));
  for (const invoice of currentInvoices) {
    if (!idsToKeep.has(invoice.stripeInvoiceId) && !isDeletedInvoice(invoice)) {
      ledger.removeFromStatement(invoice.stripeInvoiceId);
    }
  }
  // Invoices that the club has deleted stay on the statement, so that members see that they don’t have to pay them.
  const deletedInvoices = currentInvoices.filter(isDeletedInvoice);
  const isEmpty = !invoicesToKeep.length;
  const stripeInvoices = isEmpty ? [] : [...invoicesToKeep, ...deletedInvoices];
  const changedStatement = { ...statement, stripeInvoices };
  statementsOf(world).set(statement.autoPayStatementId, changedStatement);
  return changedStatement;
}

/** Removes invoices from their monthly statements, because they are now due later or belong to somebody else. */
export function removeFromStatements(invoices: readonly StoredInvoice[], session: ClubContext): void {
  const { world, club } = session;
  const invoicesOnStatements = invoices.filter(({ autoPayStatementId = 0 }) => autoPayStatementId > 0);
  if (!invoicesOnStatements.length) return;

  const idsToRemove = new Set(invoicesOnStatements.map(({ stripeInvoiceId }) => stripeInvoiceId));
  const isToRemove = ({ stripeInvoiceId }: StoredInvoice) => idsToRemove.has(stripeInvoiceId);
  for (const statement of statementsOf(world).values()) {
    const { paid, dravoVoucherId, stripeInvoices } = statement;
    const isOfClub = dravoVoucherId === world.clubs.get(club)?.dravoVoucherId;
    if (isOfClub && paid <= 0 && stripeInvoices.some(isToRemove)) {
      const remainingInvoices = stripeInvoices.filter((invoice) => !isToRemove(invoice));
      keepOnlyInvoices(remainingInvoices, statement, session);
    }
  }
}

/** Updates the invoices and the total of a statement that isn’t paid yet. */
export function withCurrentInvoices(statement: StoredStatement, session: ClubContext): StoredStatement {
  if (statement.paid > 0) return statement;

  const invoices = currentInvoicesOf(statement, session);
  const { included, total, excluded } = splitStatement(statement, session);
  const isDisputeOpen = statement.disputed > 0 && statement.resolved <= 0;
  const hasEnded = statement.failed > 0 || !monthlyPaymentRules(session.world, session.club);
  const hasNothingToCollect = included.every(isCredit);
  const mustPayByHand = hasEnded && hasNothingToCollect;
  // The monthly payment won’t take these invoices, so show all of them, even if they are above the member’s monthly
  // limit.
  if (isDisputeOpen || mustPayByHand) {
    const payableTotal = sumAmounts(invoices.filter(isStillPayable).map(amountToTotal));
    return { ...statement, stripeInvoices: invoices, invoiceTotal: toStatementTotal(payableTotal) };
  }

  const excludedIds = new Set(excluded.map(({ stripeInvoiceId }) => stripeInvoiceId));
  const includedInvoices = invoices.filter(({ stripeInvoiceId }) => !excludedIds.has(stripeInvoiceId));
  return { ...statement, stripeInvoices: includedInvoices, invoiceTotal: toStatementTotal(total) };
}

/** Converts an amount to pence or cents. It is 0 if the credits are higher than the invoices. */
const toStatementTotal = (amount: number): number => Math.max(0, toMinorUnits(amount));

/** The invoices of a statement with their current amounts and states. */
function currentInvoicesOf({ stripeInvoices }: StoredStatement, { world, club }: ClubContext) {
  const ledger = ledgerOf(world)(club);
  return stripeInvoices.map((invoiceOnStatement) => {
    const invoice = ledger.findInvoiceOrDeleted(invoiceOnStatement.stripeInvoiceId) ?? invoiceOnStatement;
    return { ...invoice, deleted: invoice.deletedTimestamp ?? -1 };
  });
}

/** Whether an invoice still has to be paid. Deleted invoices and those for cancelled events don’t. */
const isStillPayable = (invoice: StoredInvoice): boolean =>
  isOpenInvoice(invoice) && !isDeletedInvoice(invoice) && !isForCancelledEvent(invoice);

const isDeletedInvoice = ({ deletedTimestamp = -1 }: StoredInvoice) => deletedTimestamp > 0;
