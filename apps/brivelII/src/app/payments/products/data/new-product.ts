import { hasCurrency } from '@app/payments/accounts/data/club-currency.service';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';

/** A product of which nothing is decided yet. */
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
    // 0 stands for a way in which it isn't paid, and nobody has chosen that yet.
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

/** A concession is paid in as many parts as the product, and under the same terms. */
export function inLine(product: Product): Product {
  const { instalmentCount, canDefer, autoPay } = product;
  const concessionaryProducts = product.concessionaryProducts.map((row) => ({
    ...row,
    instalmentCount: Math.max(instalmentCount, 1),
    canDefer,
    autoPay,
  }));
  return { ...product, concessionaryProducts };
}
