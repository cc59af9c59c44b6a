export interface Place<Name extends string> {
  list: Name;
  index: number;
}

/**
 * Lists after something was dragged to another place, within its list or into another one. Several that are chosen
 * move together when one of them is dragged. The index of the place counts without what is dragged.
 */
export function dragged<Row, Name extends string>(
  lists: Readonly<Record<Name, readonly Row[]>>,
  from: Place<Name>,
  to: Place<Name>,
  isChosen: (row: Row) => boolean = () => false,
): Record<Name, Row[]> {
  const row = lists[from.list][from.index] as Row;
  const names = Object.keys(lists) as Name[];
  const moving = isChosen(row) ? names.flatMap((name) => lists[name].filter(isChosen)) : [row];
  const stays = (other: Row) => !moving.includes(other);
  const next = lists[to.list]
    .filter((other) => other !== row)
    .slice(to.index)
    .find(stays);
  const result = Object.fromEntries(names.map((name) => [name, lists[name].filter(stays)])) as Record<
    Name,
    Row[]
  >;
  const target = result[to.list];
  target.splice(next === undefined ? target.length : target.indexOf(next), 0, ...moving);
  return result;
}
