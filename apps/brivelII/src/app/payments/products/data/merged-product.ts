import type { Concession, Price, Product } from '@common/wire/payments/products';
import { removeUnsetOptions } from './sent-product';

/** Combines two versions of a record: the user's own changes, and everything else from the latest version. */
function mergeRecord<Row extends object>(edited: Row, opened: Row, latest: Row): Row {
  const userChanges = changedFieldNames(edited, opened).map((name) => [name, edited[name]]);
  return { ...edited, ...latest, ...Object.fromEntries(userChanges) };
}

/**
 * The fields that make up a price. They are merged together, because half of each version would be a price that nobody
 * has set.
 */
const priceFieldPattern = /^(cost|instalment|vat|currency|paymentDue|autoPay)/;

/**
 * Combines the user's changes with those that another administrator has made meanwhile. `opened` is the product as it
 * was when the user opened the editor, and `latest` as the server has it now.
 */
export function mergeProduct(edited: Product, opened: Product, latest: Product): Product {
  // The editor fills in empty display options, which must not count as changes.
  const withoutUnsetOptions = (product: Product) => ({
    ...product,
    displayOptions: removeUnsetOptions(product.displayOptions),
  });
  const mergedProduct = mergePricedRecord(withoutUnsetOptions(edited), withoutUnsetOptions(opened), latest);
  const concessionaryProducts = edited.concessionaryProducts.map((concession) =>
    mergeConcession(concession, opened, latest),
  );
  return { ...mergedProduct, concessionaryProducts };
}

/** Each concession has its own price, which another administrator may have changed as well. */
function mergeConcession(edited: Concession, openedProduct: Product, latestProduct: Product): Concession {
  const findConcession = (product: Product) =>
    product.concessionaryProducts.find(({ stripeProductId }) => stripeProductId === edited.stripeProductId);
  const opened = findConcession(openedProduct);
  const latest = findConcession(latestProduct);
  return opened && latest ? mergePricedRecord(edited, opened, latest) : edited;
}

/**
 * Checks whether the user and another administrator have changed the same price to different amounts. Returns the price
 * that the other administrator has set.
 */
export function findConflictingPrice(edited: Product, opened: Product, latest: Product): Price | undefined {
  const editedPrices: Price[] = [edited, ...edited.concessionaryProducts];
  for (const editedPrice of editedPrices) {
    const openedPrice = findPrice(opened, editedPrice.stripeProductId);
    const latestPrice = findPrice(latest, editedPrice.stripeProductId);
    if (!openedPrice || !latestPrice) continue;

    const hasUserChangedPrice = isPriceDifferent(editedPrice, openedPrice);
    const hasSomebodyElseChangedPrice = isPriceDifferent(latestPrice, openedPrice);
    const arePricesDifferent = isPriceDifferent(editedPrice, latestPrice);
    if (hasUserChangedPrice && hasSomebodyElseChangedPrice && arePricesDifferent) return latestPrice;
  }
  return undefined;
}

/** Whether the user has changed a price of this product. */
export const hasNewPrice = (edited: Product, opened: Product): boolean =>
  [edited, ...edited.concessionaryProducts].some((price: Price) => {
    const openedPrice = findPrice(opened, price.stripeProductId);
    return !!openedPrice && isPriceDifferent(price, openedPrice);
  });

/** Finds the price with this id: that of the product itself, or that of one of its concessions. */
function findPrice(product: Product, stripeProductId: number): Price | undefined {
  const prices: Price[] = [product, ...product.concessionaryProducts];
  return prices.find((price) => price.stripeProductId === stripeProductId);
}

const isPriceDifferent = (price: Price, otherPrice: Price): boolean =>
  changedFieldNames(price, otherPrice).some((name) => priceFieldPattern.test(name));

function mergePricedRecord<Row extends Price>(edited: Row, opened: Row, latest: Row): Row {
  const mergedRecord = mergeRecord(edited, opened, latest);
  const recordWithPrice = isPriceDifferent(edited, opened) ? edited : latest;
  const priceFields = Object.entries(recordWithPrice).filter(([name]) => priceFieldPattern.test(name));
  return { ...mergedRecord, ...Object.fromEntries(priceFields) };
}

function changedFieldNames<Row extends object>(edited: Row, opened: Row): (keyof Row & string)[] {
  const fieldNames = Object.keys(edited) as (keyof Row & string)[];
  // An empty field means the same as a missing one.
  const toComparableText = (value: unknown) => JSON.stringify(value || null);
  return fieldNames.filter((name) => toComparableText(edited[name]) !== toComparableText(opened[name]));
}
