import type { LanguageService } from '@app/platform/data/language.service';

const SECONDS_PER_UNIT = [
  ['year', 31_536_000],
  ['month', 2_592_000],
  ['week', 604_800],
  ['day', 86_400],
  ['hour', 3600],
  ['min', 60],
  ['second', 1],
] as const;

/** The time until this moment in its largest unit, such as "3 hours", "1 min", "Ending Now" or "Ended". */
export function deadlineText(deadline: number, language: LanguageService, now = Date.now()): string {
  const secondsLeft = Math.floor((deadline - now) / 1000);
  if (secondsLeft < 1) return language.text('event.deadline.ended');
  if (secondsLeft < 10) return language.text('event.deadline.now');

  const largestUnit = SECONDS_PER_UNIT.find(([, seconds]) => secondsLeft >= seconds);
  const [unit, secondsPerUnit] = largestUnit ?? SECONDS_PER_UNIT[6];
  const count = Math.floor(secondsLeft / secondsPerUnit);
  return language.text(`event.deadline.${unit}`, { count });
}
