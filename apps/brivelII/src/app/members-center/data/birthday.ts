/**
 * Completes a birthday with a two-digit year, such as "3/4/07". It uses the latest century in which the birthday isn't
 * in the future.
 */
export function expandBirthYear(dob: string, now = new Date()): string {
  const [day = '', month = '', short = ''] = dob.split('/');
  const century = Math.floor(now.getFullYear() / 100) * 100;
  const year = century + Number(short);
  const isPast = new Date(year, Number(month) - 1, Number(day)) <= now;
  return [day, month, isPast ? year : year - 100].join('/');
}

const monthNames = 'jan|ene feb mar apr|abr may jun jul aug|ago sep oct nov dec|dic'
  .split(' ')
  .map((names) => names.split('|'));
const numericDatePattern = /^(\d{1,4})\s*[./\s-]\s*(\d{1,2})\s*[./\s-]\s*(\d{1,4})$/;

/**
 * Converts a date such as "12-May-98" or "12 de mayo de 1998" to numbers, as in "12-5-98". The time that spreadsheets
 * may add is removed.
 */
function toNumericDate(text: string): string {
  const written = text
    .trim()
    .toLowerCase()
    .replace(/[t\s]+\d{1,2}:.*$/, '');
  const named = /^(\d{1,2})[\s./-]*(?:de\s+)?([a-z]{3})[a-z]*[\s./,-]*(?:del?\s+)?(\d{2,4})$/.exec(written);
  const month = monthNames.findIndex((names) => names.includes(named?.[2] ?? '')) + 1;
  return named && month ? `${named[1]}-${month}-${named[3]}` : written;
}

/** Whether the day certainly comes first in this format, as in "7.8.2013" and "7 Aug 2013". */
const isClearlyDayFirst = (text: string) => /\.|[a-z]{3}/i.test(text);

/**
 * Whether the dates in a list have the month before the day, as in America. Only dates after the 12th of a month show
 * this. If they contradict each other, the majority decides, so that one mistake doesn't change all other birthdays.
 */
export function areDatesMonthFirst(days: readonly string[], countryCode = ''): boolean {
  const read = days
    .filter((day) => !isClearlyDayFirst(day))
    .flatMap((day) => [numericDatePattern.exec(toNumericDate(day))?.slice(1, 3).map(Number) ?? []])
    .filter(([first = 0]) => first > 0 && first < 32);
  const late = (place: 0 | 1) => read.filter((numbers) => numbers[place]! > 12).length;
  const [dayFirst, monthFirst] = [late(0), late(1)];
  const isAmerican = countryCode.toLowerCase() === 'us';
  if (dayFirst && monthFirst) return dayFirst === monthFirst ? isAmerican : monthFirst > dayFirst;

  const speaksAgainst = isAmerican ? dayFirst : monthFirst;
  return 3 * speaksAgainst > read.length ? !isAmerican : isAmerican;
}

/**
 * Converts a birthday to the form in which it is stored, such as "12/05/1998". It understands "12.5.98", "1998-05-12",
 * "12 May 1998" and others.
 */
export function parseBirthday(text: string, monthFirst = false, now = new Date()): string | undefined {
  const [first, second, last] = numericDatePattern.exec(toNumericDate(text))?.slice(1) ?? [];
  if (!first || !second || !last) return undefined;

  const [date, month, year] =
    first.length === 4
      ? [last, second, first]
      : monthFirst && !isClearlyDayFirst(text)
        ? [second, first, last]
        : [first, second, last];
  const whole = [date.padStart(2, '0'), month.padStart(2, '0'), year].join('/');
  const dob = year.length === 2 ? expandBirthYear(whole, now) : whole;
  return isPlausibleBirthday(dob, now) ? dob : undefined;
}

/** Whether the day exists, is in the past, and is less than 120 years ago. */
function isPlausibleBirthday(dob: string, now: Date): boolean {
  const [date = 0, month = 0, year = 0] = dob.split('/').map(Number);
  const day = new Date(year, month - 1, date);
  return (
    day.getDate() === date && day.getMonth() === month - 1 && day <= now && year > now.getFullYear() - 120
  );
}
