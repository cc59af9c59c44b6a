/** A day that people put into calendars, or -1 for none. No type stops a request from naming the year 1e300. */
export const isValidTimestamp = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= -1 && (value as number) < Date.UTC(2200, 0);

/** What somebody wrote, and nothing that only looks like it. */
export const stringOrEmpty = (value: unknown, most = 2000): string =>
  typeof value === 'string' ? value.slice(0, most) : '';
