import { hasCurrency } from '@app/payments/accounts/data/club-currency.service';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';

/** Creates an empty product, with the club's currency and accounts. */
export function setupNewProduct(club: ClubRecord, clubSeasonId: number, fastMode: boolean): Product {
  const { currency, stripeConnectedAccountId, goCardlessAccountId } = club;
  return {
    stripeProductId: -1,
    stripeProductTypeId: 0,
    title: '',
    displayName: null,
    description: '',
    clubSeasonId,
    currency: hasCurrency(club) ? currency.toLowerCase() : '',
    fastMode,
    // Undefined means that nobody has chosen yet. 0 would mean that the product can't be paid in this way.
    stripeConnectedAccountId: stripeConnectedAccountId || undefined,
    goCardlessAccountId: goCardlessAccountId || undefined,
    cost: 0,
    costCash: 0,
    vat: 0,
    instalmentCost: 0,
    instalmentCostCash: 0,
    instalmentCount: 1,
    instalmentPeriod: -1,
    instalmentPeriodType: 'MONTHS',
    availableFromTimestamp: -1,
    availableUntilTimestamp: -1,
    paymentDueDateTimestamp: -1,
    treasurerProduct: false,
    contactLabelIds: [],
    boughtContactLabelIds: [],
    clubMedias: [],
    concessionaryProducts: [],
    displayOptions: {},
    currentStripeInvoiceProductId: -1,
    createdTimestamp: -1,
    deletedTimestamp: -1,
  };
}

/** Copies the number of instalments and the payment options of the product to its concessions. */
export function copyPaymentTermsToConcessions(product: Product): Product {
  const { canDefer, autoPay } = product;
  const instalmentCount = Math.max(product.instalmentCount, 1);
  const concessionaryProducts = product.concessionaryProducts.map((concession) => ({
    ...concession,
    instalmentCount,
    canDefer,
    autoPay,
  }));
  return { ...product, concessionaryProducts };
}
