import { DAY_MS } from '@common/time';

/** How far back a calendar reaches: half a year. */
export const REACH = 15_770_000_000;
/** The next events of home lie within this many days; the marks behind them reach further. */
export const NEAR = 9;
export const LATER = 28;

/** What home shows of the calendar, in whole days, so that who asks a moment later asks for the same. */
export function comingWeeks(): { from: number; until: number } {
  const today = Math.floor(Date.now() / DAY_MS) * DAY_MS;
  return { from: today - 2 * DAY_MS, until: today + (LATER + 3) * DAY_MS };
}
