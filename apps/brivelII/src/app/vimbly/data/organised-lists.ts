import type { VimblyPlayersData, VimblyTeamsheetPerson } from '@common/wire/vimbly';

export interface ListPosition<Name extends string> {
  list: Name;
  index: number;
}

/**
 * Returns the lists after a row was dragged to another place or into another list. If several rows are selected, they
 * move together. The target index doesn't count the dragged rows.
 */
export function moveRows<Row, Name extends string>(
  lists: Readonly<Record<Name, readonly Row[]>>,
  from: ListPosition<Name>,
  to: ListPosition<Name>,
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

type TeamsheetLists = Pick<VimblyPlayersData, 'teamsheet' | 'subStaff'>;

const userIdsOn = ({ teamsheet = [], subStaff = [] }: TeamsheetLists) =>
  new Set([...teamsheet, ...subStaff].flatMap(({ userAccountId }) => userAccountId || []));

/** Adds people to the team sheet. Anybody who is already on it isn't added again. */
export function addPeople(
  now: TeamsheetLists,
  more: readonly VimblyTeamsheetPerson[],
): VimblyTeamsheetPerson[] {
  const stand = userIdsOn(now);
  return [...(now.teamsheet ?? []), ...more.filter(({ userAccountId = 0 }) => !stand.has(userAccountId))];
}

/**
 * Merges an edited team sheet with changes of the picked team. `before` is the sheet at the start of the editing, and
 * `now` is the latest one.
 */
export function mergeTeamChanges<Written extends Required<TeamsheetLists>>(
  before: TeamsheetLists,
  written: Written,
  now: TeamsheetLists,
): Written {
  const [were, are, stand] = [before, now, written].map(userIdsOn) as [Set<number>, Set<number>, Set<number>];
  const stays = ({ userAccountId = 0 }: VimblyTeamsheetPerson) =>
    !were.has(userAccountId) || are.has(userAccountId);
  const isNew = ({ userAccountId = 0 }: VimblyTeamsheetPerson) =>
    are.has(userAccountId) && !were.has(userAccountId) && !stand.has(userAccountId);
  return {
    ...written,
    teamsheet: [...written.teamsheet.filter(stays), ...(now.teamsheet ?? []).filter(isNew)],
    subStaff: written.subStaff.filter(stays),
  };
}
