import { planTotal } from '@common/invoices';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import type { Concession, ConcessionType, Price, Product } from '@common/wire/payments/products';
import { inDecimals, inForm, isAmount, toAmount } from './plan-prices';

/** A concession in the form of the product editor. All amounts are still texts. */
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
  saved: boolean;
  /** The concession as it is in the product. New rows have none. */
  entry?: Concession;
}

/**
 * The beginning of the translation keys. Merchandise has texts of its own, because its options are sizes or colours.
 */
export const concessionWords = (productType: string): string =>
  `productEditor.${productType === 'fixed' ? 'ofGoods.' : ''}`;

let lastKey = 0;

export const isAskedFor = ({ deletedTimestamp }: Pick<Concession, 'deletedTimestamp'>): boolean =>
  !(deletedTimestamp > -1);

export function rowOf(entry: Concession, { instalmentCount, currency }: Product): ConcessionRow {
  const { cost, costCash = cost, instalmentCost = 0, instalmentCostCash = instalmentCost } = entry;
  const total = fromMinorUnits(
    toMinorUnits(cost) + Math.max(instalmentCount - 1, 0) * toMinorUnits(instalmentCost),
  );
  const written = (amount: number) => inForm(amount, currency);
  return {
    key: ++lastKey,
    title: entry.concession.concessionType,
    displayName: entry.displayName ?? '',
    accountsReference: entry.accountsReference ?? '',
    description: entry.description ?? '',
    cost: written(cost),
    costCash: written(costCash),
    totalCost: written(total),
    instalmentCost: written(instalmentCost),
    instalmentCostCash: written(instalmentCostCash),
    treasurerProduct: !!entry.treasurerProduct,
    boughtContactLabelIds: entry.boughtContactLabelIds ?? [],
    saved: true,
    entry,
  };
}

/** Creates a row for a new concession, which begins with the full price. */
export function newRow(title: string, product: Product): ConcessionRow {
  const { cost, costCash, instalmentCost, instalmentCostCash } = product;
  const concession = { stripeConcessionId: -1, concessionType: title };
  const entry = { ...blank, cost, costCash, instalmentCost, instalmentCostCash, concession };
  return { ...rowOf(entry, product), saved: false, entry: undefined };
}

/** Whether somebody has edited the row since it was last confirmed. */
export function isChanged(row: ConcessionRow, product: Product): boolean {
  const before = row.entry ? rowOf(row.entry, product) : newRow(row.title, product);
  const { key, saved, entry } = row;
  return JSON.stringify({ ...before, key, saved, entry }) !== JSON.stringify(row);
}

type Prices<Amount> = { cost: Amount } & {
  [field in 'costCash' | 'instalmentCost' | 'instalmentCostCash']?: Amount | undefined;
};

/** Picks the prices from a concession, or from its row in the form. */
export const pricesOf = <Amount>(of: Prices<Amount>): Prices<Amount> => {
  const { cost, costCash, instalmentCost, instalmentCostCash } = of;
  return { cost, costCash, instalmentCost, instalmentCostCash };
};

/** Whether the row has other prices than when it was last confirmed. */
export const hasOtherPrices = (row: ConcessionRow, product: Product): boolean =>
  !row.entry || JSON.stringify(pricesOf(row)) !== JSON.stringify(pricesOf(rowOf(row.entry, product)));

const blank = {
  stripeProductId: -1,
  baseProductId: -1,
  title: '',
  currentStripeInvoiceProductId: -1,
  deletedTimestamp: -1,
};

export const isRowValid = (row: ConcessionRow): boolean =>
  !!row.title.trim() && [row.cost, row.costCash, row.instalmentCost, row.instalmentCostCash].every(isAmount);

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

type CardPrice = 'cost' | 'instalmentCost';
const inCash = { cost: 'costCash', instalmentCost: 'instalmentCostCash' } as const;

/** Adds the cash price to the changes of a row. It follows the card price until somebody edits it. */
export function withCash(row: ConcessionRow, changes: Partial<ConcessionRow>): Partial<ConcessionRow> {
  const followed = (Object.keys(inCash) as CardPrice[]).filter(
    (field) => changes[field] !== undefined && row[field] === row[inCash[field]],
  );
  return { ...changes, ...Object.fromEntries(followed.map((field) => [inCash[field], changes[field]])) };
}

/**
 * Adapts the concessions when a product is paid in another number of instalments. Each still costs the same in total,
 * and is split in the same proportion as the product.
 */
export function sharedOut(rows: readonly Concession[], before: Product, now: Product): Concession[] {
  if (before.instalmentCount === now.instalmentCount) return [...rows];
  const whole = toMinorUnits(planTotal(now));
  const penny = inDecimals(0, now.currency).includes('.') ? 1 : 100;
  const share = (cost: number, instalmentCost: number): [number, number] => {
    const total = toMinorUnits(planTotal({ cost, instalmentCost, instalmentCount: before.instalmentCount }));
    const isPlan = now.instalmentCount > 1 && whole > 0;
    const later = isPlan ? Math.floor((total * toMinorUnits(now.instalmentCost)) / whole / penny) * penny : 0;
    return [fromMinorUnits(total - later * (now.instalmentCount - 1)), fromMinorUnits(later)];
  };
  return rows.map((row) => {
    const { cost, costCash = cost, instalmentCost = 0, instalmentCostCash = instalmentCost } = row;
    const [first, later] = share(cost, instalmentCost);
    const [firstCash, laterCash] = share(costCash, instalmentCostCash);
    return {
      ...row,
      cost: first,
      costCash: firstCash,
      instalmentCost: later,
      instalmentCostCash: laterCash,
    };
  });
}

/** Turns a row of the form into a concession. Without separate prices for cash, these are the same as for cards. */
export function entryOf(
  row: ConcessionRow,
  product: Product,
  types: readonly ConcessionType[],
  isCashOwn = hasCashPrices(product) || (!!row.entry && hasCashPrices(row.entry)),
): Concession {
  const amountIn = (text: string) => toAmount(text, product.currency);
  const [cost, instalmentCost] = [amountIn(row.cost), amountIn(row.instalmentCost)];
  const known = types.find(({ concessionType }) => concessionType === row.title);
  return {
    ...(row.entry ?? { ...blank, baseProductId: product.stripeProductId }),
    title: row.title,
    displayName: row.displayName.trim() || null,
    accountsReference: row.accountsReference.trim(),
    description: row.description.trim(),
    cost,
    costCash: (isCashOwn && amountIn(row.costCash)) || cost,
    instalmentCost,
    instalmentCostCash: (isCashOwn && amountIn(row.instalmentCostCash)) || instalmentCost,
    treasurerProduct: row.treasurerProduct,
    boughtContactLabelIds: row.boughtContactLabelIds,
    concession: { concessionType: row.title, stripeConcessionId: known?.stripeConcessionId ?? -1 },
  };
}

/** Whether two rows have the same name. */
export function hasTwins(rows: readonly ConcessionRow[]): boolean {
  return new Set(rows.map(({ title }) => title.trim().toLowerCase())).size < rows.length;
}
