/** Nobody is born tomorrow: the latest century in which the day has been. */
export function withWholeYear(dob: string, now = new Date()): string {
  const [day = '', month = '', short = ''] = dob.split('/');
  const century = Math.floor(now.getFullYear() / 100) * 100;
  const year = century + Number(short);
  const isPast = new Date(year, Number(month) - 1, Number(day)) <= now;
  return [day, month, isPast ? year : year - 100].join('/');
}

/** A birthday as it is kept, "12/05/1998", from what people write: "12.5.98", "1998-05-12". */
export function readBirthday(text: string, now = new Date()): string | undefined {
  // A sheet may give a day its midnight.
  const day = text.trim().replace(/[T\s]+\d{1,2}:.*$/, '');
  const [first, month, last] =
    /^(\d{1,4})\s*[./\s-]\s*(\d{1,2})\s*[./\s-]\s*(\d{1,4})$/.exec(day)?.slice(1) ?? [];
  if (!first || !month || !last) return undefined;
  const [date, year] = first.length === 4 ? [last, first] : [first, last];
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
