/** In pence or cents, in which sums and parts are exact. An exact half rounds away from zero. */
export function inMinor(amount: number): number {
  // The shortest text of a number is the one that was meant: 1.005 is a little less in memory.
  const [digits = '0', exponent = '0'] = String(Math.abs(amount)).split('e');
  return Math.sign(amount) * Math.round(Number(`${digits}e${Number(exponent) + 2}`));
}

export const fromMinor = (amount: number): number => amount / 100;

/** 0.1 and 0.2 are 0.3 here. */
export const sumOf = (amounts: readonly number[]): number =>
  fromMinor(amounts.reduce((sum, amount) => sum + inMinor(amount), 0));

/** A price has no parts of a penny, and is nothing that the club would pay. */
export const isPrice = (amount: unknown): amount is number =>
  typeof amount === 'number' && amount >= 0 && amount < 10_000_000 && fromMinor(inMinor(amount)) === amount;

const coins = new Map<string, number>();

function coinOf(currency: string): number {
  const format = new Intl.NumberFormat('en', { style: 'currency', currency: currency || 'gbp' });
  const { maximumFractionDigits = 2 } = format.resolvedOptions();
  return 10 ** Math.max(0, 2 - maximumFractionDigits);
}

/** What is worked out of an amount, such as its tax, as somebody could pay it: a yen has no smaller coin. */
export function inCoins(amount: number, currency: string): number {
  const coin = coins.get(currency) ?? coinOf(currency);
  coins.set(currency, coin);
  return fromMinor(Math.round(inMinor(amount) / coin) * coin);
}
