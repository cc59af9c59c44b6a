import type { DateTimeService } from '@app/platform/data/date-time.service';

/** A month to jump to, or today, which has its own entry. */
export interface StripMonth {
  millis: number;
  today: boolean;
  yearNum: number;
}

/** The strip shows twelve months, and moves by half a year. */
export const MONTHS_PER_STEP = 6;

/** Twelve months, beginning `before` months before today's. */
export function stripMonths(startOfToday: number, before: number, dates: DateTimeService): StripMonth[] {
  const today = dates.fromMillis(startOfToday).startOf('day');
  return Array.from({ length: 2 * MONTHS_PER_STEP }, (_, index) => index - before).flatMap((months) => {
    const first = today.startOf('month').plus({ months });
    const isToday = +first === +today;
    const entry = { millis: first.toMillis(), today: isToday, yearNum: first.year };
    return months || isToday ? [entry] : [entry, { ...entry, millis: today.toMillis(), today: true }];
  });
}
