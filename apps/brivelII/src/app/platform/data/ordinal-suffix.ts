/** The English suffix of a number: "st" for 1 and 21, but "th" for 11. */
export function ordinalSuffix(number: number): string {
  const endsWithTeen = Math.floor((number % 100) / 10) === 1;
  if (endsWithTeen) return 'th';

  const lastDigit = number % 10;
  return { 1: 'st', 2: 'nd', 3: 'rd' }[lastDigit] ?? 'th';
}
