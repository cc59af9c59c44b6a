/** In pence or cents, in which sums and parts are exact. An exact half rounds away from zero. */
export function toMinorUnits(amount: number): number {
  // The shortest text of a number is the one that was meant: 1.005 is a little less in memory.
  const [digits = '0', exponent = '0'] = String(Math.abs(amount)).split('e');
  return Math.sign(amount) * Math.round(Number(`${digits}e${Number(exponent) + 2}`));
}

export const fromMinorUnits = (amount: number): number => amount / 100;

/** 0.1 and 0.2 are 0.3 here. */
export const sumOf = (amounts: readonly number[]): number =>
  fromMinorUnits(amounts.reduce((sum, amount) => sum + toMinorUnits(amount), 0));

/** A price has no parts of a penny, and is nothing that the club would pay. */
export const isValidPrice = (amount: unknown): amount is number =>
  typeof amount === 'number' &&
  amount >= 0 &&
  amount < 10_000_000 &&
  fromMinorUnits(toMinorUnits(amount)) === amount;

/** Clubs that haven't said in which money they are paid hold "na", or nothing. Their amounts are shown all the same. */
export const currencyCode = (currency: string): string => (/^[a-z]{3}$/i.test(currency) ? currency : 'gbp');

const decimals = new Map<string, number>();

/** With how many decimals people pay: two mostly, and none of a yen. */
export function decimalsOf(currency: string): number {
  const format = () => new Intl.NumberFormat('en', { style: 'currency', currency: currencyCode(currency) });
  const count = decimals.get(currency) ?? Math.min(2, format().resolvedOptions().maximumFractionDigits ?? 2);
  decimals.set(currency, count);
  return count;
}

/** What is worked out of an amount, such as its tax, as somebody could pay it: a yen has no smaller coin. */
export function roundToCoins(amount: number, currency: string): number {
  const coin = 10 ** (2 - decimalsOf(currency));
  return fromMinorUnits(Math.round(toMinorUnits(amount) / coin) * coin);
}
