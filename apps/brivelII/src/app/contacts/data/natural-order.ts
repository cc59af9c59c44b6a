/** Compares texts and treats the digits in them as numbers: "Team 2" comes before "Team 10". */
export function cmpStringsWithNumbers(a: string, b: string | undefined): -1 | 0 | 1 {
  if (!b) return 1;

  const [textA, textB] = [a.toUpperCase(), b.toUpperCase()];
  const [partsA, partsB] = [splitNumbers(textA), splitNumbers(textB)];
  // If only one text begins with a number, they are compared as texts.
  const haveSameStart = isNumber(partsA[0] ?? '') === isNumber(partsB[0] ?? '');
  if (haveSameStart) {
    for (const [index, partA] of partsA.entries()) {
      const partB = partsB[index];
      if (partB === undefined) break;
      const order = compareParts(partA, partB);
      if (order) return order;
    }
  }
  return compareValues(textA, textB);
}

/** Splits "TEAM 10B" into "TEAM ", "10" and "B". */
const splitNumbers = (text: string): string[] => text.match(/\d+|\D+/g) ?? [];
const isNumber = (part: string) => /^\d/.test(part);

/** Compares two numbers, or two texts. */
function compareParts(a: string, b: string): -1 | 0 | 1 {
  return isNumber(a) ? compareValues(BigInt(a), BigInt(b)) : compareValues(a, b);
}

export function compareValues<T extends string | number | bigint>(a: T, b: T): -1 | 0 | 1 {
  if (a < b) return -1;
  return a > b ? 1 : 0;
}
