import { firstInstalments, hasBankPayment, isOwed, isPastDue } from '@common/invoices';
import type { MembershipCheck } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { lineTitle } from '../../accounts/data/statements';

/** By these invoices a member counts as one who holds a membership. */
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

interface Season {
  clubSeason: ClubSeason;
  /** Its memberships. */
  products: readonly Product[];
}

/** What a member's invoices of a season say, when only some teams require anything. */
export function membershipOf(
  invoices: readonly Invoice[],
  isRequired: boolean,
  isSettled: (invoice: Invoice) => boolean,
  { clubSeason, products }: Season,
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
    // Who pays less has the same membership.
    productIds: [...new Set([...ids, ...own.map(({ stripeProductId }) => stripeProductId)])],
    productTitle: lines[0] && lineTitle(lines[0]),
    titles: [...new Set([...held].flatMap(({ invoiceProducts: [line] }) => (line ? lineTitle(line) : [])))],
    products: own,
    clubSeason,
  };
}
