import { isCredit, isOpenInvoice } from '@common/invoices';
import { toMinorUnits } from '@common/money';
import { DateTime } from 'luxon';
import { runInBackground } from '../../background';
import { Refusal, Session } from '../../handlers';
import { recipientsOf } from '../../letters';
import type { StoredClub, World } from '../../world';
import { type Ledger, ledgerOf, loadedLedgers, type StoredInvoice } from '../invoices/ledger';
import { remindOfInvoices } from '../invoices/overdue';
import { notifyOfAutomaticPayment } from '../invoices/telling';
import { collectMonthlyPayment } from './collecting';
import { type MonthlyPaymentRules, monthlyPaymentRules, monthlyPaymentSetting } from './monthly-payment';
import { keepInvoicesOnStatement, splitStatement, statementsOf, type StoredStatement } from './statements';

/**
 * Statements are created at 10:00 UTC on the first of the month, when it is the first nearly everywhere. Since it is
 * the same moment for all clubs, no club gets two if it changes its time zone.
 */
const STATEMENT_TIME = { hours: 10 };

/** How long members can check a statement: until the morning of the fifth. */
const REVIEW_PERIOD = { days: 4, hours: 9 };

/** When the payment of a statement is taken, in the club’s time zone. Treasurers can only choose a later time. */
export function earliestPaymentTime(
  { linked: startOfMonth }: Pick<StoredStatement, 'linked'>,
  { timezone }: Pick<StoredClub, 'timezone'>,
): number {
  return DateTime.fromMillis(startOfMonth, { zone: timezone }).plus(REVIEW_PERIOD).toMillis();
}

/**
 * Creates the monthly statements on the first of the month, and takes the payments after members have had time to
 * object.
 */
export function runMonthlyPayments(world: World, since: number, now: number): void {
  const month = DateTime.fromMillis(now, { zone: 'utc' }).startOf('month');
  const statementTime = month.plus(STATEMENT_TIME).toMillis();
  const isTimeForStatements = statementTime > since && statementTime <= now;

  for (const [club, ledger] of loadedLedgers(world)) {
    runInBackground(() => {
      const clubRecord = world.clubs.get(club);
      if (!clubRecord || !monthlyPaymentSetting(world, clubRecord)) return;

      const rules = monthlyPaymentRules(world, club);
      if (rules && isTimeForStatements) {
        createStatements(world, clubRecord, ledger, month, rules);
      }
      // This also runs if the club has ended its monthly payments. The remaining invoices then have to be paid by hand.
      collectDueStatements(world, clubRecord, now);
    });
  }
}

/** Creates a monthly statement for each member who has to pay something. */
function createStatements(
  world: World,
  clubRecord: StoredClub,
  ledger: Ledger,
  month: DateTime,
  rules: MonthlyPaymentRules,
): void {
  const { club, timezone } = clubRecord;
  const startOfMonth = month.setZone(timezone, { keepLocalTime: true }).toMillis();
  const belongsOnStatement = (invoice: StoredInvoice) =>
    isOpenInvoice(invoice) &&
    canJoinNewStatement(world, club, invoice) &&
    invoice.paymentDueTimestamp < startOfMonth &&
    rules.willTake(invoice);
  const invoices = ledger.findInvoices(belongsOnStatement);
  const memberIds = new Set(invoices.map(({ userAccountId }) => userAccountId));

  for (const memberId of memberIds) {
    const membersInvoices = invoices.filter(({ userAccountId }) => userAccountId === memberId);
    const { included, total } = rules.splitInvoices(memberId, membersInvoices);
    // An amount below one unit isn’t worth the provider’s fee, so it waits for the next month.
    const isTooSmall = total > 0 && total < 1;
    if (included.every(isCredit) || isTooSmall) continue;

    createStatement(world, clubRecord, { month: startOfMonth, memberId, invoices: included, total });
  }
}

