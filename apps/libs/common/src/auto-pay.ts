import { hasBankPayment, isDeferredInvoice } from './invoices';
import { ProductType } from './product-type';
import { DAY_MS } from './time';
import type { Contact } from './wire/contacts';
import type { Invoice } from './wire/payments/invoices';
import type { Product } from './wire/payments/products';
import type { ClubRecord } from './wire/session';

/** The account that receives the monthly payments of a club's members. */
export interface AutoPayAccount {
  handler: string;
  accountId: number;
}

/** Reads the account from the club's setting, such as "STRIPE:5". It is empty if the club takes no monthly payments. */
export function autoPayAccount(setting: string | undefined): AutoPayAccount | undefined {
  const [handler = '', id = ''] = (setting ?? '').split(':').map((part) => part.trim());
  if (!handler || !id) return undefined;
  return { handler, accountId: Number(id) };
}

type Member = { address?: Partial<Contact['address']> | null };
type Club = Pick<ClubRecord, 'autoPayLimit' | 'currency'>;

/** The most that the club wants to take for a member each month: the member's own limit, or else the club's usual one. */
export function requestedMonthlyLimit(club: Pick<Club, 'autoPayLimit'>, member: Member): number {
  const clubLimit = club.autoPayLimit ?? 0;
  return member.address?.autoPayLimit || clubLimit;
}

/** The most that a member's payer has agreed to each month, or 0 if they agreed in another currency. */
export function agreedMonthlyLimit(club: Pick<Club, 'currency'>, member: Member): number {
  const agreed = member.address?.autoPayAgreed;
  if (!isSameCurrency(agreed?.currency, club.currency)) return 0;
  return agreed?.upTo ?? 0;
}

/**
 * The most that may be taken for a member each month: what the club wants, but no more than the payer has agreed to. It is 0
 * if the payer agreed to another way of paying than the club uses.
 */
export function autoPayLimit(
  club: Club,
  account: AutoPayAccount | undefined,
  member: Member | undefined,
  payer: Member | undefined,
): number {
  const agreedPaymentMethod = payer?.address?.clubData?.autoPay?.paymentMethod;
  if (!member || !account || agreedPaymentMethod !== account.handler) return 0;

  const limit = Math.min(requestedMonthlyLimit(club, member), agreedMonthlyLimit(club, member));
  return Math.max(0, limit);
}

/** Whether an invoice is within the monthly limit if nothing else is due that month. A credit always is. */
export function isWithinMonthlyLimit(
  invoice: Pick<Invoice, 'invoiceProducts' | 'amount' | 'currency'>,
  club: Pick<Club, 'currency'>,
  limit: number,
): boolean {
  if (!isSameCurrency(invoice.currency, club.currency)) return false;
  const isCredit = invoice.invoiceProducts.some(isCreditLine);
  return isCredit || (limit > 0 && invoice.amount <= limit);
}

/** Whether the monthly payment will include an invoice, so that nobody has to pay it themselves. */
export function isAutoPayable(
  invoice: Omit<Invoice, 'unseen'>,
  club: Pick<Club, 'currency'>,
  account: AutoPayAccount | undefined,
  limit: number,
): boolean {
  if (!account || !isWithinMonthlyLimit(invoice, club, limit)) return false;

  const isCredit = invoice.invoiceProducts.some(isCreditLine);
  if (!isCredit && isExcludedFromMonthlyPayment(invoice)) return false;
  return allowsMonthlyPayment(invoice, account);
}

/** Whether an invoice is already paid, nobody owes it, or somebody has to pay it themselves. */
function isExcludedFromMonthlyPayment(invoice: Omit<Invoice, 'unseen'>): boolean {
  if (invoice.paidTimestamp > 0 || hasBankPayment(invoice) || invoice.isSuggestedDonation) return true;

  // If an event has a limited number of places, a place is only reserved once it is paid. This can't wait a month.
  const hasLimitedPlaces = invoice.eventFixtureId > 0 && (invoice.invoiceEvent?.spacesAvailable ?? 0) > 0;
  if (hasLimitedPlaces && !invoice.deferredById) return true;

  // If a monthly payment has already failed to take this invoice, the next one doesn't try again.
  const hasFailed = /^(FAILED|requires_)/.test(invoice.goCardlessStatus ?? '');
  return hasFailed && (invoice.autoPayStatementId ?? 0) > 0;
}

/** Whether everything on an invoice may be paid monthly, and its money goes to the account for monthly payments. */
export function allowsMonthlyPayment(
  invoice: Pick<Invoice, 'invoiceProducts'>,
  account: AutoPayAccount,
): boolean {
  const lines = invoice.invoiceProducts.filter((line) => !isCreditLine(line));
  return lines.every((line) => line.autoPay && canUseAccount(line, account));
}

/** Whether the money for a product can go to this account, because the product names no other one. */
function canUseAccount(
  product: { stripeConnectedAccountId?: number; goCardlessAccountId?: number },
  account: AutoPayAccount,
): boolean {
  const isCardPayment = account.handler === 'STRIPE';
  const productAccountId = isCardPayment ? product.stripeConnectedAccountId : product.goCardlessAccountId;
  return !productAccountId || productAccountId === account.accountId;
}

export const isSameCurrency = (currency = '', otherCurrency = ''): boolean =>
  currency.toLowerCase() === otherCurrency.toLowerCase();

const isCreditLine = ({ stripeProductTypeId }: { stripeProductTypeId: number }) =>
  stripeProductTypeId === ProductType.Credit;

/** Whether members may pay for a product monthly: it is within the limit, and no other account receives its money. */
export function canPayProductMonthly(
  product: Pick<Product, 'cost' | 'stripeConnectedAccountId' | 'goCardlessAccountId'>,
  account: AutoPayAccount,
  limit: number,
): boolean {
  return product.cost <= limit && canUseAccount(product, account);
}

/** After this many reminders, an invoice is no longer deferred. */
const MAX_OVERDUE_SCANS = 3;

/** Whether an invoice is still deferred. If the club's time limit for that is over, `failNotes` says why it wasn't paid. */
export function deferralStatus(
  invoice: Pick<
    Invoice,
    | 'goCardlessStatus'
    | 'deferredById'
    | 'overdueScanned'
    | 'stripeChargeError'
    | 'handlerChargeError'
    | 'deferred'
    | 'invoiceProducts'
  >,
  club: Pick<ClubRecord, 'deferredPaymentDays'>,
  isTakenMonthly: boolean,
): { isDeferred: boolean; failNotes?: string } {
  const { overdueScanned, handlerChargeError = '', deferred = 0 } = invoice;
  const isGivenUp = (overdueScanned ?? 0) >= MAX_OVERDUE_SCANS;
  if (!isDeferredInvoice(invoice) || isGivenUp) return { isDeferred: false };

  const isStillWaiting = !!invoice.stripeChargeError || overdueScanned === undefined || isTakenMonthly;
  if (isStillWaiting) return { isDeferred: true };

  const canPayAllMonthly = invoice.invoiceProducts.every((line) => line.autoPay);
  if (canPayAllMonthly) return { isDeferred: false };

  const { deferredPaymentDays = 0 } = club;
  if (deferredPaymentDays <= 0) return { isDeferred: true };

  const isTimeOver = deferred < Date.now() - deferredPaymentDays * DAY_MS;
  if (isTimeOver) {
    return { isDeferred: false, failNotes: `Deferred payment date has passed : ${handlerChargeError}` };
  }
  if (handlerChargeError) return { isDeferred: false, failNotes: handlerChargeError };
  return { isDeferred: true };
}
