import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { DateTime } from 'luxon';

/** How dates and times are written in the table. */
export interface ReadingOptions {
  dates: DateTimeService;
  currentDateFormat: string;
  currentTimezone: string;
  /** Translates whether a match is at home or away. */
  text: (place: 'homeGame' | 'awayGame') => string;
}

export const dateFormats = [
  { pattern: 'dd/MM/yy', label: 'DD/MM/YY' },
  { pattern: 'dd.MM.yy', label: 'DD.MM.YY' },
  { pattern: 'dd-MM-yy', label: 'DD-MM-YY' },
  { pattern: 'MM/dd/yy', label: 'MM/DD/YY' },
  { pattern: 'MM/dd/yyyy', label: 'MM/DD/YYYY' },
  { pattern: 'dd.MM.yyyy', label: 'DD.MM.YYYY' },
  { pattern: 'dd/MM/yyyy', label: 'DD/MM/YYYY' },
  { pattern: 'dd-MM-yyyy', label: 'DD-MM-YYYY' },
  { pattern: 'dd-MMM-yy', label: 'DD-MMM-YY' },
  { pattern: 'dd/MMM/yy', label: 'DD/MMM/YY' },
  { pattern: 'dd-MMM-yyyy', label: 'DD-MMM-YYYY' },
  { pattern: 'dd.MM.yy hh:mm', label: 'DD.MM.YY hh:mm' },
  { pattern: 'EEE dd MMMM yyyy', label: 'dddd DD MMMM YYYY - PlayCricket' },
  { pattern: 'EEE dd MMMM yyyy, h:mm', label: 'dddd DD MMMM YYYY, h:mm - theFA' },
];

/** Formats of dates that can't be misread, whatever the other dates look like. */
const unambiguousFormats = ['d MMM yyyy', 'd MMMM yyyy', 'd MMM yy', 'yyyy MM dd'];

const timePatterns = ['HH:mm', 'H:mm', 'h a', 'hh a', 'h:mm a'];

export const isUnknownTime = (text: string) => /^(tbc)?$/i.test(text.trim());

/** Reads a date, with the time if there is one beside it. */
export function readDate(text: string, reading: ReadingOptions): DateTime | undefined {
  const known = readInCurrentFormat(text, reading);
  if (known) return known;

  const [, day = text, time = ''] = dateAndTimePattern.exec(text) ?? [];
  const date = readInCurrentFormat(day, reading) ?? readUnambiguousDate(day, reading);
  const clock = readTime(time, reading);
  return date && clock ? date.set({ hour: clock.hour, minute: clock.minute }) : date;
}

const dateAndTimePattern = /^(.*?)(?:,?\s+|T)(\d{1,2}:\d{2}(?::\d{2})?(?:\s*[ap]\.?m\.?)?)\s*$/i;
const withoutTime = (text: string) => dateAndTimePattern.exec(text)?.[1] ?? text;

const withoutWeekday = (text: string) => text.trim().replace(/^\p{L}+[.,]*\s+(?=\d)/u, '');

function readUnambiguousDate(text: string, { dates, currentTimezone }: ReadingOptions) {
  const plain = withoutWeekday(text)
    .replace(/^(\d+)(st|nd|rd|th)\b/i, '$1')
    .replace(/[\s,./-]+/g, ' ');
  return parseWithPatterns(plain, unambiguousFormats, currentTimezone, dates);
}

function readInCurrentFormat(text: string, { dates, currentDateFormat, currentTimezone }: ReadingOptions) {
  // Also accept days and months without a leading zero, and the full names of weekdays.
  const looser = currentDateFormat.replace('dd', 'd').replace(/\bMM\b/, 'M');
  const patterns = [currentDateFormat, looser].flatMap((format) => [format, format.replace('EEE', 'EEEE')]);
  const written = currentDateFormat.includes('EEE') ? text.trim() : withoutWeekday(text);
  return parseWithPatterns(written.replace(/\s+/g, ' '), [...new Set(patterns)], currentTimezone, dates);
}

export function readTime(text: string, { dates, currentTimezone }: ReadingOptions): DateTime | undefined {
  const clean = text
    .trim()
    .replace(/^(\d{1,2})[.h](\d{2})/i, '$1:$2')
    .replace(/^(\d{1,2}:\d{2}):\d{2}/, '$1')
    .replace(/\s*([ap])\.?m\.?$/i, ' $1m');
  return parseWithPatterns(clean, timePatterns, currentTimezone, dates);
}

/**
 * Finds the format of a column if none of its dates has the current one. Returns undefined unless one format fits all
 * of them.
 */
export function findDateFormat(values: readonly string[], reading: ReadingOptions): string | undefined {
  const filled = values.filter((value) => value.trim());
  for (const days of filled.length ? [filled, filled.map(withoutTime)] : []) {
    if (days.some((day) => readInCurrentFormat(day, reading))) return undefined;
    const fitting = dateFormats.find(({ pattern: currentDateFormat }) =>
      days.every((day) => readInCurrentFormat(day, { ...reading, currentDateFormat })),
    );
    if (fitting) return fitting.pattern;
  }
  return undefined;
}

/** Tries each pattern, with the names of months in English and in Spanish. */
function parseWithPatterns(
  text: string,
  patterns: string[],
  zone: string,
  dates: DateTimeService,
): DateTime | undefined {
  for (const pattern of patterns) {
    for (const locale of /[A-Za-zÀ-ÿ]{2}/.test(text) ? ['en', 'es'] : ['en']) {
      const date = dates.fromFormat(text, pattern, { zone, locale });
      if (date.isValid) return date;
    }
  }
  return undefined;
}
