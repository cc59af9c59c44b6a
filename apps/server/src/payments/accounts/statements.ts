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
  const noorsId = world.personNamed('Noor Haddad').userAccountId;
  const disputedStatement = createDisputedDemoStatement(world, 'saltmarsh', noorsId);
  const clubsWithMonthlyPayments = world.demoClubs().filter(({ autoPayLimit }) => autoPayLimit);
  const otherStatements = clubsWithMonthlyPayments.flatMap((club) => createDemoStatements(world, club));
  // The demo’s past invoices shouldn’t be reported to anybody as new.
  for (const ledger of loadedLedgers(world).values()) {
    ledger.takeChangedUserIds();
  }
  const statements = [disputedStatement, ...otherStatements];
  return new Map(statements.map((statement) => [statement.autoPayStatementId, statement]));
});

/**
 * What the payment of this statement would take now. Since the statement was created, people may have paid invoices, or
 * agreed to another limit.
 */
export function splitStatement(statement: StoredStatement, { world, club }: ClubContext): MonthlySplit {
  const payableInvoices = currentInvoicesOf(statement, { world, club }).filter(isStillPayable);
  const rules = monthlyPaymentRules(world, club);
  if (!rules) return { included: [], total: 0, excluded: payableInvoices };

  return rules.splitInvoices(statement.userAccountId, payableInvoices);
}

/**
 * Removes all invoices from a statement except these. If a removed invoice isn’t paid yet, the member has to pay it by
 * hand, or the next statement takes it.
 */
export function keepInvoicesOnStatement(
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
  // Deleted invoices stay on the statement, so that people see what the club no longer asks for.
  const deletedInvoices = currentInvoices.filter(isDeletedInvoice);
  const stripeInvoices = invoicesToKeep.length ? [...invoicesToKeep, ...deletedInvoices] : [];
  const changedStatement = { ...statement, stripeInvoices };
  statementsOf(world).set(statement.autoPayStatementId, changedStatement);
  return changedStatement;
}

/**
 * Removes invoices from their statements, because they are now due later or belong to somebody else. A later statement
 * can take them.
 */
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
      keepInvoicesOnStatement(remainingInvoices, statement, session);
    }
  }
}

/** Returns an unpaid statement with its invoices and total as they are now. */
export function withCurrentInvoices(statement: StoredStatement, session: ClubContext): StoredStatement {
  if (statement.paid > 0) return statement;

  const invoices = currentInvoicesOf(statement, session);
  const { included, total, excluded } = splitStatement(statement, session);
  const isDisputeOpen = statement.disputed > 0 && statement.resolved <= 0;
  const hasEnded = statement.failed > 0 || !monthlyPaymentRules(session.world, session.club);
  const isPaidByHand = hasEnded && included.every(isCredit);
  // If somebody has to settle the statement by hand, show all of it, also what is above the limit.
  if (isDisputeOpen || isPaidByHand) {
    const payableTotal = sumAmounts(invoices.filter(isStillPayable).map(amountToTotal));
    return { ...statement, stripeInvoices: invoices, invoiceTotal: toStatementTotal(payableTotal) };
  }

  const excludedIds = new Set(excluded.map(({ stripeInvoiceId }) => stripeInvoiceId));
  const shownInvoices = invoices.filter(({ stripeInvoiceId }) => !excludedIds.has(stripeInvoiceId));
  return { ...statement, stripeInvoices: shownInvoices, invoiceTotal: toStatementTotal(total) };
}

/** Converts an amount to pence or cents. If the credits are higher than the invoices, nothing is taken. */
const toStatementTotal = (amount: number): number => Math.max(0, toMinorUnits(amount));

/** The statement’s invoices as they are now. */
function currentInvoicesOf({ stripeInvoices }: StoredStatement, { world, club }: ClubContext) {
  const ledger = ledgerOf(world)(club);
  return stripeInvoices.map((invoiceOnStatement) => {
    const invoice = ledger.findInvoiceOrDeleted(invoiceOnStatement.stripeInvoiceId) ?? invoiceOnStatement;
    return { ...invoice, deleted: invoice.deletedTimestamp ?? -1 };
  });
}

/**
 * Whether an invoice is still to be paid: it isn’t paid, deleted or on its way from the bank, and its event isn’t
 * cancelled.
 */
const isStillPayable = (invoice: StoredInvoice): boolean =>
  isOpenInvoice(invoice) && !isDeletedInvoice(invoice) && !isForCancelledEvent(invoice);

const isDeletedInvoice = ({ deletedTimestamp = -1 }: StoredInvoice) => deletedTimestamp > 0;

interface DemoStatementContent {
  clubRecord: StoredClub;
  userAccountId: number;
  invoices: StoredInvoice[];
}

/** Stands for the month of invoices whose payment has failed. */
const FAILED_MONTH = -1;

/**
 * Creates the demo’s past statements: what members paid online, by month, and what couldn’t be taken from members who
 * are late.
 */
