import type { LanguageService } from '@app/platform/data/language.service';

const units = [
  ['year', 31_536_000],
  ['month', 2_592_000],
  ['week', 604_800],
  ['day', 86_400],
  ['hour', 3600],
  ['min', 60],
  ['second', 1],
] as const;

/** The time until this moment in its largest unit, such as "3 hours", "1 min", "Ending Now" or "Ended". */
export function deadlineText(moment: number, language: LanguageService, now = Date.now()): string {
  const seconds = Math.floor((moment - now) / 1000);
  if (seconds < 1) return language.text('event.deadline.ended');
  if (seconds < 10) return language.text('event.deadline.now');
  const [unit, length] = units.find(([, size]) => seconds >= size) ?? units[6];
  return language.text(`event.deadline.${unit}`, { count: Math.floor(seconds / length) });
}
