import type { Instalments } from '@app/shared/data/payment-plan.service';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import type { Concession, Price, Product } from '@common/wire/payments/products';

/** The prices that a buyer can choose from, in the club's order: the normal price and the concessions. */
export function orderedOptions(product: Product | undefined): Price[] {
  if (!product) return [];

  const rows = product.concessionaryProducts.filter(({ deletedTimestamp }) => !(deletedTimestamp > -1));
  const order = product.displayOptions?.displayOrder;
  if (!order) return [product, ...rows];

  const listed = order.flatMap((id): Price[] => {
    const row = id === product.stripeProductId ? product : rows.find((one) => one.stripeProductId === id);
    return row ? [row] : [];
  });
  return [...listed, ...rows.filter((row) => !order.includes(row.stripeProductId))];
}

/** The ids under which the product can be sold. Each concession has an id of its own. */
export const soldIds = ({
  stripeProductId,
  concessionaryProducts,
}: Pick<Product, 'stripeProductId' | 'concessionaryProducts'>): number[] => [
  stripeProductId,
  ...concessionaryProducts.map((row) => row.stripeProductId),
];

export const isConcession = (option: Price): option is Concession => 'concession' in option;

/** The payments for a number of items at one of the product's prices. */
export function termsOf(
  product: Product,
  { cost, instalmentCost = product.instalmentCost }: Pick<Price, 'cost' | 'instalmentCost'>,
  quantity = 1,
): Instalments {
  const forAll = (amount: number) => fromMinorUnits(toMinorUnits(amount) * quantity);
  return { ...product, cost: forAll(cost), instalmentCost: forAll(instalmentCost) };
}

/** The name of an option as buyers see it. */
export const optionName = (option: Price): string =>
  option.displayName || (isConcession(option) ? option.concession.concessionType : '') || option.title;
