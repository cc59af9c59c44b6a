import type { DateTimeService } from '@app/platform/data/date-time.service';
import { currencyDecimals } from '@common/money';
import type { Product } from '@common/wire/payments/products';

/** The prices in the product form, as texts in whole units such as pounds. */
export interface PlanPrices {
  /** The first instalment, or the full price if there is only one payment. */
  cost: string;
  /** Each of the later instalments. */
  instalmentCost: string;
  totalCost: string;
}

/** The decimal separator of the user's language. */
const decimalSign = () => (0.5).toLocaleString(document.documentElement.lang || 'en').charAt(1);

/**
 * Reads a number that a person typed, or returns NaN. Both "." and "," can separate decimals. Before exactly three
 * digits they separate thousands, as in "1,200", unless the user's language uses that sign for decimals. Currencies
 * without decimals, such as yen, always have thousands there.
 */
export function typedNumber(text: string | number | null | undefined, currency = ''): number {
  const typed = String(text ?? '').trim();
  const signs = typed.replace(/[^.,]/g, '');
  const isGrouped =
    /^-?[1-9]\d{0,2}([.,]\d{3})+([.,]\d{1,2})?$/.test(typed) &&
    (signs !== decimalSign() || !currencyDecimals(currency));
  return Number((isGrouped ? typed.replace(/[.,](?=\d{3})/g, '') : typed).replace(',', '.') || NaN);
}

/** Formats an amount with the decimals of its currency: two for most, and none for yen. */
export const inDecimals = (amount: number, currency: string): string =>
  (Number.isFinite(amount) ? amount : 0).toFixed(currencyDecimals(currency));

/** Formats an amount with the decimal separator of the user's language. */
export function inForm(amount: number, currency: string): string {
  return inDecimals(amount, currency).replace('.', decimalSign());
}

/** Formats what the user has typed. An invalid text stays, so that they can correct it. */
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

/**
 * Keeps the total and the instalments consistent. A new total changes the first instalment, and any other change
 * updates the total.
 */
export function balanced(
  prices: PlanPrices,
  instalmentCount: number,
  changed: keyof PlanPrices | 'count',
  currency: string,
): Partial<PlanPrices> {
  const amountOf = (field: keyof PlanPrices) => typedNumber(prices[field], currency);
  // The field isn't a valid number yet.
  if (changed !== 'count' && !Number.isFinite(amountOf(changed))) return {};
  const later = (instalmentCount - 1) * (amountOf('instalmentCost') || 0);
  if (changed === 'totalCost') return { cost: inForm(amountOf('totalCost') - later, currency) };
  return { totalCost: inForm(amountOf('cost') + later, currency) };
}

/** The due dates of the instalments, beginning today. In shorter months, the 31st becomes the last day. */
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

/** Shortens the list of due dates, or repeats the last one, to fit the number of instalments. */
export function fitted(list: readonly number[], count: number): number[] {
  const last = list.at(-1) ?? Date.now();
  return Array.from({ length: count }, (_, at) => list[at] ?? last);
}
