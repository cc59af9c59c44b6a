/** Converts an amount to pence or cents, so that sums are exact. Halves are rounded away from zero. */
export function toMinorUnits(amount: number): number {
  // In memory, 1.005 is slightly less than that. Its shortest text is exact, so this works with the text.
  const [digits = '0', exponent = '0'] = String(Math.abs(amount)).split('e');
  return Math.sign(amount) * Math.round(Number(`${digits}e${Number(exponent) + 2}`));
}

export const fromMinorUnits = (amount: number): number => amount / 100;

/** Adds amounts without rounding errors, so that 0.1 and 0.2 are 0.3. */
export const sumAmounts = (amounts: readonly number[]): number =>
  fromMinorUnits(amounts.reduce((sum, amount) => sum + toMinorUnits(amount), 0));

/** Whether an amount can be a price: it isn't negative, and has no fractions of a penny. */
export const isValidPrice = (amount: unknown): amount is number =>
  typeof amount === 'number' &&
  amount >= 0 &&
  amount < 10_000_000 &&
  fromMinorUnits(toMinorUnits(amount)) === amount;

/** The currency for amounts of a club. Clubs that haven't chosen one store "na" or nothing, and get pounds. */
export const currencyCode = (currency: string): string => (/^[a-z]{3}$/i.test(currency) ? currency : 'gbp');

const decimals = new Map<string, number>();

/** The number of decimals in a currency: usually two, but none for yen. */
export function currencyDecimals(currency: string): number {
  const format = () => new Intl.NumberFormat('en', { style: 'currency', currency: currencyCode(currency) });
  const count = decimals.get(currency) ?? Math.min(2, format().resolvedOptions().maximumFractionDigits ?? 2);
  decimals.set(currency, count);
  return count;
}

/** Rounds a calculated amount, such as a tax, to something that can be paid. For yen, that is a whole number. */
export function roundToPayableAmount(amount: number, currency: string): number {
  const coin = 10 ** (2 - currencyDecimals(currency));
  return fromMinorUnits(Math.round(toMinorUnits(amount) / coin) * coin);
}
