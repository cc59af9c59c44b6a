/**
 * Whether a value is a timestamp before the year 2200, or -1, which stands for “never”. The type of a request only says
 * that it is a number.
 */
export function isValidTimestamp(value: unknown): value is number {
  const isInteger = typeof value === 'number' && Number.isInteger(value);
  return isInteger && value >= -1 && value < Date.UTC(2200, 0);
}

/** Returns the value if it is a string, cut to its maximum length, and otherwise an empty string. */
export const stringOrEmpty = (value: unknown, maxLength = 2000): string =>
  typeof value === 'string' ? value.slice(0, maxLength) : '';
