import type { Price, Product } from '@common/wire/payments/products';
import { usedOptions } from './sent-product';

/** What was changed of a record since it was opened, over what others have made of it meanwhile. */
function merged<Row extends object>(edited: Row, opened: Row, latest: Row): Row {
  const own = changedNames(edited, opened).map((name) => [name, edited[name]]);
  return { ...edited, ...latest, ...Object.fromEntries(own) };
}

/** A price and how it is paid are one thing: half of each would be a plan that nobody wanted. */
const price = /^(cost|instalment|vat|currency|paymentDue|autoPay)/;

export function mergedProduct(edited: Product, opened: Product, latest: Product): Product {
  // Each concession has a price of its own, which somebody else may have changed.
  const concessionaryProducts = edited.concessionaryProducts.map((row) => {
    const [before, now] = [opened, latest].map((product) =>
      product.concessionaryProducts.find(({ stripeProductId }) => stripeProductId === row.stripeProductId),
    );
    return before && now ? mergedPrice(row, before, now) : row;
  });
  // Editors fill in options where there are none.
  const used = (product: Product) => ({ ...product, displayOptions: usedOptions(product.displayOptions) });
  return { ...mergedPrice(used(edited), used(opened), latest), concessionaryProducts };
}

/** The price that somebody else has changed meanwhile, and the person as well, each to another one. */
export function overruledPrice(edited: Product, opened: Product, latest: Product): Price | undefined {
  const rowOf = (product: Product, id: number) =>
    [product, ...product.concessionaryProducts].find((row) => row.stripeProductId === id);
  return [edited, ...edited.concessionaryProducts].flatMap((mine: Price) => {
    const [before, now] = [opened, latest].map((product) => rowOf(product, mine.stripeProductId));
    const isOther = (one: Price, other: Price) => changedNames(one, other).some((name) => price.test(name));
    return before && now && isOther(mine, before) && isOther(now, before) && isOther(mine, now) ? now : [];
  })[0];
}

function mergedPrice<Row extends Price>(mine: Row, before: Row, latest: Row): Row {
  const hasNewPrice = changedNames(mine, before).some((name) => price.test(name));
  const others = Object.entries(hasNewPrice ? mine : latest).filter(([name]) => price.test(name));
  return { ...merged(mine, before, latest), ...Object.fromEntries(others) };
}

const changedNames = <Row extends object>(edited: Row, opened: Row) => {
  const textOf = (row: Row, name: keyof Row) => JSON.stringify(row[name] || null);
  return (Object.keys(edited) as (keyof Row & string)[]).filter(
    (name) => textOf(edited, name) !== textOf(opened, name),
  );
};