function createDemoStatements(world: World, clubRecord: StoredClub): StoredStatement[] {
  const invoicesByMemberAndMonth = new Map<string, StoredInvoice[]>();
  for (const invoice of ledgerOf(world)(clubRecord.club).findInvoices()) {
    const month = demoMonthOf(invoice, clubRecord);
    if (month === undefined) continue;

    const key = `${invoice.userAccountId} ${month}`;
    const earlierInvoices = invoicesByMemberAndMonth.get(key) ?? [];
    invoicesByMemberAndMonth.set(key, [...earlierInvoices, invoice]);
  }

  return [...invoicesByMemberAndMonth].map(([key, invoices]) => {
    const [userAccountId = 0, month = 0] = key.split(' ').map(Number);
    const content = { clubRecord, userAccountId, invoices };
    return month === FAILED_MONTH
      ? createFailedDemoStatement(world, content)
      : createPaidDemoStatement(world, content, month);
  });
}

/**
 * The month of the statement for an invoice that was paid online, or `FAILED_MONTH` if it is late. Returns undefined if
 * the invoice belongs on no statement.
 */
function demoMonthOf(invoice: StoredInvoice, { autoPayLimit = 0 }: StoredClub): number | undefined {
  const { paidTimestamp, paymentType, goCardlessStatus, paymentDueTimestamp, amount } = invoice;
  if (amount > autoPayLimit) return undefined;

  const isLate = paidTimestamp === -1 && !goCardlessStatus && paymentDueTimestamp < Date.now();
  if (isLate) return FAILED_MONTH;

  const wasPaidOnline = paymentType === 'STRIPE' && paidTimestamp >= daysFromToday(-95);
  return wasPaidOnline ? startOfMonth(paidTimestamp - DEMO_REVIEW_MS) : undefined;
}

function createPaidDemoStatement(
  world: World,
  content: DemoStatementContent,
  month: number,
): StoredStatement {
  const statement = createDemoStatement(world, content, month);
  return { ...statement, paid: statement.paymentDue };
}

/** Creates a statement whose payment has failed. Every second member has also objected to it. */
function createFailedDemoStatement(world: World, content: DemoStatementContent): StoredStatement {
  // The failed payment must not lie in the future.
  const month = startOfMonth(Date.now() - DEMO_REVIEW_MS);
  const statement = createDemoStatement(world, content, month, { goCardlessStatus: 'FAILED' });
  const failedStatement = { ...statement, failed: statement.paymentDue, info: 'Your card has no funds.' };
  const isDisputed = content.userAccountId % 2 === 1;
  if (!isDisputed) return failedStatement;

  const [disputedInvoice] = statement.stripeInvoices;
  const disputeData = {
    message: 'We were away that weekend, and told the coach.',
    stripeInvoiceIds: disputedInvoice ? [disputedInvoice.stripeInvoiceId] : [],
  };
  return { ...failedStatement, disputed: daysFromToday(-2, 18), disputeData };
}

/** Creates a statement that is neither paid nor failed, and puts its id on the invoices. */
function createDemoStatement(
  world: World,
  { clubRecord, userAccountId, invoices }: DemoStatementContent,
  month: number,
  progress: { goCardlessStatus?: string } = {},
): StoredStatement {
  const ledger = ledgerOf(world)(clubRecord.club);
  const autoPayStatementId = world.nextId('autoPayStatement');
  const stripeInvoices = invoices.map(({ stripeInvoiceId }) =>
    ledger.saveProgress(stripeInvoiceId, { ...progress, autoPayStatementId }),
  );
  return {
    autoPayStatementId,
    linked: month,
    dravoVoucherId: clubRecord.dravoVoucherId,
    userAccountId,
    paymentDue: month + DEMO_REVIEW_MS,
    invoiceTotal: toMinorUnits(sumAmounts(stripeInvoices.map(({ amount }) => amount))),
    paid: -1,
    failed: -1,
    resolved: -1,
    disputed: -1,
    stripeInvoices,
  };
}

function startOfMonth(time: number): number {
  const month = new Date(time);
  month.setDate(1);
  return month.setHours(0, 0, 0, 0);
}

function createDisputedDemoStatement(world: World, club: string, userAccountId: number): StoredStatement {
  const { Merchandise, Membership } = ProductType;
  const hoodie = createDemoInvoice(world, club, userAccountId, Merchandise, 'Club Hoodie Fixed', 32);
  const membership = createDemoInvoice(world, club, userAccountId, Membership, 'Adult membership', 18.5);
  const autoPayStatementId = world.nextId('autoPayStatement');
  const stripeInvoices = ledgerOf(world)(club).addInvoices(
    [hoodie, membership].map((invoice) => ({ ...invoice, autoPayStatementId })),
    { onlyMonthly: true },
  );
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
    disputeData: {
      message: 'I only have one hoodie, and it was a present. Could you have a look?',
      stripeInvoiceIds: [hoodie.stripeInvoiceId],
    },
    stripeInvoices,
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
  const createdAt = daysFromToday(-20, 10);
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
    paymentDueTimestamp: createdAt,
    createdTimestamp: createdAt,
    editedTimestamp: createdAt,
    eventFixtureId: 0,
    clubSeasonId: currentSeasonIdOf(club),
    invoiceProducts: [product],
    stripeInvoiceItems: [{ userAccountId, stripeInvoiceProduct: product }],
  };
}
