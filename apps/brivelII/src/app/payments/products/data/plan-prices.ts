import type { DateTimeService } from '@app/platform/data/date-time.service';
import { currencyDecimals } from '@common/money';
import type { Product } from '@common/wire/payments/products';

/** Prices must be below this amount. */
const AMOUNT_LIMIT = 10_000_000;

/** The prices in the product form, as texts in whole units such as pounds. */
export interface PlanPrices {
  /** The first instalment, or the full price if there is only one payment. */
  cost: string;
  /** The price of each later instalment. */
  instalmentCost: string;
  totalCost: string;
}

/** The decimal separator of the user's language. */
function getDecimalSeparator(): string {
  const language = document.documentElement.lang || 'en';
  return (0.5).toLocaleString(language).charAt(1);
}

/**
 * Reads a number that a person typed, or returns NaN. Both "." and "," can separate decimals. Before exactly three
 * digits they separate thousands, as in "1,200", unless the user's language uses this sign for decimals. In currencies
 * without decimals, such as yen, they always separate thousands.
 */
export function parseTypedNumber(text: string | number | null | undefined, currency = ''): number {
  const typedText = String(text ?? '').trim();
  const separators = typedText.replace(/[^.,]/g, '');
  const looksLikeThousands = /^-?[1-9]\d{0,2}([.,]\d{3})+([.,]\d{1,2})?$/.test(typedText);
  const canBeDecimals = separators === getDecimalSeparator() && currencyDecimals(currency) > 0;
  const hasThousandsSeparators = looksLikeThousands && !canBeDecimals;
  const plainNumber = hasThousandsSeparators ? typedText.replace(/[.,](?=\d{3})/g, '') : typedText;
  return Number(plainNumber.replace(',', '.') || NaN);
}

/** Formats an amount with the decimals of its currency: two for most, and none for yen. */
export function formatWithDecimals(amount: number, currency: string): string {
  const validAmount = Number.isFinite(amount) ? amount : 0;
  return validAmount.toFixed(currencyDecimals(currency));
}

/** Formats an amount with the decimal separator of the user's language. */
export function formatAmount(amount: number, currency: string): string {
  return formatWithDecimals(amount, currency).replace('.', getDecimalSeparator());
}

/** Formats what the user has typed. An invalid text stays, so that they can correct it. */
export function reformatAmount(text: string, currency: string): string {
  const amount = parseTypedNumber(text, currency);
  return Number.isFinite(amount) ? formatAmount(amount, currency) : text;
}

export function isValidAmount(text: string | null | undefined): boolean {
  const amount = parseTypedNumber(text);
  return amount >= 0 && amount < AMOUNT_LIMIT;
}

/** Reads an amount that a person typed, with the decimals of its currency. Returns 0 if it isn't valid. */
export function parseAmount(text: string | null | undefined, currency: string): number {
  const amount = isValidAmount(text) ? parseTypedNumber(text, currency) : 0;
  return Number(formatWithDecimals(amount, currency));
}

/**
 * Keeps the total and the instalments consistent. A new total changes the first instalment, and any other change
 * updates the total.
 */
export function balancePrices(
  prices: PlanPrices,
  instalmentCount: number,
  changedField: keyof PlanPrices | 'count',
  currency: string,
): Partial<PlanPrices> {
  const parsePrice = (field: keyof PlanPrices) => parseTypedNumber(prices[field], currency);
  const isNumberIncomplete = changedField !== 'count' && !Number.isFinite(parsePrice(changedField));
  if (isNumberIncomplete) return {};

  const laterInstalments = (instalmentCount - 1) * (parsePrice('instalmentCost') || 0);
  if (changedField === 'totalCost') {
    const firstInstalment = parsePrice('totalCost') - laterInstalments;
    return { cost: formatAmount(firstInstalment, currency) };
  }
  const total = parsePrice('cost') + laterInstalments;
  return { totalCost: formatAmount(total, currency) };
}

/** The due dates of the instalments, beginning today. In shorter months, the 31st becomes the last day. */
export function createDueDates(
  dates: DateTimeService,
  instalmentCount: number,
  period: number,
  periodUnit: Product['instalmentPeriodType'],
): number[] {
  const dueDates: number[] = [];
  let dueDate = dates.getLocal();
  while (dueDates.length < instalmentCount) {
    dueDates.push(dueDate.toMillis());
    dueDate = dueDate.plus({ [periodUnit.toLowerCase()]: Math.max(period, 1) });
  }
  return dueDates;
}

/** Shortens the list of due dates, or repeats the last one, to fit the number of instalments. */
export function fitDueDates(dueDates: readonly number[], instalmentCount: number): number[] {
  const lastDueDate = dueDates.at(-1) ?? Date.now();
  return Array.from({ length: instalmentCount }, (_, index) => dueDates[index] ?? lastDueDate);
}
