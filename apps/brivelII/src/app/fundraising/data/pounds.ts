import { DEFAULT_TARGET } from '@common/leaderboard';

const formats = new Map<string, Intl.NumberFormat>();

/** As the reader's language writes it. The rewards are paid in pounds everywhere. */
function inPounds(amount: number, options: Intl.NumberFormatOptions): string {
  const language = document.documentElement.lang || 'en';
  const key = language + JSON.stringify(options);
  const format =
    formats.get(key) ??
    new Intl.NumberFormat(language, {
      style: 'currency',
      currency: 'GBP',
      currencyDisplay: 'narrowSymbol',
      ...options,
    });
  formats.set(key, format);
  return format.format(amount);
}

/** "£1,234.50", or with `isShort` no more than it needs: "£2.5". */
export function pounds(amount: number, isShort = false): string {
  return inPounds(amount, isShort ? { minimumFractionDigits: 0 } : { maximumFractionDigits: 3 });
}

/** "£5,058", to the nearest pound. */
export function wholePounds(amount: number): string {
  return inPounds(Math.floor(amount + 0.5), { maximumFractionDigits: 0 });
}

/** A club's target as it was entered: "£1000". */
export function targetText(target: number | undefined): string {
  return target ? inPounds(target, { minimumFractionDigits: 0, useGrouping: false }) : pounds(DEFAULT_TARGET);
}
