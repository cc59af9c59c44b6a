import { canWithdrawOrder, chargedAmount, isCredit, isOwed, isPaid } from '@common/invoices';
import { fullName } from '@common/members';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import { createNewsCollector } from '../../collected-news';
import { administratorIdsOf, paymentManagerIdsOf } from '../../contacts/administrators';
import type { Session } from '../../handlers';
import { LocaleFormatter, safeName, sendLetter } from '../../letters';
import { relativeIdsOf } from '../../protection/relatives';
import { shopOf } from '../products/shop';
import { type Ledger, loadedLedgers, productTypeOf, type StoredInvoice } from './ledger';
import { type OwnFamilyChange, ownFamilyLetter } from './letters';
import { isInOwnFamily, isLeftToTreasurer } from './rights';
import { invoiceName } from './telling';

/** An invoice before and after a request. A new invoice has no `before`. */
interface InvoiceChange {
  before?: StoredInvoice;
  after: StoredInvoice;
}

type ChangeKind = OwnFamilyChange['kind'];

const collectChanges = createNewsCollector<OwnFamilyChange>();

/** Managers decide about match fees and fines, and take them at every match, also from their own children. */
const FEES_OF_MANAGERS: number[] = [ProductType.MatchFee, ProductType.Fine];

const KINDS_OF_MANUAL_PAYMENTS: ChangeKind[] = ['CASH', 'POS', 'BACS'];

/**
 * Tells the others who manage the club’s money if an officer has just reduced what their own family has to pay, or has
 * given them something that other members can’t get. Otherwise nobody would notice. This runs after every request, so
 * it doesn’t matter how the officer did it.
 */
export function reportChangesForOwnFamily(session: Session): void {
  const { world, club } = session;
  const ledger = loadedLedgers(world).get(club);
  const changes = ledger ? takeChanges(ledger, session) : [];
  if (!changes.length) return;

  // If an administrator sees the app as another member, this is the administrator.
  const officer = session.forMember(session.actingUserId);
  const relativeIds = relativeIdsOf(world, club, officer.userId);
  const isForRelatives = ({ userAccountId, stripeInvoiceItems }: StoredInvoice) => {
    const userIds = [userAccountId, ...stripeInvoiceItems.map((item) => item.userAccountId)];
    // `isInOwnFamily` also finds children who have just been removed from the club.
    return userIds.some((id) => relativeIds.has(id) || isInOwnFamily(officer, id));
  };
  const familyChanges = changes.filter(({ before, after }) => isForRelatives(before ?? after));
  const formatter = LocaleFormatter.of(session.clubRecord);
  const reportedChanges = familyChanges.flatMap((change): OwnFamilyChange[] => {
    const kind = findReportedKind(change, session);
    return kind ? [describeChange(change, kind, formatter, session)] : [];
  });
  if (!reportedChanges.length) return;

  const readerIds = findReaders(relativeIds, session);
  const officerName = safeName(fullName(world.personIn(club, officer.userId) ?? {}));
  // A treasurer may give a discount to all families, one invoice after the other.
  collectChanges(world, `${club} ${officer.userId}`, reportedChanges, (allChanges) => {
    // The club is the sender. Otherwise, the officer could first use up the number of letters that one person may send.
    const sender = { world, club, userId: 0 };
    sendLetter(sender, readerIds, ownFamilyLetter, { officer: officerName, changes: allChanges });
  });
}

function takeChanges(ledger: Ledger, { userId }: Session): InvoiceChange[] {
  return [...ledger.takeEarlierInvoices(userId)].flatMap(([stripeInvoiceId, before]): InvoiceChange[] => {
    const after = ledger.findInvoiceOrDeleted(stripeInvoiceId);
    return after ? [{ before, after }] : [];
  });
}

/** Everybody who manages the club’s money, except for the family. If there is nobody else, the other administrators. */
function findReaders(relativeIds: ReadonlySet<number>, session: Session): number[] {
  const isOutsideFamily = (id: number) => !relativeIds.has(id);
  const paymentManagerIds = paymentManagerIdsOf(session).filter(isOutsideFamily);
  return paymentManagerIds.length ? paymentManagerIds : administratorIdsOf(session).filter(isOutsideFamily);
}

