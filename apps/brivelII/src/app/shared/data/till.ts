/** An amount that is being typed, in the smaller unit of the currency. */
export interface Till {
  digits: string;
  /** The number of digits after the decimal point, or undefined if nobody has typed one. */
  decimals?: number;
}

/** The maximum number of digits. */
const LONGEST = 12;

/**
 * Adds a key to the amount. Like on a till, people can type "1250" for 12.50. If they type a decimal point, as in
 * "12.5", the result is the same.
 */
export function typedOnTill({ digits, decimals }: Till, key: string, precision: number): Till {
  const withLast = (count: number, last: string) => digits.slice(0, digits.length - count) + last;
  if (key === 'Backspace') {
    if (decimals === undefined) return { digits: digits.slice(0, -1) };
    if (!decimals) return { digits: digits.slice(0, -precision) };
    return {
      digits: withLast(precision - decimals + 1, '0'.repeat(precision - decimals + 1)),
      decimals: decimals - 1,
    };
  }
  if (key === '.' || key === ',') {
    if (decimals !== undefined || !precision) return { digits, decimals };
    const whole = `${digits || '0'}${'0'.repeat(precision)}`;
    return whole.length > LONGEST ? { digits } : { digits: whole, decimals: 0 };
  }
  if (!/^\d$/.test(key)) return { digits, decimals };
  if (decimals === undefined) {
    const next = `${digits}${key}`.replace(/^0+/, '');
    return { digits: next.length > LONGEST ? digits : next };
  }
  if (decimals === precision) return { digits, decimals };

  const rest = precision - decimals;
  return { digits: withLast(rest, key + '0'.repeat(rest - 1)), decimals: decimals + 1 };
}

/**
 * Converts a pasted text into the keys that people would have typed. For example, "1,250.5" becomes the keys for
 * 1250.50.
 */
export function pastedKeys(text: string, precision: number): string[] {
  const [, whole = '', decimals = ''] = /^(.*?)(?:[.,](\d{1,2}))?\D*$/s.exec(text) ?? [];
  return [...whole.replace(/\D/g, ''), ...(precision && decimals ? `.${decimals}` : '')];
}
