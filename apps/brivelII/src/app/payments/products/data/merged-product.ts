import type { Price, Product } from '@common/wire/payments/products';
import { usedOptions } from './sent-product';

/** Combines two versions of a record: the user's own changes, and everything else from the latest version. */
function merged<Row extends object>(edited: Row, opened: Row, latest: Row): Row {
  const own = changedNames(edited, opened).map((name) => [name, edited[name]]);
  return { ...edited, ...latest, ...Object.fromEntries(own) };
}

/**
 * The fields that make up a price. They are merged together, because half of each version would be a price that nobody
 * has set.
 */
const price = /^(cost|instalment|vat|currency|paymentDue|autoPay)/;

export function mergedProduct(edited: Product, opened: Product, latest: Product): Product {
  // Each concession has its own price, which may have changed as well.
  const concessionaryProducts = edited.concessionaryProducts.map((row) => {
    const [before, now] = [opened, latest].map((product) =>
      product.concessionaryProducts.find(({ stripeProductId }) => stripeProductId === row.stripeProductId),
    );
    return before && now ? mergedPrice(row, before, now) : row;
  });
  // The editor fills in empty display options, which must not count as changes.
  const used = (product: Product) => ({ ...product, displayOptions: usedOptions(product.displayOptions) });
  return { ...mergedPrice(used(edited), used(opened), latest), concessionaryProducts };
}

/** Returns the latest price if both the user and somebody else have changed it, each to another amount. */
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
