/** Converts an amount to pence or cents, so that sums are exact. Halves are rounded away from zero. */
export function toMinorUnits(amount: number): number {
  // Computers store 1.005 as slightly less than that, so 1.005 * 100 would be rounded down. The number as text is
  // exact, so this moves the decimal point there.
  const [digits = '0', exponent = '0'] = String(Math.abs(amount)).split('e');
  return Math.sign(amount) * Math.round(Number(`${digits}e${Number(exponent) + 2}`));
}

export const fromMinorUnits = (amount: number): number => amount / 100;

/** Adds amounts without rounding errors, so that 0.1 and 0.2 are 0.3. */
export function sumAmounts(amounts: readonly number[]): number {
  const minorUnits = amounts.map(toMinorUnits);
  return fromMinorUnits(minorUnits.reduce((sum, amount) => sum + amount, 0));
}

/** Whether an amount can be a price: it isn't negative, and has no fractions of a penny. */
export function isValidPrice(amount: unknown): amount is number {
  if (typeof amount !== 'number' || amount < 0 || amount >= MAX_PRICE) return false;
  const hasWholePence = fromMinorUnits(toMinorUnits(amount)) === amount;
  return hasWholePence;
}

const MAX_PRICE = 10_000_000;

/** The currency for amounts of a club. Clubs that haven't chosen one store "na" or nothing, and get pounds. */
export const currencyCode = (currency: string): string => (/^[a-z]{3}$/i.test(currency) ? currency : 'gbp');

const decimalsByCurrency = new Map<string, number>();

/** The number of decimals in a currency: usually two, but none for yen. */
export function currencyDecimals(currency: string): number {
  const knownDecimals = decimalsByCurrency.get(currency);
  if (knownDecimals !== undefined) return knownDecimals;

  const format = new Intl.NumberFormat('en', { style: 'currency', currency: currencyCode(currency) });
  const decimals = Math.min(2, format.resolvedOptions().maximumFractionDigits ?? 2);
  decimalsByCurrency.set(currency, decimals);
  return decimals;
}

/** Rounds a calculated amount, such as a tax, to something that can be paid. For yen, that is a whole number. */
export function roundToPayableAmount(amount: number, currency: string): number {
  const smallestCoin = 10 ** (2 - currencyDecimals(currency));
  const coins = Math.round(toMinorUnits(amount) / smallestCoin);
  return fromMinorUnits(coins * smallestCoin);
}
