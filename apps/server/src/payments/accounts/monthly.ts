import { isCredit, isOpenInvoice } from '@common/invoices';
import { toMinorUnits } from '@common/money';
import { DateTime } from 'luxon';
import { runInBackground } from '../../background';
import { Refusal, Session } from '../../handlers';
import { recipientsOf } from '../../letters';
import type { StoredClub, World } from '../../world';
import {
  type Ledger,
  ledgerOf,
  loadedLedgers,
  statementsOf,
  type StoredInvoice,
  type StoredStatement,
} from '../invoices/ledger';
import { remindOfInvoices } from '../invoices/overdue';
import { notifyOfAutomaticPayment } from '../invoices/telling';
import { collectMonthlyPayment } from './collecting';
import { type MonthlyPaymentRules, monthlyPaymentRules, monthlyPaymentSetting } from './monthly-payment';
import { keepOnlyInvoices, splitStatement } from './statements';

/**
 * The monthly statements are created at 10:00 UTC on the first day of the month. All clubs use the same moment, so that
 * a club that changes its time zone doesn’t get two statements for a month.
 */
const STATEMENT_TIME = { hours: 10 };

/** Members can check their statement until 9:00 on the fifth of the month. Then the payment is taken. */
const REVIEW_PERIOD = { days: 4, hours: 9 };

/** The earliest time at which the payment of a monthly statement may be taken. Treasurers can choose a later time. */
export function earliestPaymentTime(
  { linked: startOfMonth }: Pick<StoredStatement, 'linked'>,
  { timezone }: Pick<StoredClub, 'timezone'>,
): number {
  return DateTime.fromMillis(startOfMonth, { zone: timezone }).plus(REVIEW_PERIOD).toMillis();
}

/**
 * Creates statements on the first of the month, and takes the payments some days later. In between, members can object.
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
      // Call this even if the club has ended its monthly payments. Members with an open statement are then told to pay
      // by hand.
      collectDueStatements(world, clubRecord, now);
    });
  }
}

/** Creates a statement for each member with invoices for the monthly payment. */
function createStatements(
  world: World,
  clubRecord: StoredClub,
  ledger: Ledger,
  month: DateTime,
  rules: MonthlyPaymentRules,
): void {
  const { club, timezone } = clubRecord;
  const startOfMonth = month.setZone(timezone, { keepLocalTime: true }).toMillis();
  const isDueForStatement = (invoice: StoredInvoice) =>
    isOpenInvoice(invoice) &&
    canJoinNewStatement(world, club, invoice) &&
    invoice.paymentDueTimestamp < startOfMonth;
  // `willTake` needs the invoices with their events, as `findInvoices` returns them.
  const invoices = ledger.findInvoices(isDueForStatement).filter(rules.willTake);
  const memberIds = new Set(invoices.map(({ userAccountId }) => userAccountId));

  for (const memberId of memberIds) {
    const membersInvoices = invoices.filter(({ userAccountId }) => userAccountId === memberId);
    const { included, total } = rules.splitInvoices(memberId, membersInvoices);
    // Each payment costs a fee, so amounts below one pound or euro wait until the next month.
    const isTooSmall = total > 0 && total < 1;
    if (included.every(isCredit) || isTooSmall) continue;

    createStatement(world, clubRecord, { month: startOfMonth, memberId, invoices: included, total });
  }
}

/** Creates a member’s monthly statement and notifies the member. */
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
  // `userId: 0` means that the club itself is the sender.
  const sender = { world, club, userId: 0 };
  const payerId = monthlyPaymentRules(world, club)?.agreementFor(memberId).payerId ?? 0;
  for (const recipient of recipientsOf(sender, [memberId], { otherReaderIds: [payerId] })) {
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
 * Whether an invoice can be on a new monthly statement. Invoices on an earlier statement can’t, but credits that
 * weren’t used there can.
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
 * Whether it is time to take the payment of a statement. After a payment has failed, this is only true again if the
 * member has disputed it and a treasurer has settled the dispute.
 */
function isReadyToCollect(statement: StoredStatement, now: number): boolean {
  const { paymentDue, paid, failed, disputed, resolved, stripeInvoices } = statement;
  const isDue = paymentDue <= now && stripeInvoices.length > 0;
  const isUnpaid = paid <= 0;
  const isDisputeOpen = disputed > 0 && resolved <= 0;
  const hasFailed = failed > 0;
  const wasDisputeSettledSince = resolved > failed;
  const canTry = !hasFailed || wasDisputeSettledSince;
  return isDue && isUnpaid && !isDisputeOpen && canTry;
}

/** Takes the payment of a monthly statement. Invoices above the member’s limit are removed from the statement first. */
function collectDueStatement(statement: StoredStatement, session: Session): void {
  const ledger = ledgerOf(session.world)(session.club);
  const { included, total, excluded } = splitStatement(statement, session);
  const hasNothingToCollect = included.every(isCredit);
  const remainingStatement = keepOnlyInvoices(hasNothingToCollect ? [] : included, statement, session);
  const removedInvoices = excluded.map(({ stripeInvoiceId }) => ledger.getInvoice(stripeInvoiceId));
  // Leave out invoices of which the member was already reminded.
  const invoicesWithoutReminder = removedInvoices.filter(
    ({ awaitsMonthlyPayment, overdueScanned }) => awaitsMonthlyPayment || !overdueScanned,
  );
  remindOfInvoices(invoicesWithoutReminder, session);
  if (hasNothingToCollect) return;

  const payerId = monthlyPaymentRules(session.world, session.club)?.agreementFor(
    statement.userAccountId,
  ).payerId;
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
  notifyOfAutomaticPayment(statement.userAccountId, payment, session, { payerId });
}

/**
 * Tries to take the payment of a statement. If that is impossible, for example because the member has deleted their
 * card, marks the statement as failed.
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
