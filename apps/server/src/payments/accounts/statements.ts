import { amountToTotal } from '@common/auto-pay-outstanding';
import { isCredit, isForCancelledEvent, isOpenInvoice } from '@common/invoices';
import { sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import { daysFromToday } from '../../demo/tools';
import type { Session } from '../../handlers';
import { areaState, type StoredClub, type World } from '../../world';
import { ledgerOf, loadedLedgers, type StoredInvoice } from '../invoices/ledger';
import { visibleInvoicesFor } from '../invoices/rights';
import { currentSeasonIdOf } from '../products/seasons';
import { monthlyPaymentRules, type MonthlySplit } from './monthly-payment';

type ClubContext = Pick<Session, 'world' | 'club'>;

/** A statement with the invoices as the server stores them. */
export type StoredStatement = Omit<AutoPayStatement, 'stripeInvoices'> & { stripeInvoices: StoredInvoice[] };

/** A statement with only the invoices that the signed-in person may see. */
export const visibleStatement = (session: Session, statement: StoredStatement): AutoPayStatement => ({
  ...statement,
  stripeInvoices: visibleInvoicesFor(session)(statement.stripeInvoices),
});

/** The demo’s monthly payments are taken four days after the month began. */
const DEMO_REVIEW_MS = 4 * DAY_MS;

/** All monthly statements by their id. In the demo, Noor has objected to an invoice on hers. */
export const statementsOf = areaState((world) => {
  const disputed = createDisputedDemoStatement(
    world,
    'saltmarsh',
    world.personNamed('Noor Haddad').userAccountId,
  );
  const monthly = world.demoClubs().filter(({ autoPayLimit }) => autoPayLimit);
  const all = [disputed, ...monthly.flatMap((club) => createDemoStatements(world, club))];
  // The demo’s past invoices are no news for anybody.
  for (const ledger of loadedLedgers(world).values()) {
    ledger.takeChangedUserIds();
  }
  return new Map(all.map((statement) => [statement.autoPayStatementId, statement]));
});

/**
 * What the payment of this statement would take now. Since it was created, people may have paid, changed or agreed to
 * something.
 */
export function splitStatement(statement: StoredStatement, { world, club }: ClubContext): MonthlySplit {
  const left = currentInvoicesOf(statement, { world, club }).filter(isStillPayable);
  const monthly = monthlyPaymentRules(world, club);
  return monthly?.splitInvoices(statement.userAccountId, left) ?? { included: [], total: 0, excluded: left };
}

/**
 * Removes all other invoices from a statement. They are due by hand or wait for the next statement, unless they were
 * paid.
 */
export function keepInvoicesOnStatement(
  stays: StoredInvoice[],
  statement: StoredStatement,
  session: ClubContext,
): StoredStatement {
  const { world, club } = session;
  const lines = currentInvoicesOf(statement, session);
  const isStaying = ({ stripeInvoiceId: id }: StoredInvoice) =>
    stays.some((one) => one.stripeInvoiceId === id);
  const leaving = lines.filter((line) => !isStaying(line) && !isDeletedInvoice(line));
  for (const { stripeInvoiceId } of leaving) {
    ledgerOf(world)(club).removeFromStatement(stripeInvoiceId);
  }
  // Deleted invoices stay on the statement, so that people see what the club no longer asks for.
  const stripeInvoices = stays.length ? [...stays, ...lines.filter(isDeletedInvoice)] : [];
  const kept = { ...statement, stripeInvoices };
  statementsOf(world).set(statement.autoPayStatementId, kept);
  return kept;
}

/**
 * Removes invoices from their statements, because they are now due later or belong to somebody else. A later statement
 * can take them.
 */
export function removeFromStatements(invoices: readonly StoredInvoice[], session: ClubContext): void {
  const { world, club } = session;
  const ids = new Set(
    invoices.flatMap((one) => ((one.autoPayStatementId ?? 0) > 0 ? one.stripeInvoiceId : [])),
  );
  if (!ids.size) return;
  const isLeaving = ({ stripeInvoiceId }: StoredInvoice) => ids.has(stripeInvoiceId);
  for (const statement of statementsOf(world).values()) {
    const { paid, dravoVoucherId, stripeInvoices } = statement;
    const isOurs = paid <= 0 && dravoVoucherId === world.clubs.get(club)?.dravoVoucherId;
    if (!isOurs || !stripeInvoices.some(isLeaving)) continue;
    keepInvoicesOnStatement(
      stripeInvoices.filter((one) => !isLeaving(one)),
      statement,
      session,
    );
  }
}

/** The statement after all changes that were made to its invoices. */
export function withCurrentInvoices(statement: StoredStatement, session: ClubContext): StoredStatement {
  if (statement.paid > 0) return statement;

  const lines = currentInvoicesOf(statement, session);
  const { included, total, excluded } = splitStatement(statement, session);
  const isDebated = statement.disputed > 0 && statement.resolved <= 0;
  const isOver = statement.failed > 0 || !monthlyPaymentRules(session.world, session.club);
  // If somebody has to settle the statement by hand, show all of it, also what is above the limit.
  const isWhole = isDebated || (isOver && included.every(isCredit));
  const isShown = ({ stripeInvoiceId }: StoredInvoice) =>
    isWhole || !excluded.some((one) => one.stripeInvoiceId === stripeInvoiceId);
  const sum = isWhole ? sumAmounts(lines.filter(isStillPayable).map(amountToTotal)) : total;
  // If the credits are higher than the invoices, nothing is taken.
  return {
    ...statement,
    stripeInvoices: lines.filter(isShown),
    invoiceTotal: Math.max(0, toMinorUnits(sum)),
  };
}

/** The statement’s invoices as they are now. */
function currentInvoicesOf(
  { stripeInvoices }: StoredStatement,
  { world, club }: ClubContext,
): StoredStatement['stripeInvoices'] {
  const ledger = ledgerOf(world)(club);
  return stripeInvoices.map((known) => {
    const invoice = ledger.findInvoiceOrDeleted(known.stripeInvoiceId) ?? known;
    return { ...invoice, deleted: invoice.deletedTimestamp ?? -1 };
  });
}

/**
 * Whether an invoice is still to be paid: it isn’t paid, deleted or on its way from the bank, and its event isn’t
 * cancelled.
 */
export const isStillPayable = (invoice: StoredInvoice): boolean =>
  isOpenInvoice(invoice) && !isDeletedInvoice(invoice) && !isForCancelledEvent(invoice);

const isDeletedInvoice = ({ deletedTimestamp = -1 }: StoredInvoice) => deletedTimestamp > 0;

/**
 * The demo’s past statements: what members paid online, by month, and what couldn’t be taken from members who are late.
 */
function createDemoStatements(
  world: World,
  { club, dravoVoucherId, autoPayLimit = 0 }: StoredClub,
): StoredStatement[] {
  const months = new Map<string, StoredInvoice[]>();
  const ledger = ledgerOf(world)(club);
  for (const invoice of ledger.findInvoices()) {
    const { userAccountId, paidTimestamp, paymentType, goCardlessStatus, paymentDueTimestamp, amount } =
      invoice;
    if (amount > autoPayLimit) continue;
    const isLate = paidTimestamp === -1 && !goCardlessStatus && paymentDueTimestamp < Date.now();
    if (!isLate && (paymentType !== 'STRIPE' || paidTimestamp < daysFromToday(-95))) continue;
    const key = `${userAccountId} ${isLate ? -1 : startOfMonth(paidTimestamp - DEMO_REVIEW_MS)}`;
    months.set(key, [...(months.get(key) ?? []), invoice]);
  }
  return [...months].map(([key, found]) => {
    const [userAccountId = 0, month = 0] = key.split(' ').map(Number);
    const autoPayStatementId = world.nextId('autoPayStatement');
    const hasFailed = month === -1;
    // The failed payment must not lie in the future.
    const linked = hasFailed ? startOfMonth(Date.now() - DEMO_REVIEW_MS) : month;
    const taken = linked + DEMO_REVIEW_MS;
    const mark = { autoPayStatementId, ...(hasFailed && { goCardlessStatus: 'FAILED' }) };
    const stripeInvoices = found.map(({ stripeInvoiceId }) => ledger.saveProgress(stripeInvoiceId, mark));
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

function startOfMonth(time: number): number {
  const month = new Date(time);
  month.setDate(1);
  return month.setHours(0, 0, 0, 0);
}

function createDisputedDemoStatement(world: World, club: string, userAccountId: number): StoredStatement {
  const asked = [
    createDemoInvoice(world, club, userAccountId, ProductType.Merchandise, 'Club Hoodie Fixed', 32),
    createDemoInvoice(world, club, userAccountId, ProductType.Membership, 'Adult membership', 18.5),
  ];
  const autoPayStatementId = world.nextId('autoPayStatement');
  const invoices = ledgerOf(world)(club).addInvoices(
    asked.map((one) => ({ ...one, autoPayStatementId })),
    { monthly: true },
  );
  const message = 'I only have one hoodie, and it was a present. Could you have a look?';
  return {
    autoPayStatementId,
    linked: startOfMonth(Date.now()),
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

function createDemoInvoice(
  world: World,
  club: string,
  userAccountId: number,
  stripeProductTypeId: number,
  title: string,
  cost: number,
): StoredInvoice {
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
    clubSeasonId: currentSeasonIdOf(club),
    invoiceProducts: [product],
    stripeInvoiceItems: [{ userAccountId, stripeInvoiceProduct: product }],
  };
}
