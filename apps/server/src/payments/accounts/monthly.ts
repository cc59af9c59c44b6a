import { outstandingOf } from '@common/auto-pay-outstanding';
import { isCredit } from '@common/invoices';
import { fromMinor, inMinor } from '@common/money';
import { DateTime } from 'luxon';
import { aside } from '../../aside';
import { Refusal, Session } from '../../handlers';
import { readersOf } from '../../letters';
import type { World } from '../../world';
import { isOpen, type KeptInvoice, knownLedgers, type Ledger, ledgerOf } from '../invoices/ledger';
import { tellTaken } from '../invoices/telling';
import { collectStatement } from './collecting';
import { type MonthlyPayment, monthlyPayment } from './monthly-payment';
import { isLeft, type KeptStatement, statementsOf, upToDate } from './statements';

/** Members have until the fifth to look at what is taken of them. */
const REVIEWED = { days: 4, hours: 9 };

/** Draws up what members owe on the first of the month, and takes it once they had time to object. */
export function collectMonthly(world: World, since: number, now: number): void {
  for (const [club, ledger] of knownLedgers(world))
    aside(() => {
      const payment = monthlyPayment(world, club);
      if (!payment) return;
      const month = DateTime.fromMillis(now, { zone: world.clubs.get(club)?.timezone }).startOf('month');
      if (month.toMillis() > since) drawUp(world, club, ledger, month, payment);
      for (const statement of statementsOf(world).values()) {
        if (statement.dravoVoucherId !== world.clubs.get(club)?.dravoVoucherId) continue;
        if (isReady(statement, now)) take(statement, new Session(world, statement.userAccountId, club));
      }
    });
}

function drawUp(
  world: World,
  club: string,
  ledger: Ledger,
  month: DateTime,
  { limitOf, takes }: MonthlyPayment,
): void {
  const { dravoVoucherId = 0 } = world.clubs.get(club) ?? {};
  const linked = month.toMillis();
  const isOwed = (one: KeptInvoice) =>
    isOpen(one) && isFree(world, club, one) && one.paymentDueTimestamp < linked && takes(one);
  const owed = ledger.live(isOwed);
  for (const userAccountId of new Set(owed.map((one) => one.userAccountId))) {
    const own = owed.filter((one) => one.userAccountId === userAccountId);
    const { stripeInvoices: lines, total } = outstandingOf(own, limitOf(userAccountId)).currentOutstanding;
    // Less than one unit isn't worth its fee, and waits for the next month.
    if (lines.every(isCredit) || (total > 0 && total < 1)) continue;
    const autoPayStatementId = world.nextId('autoPayStatement');
    const stripeInvoices = lines.map((one) => ledger.note(one.stripeInvoiceId, { autoPayStatementId }));
    statementsOf(world).set(autoPayStatementId, {
      autoPayStatementId,
      linked,
      dravoVoucherId,
      userAccountId,
      stripeInvoices,
      invoiceTotal: inMinor(total),
      paymentDue: month.plus(REVIEWED).toMillis(),
      paid: -1,
      failed: -1,
      disputed: -1,
      resolved: -1,
    });
    for (const reader of readersOf({ world, club, userId: 0 }, [userAccountId])) {
      reader.notify('created', { contentType: 'AutoPayStatement' });
    }
  }
}

/**
 * Whether no earlier month takes it any more: that one is paid, and this was taken back since; or it is a credit, and all
 * that it was to make less was paid in another way.
 */
function isFree(world: World, club: string, invoice: KeptInvoice): boolean {
  const statement = statementsOf(world).get(invoice.autoPayStatementId ?? 0);
  if (!statement || statement.paid > 0) return true;
  const { stripeInvoices } = upToDate(statement, { world, club });
  return isCredit(invoice) && !stripeInvoices.some((line) => isLeft(line) && !isCredit(line));
}

/** It is tried once by itself. What a member objects to waits until that is settled, and is then tried once more. */
const isReady = (
  { paymentDue, paid, failed, disputed, resolved, stripeInvoices }: KeptStatement,
  now: number,
) =>
  paymentDue <= now &&
  paid <= 0 &&
  (failed <= 0 || resolved > failed) &&
  (disputed <= 0 || resolved > 0) &&
  stripeInvoices.length > 0;

function take(statement: KeptStatement, session: Session): void {
  const { world, club } = session;
  const { stripeInvoices, invoiceTotal } = upToDate(statement, session);
  const left = stripeInvoices.filter(isLeft);
  if (left.every(isCredit)) {
    // They are for another month.
    const own = left.filter((line) => line.autoPayStatementId === statement.autoPayStatementId);
    for (const { stripeInvoiceId } of own)
      ledgerOf(world)(club).note(stripeInvoiceId, { autoPayStatementId: 0 });
    return;
  }
  const { paid } = tried(statement, session);
  if (paid <= 0) {
    const failed = { goCardlessStatus: 'FAILED', overdueScanned: 1 } as const;
    for (const line of left) ledgerOf(world)(club).note(line.stripeInvoiceId, failed);
  }
  const [{ stripeInvoiceId } = {}] = left;
  const bill = { stripeInvoiceId, amount: fromMinor(invoiceTotal), paidTimestamp: paid };
  tellTaken(statement.userAccountId, bill, session);
}

/** Whoever has no card any more hears of it like those whose bank refuses. */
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
