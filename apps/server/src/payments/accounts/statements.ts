import { amountToTotal } from '@common/auto-pay-outstanding';
import { isCredit, isForCancelledEvent, isOpenInvoice } from '@common/invoices';
import { sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import { daysFromToday } from '../../demo/tools';
import type { Session } from '../../handlers';
import { areaState, type StoredClub, type World } from '../../world';
import { type KeptInvoice, knownLedgers, ledgerOf } from '../invoices/ledger';
import { billsFor } from '../invoices/rights';
import { seasonId } from '../products/seasons';
import { monthlyPayment, type MonthsPart } from './monthly-payment';

type Where = Pick<Session, 'world' | 'club'>;

/** A statement with the invoices as the server stores them. */
export type KeptStatement = Omit<AutoPayStatement, 'stripeInvoices'> & { stripeInvoices: KeptInvoice[] };

/** A statement with only the invoices that the signed-in person may see. */
export const statementFor = (session: Session, statement: KeptStatement): AutoPayStatement => ({
  ...statement,
  stripeInvoices: billsFor(session)(statement.stripeInvoices),
});

/** The demo’s monthly payments are taken four days after the month began. */
const TAKEN_AFTER = 4 * DAY_MS;

/** All monthly statements by their id. In the demo, Noor has objected to an invoice on hers. */
export const statementsOf = areaState((world) => {
  const disputed = demoStatement(world, 'saltmarsh', world.personNamed('Noor Haddad').userAccountId);
  const monthly = world.demoClubs().filter(({ autoPayLimit }) => autoPayLimit);
  const all = [disputed, ...monthly.flatMap((club) => monthlyStatements(world, club))];
  // The demo’s past invoices are no news for anybody.
  for (const ledger of knownLedgers(world).values()) {
    ledger.news();
  }
  return new Map(all.map((statement) => [statement.autoPayStatementId, statement]));
});

/**
 * What the payment of this statement would take now. Since it was created, people may have paid, changed or agreed to
 * something.
 */
export function partsOf(statement: KeptStatement, { world, club }: Where): MonthsPart {
  const left = linesOf(statement, { world, club }).filter(isLeft);
  const monthly = monthlyPayment(world, club);
  return monthly?.partOf(statement.userAccountId, left) ?? { taken: [], total: 0, tooMuch: left };
}

/**
 * Removes all other invoices from a statement. They are due by hand or wait for the next statement, unless they were
 * paid.
 */
export function keepOnly(stays: KeptInvoice[], statement: KeptStatement, session: Where): KeptStatement {
  const { world, club } = session;
  const lines = linesOf(statement, session);
  const isStaying = ({ stripeInvoiceId: id }: KeptInvoice) => stays.some((one) => one.stripeInvoiceId === id);
  const leaving = lines.filter((line) => !isStaying(line) && !isGone(line));
  for (const { stripeInvoiceId } of leaving) {
    ledgerOf(world)(club).relist(stripeInvoiceId);
  }
  // Deleted invoices stay on the statement, so that people see what the club no longer asks for.
  const stripeInvoices = stays.length ? [...stays, ...lines.filter(isGone)] : [];
  const kept = { ...statement, stripeInvoices };
  statementsOf(world).set(statement.autoPayStatementId, kept);
  return kept;
}

/**
 * Removes invoices from their statements, because they are now due later or belong to somebody else. A later statement
 * can take them.
 */
export function leaveMonths(invoices: readonly KeptInvoice[], session: Where): void {
  const { world, club } = session;
  const ids = new Set(
    invoices.flatMap((one) => ((one.autoPayStatementId ?? 0) > 0 ? one.stripeInvoiceId : [])),
  );
  if (!ids.size) return;
  const isLeaving = ({ stripeInvoiceId }: KeptInvoice) => ids.has(stripeInvoiceId);
  for (const statement of statementsOf(world).values()) {
    const { paid, dravoVoucherId, stripeInvoices } = statement;
    const isOurs = paid <= 0 && dravoVoucherId === world.clubs.get(club)?.dravoVoucherId;
    if (!isOurs || !stripeInvoices.some(isLeaving)) continue;
    keepOnly(
      stripeInvoices.filter((one) => !isLeaving(one)),
      statement,
      session,
    );
  }
}

/** The statement after all changes that were made to its invoices. */
export function upToDate(statement: KeptStatement, session: Where): KeptStatement {
  if (statement.paid > 0) return statement;

  const lines = linesOf(statement, session);
  const { taken, total, tooMuch } = partsOf(statement, session);
  const isDebated = statement.disputed > 0 && statement.resolved <= 0;
  const isOver = statement.failed > 0 || !monthlyPayment(session.world, session.club);
  // If somebody has to settle the statement by hand, show all of it, also what is above the limit.
  const isWhole = isDebated || (isOver && taken.every(isCredit));
  const isShown = ({ stripeInvoiceId }: KeptInvoice) =>
    isWhole || !tooMuch.some((one) => one.stripeInvoiceId === stripeInvoiceId);
  const sum = isWhole ? sumAmounts(lines.filter(isLeft).map(amountToTotal)) : total;
  // If the credits are higher than the invoices, nothing is taken.
  return {
    ...statement,
    stripeInvoices: lines.filter(isShown),
    invoiceTotal: Math.max(0, toMinorUnits(sum)),
  };
}

/** The statement’s invoices as they are now. */
function linesOf({ stripeInvoices }: KeptStatement, { world, club }: Where): KeptStatement['stripeInvoices'] {
  const ledger = ledgerOf(world)(club);
  return stripeInvoices.map((known) => {
    const invoice = ledger.latest(known.stripeInvoiceId) ?? known;
    return { ...invoice, deleted: invoice.deletedTimestamp ?? -1 };
  });
}

/**
 * Whether an invoice is still to be paid: it isn’t paid, deleted or on its way from the bank, and its event isn’t
 * cancelled.
 */
export const isLeft = (invoice: KeptInvoice): boolean =>
  isOpenInvoice(invoice) && !isGone(invoice) && !isForCancelledEvent(invoice);

const isGone = ({ deletedTimestamp = -1 }: KeptInvoice) => deletedTimestamp > 0;

/**
 * The demo’s past statements: what members paid online, by month, and what couldn’t be taken from members who are late.
 */
function monthlyStatements(
  world: World,
  { club, dravoVoucherId, autoPayLimit = 0 }: StoredClub,
): KeptStatement[] {
  const months = new Map<string, KeptInvoice[]>();
  const ledger = ledgerOf(world)(club);
  for (const invoice of ledger.live()) {
    const { userAccountId, paidTimestamp, paymentType, goCardlessStatus, paymentDueTimestamp, amount } =
      invoice;
    if (amount > autoPayLimit) continue;
    const isLate = paidTimestamp === -1 && !goCardlessStatus && paymentDueTimestamp < Date.now();
    if (!isLate && (paymentType !== 'STRIPE' || paidTimestamp < daysFromToday(-95))) continue;
    const key = `${userAccountId} ${isLate ? -1 : monthOf(paidTimestamp - TAKEN_AFTER)}`;
    months.set(key, [...(months.get(key) ?? []), invoice]);
  }
  return [...months].map(([key, found]) => {
    const [userAccountId = 0, month = 0] = key.split(' ').map(Number);
    const autoPayStatementId = world.nextId('autoPayStatement');
    const hasFailed = month === -1;
    // The failed payment must not lie in the future.
    const linked = hasFailed ? monthOf(Date.now() - TAKEN_AFTER) : month;
    const taken = linked + TAKEN_AFTER;
    const mark = { autoPayStatementId, ...(hasFailed && { goCardlessStatus: 'FAILED' }) };
    const stripeInvoices = found.map(({ stripeInvoiceId }) => ledger.note(stripeInvoiceId, mark));
    const isDisputed = hasFailed && userAccountId % 2 === 1;
    return {
      autoPayStatementId,
      linked,
      dravoVoucherId,
      userAccountId,
      paymentDue: taken,
      invoiceTotal: stripeInvoices.reduce((total, { amount }) => total + Math.round(amount * 100), 0),
      paid: hasFailed ? -1 : taken,
      failed: hasFailed ? taken : -1,
      resolved: -1,
      ...(hasFailed && { info: 'Your card has no funds.' }),
      ...(isDisputed
        ? {
            disputed: daysFromToday(-2, 18),
            disputeData: {
              message: 'We were away that weekend, and told the coach.',
              stripeInvoiceIds: stripeInvoices.slice(0, 1).map(({ stripeInvoiceId }) => stripeInvoiceId),
            },
          }
        : { disputed: -1 }),
      stripeInvoices,
    };
  });
}

function monthOf(time: number): number {
  const month = new Date(time);
  month.setDate(1);
  return month.setHours(0, 0, 0, 0);
}

function demoStatement(world: World, club: string, userAccountId: number): KeptStatement {
  const asked = [
    invoice(world, club, userAccountId, ProductType.Merchandise, 'Club Hoodie Fixed', 32),
    invoice(world, club, userAccountId, ProductType.Membership, 'Adult membership', 18.5),
  ];
  const autoPayStatementId = world.nextId('autoPayStatement');
  const invoices = ledgerOf(world)(club).add(
    asked.map((one) => ({ ...one, autoPayStatementId })),
    { monthly: true },
  );
  const message = 'I only have one hoodie, and it was a present. Could you have a look?';
  return {
    autoPayStatementId,
    linked: monthOf(Date.now()),
    dravoVoucherId: world.clubs.get(club)?.dravoVoucherId ?? 0,
    userAccountId,
    invoiceTotal: 5050,
    paymentDue: daysFromToday(6, 9),
    paid: -1,
    failed: -1,
    resolved: -1,
    disputed: daysFromToday(-7, 19),
    disputeData: { message, stripeInvoiceIds: invoices.slice(0, 1).map((line) => line.stripeInvoiceId) },
    stripeInvoices: invoices,
  };
}

function invoice(
  world: World,
  club: string,
  userAccountId: number,
  stripeProductTypeId: number,
  title: string,
  cost: number,
): KeptInvoice {
  const time = daysFromToday(-20, 10);
  const product = { stripeInvoiceProductId: 1, stripeProductId: 1, stripeProductTypeId, title, cost };
  const stripeInvoiceId = world.nextId('stripeInvoice');
  return {
    unseen: true,
    stripeInvoiceId,
    reference: `S${stripeInvoiceId}`,
    userAccountId,
    description: title,
    amount: cost,
    currency: world.clubs.get(club)?.currency ?? 'gbp',
    paymentType: null,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    paymentDueTimestamp: time,
    createdTimestamp: time,
    editedTimestamp: time,
    eventFixtureId: 0,
    clubSeasonId: seasonId(club),
    invoiceProducts: [product],
    stripeInvoiceItems: [{ userAccountId, stripeInvoiceProduct: product }],
  };
}
