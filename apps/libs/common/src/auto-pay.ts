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
export function autoPayAccount(mark: string | undefined): AutoPayAccount | undefined {
  const [handler = '', id = ''] = (mark ?? '').split(':').map((part) => part.trim());
  return handler && id ? { handler, accountId: Number(id) } : undefined;
}

type Member = { address?: Partial<Contact['address']> | null };
type Club = Pick<ClubRecord, 'autoPayLimit' | 'currency'>;

/** The most that the club wants to take for a member each month: the member's own limit, or else the club's usual one. */
export const requestedMonthlyLimit = (
  { autoPayLimit: usual = 0 }: Pick<Club, 'autoPayLimit'>,
  { address }: Member,
): number => address?.autoPayLimit || usual;

/** The most that a member's payer has agreed to each month, or 0 if they agreed in another currency. */
export const agreedMonthlyLimit = ({ currency }: Pick<Club, 'currency'>, { address }: Member): number =>
  isSameCurrency(address?.autoPayAgreed?.currency, currency) ? (address?.autoPayAgreed?.upTo ?? 0) : 0;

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
  const isSameWay = !!account && payer?.address?.clubData?.autoPay?.paymentMethod === account.handler;
  return member && isSameWay
    ? Math.max(0, Math.min(requestedMonthlyLimit(club, member), agreedMonthlyLimit(club, member)))
    : 0;
}

/** Whether an invoice is within the monthly limit if nothing else is due that month. A credit always is. */
export const isWithinMonthlyLimit = (
  { invoiceProducts, amount, currency }: Pick<Invoice, 'invoiceProducts' | 'amount' | 'currency'>,
  club: Pick<Club, 'currency'>,
  limit: number,
): boolean =>
  isSameCurrency(currency, club.currency) &&
  (invoiceProducts.some(isCreditLine) || (limit > 0 && amount <= limit));

/** Whether the monthly payment will include an invoice, so that nobody has to pay it themselves. */
export function isAutoPayable(
  invoice: Omit<Invoice, 'unseen'>,
  club: Pick<Club, 'currency'>,
  account: AutoPayAccount | undefined,
  limit: number,
): boolean {
  if (!account || !isWithinMonthlyLimit(invoice, club, limit)) return false;
  const { invoiceProducts, eventFixtureId, invoiceEvent, deferredById = 0 } = invoice;
  if (!invoiceProducts.some(isCreditLine)) {
    // While others could still take the place at an event, it is only reserved once it is paid. This can't wait a month.
    if (eventFixtureId > 0 && (invoiceEvent?.spacesAvailable ?? 0) > 0 && !deferredById) return false;
    if (invoice.paidTimestamp > 0 || hasBankPayment(invoice)) return false;
    // If a monthly payment has already failed to take this invoice, somebody has to pay it themselves.
    const hasFailed = /^(FAILED|requires_)/.test(invoice.goCardlessStatus ?? '');
    if (hasFailed && (invoice.autoPayStatementId ?? 0) > 0) return false;
  }
  return allowsMonthlyPayment(invoice, account);
}

/** Whether everything on an invoice may be paid monthly, and its money goes to the account for monthly payments. */
export const allowsMonthlyPayment = (
  { invoiceProducts }: Pick<Invoice, 'invoiceProducts'>,
  { handler, accountId }: AutoPayAccount,
): boolean =>
  invoiceProducts
    .filter((line) => !isCreditLine(line))
    .every((line) => {
      const named = handler === 'STRIPE' ? line.stripeConnectedAccountId : line.goCardlessAccountId;
      return line.autoPay && (!named || named === accountId);
    });

export const isSameCurrency = (one = '', other = ''): boolean => one.toLowerCase() === other.toLowerCase();

const isCreditLine = ({ stripeProductTypeId }: { stripeProductTypeId: number }) =>
  stripeProductTypeId === ProductType.Credit;

/** Whether members may pay for a product monthly: it is within the limit, and no other account receives its money. */
export function canPayProductMonthly(
  product: Pick<Product, 'cost' | 'stripeConnectedAccountId' | 'goCardlessAccountId'>,
  { handler, accountId }: AutoPayAccount,
  limit: number,
): boolean {
  const named = handler === 'STRIPE' ? product.stripeConnectedAccountId : product.goCardlessAccountId;
  return product.cost <= limit && (!named || named === accountId);
}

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
  { deferredPaymentDays = 0 }: Pick<ClubRecord, 'deferredPaymentDays'>,
  isTakenMonthly: boolean,
): { isDeferred: boolean; failNotes?: string } {
  const { overdueScanned, handlerChargeError = '', deferred = 0, invoiceProducts } = invoice;
  if (!isDeferredInvoice(invoice) || (overdueScanned ?? 0) >= 3) return { isDeferred: false };
  if (invoice.stripeChargeError || overdueScanned === undefined || isTakenMonthly)
    return { isDeferred: true };
  if (invoiceProducts.every(({ autoPay }) => autoPay)) return { isDeferred: false };

  if (deferredPaymentDays > 0) {
    if (deferred < Date.now() - deferredPaymentDays * DAY_MS) {
      return { isDeferred: false, failNotes: `Deferred payment date has passed : ${handlerChargeError}` };
    }
    if (handlerChargeError) return { isDeferred: false, failNotes: handlerChargeError };
  }
  return { isDeferred: true };
}
