import { DAY_MS } from '@common/time';

/** How far back the calendar goes: half a year. */
export const CALENDAR_PAST_MS = 15_770_000_000;
/** Home lists the events of the next nine days. Of later events, it only marks the days, for four weeks. */
export const NEAR_DAYS = 9;
export const LATER_DAYS = 28;

/** The part of the calendar that home shows. It consists of whole days, so that requests within a day are equal. */
export function comingWeeksRange(): { from: number; until: number } {
  const startOfToday = Math.floor(Date.now() / DAY_MS) * DAY_MS;
  const daysBeforeToday = 2;
  const daysAfterToday = LATER_DAYS + 3;
  return { from: startOfToday - daysBeforeToday * DAY_MS, until: startOfToday + daysAfterToday * DAY_MS };
}
