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
  const wholeDate = readInCurrentFormat(text, reading);
  if (wholeDate) return wholeDate;

  const [, dayText = text, timeText = ''] = dateAndTimePattern.exec(text) ?? [];
  const date = readInCurrentFormat(dayText, reading) ?? readUnambiguousDate(dayText, reading);
  const time = readTime(timeText, reading);
  if (!date || !time) return date;
  return date.set({ hour: time.hour, minute: time.minute });
}

const dateAndTimePattern = /^(.*?)(?:,?\s+|T)(\d{1,2}:\d{2}(?::\d{2})?(?:\s*[ap]\.?m\.?)?)\s*$/i;
const withoutTime = (text: string) => dateAndTimePattern.exec(text)?.[1] ?? text;

const withoutWeekday = (text: string) => text.trim().replace(/^\p{L}+[.,]*\s+(?=\d)/u, '');

function readUnambiguousDate(text: string, { dates, currentTimezone }: ReadingOptions) {
  const textWithSpaces = withoutWeekday(text)
    .replace(/^(\d+)(st|nd|rd|th)\b/i, '$1')
    .replace(/[\s,./-]+/g, ' ');
  return parseWithPatterns(textWithSpaces, unambiguousFormats, currentTimezone, dates);
}

function readInCurrentFormat(text: string, { dates, currentDateFormat, currentTimezone }: ReadingOptions) {
  // Also accept days and months without a leading zero, and the full names of weekdays.
  const formatWithoutZeros = currentDateFormat.replace('dd', 'd').replace(/\bMM\b/, 'M');
  const formats = [currentDateFormat, formatWithoutZeros];
  const patterns = new Set(formats.flatMap((format) => [format, format.replace('EEE', 'EEEE')]));
  const hasWeekday = currentDateFormat.includes('EEE');
  const dateText = hasWeekday ? text.trim() : withoutWeekday(text);
  return parseWithPatterns(dateText.replace(/\s+/g, ' '), [...patterns], currentTimezone, dates);
}

export function readTime(text: string, { dates, currentTimezone }: ReadingOptions): DateTime | undefined {
  const timeText = text
    .trim()
    .replace(/^(\d{1,2})[.h](\d{2})/i, '$1:$2')
    .replace(/^(\d{1,2}:\d{2}):\d{2}/, '$1')
    .replace(/\s*([ap])\.?m\.?$/i, ' $1m');
  return parseWithPatterns(timeText, timePatterns, currentTimezone, dates);
}

/**
 * Finds the format of a column if none of its dates has the current one. Returns undefined unless one format fits all
 * of them.
 */
export function findDateFormat(values: readonly string[], reading: ReadingOptions): string | undefined {
  const dateTexts = values.filter((value) => value.trim());
  if (!dateTexts.length) return undefined;

  for (const texts of [dateTexts, dateTexts.map(withoutTime)]) {
    const isCurrentFormatUsed = texts.some((text) => readInCurrentFormat(text, reading));
    if (isCurrentFormatUsed) return undefined;

    const fittingFormat = dateFormats.find(({ pattern }) =>
      texts.every((text) => readInCurrentFormat(text, { ...reading, currentDateFormat: pattern })),
    );
    if (fittingFormat) return fittingFormat.pattern;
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
  const hasWords = /[A-Za-zÀ-ÿ]{2}/.test(text);
  const locales = hasWords ? ['en', 'es'] : ['en'];
  for (const pattern of patterns) {
    for (const locale of locales) {
      const date = dates.fromFormat(text, pattern, { zone, locale });
      if (date.isValid) return date;
    }
  }
  return undefined;
}
