import { sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import { daysFromToday } from '../../demo/tools';
import type { StoredClub, World } from '../../world';
import type { Ledger, StoredInvoice, StoredStatement } from '../invoices/ledger';
import { stableSeasonIdOf } from '../products/seasons';
import { DISPUTE_MESSAGE, disputedStatementIdOf } from './demo-dispute';

/** In the demo, monthly payments are taken four days after the month has begun. */
const DEMO_REVIEW_MS = 4 * DAY_MS;

/** Creates the statements of all demo clubs. The member Noor has objected to one of them. */
export function createDemoStatements(
  world: World,
  ledgerOfClub: (club: string) => Ledger,
): StoredStatement[] {
  const noorsId = world.personNamed('Noor Haddad').userAccountId;
  const disputedStatement = createDisputedStatement(world, 'saltmarsh', ledgerOfClub('saltmarsh'), noorsId);
  const clubsWithMonthlyPayments = world.demoClubs().filter(({ autoPayLimit }) => autoPayLimit);
  const otherStatements = clubsWithMonthlyPayments.flatMap((clubRecord) =>
    createPastStatements(world, clubRecord, ledgerOfClub(clubRecord.club)),
  );
  return [disputedStatement, ...otherStatements];
}

/** Creates past statements for the demo: a paid one for each month, and a failed one for members who are late. */
function createPastStatements(world: World, clubRecord: StoredClub, ledger: Ledger): StoredStatement[] {
  const contents = new Map<string, StatementContent & { month: number }>();
  for (const invoice of ledger.findInvoices()) {
    const month = demoMonthOf(invoice, clubRecord);
    if (month === undefined) continue;

    const { userAccountId } = invoice;
    const memberAndMonth = `${userAccountId} ${month}`;
    const content = contents.get(memberAndMonth) ?? {
      ledger,
      clubRecord,
      userAccountId,
      month,
      invoices: [],
    };
    content.invoices.push(invoice);
    contents.set(memberAndMonth, content);
  }

  return [...contents.values()].map((content) =>
    content.month === FAILED_MONTH
      ? createFailedStatement(world, content)
      : createPaidStatement(world, content, content.month),
  );
}

/** What a statement in the demo contains, and for whom it is. */
interface StatementContent {
  ledger: Ledger;
  clubRecord: StoredClub;
  userAccountId: number;
  invoices: StoredInvoice[];
}

/** Used in place of a month for invoices whose payment has failed. */
const FAILED_MONTH = -1;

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

function createPaidStatement(world: World, content: StatementContent, month: number): StoredStatement {
  const statement = createStatement(world, content, month);
  return { ...statement, paid: statement.paymentDue };
}

/** Creates a statement whose payment has failed. Every second member has also objected to it. */
function createFailedStatement(world: World, content: StatementContent): StoredStatement {
  // Use last month in the first four days of a month, because this month’s payment hasn’t been taken yet.
  const month = startOfMonth(Date.now() - DEMO_REVIEW_MS);
  const statement = createStatement(world, content, month, { goCardlessStatus: 'FAILED' });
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
function createStatement(
  world: World,
  { ledger, clubRecord, userAccountId, invoices }: StatementContent,
  month: number,
  progress: { goCardlessStatus?: string } = {},
): StoredStatement {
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

function createInvoice(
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

function createDisputedStatement(
  world: World,
  club: string,
  ledger: Ledger,
  userAccountId: number,
): StoredStatement {
  const { Merchandise, Membership } = ProductType;
  const hoodie = createInvoice(world, club, userAccountId, Merchandise, 'Club Hoodie Fixed', 32);
  const membership = createInvoice(world, club, userAccountId, Membership, 'Adult membership', 18.5);
  const autoPayStatementId = disputedStatementIdOf(world);
  const stripeInvoices = ledger.addInvoices(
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
      message: DISPUTE_MESSAGE,
      stripeInvoiceIds: [hoodie.stripeInvoiceId],
    },
    stripeInvoices,
  };
}
