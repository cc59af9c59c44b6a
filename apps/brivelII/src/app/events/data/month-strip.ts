import type { DateTimeService } from '@app/platform/data/date-time.service';

/** A month to jump to, or today, which has its own entry. */
export interface StripMonth {
  millis: number;
  today: boolean;
  yearNum: number;
}

/** The strip shows twelve months, and moves by half a year. */
export const MONTHS_PER_STEP = 6;

/** Twelve months, beginning `monthsBefore` months before today's. */
export function stripMonths(
  startOfToday: number,
  monthsBefore: number,
  dates: DateTimeService,
): StripMonth[] {
  const today = dates.fromMillis(startOfToday).startOf('day');
  const offsets = Array.from({ length: 2 * MONTHS_PER_STEP }, (_, index) => index - monthsBefore);
  return offsets.flatMap((months) => {
    const firstDay = today.startOf('month').plus({ months });
    const isToday = +firstDay === +today;
    const month = { millis: firstDay.toMillis(), today: isToday, yearNum: firstDay.year };
    const isCurrentMonth = months === 0;
    if (!isCurrentMonth || isToday) return [month];

    const todaysEntry = { ...month, millis: today.toMillis(), today: true };
    return [month, todaysEntry];
  });
}
