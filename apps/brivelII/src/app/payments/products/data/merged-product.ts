import type { Product } from '@common/wire/payments/products';
import { usedOptions } from './sent-product';

/** A price and how it is paid are one thing: half of each would be a plan that nobody wanted. */
const price = /^(cost|instalment|vat|currency|paymentDue|autoPay)/;

/** What was changed of a product since it was opened, over what others have made of it meanwhile. */
export function mergedProduct(edited: Product, opened: Product, latest: Product): Product {
  const names = Object.keys({ ...latest, ...edited }) as (keyof Product)[];
  const isChanged = (name: keyof Product) => textOf(edited, name) !== textOf(opened, name);
  const hasNewPrice = names.some((name) => price.test(name) && isChanged(name));
  const own = names.filter((name) => (price.test(name) ? hasNewPrice : isChanged(name)));
  return { ...edited, ...latest, ...Object.fromEntries(own.map((name) => [name, edited[name]])) };
}

/** Editors fill in what is empty. */
const textOf = (product: Product, name: keyof Product) =>
  JSON.stringify((name === 'displayOptions' ? usedOptions(product.displayOptions) : product[name]) || null);
