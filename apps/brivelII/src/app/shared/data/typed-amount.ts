/** An amount that somebody is typing. The digits are in cents, pence or the like. */
export interface TypedAmount {
  digits: string;
  /** The number of digits after the decimal point, or undefined if nobody has typed one. */
  decimals?: number;
}

/** The maximum number of digits. */
const MAX_DIGITS = 12;

/**
 * Adds a key to the amount. People can type "1250" for 12.50, as on a till. With a decimal point, "12.5" has the same
 * result.
 */
export function addKeyToAmount(amount: TypedAmount, key: string, precision: number): TypedAmount {
  if (key === 'Backspace') return removeLastKey(amount, precision);
  if (key === '.' || key === ',') return addDecimalPoint(amount, precision);

  const isDigit = /^\d$/.test(key);
  return isDigit ? addDigit(amount, key, precision) : amount;
}

function removeLastKey({ digits, decimals }: TypedAmount, precision: number): TypedAmount {
  if (decimals === undefined) return { digits: digits.slice(0, -1) };

  const hasOnlyDecimalPoint = decimals === 0;
  if (hasOnlyDecimalPoint) return { digits: digits.slice(0, -precision) };

  const zeros = '0'.repeat(precision - decimals + 1);
  return { digits: replaceEnd(digits, zeros), decimals: decimals - 1 };
}

/** Moves the digits before the decimal point. For example, "12" becomes "1200". */
function addDecimalPoint(amount: TypedAmount, precision: number): TypedAmount {
  const hasDecimalPoint = amount.decimals !== undefined;
  if (hasDecimalPoint || !precision) return amount;

  const digits = `${amount.digits || '0'}${'0'.repeat(precision)}`;
  return digits.length > MAX_DIGITS ? { digits: amount.digits } : { digits, decimals: 0 };
}

function addDigit(amount: TypedAmount, digit: string, precision: number): TypedAmount {
  const { digits, decimals } = amount;
  if (decimals === undefined) {
    const newDigits = `${digits}${digit}`.replace(/^0+/, '');
    return { digits: newDigits.length > MAX_DIGITS ? digits : newDigits };
  }
  if (decimals === precision) return amount;

  const zeros = '0'.repeat(precision - decimals - 1);
  return { digits: replaceEnd(digits, digit + zeros), decimals: decimals + 1 };
}

const replaceEnd = (text: string, end: string) => text.slice(0, text.length - end.length) + end;

/**
 * Converts a pasted text into the keys that people would have typed. For example, "1,250.5" becomes the keys for
 * 1250.50.
 */
export function keysOfPastedText(text: string, precision: number): string[] {
  const [, wholePart = '', decimals = ''] = /^(.*?)(?:[.,](\d{1,2}))?\D*$/s.exec(text) ?? [];
  const wholeDigits = wholePart.replace(/\D/g, '');
  const hasDecimals = precision > 0 && decimals !== '';
  return hasDecimals ? [...wholeDigits, '.', ...decimals] : [...wholeDigits];
}
