/**
 * Whether a value is a time before the year 2200, or -1 for none. The type of a request would also allow the year
 * 1e300.
 */
export const isValidTimestamp = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= -1 && (value as number) < Date.UTC(2200, 0);

/** Returns the value if it is a string, cut to its maximum length, and otherwise an empty string. */
export const stringOrEmpty = (value: unknown, maxLength = 2000): string =>
  typeof value === 'string' ? value.slice(0, maxLength) : '';
