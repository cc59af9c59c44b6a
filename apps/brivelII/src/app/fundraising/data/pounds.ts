import { DEFAULT_TARGET } from '@common/leaderboard';

const formats = new Map<string, Intl.NumberFormat>();

/** Formats an amount in the user's language. Rewards are always paid in pounds, even in other countries. */
function formatAmount(amount: number, options: Intl.NumberFormatOptions): string {
  const language = document.documentElement.lang || 'en';
  const key = language + JSON.stringify(options);
  const format = formats.get(key) ?? createFormat(language, options);
  formats.set(key, format);
  return format.format(amount);
}

function createFormat(language: string, options: Intl.NumberFormatOptions): Intl.NumberFormat {
  return new Intl.NumberFormat(language, {
    style: 'currency',
    currency: 'GBP',
    currencyDisplay: 'narrowSymbol',
    ...options,
  });
}

/** Formats an amount, such as "£1,234.50". With `isShort`, it has no more decimals than necessary, such as "£2.5". */
export function formatPounds(amount: number, isShort = false): string {
  const options = isShort ? { minimumFractionDigits: 0 } : { maximumFractionDigits: 3 };
  return formatAmount(amount, options);
}

/** Rounds an amount to whole pounds, such as "£5,058". */
export function formatWholePounds(amount: number): string {
  const roundedAmount = Math.floor(amount + 0.5);
  return formatAmount(roundedAmount, { maximumFractionDigits: 0 });
}

/** Formats a club's target without a separator for thousands, such as "£1000". */
export function formatTarget(target: number | undefined): string {
  if (!target) return formatPounds(DEFAULT_TARGET);
  return formatAmount(target, { minimumFractionDigits: 0, useGrouping: false });
}
