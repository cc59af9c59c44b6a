/** Compares texts and treats the digits in them as numbers: "Team 2" comes before "Team 10". */
export function cmpStringsWithNumbers(a: string, b: string | undefined): -1 | 0 | 1 {
  if (!b) return 1;
  const [one, other] = [a.toUpperCase(), b.toUpperCase()];
  const [ones, others] = [runsOf(one), runsOf(other)];
  if (ones[0] && others[0] && isNumber(ones[0]) === isNumber(others[0])) {
    for (let at = 0; at < Math.min(ones.length, others.length); at++) {
      const order = compareRuns(ones[at] as string, others[at] as string);
      if (order) return order;
    }
  }
  return compare(one, other);
}

const runsOf = (text: string) => text.match(/\d+|\D+/g) ?? [];
const isNumber = (run: string) => /^\d/.test(run);

function compareRuns(a: string, b: string): -1 | 0 | 1 {
  return isNumber(a) ? compare(BigInt(a), BigInt(b)) : compare(a, b);
}

export function compare<T extends string | number | bigint>(a: T, b: T): -1 | 0 | 1 {
  return a < b ? -1 : a > b ? 1 : 0;
}
