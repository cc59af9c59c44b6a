import { hasBankPayment, isDeferredInvoice } from './invoices';
import { ProductType } from './product-type';
import type { Contact } from './wire/contacts';
import type { Invoice } from './wire/payments/invoices';
import type { Product } from './wire/payments/products';
import type { ClubRecord } from './wire/session';

/** Where the monthly payments of a club's members go. */
export interface AutoPayAccount {
  handler: string;
  accountId: number;
}

/** From the club's mark, "STRIPE:5"; nothing while the club collects nothing by itself. */
export function autoPayAccount(mark: string | undefined): AutoPayAccount | undefined {
  const [handler = '', id = ''] = (mark ?? '').split(':').map((part) => part.trim());
  return handler && id ? { handler, accountId: Number(id) } : undefined;
}

type Member = { address?: Partial<Contact['address']> | null };
type Club = Pick<ClubRecord, 'autoPayLimit' | 'currency'>;

/** What the club would take for a member each month: their own limit, else that of all. */
export const requestedLimit = (
  { autoPayLimit: usual = 0 }: Pick<Club, 'autoPayLimit'>,
  { address }: Member,
): number => address?.autoPayLimit || usual;

/** How much who pays for a member has agreed to each month. In another currency that says nothing. */
export const agreedLimit = ({ currency }: Pick<Club, 'currency'>, { address }: Member): number =>
  isSameCurrency(address?.autoPayAgreed?.currency, currency) ? (address?.autoPayAgreed?.upTo ?? 0) : 0;

/**
 * How much may be taken for a member each month: what the club wants, and no more than who pays has agreed to. Who agreed to
 * pay in another way than the club takes hasn't agreed to this.
 */
export function autoPayLimit(
  club: Club,
  account: AutoPayAccount | undefined,
  member: Member | undefined,
  payer: Member | undefined,
): number {
  const isSameWay = !!account && payer?.address?.clubData?.autoPay?.paymentMethod === account.handler;
  return member && isSameWay
    ? Math.max(0, Math.min(requestedLimit(club, member), agreedLimit(club, member)))
    : 0;
}

/** Whether there is room for it in a month that takes nothing else. A credit always has some. */
export const fitsMonth = (
  { invoiceProducts, amount, currency }: Pick<Invoice, 'invoiceProducts' | 'amount' | 'currency'>,
  club: Pick<Club, 'currency'>,
  limit: number,
): boolean =>
  isSameCurrency(currency, club.currency) &&
  (invoiceProducts.some(isCreditLine) || (limit > 0 && amount <= limit));

/** Whether the monthly payment takes an invoice, so that nobody has to. */
export function isAutoPayable(
  invoice: Omit<Invoice, 'unseen'>,
  club: Pick<Club, 'currency'>,
  account: AutoPayAccount | undefined,
  limit: number,
): boolean {
  if (!account || !fitsMonth(invoice, club, limit)) return false;
  const { invoiceProducts, eventFixtureId, invoiceEvent, deferredById = 0 } = invoice;
  if (!invoiceProducts.some(isCreditLine)) {
    // A place that others could still take is only kept once it is paid.
    if (eventFixtureId > 0 && (invoiceEvent?.spacesAvailable ?? 0) > 0 && !deferredById) return false;
    if (invoice.paidTimestamp > 0 || hasBankPayment(invoice)) return false;
    // What a month's payment failed to take waits until somebody tries again, also when they did so in vain.
    const hasFailed = /^(FAILED|requires_)/.test(invoice.goCardlessStatus ?? '');
    if (hasFailed && (invoice.autoPayStatementId ?? 0) > 0) return false;
  }
  return goesMonthly(invoice, account);
}

/** Whether all of it may be paid monthly, and its money goes where that does. */
export const goesMonthly = (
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

/** Whether members may pay a product monthly: it fits into a month, and its money goes to no other account. */
export function canBeTakenMonthly(
  product: Pick<Product, 'cost' | 'stripeConnectedAccountId' | 'goCardlessAccountId'>,
  { handler, accountId }: AutoPayAccount,
  limit: number,
): boolean {
  const named = handler === 'STRIPE' ? product.stripeConnectedAccountId : product.goCardlessAccountId;
  return product.cost <= limit && (!named || named === accountId);
}

const day = 86_400_000;

/** Whether an invoice that was put off still waits, and if the club's time for that is over, why not. */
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
    if (deferred < Date.now() - deferredPaymentDays * day) {
      return { isDeferred: false, failNotes: `Deferred payment date has passed : ${handlerChargeError}` };
    }
    if (handlerChargeError) return { isDeferred: false, failNotes: handlerChargeError };
  }
  return { isDeferred: true };
}
