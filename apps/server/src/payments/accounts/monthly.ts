import { isCredit, isOpenInvoice } from '@common/invoices';
import { toMinorUnits } from '@common/money';
import { DateTime } from 'luxon';
import { runInBackground } from '../../background';
import { Refusal, Session } from '../../handlers';
import { recipientsOf } from '../../letters';
import type { StoredClub, World } from '../../world';
import { type KeptInvoice, knownLedgers, type Ledger, ledgerOf } from '../invoices/ledger';
import { remindOf } from '../invoices/overdue';
import { tellTaken } from '../invoices/telling';
import { collectStatement } from './collecting';
import { monthlyMark, type MonthlyPayment, monthlyPayment } from './monthly-payment';
import { keepOnly, type KeptStatement, partsOf, statementsOf } from './statements';

/**
 * Statements are created at 10:00 UTC on the first of the month, when it is the first nearly everywhere. Since it is
 * the same moment for all clubs, no club gets two if it changes its time zone.
 */
const BEGINS = { hours: 10 };

/** How long members can check a statement: until the morning of the fifth. */
const REVIEWED = { days: 4, hours: 9 };

/** When the payment of a statement is taken, in the club’s time zone. */
export const takenFrom = (
  { linked }: Pick<KeptStatement, 'linked'>,
  { timezone }: Pick<StoredClub, 'timezone'>,
) => DateTime.fromMillis(linked, { zone: timezone }).plus(REVIEWED).toMillis();

/**
 * Creates the monthly statements on the first of the month, and takes the payments after members have had time to
 * object.
 */
export function collectMonthly(world: World, since: number, now: number): void {
  const month = DateTime.fromMillis(now, { zone: 'utc' }).startOf('month');
  const begins = month.plus(BEGINS).toMillis();
  for (const [club, ledger] of knownLedgers(world)) {
    runInBackground(() => {
      const record = world.clubs.get(club);
      if (!record || !monthlyMark(world, record)) return;
      const payment = monthlyPayment(world, club);
      if (payment && begins > since && begins <= now) {
        drawUp(world, record, ledger, month, payment);
      }
      // This also runs if the club has ended its monthly payments. The remaining invoices then have to be paid by hand.
      for (const statement of statementsOf(world).values()) {
        if (statement.dravoVoucherId !== record.dravoVoucherId) continue;
        if (isReady(statement, now)) {
          take(statement, new Session(world, statement.userAccountId, club));
        }
      }
    });
  }
}

function drawUp(
  world: World,
  record: StoredClub,
  ledger: Ledger,
  month: DateTime,
  { partOf, takes }: MonthlyPayment,
): void {
  const { club, dravoVoucherId } = record;
  const linked = month.setZone(record.timezone, { keepLocalTime: true }).toMillis();
  const isDue = (one: KeptInvoice) =>
    isOpenInvoice(one) && isFree(world, club, one) && one.paymentDueTimestamp < linked && takes(one);
  const owed = ledger.live(isDue);
  for (const userAccountId of new Set(owed.map((one) => one.userAccountId))) {
    const own = owed.filter((one) => one.userAccountId === userAccountId);
    const { taken, total } = partOf(userAccountId, own);
    // An amount below one unit isn’t worth the provider’s fee, so it waits for the next month.
    if (taken.every(isCredit) || (total > 0 && total < 1)) continue;
    const autoPayStatementId = world.nextId('autoPayStatement');
    const stripeInvoices = taken.map((one) => ledger.note(one.stripeInvoiceId, { autoPayStatementId }));
    statementsOf(world).set(autoPayStatementId, {
      autoPayStatementId,
      linked,
      dravoVoucherId,
      userAccountId,
      stripeInvoices,
      invoiceTotal: toMinorUnits(total),
      paymentDue: takenFrom({ linked }, record),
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
function isFree(world: World, club: string, invoice: KeptInvoice): boolean {
  const statement = statementsOf(world).get(invoice.autoPayStatementId ?? 0);
  if (!statement) return true;
  const { taken, tooMuch } = partsOf(statement, { world, club });
  return isCredit(invoice) && [...taken, ...tooMuch].every(isCredit);
}

/**
 * Whether a payment has to be taken now. It is tried once automatically. If the member has objected, it waits until
 * that is settled, and is then tried once more.
 */
const isReady = (
  { paymentDue, paid, failed, disputed, resolved, stripeInvoices }: KeptStatement,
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
function take(statement: KeptStatement, session: Session): void {
  const { taken, total, tooMuch } = partsOf(statement, session);
  const isOver = taken.every(isCredit);
  const month = keepOnly(isOver ? [] : taken, statement, session);
  const ledger = ledgerOf(session.world)(session.club);
  const left = tooMuch.map(({ stripeInvoiceId }) => ledger.find(stripeInvoiceId));
  // If the monthly payments ended earlier, people have been reminded already.
  remindOf(
    left.filter((one) => one.awaitsMonth || !one.overdueScanned),
    session,
  );
  if (isOver) return;

  const { paid } = tried(month, session);
  if (paid <= 0) {
    const failed = { goCardlessStatus: 'FAILED', overdueScanned: 1, awaitsMonth: false } as const;
    for (const { stripeInvoiceId } of taken) {
      ledger.note(stripeInvoiceId, failed);
    }
  }
  const [{ stripeInvoiceId } = {}] = taken;
  const bill = { stripeInvoiceId, amount: Math.max(0, total), paidTimestamp: paid };
  tellTaken(statement.userAccountId, bill, session);
}

/**
 * Tries to take the payment. If it is refused, for example because there is no card any more, the statement is marked
 * as failed.
 */
function tried(statement: KeptStatement, session: Session): KeptStatement {
  try {
    return collectStatement(statement, session);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const failed = { ...statement, failed: Date.now(), info: error.message };
    statementsOf(session.world).set(statement.autoPayStatementId, failed);
    return failed;
  }
}
