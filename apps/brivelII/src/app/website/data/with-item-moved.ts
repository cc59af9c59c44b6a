/** Returns the list with one entry moved to another position. */
export function withItemMoved<T>(list: readonly T[], from: number, to: number): T[] {
  const newList = [...list];
  const movedItems = newList.splice(from, 1);
  newList.splice(to, 0, ...movedItems);
  return newList;
}