/** Creates a statement, puts its id on the invoices, and tells the member. */
function createStatement(
  world: World,
  clubRecord: StoredClub,
  { month, memberId, invoices, total }: NewStatement,
): void {
  const { club, dravoVoucherId } = clubRecord;
  const ledger = ledgerOf(world)(club);
  const autoPayStatementId = world.nextId('autoPayStatement');
  const stripeInvoices = invoices.map(({ stripeInvoiceId }) =>
    ledger.saveProgress(stripeInvoiceId, { autoPayStatementId }),
  );
  statementsOf(world).set(autoPayStatementId, {
    autoPayStatementId,
    linked: month,
    dravoVoucherId,
    userAccountId: memberId,
    stripeInvoices,
    invoiceTotal: toMinorUnits(total),
    paymentDue: earliestPaymentTime({ linked: month }, clubRecord),
    paid: -1,
    failed: -1,
    disputed: -1,
    resolved: -1,
  });
  // The club itself is the sender, and not a person.
  const sender = { world, club, userId: 0 };
  for (const recipient of recipientsOf(sender, [memberId])) {
    recipient.notify('created', { contentType: 'AutoPayStatement' });
  }
}

interface NewStatement {
  /** The beginning of the month in which the statement is created. */
  month: number;
  memberId: number;
  invoices: StoredInvoice[];
  total: number;
}

/**
 * Whether an invoice can be on a new statement, because it isn’t on an earlier one. A credit can also be used again if
 * everything else on its earlier statement was paid in another way.
 */
function canJoinNewStatement(world: World, club: string, invoice: StoredInvoice): boolean {
  const earlierStatement = statementsOf(world).get(invoice.autoPayStatementId ?? 0);
  if (!earlierStatement) return true;

  const { included, excluded } = splitStatement(earlierStatement, { world, club });
  const hasOnlyCreditsLeft = [...included, ...excluded].every(isCredit);
  return isCredit(invoice) && hasOnlyCreditsLeft;
}

function collectDueStatements(world: World, { club, dravoVoucherId }: StoredClub, now: number): void {
  for (const statement of statementsOf(world).values()) {
    const isOfClub = statement.dravoVoucherId === dravoVoucherId;
    if (isOfClub && isReadyToCollect(statement, now)) {
      collectDueStatement(statement, new Session(world, statement.userAccountId, club));
    }
  }
}

/**
 * Whether a payment has to be taken now. It is tried once automatically. If the member has objected, it waits until
 * that is settled, and is then tried once more.
 */
function isReadyToCollect(statement: StoredStatement, now: number): boolean {
  const { paymentDue, paid, failed, disputed, resolved, stripeInvoices } = statement;
  const isUnpaid = paymentDue <= now && paid <= 0 && stripeInvoices.length > 0;
  const canTryAgain = failed <= 0 || resolved > failed;
  const isDisputeOpen = disputed > 0 && resolved <= 0;
  return isUnpaid && canTryAgain && !isDisputeOpen;
}

/**
 * Takes a monthly payment. If the total is above the limit, some invoices are removed from the statement, and the rest
 * is still taken.
 */
function collectDueStatement(statement: StoredStatement, session: Session): void {
  const ledger = ledgerOf(session.world)(session.club);
  const { included, total, excluded } = splitStatement(statement, session);
  const hasNothingToCollect = included.every(isCredit);
  const remainingStatement = keepInvoicesOnStatement(hasNothingToCollect ? [] : included, statement, session);
  const removedInvoices = excluded.map(({ stripeInvoiceId }) => ledger.getInvoice(stripeInvoiceId));
  // If the monthly payments ended earlier, people have been reminded already.
  const invoicesWithoutReminder = removedInvoices.filter(
    ({ awaitsMonthlyPayment, overdueScanned }) => awaitsMonthlyPayment || !overdueScanned,
  );
  remindOfInvoices(invoicesWithoutReminder, session);
  if (hasNothingToCollect) return;

  const { paid } = tryToCollect(remainingStatement, session);
  if (paid <= 0) {
    const failure = { goCardlessStatus: 'FAILED', overdueScanned: 1, awaitsMonthlyPayment: false };
    for (const { stripeInvoiceId } of included) {
      ledger.saveProgress(stripeInvoiceId, failure);
    }
  }
  const payment = {
    stripeInvoiceId: included[0]?.stripeInvoiceId,
    amount: Math.max(0, total),
    paidTimestamp: paid,
  };
  notifyOfAutomaticPayment(statement.userAccountId, payment, session);
}

/**
 * Tries to take the payment. If it is refused, for example because there is no card any more, the statement is marked
 * as failed.
 */
function tryToCollect(statement: StoredStatement, session: Session): StoredStatement {
  try {
    return collectMonthlyPayment(statement, session);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;

    const failedStatement = { ...statement, failed: Date.now(), info: error.message };
    statementsOf(session.world).set(statement.autoPayStatementId, failedStatement);
    return failedStatement;
  }
}
