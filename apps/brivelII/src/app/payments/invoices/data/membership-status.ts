import { firstInstalments, hasBankPayment, isOwed, isPastDue } from '@common/invoices';
import type { MembershipCheck } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { lineTitle } from '../../accounts/data/statements';

/** Returns the invoices that prove a membership: those that were paid, or whose payment is arranged. */
export function invoiceFilter(invoices: readonly Invoice[]): Invoice[] {
  const standing = invoices.filter(({ refundedTimestamp }) => refundedTimestamp === -1);
  return firstInstalments(standing).filter(
    ({ paidById = 0, goCardlessMandateId = 0, paymentType, ...invoice }) =>
      (paidById > 1 || goCardlessMandateId > 1) &&
      !!paymentType &&
      (invoice.paidTimestamp > -1 ||
        invoice.paymentDueTimestamp > Date.now() ||
        !invoice.overdueScanned ||
        hasBankPayment(invoice)),
  );
}

interface SeasonProducts {
  clubSeason: ClubSeason;
  /** The memberships that the club sells in this season. */
  products: readonly Product[];
}

/** Finds out from a member's invoices whether they have a membership for the season. */
export function checkMembership(
  invoices: readonly Invoice[],
  isRequired: boolean,
  isSettled: (invoice: Invoice) => boolean,
  { clubSeason, products }: SeasonProducts,
): MembershipCheck {
  const standing = invoices.filter(({ refundedTimestamp }) => refundedTimestamp === -1);
  const late = standing.filter((invoice) => isOwed(invoice) && isPastDue(invoice) && !isSettled(invoice));
  const held = new Set([...invoiceFilter(standing), ...standing.filter(isSettled)]);
  const lines = [...held].flatMap(({ invoiceProducts }) => invoiceProducts);
  const ids = new Set(lines.map(({ stripeProductId }) => stripeProductId));
  const own = products.filter(
    ({ stripeProductId, concessionaryProducts }) =>
      ids.has(stripeProductId) || concessionaryProducts.some((row) => ids.has(row.stripeProductId)),
  );
  return {
    hasMembership: held.size > 0,
    overdue: late.length > 0,
    notRequired: !isRequired,
    // A concession counts as the same membership.
    productIds: [...new Set([...ids, ...own.map(({ stripeProductId }) => stripeProductId)])],
    productTitle: lines[0] && lineTitle(lines[0]),
    titles: [...new Set([...held].flatMap(({ invoiceProducts: [line] }) => (line ? lineTitle(line) : [])))],
    products: own,
    clubSeason,
  };
}
