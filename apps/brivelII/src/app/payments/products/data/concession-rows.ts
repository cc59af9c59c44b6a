import { planTotal } from '@common/invoices';
import { currencyDecimals, fromMinorUnits, toMinorUnits } from '@common/money';
import type { Concession, ConcessionType, Price, Product } from '@common/wire/payments/products';
import { formatAmount, isValidAmount, parseAmount } from './plan-prices';

/** A concession in the form of the product editor. Its amounts are texts, as the user has typed them. */
export interface ConcessionRow {
  /** Identifies the row, because new concessions have no id yet. */
  key: number;
  /** The reason for the lower price, such as "Student". */
  title: string;
  displayName: string;
  accountsReference: string;
  description: string;
  cost: string;
  costCash: string;
  instalmentCost: string;
  instalmentCostCash: string;
  totalCost: string;
  treasurerProduct: boolean;
  boughtContactLabelIds: number[];
  /** Whether the row has been confirmed. Rows that are still being edited aren't part of the product. */
  isConfirmed: boolean;
  /** The concession as it is in the product. New rows have none. */
  savedConcession?: Concession;
}

/**
 * The beginning of the translation keys for concessions. Merchandise has its own texts, because its options are sizes
 * or colours.
 */
export function concessionTextPrefix(productType: string): string {
  const isMerchandise = productType === 'fixed';
  return isMerchandise ? 'productEditor.ofGoods.' : 'productEditor.';
}

let lastRowKey = 0;

export const isActiveConcession = ({ deletedTimestamp }: Pick<Concession, 'deletedTimestamp'>): boolean =>
  !(deletedTimestamp > -1);

export function toConcessionRow(concession: Concession, product: Product): ConcessionRow {
  const { cost, costCash = cost, instalmentCost = 0, instalmentCostCash = instalmentCost } = concession;
  const laterInstalmentCount = Math.max(product.instalmentCount - 1, 0);
  const totalCost = fromMinorUnits(toMinorUnits(cost) + laterInstalmentCount * toMinorUnits(instalmentCost));
  const toText = (amount: number) => formatAmount(amount, product.currency);
  lastRowKey += 1;
  return {
    key: lastRowKey,
    title: concession.concession.concessionType,
    displayName: concession.displayName ?? '',
    accountsReference: concession.accountsReference ?? '',
    description: concession.description ?? '',
    cost: toText(cost),
    costCash: toText(costCash),
    totalCost: toText(totalCost),
    instalmentCost: toText(instalmentCost),
    instalmentCostCash: toText(instalmentCostCash),
    treasurerProduct: !!concession.treasurerProduct,
    boughtContactLabelIds: concession.boughtContactLabelIds ?? [],
    isConfirmed: true,
    savedConcession: concession,
  };
}

/** Creates a row for a new concession. At first, it has the full price of the product. */
export function createConcessionRow(title: string, product: Product): ConcessionRow {
  const { cost, costCash, instalmentCost, instalmentCostCash } = product;
  const newConcession = {
    ...emptyConcession,
    cost,
    costCash,
    instalmentCost,
    instalmentCostCash,
    concession: { stripeConcessionId: -1, concessionType: title },
  };
  const row = toConcessionRow(newConcession, product);
  return { ...row, isConfirmed: false, savedConcession: undefined };
}

/** Whether somebody has edited the row since it was last confirmed. */
export function isRowChanged(row: ConcessionRow, product: Product): boolean {
  const originalRow = row.savedConcession
    ? toConcessionRow(row.savedConcession, product)
    : createConcessionRow(row.title, product);
  // These fields aren't edited by the user, so they must not count as changes.
  const { key, isConfirmed, savedConcession } = row;
  const comparableRow = { ...originalRow, key, isConfirmed, savedConcession };
  return JSON.stringify(comparableRow) !== JSON.stringify(row);
}

type Prices<Amount> = { cost: Amount } & {
  [field in 'costCash' | 'instalmentCost' | 'instalmentCostCash']?: Amount | undefined;
};

export const pickPrices = <Amount>(record: Prices<Amount>): Prices<Amount> => {
  const { cost, costCash, instalmentCost, instalmentCostCash } = record;
  return { cost, costCash, instalmentCost, instalmentCostCash };
};

/** Whether the row has other prices than when it was last confirmed. */
export function hasChangedPrices(row: ConcessionRow, product: Product): boolean {
  if (!row.savedConcession) return true;

  const savedRow = toConcessionRow(row.savedConcession, product);
  return JSON.stringify(pickPrices(row)) !== JSON.stringify(pickPrices(savedRow));
}

const emptyConcession = {
  stripeProductId: -1,
  baseProductId: -1,
  title: '',
  currentStripeInvoiceProductId: -1,
  deletedTimestamp: -1,
};

export function isRowValid(row: ConcessionRow): boolean {
  const hasTitle = !!row.title.trim();
  const prices = [row.cost, row.costCash, row.instalmentCost, row.instalmentCostCash];
  return hasTitle && prices.every(isValidAmount);
}

/**
 * Whether the cash price differs from the card price. Products with `cardCharges` always have prices of their own for
 * cash.
 */
export const hasCashPrices = (
  price: Pick<Price, 'cost' | 'costCash' | 'instalmentCost' | 'instalmentCostCash'> & {
    cardCharges?: boolean;
  },
): boolean => {
  const { cost, costCash = cost, instalmentCost = 0, instalmentCostCash = instalmentCost } = price;
  return !!price.cardCharges || costCash !== cost || instalmentCostCash !== instalmentCost;
};

