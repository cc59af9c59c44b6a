import type { DateTimeService } from '@app/platform/data/date-time.service';
import { currencyDecimals } from '@common/money';
import type { Product } from '@common/wire/payments/products';

/** The amounts of a product as they stand in a form, in whole units. */
export interface PlanPrices {
  /** All at once, or the first instalment. */
  cost: string;
  /** Each instalment but the first. */
  instalmentCost: string;
  totalCost: string;
}

/** The sign before the decimals in the person's language. */
const decimalSign = () => (0.5).toLocaleString(document.documentElement.lang || 'en').charAt(1);

/**
 * What a person typed, with a point or a comma. Nothing typed is no number. Before three digits the sign stands for
 * thousands, unless it is the one of the language's decimals: "1,200" is as much as "1200". A yen has no decimals, so
 * there it always does.
 */
export function typedNumber(text: string | number | null | undefined, currency = ''): number {
  const typed = String(text ?? '').trim();
  const signs = typed.replace(/[^.,]/g, '');
  const isGrouped =
    /^-?[1-9]\d{0,2}([.,]\d{3})+([.,]\d{1,2})?$/.test(typed) &&
    (signs !== decimalSign() || !currencyDecimals(currency));
  return Number((isGrouped ? typed.replace(/[.,](?=\d{3})/g, '') : typed).replace(',', '.') || NaN);
}

/** With as many decimals as people pay: two mostly, and none of a yen. */
export const inDecimals = (amount: number, currency: string): string =>
  (Number.isFinite(amount) ? amount : 0).toFixed(currencyDecimals(currency));

/** As the person's language writes it. */
export function inForm(amount: number, currency: string): string {
  return inDecimals(amount, currency).replace('.', decimalSign());
}

/** What is wrong stays for the person to see. */
export function tidied(text: string, currency: string): string {
  const amount = typedNumber(text, currency);
  return Number.isFinite(amount) ? inForm(amount, currency) : text;
}

export const isAmount = (text: string | null | undefined): boolean => {
  const amount = typedNumber(text);
  return amount >= 0 && amount < 10_000_000;
};

export const toAmount = (text: string | null | undefined, currency: string): number =>
  Number(inDecimals(isAmount(text) ? typedNumber(text, currency) : 0, currency));

/** Whoever changes the total changes the first payment with it; every other change makes another total. */
export function balanced(
  prices: PlanPrices,
  instalmentCount: number,
  changed: keyof PlanPrices | 'count',
  currency: string,
): Partial<PlanPrices> {
  const amountOf = (field: keyof PlanPrices) => typedNumber(prices[field], currency);
  // What is no number yet says nothing about the others.
  if (changed !== 'count' && !Number.isFinite(amountOf(changed))) return {};
  const later = (instalmentCount - 1) * (amountOf('instalmentCost') || 0);
  if (changed === 'totalCost') return { cost: inForm(amountOf('totalCost') - later, currency) };
  return { totalCost: inForm(amountOf('cost') + later, currency) };
}

/** A day for each instalment, from today on. A month without such a day has its last one. */
export function fixedDates(
  dates: DateTimeService,
  count: number,
  period: number,
  unit: Product['instalmentPeriodType'],
): number[] {
  const list: number[] = [];
  let next = dates.getLocal();
  for (let at = 0; at < count; at++) {
    list.push(next.toMillis());
    next = next.plus({ [unit.toLowerCase()]: Math.max(period, 1) });
  }
  return list;
}

/** The same list for another number of instalments. */
export function fitted(list: readonly number[], count: number): number[] {
  const last = list.at(-1) ?? Date.now();
  return Array.from({ length: count }, (_, at) => list[at] ?? last);
}
