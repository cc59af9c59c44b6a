/** Nobody is born tomorrow: the latest century in which the day has been. */
export function withWholeYear(dob: string, now = new Date()): string {
  const [day = '', month = '', short = ''] = dob.split('/');
  const century = Math.floor(now.getFullYear() / 100) * 100;
  const year = century + Number(short);
  const isPast = new Date(year, Number(month) - 1, Number(day)) <= now;
  return [day, month, isPast ? year : year - 100].join('/');
}

const months = 'jan|ene feb mar apr|abr may jun jul aug|ago sep oct nov dec|dic'
  .split(' ')
  .map((names) => names.split('|'));
const parts = /^(\d{1,4})\s*[./\s-]\s*(\d{1,2})\s*[./\s-]\s*(\d{1,4})$/;

/** "12-May-98" and "12 de mayo de 1998" in figures. A sheet may give a day its midnight. */
function inFigures(text: string): string {
  const written = text
    .trim()
    .toLowerCase()
    .replace(/[t\s]+\d{1,2}:.*$/, '');
  const named = /^(\d{1,2})[\s./-]*(?:de\s+)?([a-z]{3})[a-z]*[\s./,-]*(?:del?\s+)?(\d{2,4})$/.exec(written);
  const month = months.findIndex((names) => names.includes(named?.[2] ?? '')) + 1;
  return named && month ? `${named[1]}-${month}-${named[3]}` : written;
}

/** "7.8.2013" and "7 Aug 2013" have the day first wherever they are written. */
const hasOwnOrder = (text: string) => /\.|[a-z]{3}/i.test(text);

/**
 * Whether a list has the month before the day, as in America. Days after the 12th tell which it is. One of them may be a
 * slip, which turns nobody else's birthday round: against the order of the club's country a good part of the list has to speak.
 */
export function hasMonthFirst(days: readonly string[], countryCode = ''): boolean {
  const read = days
    .filter((day) => !hasOwnOrder(day))
    .flatMap((day) => [parts.exec(inFigures(day))?.slice(1, 3).map(Number) ?? []])
    .filter(([first = 0]) => first > 0 && first < 32);
  const late = (place: 0 | 1) => read.filter((numbers) => numbers[place]! > 12).length;
  const [dayFirst, monthFirst] = [late(0), late(1)];
  const isAmerican = countryCode.toLowerCase() === 'us';
  if (dayFirst && monthFirst) return dayFirst === monthFirst ? isAmerican : monthFirst > dayFirst;

  const speaksAgainst = isAmerican ? dayFirst : monthFirst;
  return 3 * speaksAgainst > read.length ? !isAmerican : isAmerican;
}

/** A birthday as it is kept, "12/05/1998", from what people write: "12.5.98", "1998-05-12", "12 May 1998". */
export function readBirthday(text: string, monthFirst = false, now = new Date()): string | undefined {
  const [first, second, last] = parts.exec(inFigures(text))?.slice(1) ?? [];
  if (!first || !second || !last) return undefined;

  const [date, month, year] =
    first.length === 4
      ? [last, second, first]
      : monthFirst && !hasOwnOrder(text)
        ? [second, first, last]
        : [first, second, last];
  const whole = [date.padStart(2, '0'), month.padStart(2, '0'), year].join('/');
  const dob = year.length === 2 ? withWholeYear(whole, now) : whole;
  return isPastDay(dob, now) ? dob : undefined;
}

/** The 31st of February is none, and nobody is older than 120. */
function isPastDay(dob: string, now: Date): boolean {
  const [date = 0, month = 0, year = 0] = dob.split('/').map(Number);
  const day = new Date(year, month - 1, date);
  return (
    day.getDate() === date && day.getMonth() === month - 1 && day <= now && year > now.getFullYear() - 120
  );
}
