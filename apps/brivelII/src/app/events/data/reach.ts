import { DAY_MS } from '@common/time';

/** How far back the calendar goes: half a year. */
export const REACH = 15_770_000_000;
/** Home shows the events of this many days, and only marks for later ones. */
export const NEAR = 9;
export const LATER = 28;

/** The part of the calendar that home shows. It consists of whole days, so that requests within a day are equal. */
export function comingWeeks(): { from: number; until: number } {
  const today = Math.floor(Date.now() / DAY_MS) * DAY_MS;
  return { from: today - 2 * DAY_MS, until: today + (LATER + 3) * DAY_MS };
}
