/**
 * Completes a birthday with a two-digit year, such as "3/4/07". It uses the latest century in which the birthday isn't
 * in the future.
 */
export function expandBirthYear(dob: string, now = new Date()): string {
  const [day = '', month = '', twoDigitYear = ''] = dob.split('/');
  const currentCentury = Math.floor(now.getFullYear() / 100) * 100;
  const year = currentCentury + Number(twoDigitYear);
  const isPast = new Date(year, Number(month) - 1, Number(day)) <= now;
  return [day, month, isPast ? year : year - 100].join('/');
}

const monthNames = 'jan|ene feb mar apr|abr may jun jul aug|ago sep oct nov dec|dic'
  .split(' ')
  .map((names) => names.split('|'));
const numericDatePattern = /^(\d{1,4})\s*[./\s-]\s*(\d{1,2})\s*[./\s-]\s*(\d{1,4})$/;

const monthNameDatePattern = /^(\d{1,2})[\s./-]*(?:de\s+)?([a-z]{3})[a-z]*[\s./,-]*(?:del?\s+)?(\d{2,4})$/;

/**
 * Converts a date such as "12-May-98" or "12 de mayo de 1998" to numbers, as in "12-5-98". The time that spreadsheets
 * may add is removed.
 */
function toNumericDate(text: string): string {
  const dateText = text
    .trim()
    .toLowerCase()
    .replace(/[t\s]+\d{1,2}:.*$/, '');
  const [, day, monthName = '', year] = monthNameDatePattern.exec(dateText) ?? [];
  const month = monthNames.findIndex((names) => names.includes(monthName)) + 1;
  return month ? `${day}-${month}-${year}` : dateText;
}

/** Whether the day certainly comes first in this format, as in "7.8.2013" and "7 Aug 2013". */
const isClearlyDayFirst = (text: string) => /\.|[a-z]{3}/i.test(text);

/**
 * Whether the dates in a list have the month before the day, as in America. Only dates after the 12th of a month show
 * this. If they contradict each other, the majority decides, so that one mistake doesn't change all other birthdays.
 */
export function areDatesMonthFirst(dates: readonly string[], countryCode = ''): boolean {
  const { dayFirstCount, monthFirstCount, totalCount } = countDateOrders(dates);
  const isAmericanClub = countryCode.toLowerCase() === 'us';
  const isContradictory = dayFirstCount > 0 && monthFirstCount > 0;
  if (isContradictory) {
    const isMajorityClear = dayFirstCount !== monthFirstCount;
    return isMajorityClear ? monthFirstCount > dayFirstCount : isAmericanClub;
  }

  // The club's country decides. Only if more than a third of the dates have another order, they can't all be mistakes.
  const unusualCount = isAmericanClub ? dayFirstCount : monthFirstCount;
  const isUnusualOrder = unusualCount > totalCount / 3;
  return isUnusualOrder ? !isAmericanClub : isAmericanClub;
}

/** Counts the dates in which the day is certainly the first number, and those in which it is the second one. */
function countDateOrders(dates: readonly string[]) {
  const dayMonthPairs = dates
    .filter((date) => !isClearlyDayFirst(date))
    .map((date) => numericDatePattern.exec(toNumericDate(date))?.slice(1, 3).map(Number) ?? [])
    .filter(([firstNumber = 0]) => firstNumber > 0 && firstNumber < 32);
  // A number above 12 can't be a month.
  const dayFirstPairs = dayMonthPairs.filter(([firstNumber = 0]) => firstNumber > 12);
  const monthFirstPairs = dayMonthPairs.filter(([, secondNumber = 0]) => secondNumber > 12);
  return {
    dayFirstCount: dayFirstPairs.length,
    monthFirstCount: monthFirstPairs.length,
    totalCount: dayMonthPairs.length,
  };
}

/**
 * Converts a birthday to the form in which it is stored, such as "12/05/1998". It understands "12.5.98", "1998-05-12",
 * "12 May 1998" and others.
 */
export function parseBirthday(text: string, isMonthFirst = false, now = new Date()): string | undefined {
  const [first, second, third] = numericDatePattern.exec(toNumericDate(text))?.slice(1) ?? [];
  if (!first || !second || !third) return undefined;

  let [day, month, year] = [first, second, third];
  if (first.length === 4) {
    [year, month, day] = [first, second, third];
  } else if (isMonthFirst && !isClearlyDayFirst(text)) {
    [month, day, year] = [first, second, third];
  }
  const birthday = [day.padStart(2, '0'), month.padStart(2, '0'), year].join('/');
  const fullBirthday = year.length === 2 ? expandBirthYear(birthday, now) : birthday;
  return isPlausibleBirthday(fullBirthday, now) ? fullBirthday : undefined;
}

/** Whether the day exists, is in the past, and is less than 120 years ago. */
function isPlausibleBirthday(dob: string, now: Date): boolean {
  const [day = 0, month = 0, year = 0] = dob.split('/').map(Number);
  const date = new Date(year, month - 1, day);
  // A date such as 31 February becomes a day in March.
  const isExistingDay = date.getDate() === day && date.getMonth() === month - 1;
  const isPast = date <= now;
  return isExistingDay && isPast && year > now.getFullYear() - MAX_AGE;
}

const MAX_AGE = 120;
