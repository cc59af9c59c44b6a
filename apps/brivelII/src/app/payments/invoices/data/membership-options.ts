import { isOnSale } from '@common/invoices';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import type { Concession, Product, ProductDisplayOptions } from '@common/wire/payments/products';
import { getPriceOptions, isConcession } from '../../products/data/ordered-options';

/** A product at one of its prices: the full price or a concession. */
export interface MembershipOption extends Pick<
  Product,
  | 'stripeProductId'
  | 'stripeProductTypeId'
  | 'title'
  | 'cost'
  | 'currentStripeInvoiceProductId'
  | 'stripeConnectedAccountId'
  | 'goCardlessAccountId'
> {
  displayName?: string | null;
  description?: string;
  concession?: InvoiceProduct['concession'];
  instalmentCount: number;
  instalmentCost: number;
  instalmentPeriod: number;
  instalmentPeriodType: Product['instalmentPeriodType'];
  treasurerProduct: boolean;
  boughtContactLabelIds: number[];
  displayOptions?: ProductDisplayOptions;
  availableUntilTimestamp: number;
  /** The ids of the teams that the buyer has selected. */
  selectedContactLabelIds?: number[];
}

/** The prices of a product in the club's order. Members don't see those that only treasurers can assign. */
export function priceOptionsOf(product: Product, isAdminView: boolean): MembershipOption[] {
  const options = getPriceOptions(product).map((price) =>
    isConcession(price) ? createOption(product, price) : createOption(product),
  );
  return options.filter((option) => isAdminView || !option.treasurerProduct);
}

/** Combines a product with one of its concessions. Without a concession, the option has the full price. */
function createOption(product: Product, concession?: Concession): MembershipOption {
  const price = concession ?? product;
  return {
    stripeProductId: price.stripeProductId,
    stripeProductTypeId: product.stripeProductTypeId,
    title: product.title,
    displayName: price.displayName,
    description: price.description ?? '',
    concession: concession?.concession,
    cost: price.cost,
    currentStripeInvoiceProductId: price.currentStripeInvoiceProductId,
    instalmentCount: product.instalmentCount,
    instalmentCost: price.instalmentCost ?? product.instalmentCost,
    instalmentPeriod: product.instalmentPeriod,
    instalmentPeriodType: product.instalmentPeriodType,
    treasurerProduct: product.treasurerProduct || !!concession?.treasurerProduct,
    boughtContactLabelIds: concession?.boughtContactLabelIds ?? product.boughtContactLabelIds ?? [],
    displayOptions: product.displayOptions ?? undefined,
    availableUntilTimestamp: product.availableUntilTimestamp,
    stripeConnectedAccountId: product.stripeConnectedAccountId,
    goCardlessAccountId: product.goCardlessAccountId,
  };
}

/** Turns a line of an invoice into an option, so that the member can still choose its teams. */
export function optionOfInvoiceLine(line: InvoiceProduct): MembershipOption {
  return {
    ...line,
    currentStripeInvoiceProductId: line.stripeInvoiceProductId,
    instalmentCount: line.instalmentCount ?? 1,
    instalmentCost: line.instalmentCost ?? 0,
    instalmentPeriod: line.instalmentPeriod ?? -1,
    instalmentPeriodType: (line.instalmentPeriodType ?? 'MONTHS') as Product['instalmentPeriodType'],
    treasurerProduct: false,
    boughtContactLabelIds: line.boughtContactLabelIds ?? [],
    availableUntilTimestamp: -1,
  };
}

/** Whether a member can buy the product. It has to be on sale, and for their age and one of their teams. */
export function isOfferedToMember(
  product: Product,
  memberLabelIds: ReadonlySet<number>,
  age: number | 'Unknown',
): boolean {
  const isForWholeClub = !product.contactLabelIds.length;
  const isForTeamOfMember = product.contactLabelIds.some((id) => memberLabelIds.has(id));
  const minimumAge = product.displayOptions?.minimumAge ?? -1;
  const isOldEnough = minimumAge < 1 || age === 'Unknown' || age >= minimumAge;
  return (
    isOnSale(product) && !product.treasurerProduct && (isForWholeClub || isForTeamOfMember) && isOldEnough
  );
}
