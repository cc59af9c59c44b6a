import type { Instalments } from '@app/shared/data/payment-plan.service';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import type { Concession, Price, Product } from '@common/wire/payments/products';

/** The prices that a buyer can choose from, in the club's order: the normal price and the concessions. */
export function getPriceOptions(product: Product | undefined): Price[] {
  if (!product) return [];

  const concessions = product.concessionaryProducts.filter(
    ({ deletedTimestamp }) => !(deletedTimestamp > -1),
  );
  const options: Price[] = [product, ...concessions];
  const order = product.displayOptions?.displayOrder;
  if (!order) return options;

  const orderedOptions = order.flatMap((id) => options.find((option) => option.stripeProductId === id) ?? []);
  const newConcessions = concessions.filter((concession) => !order.includes(concession.stripeProductId));
  return [...orderedOptions, ...newConcessions];
}

/** The ids under which the product can be sold. Each concession has an id of its own. */
export function getSellableIds(
  product: Pick<Product, 'stripeProductId' | 'concessionaryProducts'>,
): number[] {
  const concessionIds = product.concessionaryProducts.map(({ stripeProductId }) => stripeProductId);
  return [product.stripeProductId, ...concessionIds];
}

export const isConcession = (option: Price): option is Concession => 'concession' in option;

/** The payments for a number of items at one of the product's prices. */
export function getPaymentTerms(
  product: Product,
  price: Pick<Price, 'cost' | 'instalmentCost'>,
  quantity = 1,
): Instalments {
  const { cost, instalmentCost = product.instalmentCost } = price;
  const multiply = (amount: number) => fromMinorUnits(toMinorUnits(amount) * quantity);
  return { ...product, cost: multiply(cost), instalmentCost: multiply(instalmentCost) };
}

/** The name of an option as buyers see it. */
export function getOptionName(option: Price): string {
  const concessionType = isConcession(option) ? option.concession.concessionType : '';
  return option.displayName || concessionType || option.title;
}