/** What the others have to know about a change, or undefined if it is nothing unusual. */
function findReportedKind(change: InvoiceChange, session: Session): ChangeKind | undefined {
  const kind = findAdvantage(change, session);
  const isReported = session.canManagePayments || isUnusualForManager(kind, change, session);
  return isReported ? kind : undefined;
}

/** Whether the manager of a team has done something for their own family that treasurers wouldn’t notice. */
function isUnusualForManager(
  kind: ChangeKind | undefined,
  { before }: InvoiceChange,
  session: Session,
): boolean {
  if (!before) return false;

  const productType = productTypeOf(before);
  switch (kind) {
    case 'POS':
    case 'BACS':
      return true;
    case 'CASH':
      // The treasurer sees who has taken cash, and asks for it.
      return isLeftToTreasurer(session, before);
    case 'reduced':
      // All members can choose a cheaper membership.
      return productType !== ProductType.Membership && !FEES_OF_MANAGERS.includes(productType);
    default:
      return false;
  }
}

function findAdvantage({ before, after }: InvoiceChange, session: Session): ChangeKind | undefined {
  if (!before) return findAdvantageOfNewInvoice(after, session);
  if (!isOwed(before)) return undefined;

  const isDeleted = (after.deletedTimestamp ?? -1) > 0;
  if (isDeleted) return isOwnOrder(before, session) ? undefined : 'deleted';

  const isCheaper = chargedAmount(after) < chargedAmount(before);
  const isPaidNow = isPaid(after) && chargedAmount(after) > 0;
  if (!isPaidNow) return isCheaper ? 'reduced' : undefined;
  if (after.paidFrom?.invoice) return 'moved';

  const isPaidWithOwnCredit = !!after.usedCredits;
  if (isPaidWithOwnCredit) return undefined;
  return after.paymentType === 'CREDIT' ? 'waived' : findManualPayment(after);
}

function findManualPayment(invoice: StoredInvoice): ChangeKind | undefined {
  if (FEES_OF_MANAGERS.includes(productTypeOf(invoice))) return undefined;

  return KINDS_OF_MANUAL_PAYMENTS.find((kind) => kind === invoice.paymentType);
}

function findAdvantageOfNewInvoice(invoice: StoredInvoice, session: Session): ChangeKind | undefined {
  if (isCredit(invoice)) {
    // If the credit is for a certain invoice, the report already says that this invoice was reduced.
    return invoice.creditedInvoiceId ? undefined : 'credit';
  }
  const isFirstInstalment = !invoice.firstInstalmentInvoiceId;
  if (!isFirstInstalment) return undefined;

  const shop = shopOf(session.world)(session.club);
  const hasReducedPrice = invoice.invoiceProducts.some(({ stripeInvoiceProductId }) => {
    const reduction = shop.reducedPrices.get(stripeInvoiceProductId);
    return reduction?.userId === session.userId && reduction.time > Date.now() - DAY_MS;
  });
  if (hasReducedPrice) return 'ownPrice';

  const isOnlyForTreasurers = invoice.invoiceProducts.some(({ stripeProductId }) => {
    const product = shop.findSoldProduct(stripeProductId);
    const concession = product?.concessionaryProducts.find((one) => one.stripeProductId === stripeProductId);
    return product?.treasurerProduct || concession?.treasurerProduct;
  });
  return isOnlyForTreasurers ? 'assigned' : undefined;
}

/** Whether the family has ordered this, so that they could also cancel it without any rights as an officer. */
function isOwnOrder(invoice: StoredInvoice, session: Session): boolean {
  const { creatorId = 0, partPayments } = invoice;
  return isInOwnFamily(session, creatorId) && canWithdrawOrder(invoice, creatorId) && !partPayments;
}

function describeChange(
  { before, after }: InvoiceChange,
  kind: ChangeKind,
  formatter: LocaleFormatter,
  { world, club }: Session,
): OwnFamilyChange {
  const { userAccountId, reference, currency } = before ?? after;
  return {
    kind,
    title: invoiceName(before ?? after),
    reference,
    payer: safeName(fullName(world.personIn(club, userAccountId) ?? {})),
    amount: formatter.money(chargedAmount(before ?? after), currency),
    newAmount: formatter.money(chargedAmount(after), currency),
  };
}
