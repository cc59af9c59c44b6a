/** Returns the median. The average would depend too much on single slow runs. */
export function median(values: number[]): number {
  const sortedValues = [...values].sort((one, other) => one - other);
  const middleIndex = Math.floor(sortedValues.length / 2);
  return sortedValues[middleIndex] ?? NaN;
}
