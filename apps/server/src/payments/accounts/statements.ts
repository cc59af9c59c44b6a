import { amountToTotal } from '@common/auto-pay-outstanding';
import { isCredit, isForCancelledEvent, isOpenInvoice } from '@common/invoices';
import { sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import { areaState } from '../../area-state';
import { daysFromToday } from '../../demo/tools';
import type { Session } from '../../handlers';
import type { StoredClub, World } from '../../world';
import { ledgerOf, loadedLedgers, type StoredInvoice } from '../invoices/ledger';
import { visibleInvoicesFor } from '../invoices/rights';
import { stableSeasonIdOf } from '../products/seasons';
import { monthlyPaymentRules, type MonthlySplit } from './monthly-payment';

type ClubContext = Pick<Session, 'world' | 'club'>;

/** A monthly statement as the server stores it. */
export type StoredStatement = Omit<AutoPayStatement, 'stripeInvoices'> & { stripeInvoices: StoredInvoice[] };

/** Prepares a statement for the app, with only those invoices that the signed-in person may see. */
export const visibleStatement = (session: Session, statement: StoredStatement): AutoPayStatement => ({
  ...statement,
  stripeInvoices: visibleInvoicesFor(session)(statement.stripeInvoices),
});

/** In the demo, monthly payments are taken four days after the month has begun. */
const DEMO_REVIEW_MS = 4 * DAY_MS;

/** All monthly statements, by id. In the demo, the member Noor has objected to one of them. */
export const statementsOf = areaState((world) => {
  const noorsId = world.personNamed('Noor Haddad').userAccountId;
  const disputedStatement = createDisputedDemoStatement(world, 'saltmarsh', noorsId);
  const clubsWithMonthlyPayments = world.demoClubs().filter(({ autoPayLimit }) => autoPayLimit);
  const otherStatements = clubsWithMonthlyPayments.flatMap((club) => createDemoStatements(world, club));
  // Creating the demo’s statements has changed some invoices. Discard the list of these changes, so that nobody is
  // notified of them.
  for (const ledger of loadedLedgers(world).values()) {
    ledger.takeChangedUserIds();
  }
  const statements = [disputedStatement, ...otherStatements];
  return new Map(statements.map((statement) => [statement.autoPayStatementId, statement]));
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

/** What a statement in the demo contains, and for whom it is. */
interface DemoStatementContent {
  clubRecord: StoredClub;
  userAccountId: number;
  invoices: StoredInvoice[];
}

/** Used in place of a month for invoices whose payment has failed. */
const FAILED_MONTH = -1;

/** Creates past statements for the demo: a paid one for each month, and a failed one for members who are late. */
function createDemoStatements(world: World, clubRecord: StoredClub): StoredStatement[] {
  const contents = new Map<string, DemoStatementContent & { month: number }>();
  for (const invoice of ledgerOf(world)(clubRecord.club).findInvoices()) {
    const month = demoMonthOf(invoice, clubRecord);
    if (month === undefined) continue;

    const { userAccountId } = invoice;
    const memberAndMonth = `${userAccountId} ${month}`;
    const content = contents.get(memberAndMonth) ?? { clubRecord, userAccountId, month, invoices: [] };
    content.invoices.push(invoice);
    contents.set(memberAndMonth, content);
  }

  return [...contents.values()].map((content) =>
    content.month === FAILED_MONTH
      ? createFailedDemoStatement(world, content)
      : createPaidDemoStatement(world, content, content.month),
  );
}

/**
 * Returns the month in which the demo’s invoice was paid online, or `FAILED_MONTH` if it is late. Returns undefined for
 * other invoices, because they are on no statement.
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
  // Use last month in the first four days of a month, because this month’s payment hasn’t been taken yet.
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

/** Creates a statement for the demo that is neither paid nor failed yet. */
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
    invoiceTotal: toMinorUnits(sumAmounts([hoodie.amount, membership.amount])),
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
    clubSeasonId: stableSeasonIdOf(club),
    invoiceProducts: [product],
    stripeInvoiceItems: [{ userAccountId, stripeInvoiceProduct: product }],
  };
}
