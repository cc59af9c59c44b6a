import { isCredit, isOpenInvoice } from '@common/invoices';
import { toMinorUnits } from '@common/money';
import { DateTime } from 'luxon';
import { runInBackground } from '../../background';
import { Refusal, Session } from '../../handlers';
import { recipientsOf } from '../../letters';
import type { StoredClub, World } from '../../world';
import { type Ledger, type StoredInvoice, ledgerOf, loadedLedgers } from '../invoices/ledger';
import { remindOfInvoices } from '../invoices/overdue';
import { notifyOfAutomaticPayment } from '../invoices/telling';
import { collectMonthlyPayment } from './collecting';
import { type MonthlyPaymentRules, monthlyPaymentRules, monthlyPaymentSetting } from './monthly-payment';
import { type StoredStatement, keepInvoicesOnStatement, splitStatement, statementsOf } from './statements';

/**
 * Statements are created at 10:00 UTC on the first of the month, when it is the first nearly everywhere. Since it is
 * the same moment for all clubs, no club gets two if it changes its time zone.
 */
const STATEMENT_TIME = { hours: 10 };

/** How long members can check a statement: until the morning of the fifth. */
const REVIEW_PERIOD = { days: 4, hours: 9 };

/** When the payment of a statement is taken, in the club’s time zone. */
export const earliestPaymentTime = (
  { linked }: Pick<StoredStatement, 'linked'>,
  { timezone }: Pick<StoredClub, 'timezone'>,
) => DateTime.fromMillis(linked, { zone: timezone }).plus(REVIEW_PERIOD).toMillis();

/**
 * Creates the monthly statements on the first of the month, and takes the payments after members have had time to
 * object.
 */
export function runMonthlyPayments(world: World, since: number, now: number): void {
  const month = DateTime.fromMillis(now, { zone: 'utc' }).startOf('month');
  const begins = month.plus(STATEMENT_TIME).toMillis();
  for (const [club, ledger] of loadedLedgers(world)) {
    runInBackground(() => {
      const record = world.clubs.get(club);
      if (!record || !monthlyPaymentSetting(world, record)) return;
      const payment = monthlyPaymentRules(world, club);
      if (payment && begins > since && begins <= now) {
        createStatements(world, record, ledger, month, payment);
      }
      // This also runs if the club has ended its monthly payments. The remaining invoices then have to be paid by hand.
      for (const statement of statementsOf(world).values()) {
        if (statement.dravoVoucherId !== record.dravoVoucherId) continue;
        if (isReadyToCollect(statement, now)) {
          collectDueStatement(statement, new Session(world, statement.userAccountId, club));
        }
      }
    });
  }
}

function createStatements(
  world: World,
  record: StoredClub,
  ledger: Ledger,
  month: DateTime,
  { splitInvoices, willTake }: MonthlyPaymentRules,
): void {
  const { club, dravoVoucherId } = record;
  const linked = month.setZone(record.timezone, { keepLocalTime: true }).toMillis();
  const isDue = (one: StoredInvoice) =>
    isOpenInvoice(one) &&
    canJoinNewStatement(world, club, one) &&
    one.paymentDueTimestamp < linked &&
    willTake(one);
  const owed = ledger.findInvoices(isDue);
  for (const userAccountId of new Set(owed.map((one) => one.userAccountId))) {
    const own = owed.filter((one) => one.userAccountId === userAccountId);
    const { included, total } = splitInvoices(userAccountId, own);
    // An amount below one unit isn’t worth the provider’s fee, so it waits for the next month.
    if (included.every(isCredit) || (total > 0 && total < 1)) continue;
    const autoPayStatementId = world.nextId('autoPayStatement');
    const stripeInvoices = included.map((one) =>
      ledger.saveProgress(one.stripeInvoiceId, { autoPayStatementId }),
    );
    statementsOf(world).set(autoPayStatementId, {
      autoPayStatementId,
      linked,
      dravoVoucherId,
      userAccountId,
      stripeInvoices,
      invoiceTotal: toMinorUnits(total),
      paymentDue: earliestPaymentTime({ linked }, record),
      paid: -1,
      failed: -1,
      disputed: -1,
      resolved: -1,
    });
    for (const reader of recipientsOf({ world, club, userId: 0 }, [userAccountId])) {
      reader.notify('created', { contentType: 'AutoPayStatement' });
    }
  }
}

/**
 * Whether an invoice can be on a new statement, because it isn’t on an earlier one. A credit is free again if
 * everything else on its statement was paid in another way.
 */
function canJoinNewStatement(world: World, club: string, invoice: StoredInvoice): boolean {
  const statement = statementsOf(world).get(invoice.autoPayStatementId ?? 0);
  if (!statement) return true;
  const { included, excluded } = splitStatement(statement, { world, club });
  return isCredit(invoice) && [...included, ...excluded].every(isCredit);
}

/**
 * Whether a payment has to be taken now. It is tried once automatically. If the member has objected, it waits until
 * that is settled, and is then tried once more.
 */
const isReadyToCollect = (
  { paymentDue, paid, failed, disputed, resolved, stripeInvoices }: StoredStatement,
  now: number,
) =>
  paymentDue <= now &&
  paid <= 0 &&
  (failed <= 0 || resolved > failed) &&
  (disputed <= 0 || resolved > 0) &&
  stripeInvoices.length > 0;

/**
 * Takes a monthly payment. If the total is above the limit, some invoices are removed from the statement, and the rest
 * is still taken.
 */
function collectDueStatement(statement: StoredStatement, session: Session): void {
  const { included, total, excluded } = splitStatement(statement, session);
  const isOver = included.every(isCredit);
  const month = keepInvoicesOnStatement(isOver ? [] : included, statement, session);
  const ledger = ledgerOf(session.world)(session.club);
  const left = excluded.map(({ stripeInvoiceId }) => ledger.getInvoice(stripeInvoiceId));
  // If the monthly payments ended earlier, people have been reminded already.
  remindOfInvoices(
    left.filter((one) => one.awaitsMonthlyPayment || !one.overdueScanned),
    session,
  );
  if (isOver) return;

  const { paid } = tryToCollect(month, session);
  if (paid <= 0) {
    const failed = { goCardlessStatus: 'FAILED', overdueScanned: 1, awaitsMonthlyPayment: false } as const;
    for (const { stripeInvoiceId } of included) {
      ledger.saveProgress(stripeInvoiceId, failed);
    }
  }
  const [{ stripeInvoiceId } = {}] = included;
  const bill = { stripeInvoiceId, amount: Math.max(0, total), paidTimestamp: paid };
  notifyOfAutomaticPayment(statement.userAccountId, bill, session);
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
    const failed = { ...statement, failed: Date.now(), info: error.message };
    statementsOf(session.world).set(statement.autoPayStatementId, failed);
    return failed;
  }
}