type CardPriceField = 'cost' | 'instalmentCost';
const cashPriceFields = { cost: 'costCash', instalmentCost: 'instalmentCostCash' } as const;

/**
 * Adds the cash prices to the changes of a row. A cash price changes together with the card price, as long as the two
 * are the same.
 */
export function addMatchingCashPrices(
  row: ConcessionRow,
  changes: Partial<ConcessionRow>,
): Partial<ConcessionRow> {
  const allChanges = { ...changes };
  for (const cardField of Object.keys(cashPriceFields) as CardPriceField[]) {
    const cashField = cashPriceFields[cardField];
    const newCardPrice = changes[cardField];
    const hadSamePrices = row[cardField] === row[cashField];
    if (newCardPrice !== undefined && hadSamePrices) {
      allChanges[cashField] = newCardPrice;
    }
  }
  return allChanges;
}

/**
 * Adapts the concessions to a new price of their product. If it is paid in another number of instalments, each concession
 * still costs the same in total. Sizes and colours of merchandise are stored as concessions, too. Those with the old price
 * of the product get the new one.
 */
export function adaptConcessionsToPlan(
  concessions: readonly Concession[],
  previousProduct: Product,
  product: Product,
): Concession[] {
  const isMerchandise = product.productType?.key === 'fixed';
  const previousPrice = JSON.stringify(completePrice(previousProduct));
  const hasOtherPlan = previousProduct.instalmentCount !== product.instalmentCount;
  return concessions.map((concession) => {
    const hadSamePrice = JSON.stringify(completePrice(concession)) === previousPrice;
    if (isMerchandise && hadSamePrice) return { ...concession, ...completePrice(product) };
    if (!hasOtherPlan) return concession;

    return { ...concession, ...adaptPriceToPlan(concession, previousProduct.instalmentCount, product) };
  });
}

/** Adds the cash prices that aren't stored because they are the same as the card prices. */
function completePrice(price: Prices<number>): Required<Prices<number>> {
  const { cost, costCash = cost, instalmentCost = 0, instalmentCostCash = instalmentCost } = price;
  return { cost, costCash, instalmentCost, instalmentCostCash };
}

/**
 * Adapts a price to another number of instalments. The total stays the same, and is split in the same proportion as that
 * of `plan`.
 */
export function adaptPriceToPlan(
  price: Prices<number>,
  instalmentCount: number,
  plan: Product,
): Required<Prices<number>> {
  const { cost, costCash, instalmentCost, instalmentCostCash } = completePrice(price);
  const totalByCard = planTotal({ cost, instalmentCost, instalmentCount });
  const totalInCash = planTotal({ cost: costCash, instalmentCost: instalmentCostCash, instalmentCount });
  const cardPrices = splitLikeProduct(totalByCard, plan);
  const cashPrices = splitLikeProduct(totalInCash, plan);
  return {
    cost: cardPrices.cost,
    costCash: cashPrices.cost,
    instalmentCost: cardPrices.instalmentCost,
    instalmentCostCash: cashPrices.instalmentCost,
  };
}

/** Splits a total into a first payment and later instalments, in the same proportion as the price of the product. */
function splitLikeProduct(totalCost: number, product: Product): { cost: number; instalmentCost: number } {
  const { instalmentCount, currency } = product;
  const total = toMinorUnits(totalCost);
  const productTotal = toMinorUnits(planTotal(product));
  let laterInstalment = 0;
  if (instalmentCount > 1 && productTotal > 0) {
    // Amounts in currencies without decimals, such as yen, must be whole units.
    const smallestAmount = currencyDecimals(currency) > 0 ? 1 : 100;
    const exactInstalment = (total * toMinorUnits(product.instalmentCost)) / productTotal;
    laterInstalment = Math.floor(exactInstalment / smallestAmount) * smallestAmount;
  }
  const firstPayment = total - laterInstalment * (instalmentCount - 1);
  return { cost: fromMinorUnits(firstPayment), instalmentCost: fromMinorUnits(laterInstalment) };
}

/**
 * Turns a row of the form into a concession. The cash prices are the same as the card prices, unless there are separate
 * ones.
 */
export function toConcession(
  row: ConcessionRow,
  product: Product,
  types: readonly ConcessionType[],
  hasSeparateCashPrices = hasCashPrices(product) ||
    (!!row.savedConcession && hasCashPrices(row.savedConcession)),
): Concession {
  const parsePrice = (text: string) => parseAmount(text, product.currency);
  const cost = parsePrice(row.cost);
  const instalmentCost = parsePrice(row.instalmentCost);
  const costCash = hasSeparateCashPrices ? parsePrice(row.costCash) : 0;
  const instalmentCostCash = hasSeparateCashPrices ? parsePrice(row.instalmentCostCash) : 0;
  const existingType = types.find(({ concessionType }) => concessionType === row.title);
  return {
    ...(row.savedConcession ?? { ...emptyConcession, baseProductId: product.stripeProductId }),
    title: row.title,
    displayName: row.displayName.trim() || null,
    accountsReference: row.accountsReference.trim(),
    description: row.description.trim(),
    cost,
    costCash: costCash || cost,
    instalmentCost,
    instalmentCostCash: instalmentCostCash || instalmentCost,
    treasurerProduct: row.treasurerProduct,
    boughtContactLabelIds: row.boughtContactLabelIds,
    concession: { concessionType: row.title, stripeConcessionId: existingType?.stripeConcessionId ?? -1 },
  };
}

export function hasDuplicateTitles(rows: readonly ConcessionRow[]): boolean {
  const titles = rows.map(({ title }) => title.trim().toLowerCase());
  return new Set(titles).size < titles.length;
}
