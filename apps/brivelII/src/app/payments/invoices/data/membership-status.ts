/*
 * Decides from a member's invoices whether they have a membership, without loading or storing
 * anything. `checkMembership` drops refunded invoices and then joins two groups: those that
 * `invoiceFilter` accepts and those that the caller's `isSettled` accepts. Products and titles
 * come from the lines of that union. The overdue flag is worked out separately from the unrefunded
 * invoices, so a member with one paid and one overdue invoice has a membership and is overdue,
 * too.
 */
import { firstInstalments, hasBankPayment, isOwed, isPastDue } from '@common/invoices';
import type { MembershipCheck } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { getProductTitle } from '../../accounts/data/statements';

/** Returns the invoices that prove a membership: those that were paid, or whose payment is arranged. */
export function invoiceFilter(invoices: readonly Invoice[]): Invoice[] {
  // Refunded invoices go first, so that none of them can be picked as a first instalment.
  const currentInvoices = invoices.filter(isNotRefunded);
  return firstInstalments(currentInvoices).filter((invoice) => {
    const { paidById = 0, goCardlessMandateId = 0, paymentType } = invoice;
    // A missing id becomes 0, and an id of 1 doesn't count as a payer either.
    const hasPayer = paidById > 1 || goCardlessMandateId > 1;
    const isPaid = invoice.paidTimestamp > -1;
    const isDueLater = invoice.paymentDueTimestamp > Date.now();
    // An unpaid invoice that is due tomorrow passes. Once the due date is over, it passes only
    // while `overdueScanned` isn't set, or with a bank payment.
    const isPaymentArranged = isDueLater || !invoice.overdueScanned || hasBankPayment(invoice);
    return hasPayer && !!paymentType && (isPaid || isPaymentArranged);
  });
}

const isNotRefunded = (invoice: Invoice) => invoice.refundedTimestamp === -1;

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
  const currentInvoices = invoices.filter(isNotRefunded);
  const isOverdue = currentInvoices.some(
    (invoice) => isOwed(invoice) && isPastDue(invoice) && !isSettled(invoice),
  );
  const settledInvoices = currentInvoices.filter((invoice) => isSettled(invoice));
  // An invoice can pass both tests, and the set keeps it only once.
  const validInvoices = [...new Set([...invoiceFilter(currentInvoices), ...settledInvoices])];
  const lines = validInvoices.flatMap((invoice) => invoice.invoiceProducts);
  const boughtIds = new Set(lines.map((line) => line.stripeProductId));
  // Somebody who has bought a concession of a membership has the same membership.
  const boughtProducts = products.filter(
    (product) =>
      boughtIds.has(product.stripeProductId) ||
      product.concessionaryProducts.some((concession) => boughtIds.has(concession.stripeProductId)),
  );
  // If somebody bought product 12, a concession of membership 10, `productIds` holds both 12 and
  // 10.
  const boughtProductIds = boughtProducts.map((product) => product.stripeProductId);
  const titles = validInvoices.flatMap(({ invoiceProducts: [line] }) => (line ? getProductTitle(line) : []));
  return {
    hasMembership: validInvoices.length > 0,
    overdue: isOverdue,
    notRequired: !isRequired,
    productIds: [...new Set([...boughtIds, ...boughtProductIds])],
    productTitle: lines[0] && getProductTitle(lines[0]),
    titles: [...new Set(titles)],
    products: boughtProducts,
    clubSeason,
  };
}
