/** Returns the list with one entry moved to another position. */
export function moved<T>(list: readonly T[], from: number, to: number): T[] {
  const all = [...list];
  all.splice(to, 0, ...all.splice(from, 1));
  return all;
}
