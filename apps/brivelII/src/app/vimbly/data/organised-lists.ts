import type { VimblyPlayersData, VimblyTeamsheetPerson } from '@common/wire/vimbly';

export interface ListPosition<Name extends string> {
  list: Name;
  index: number;
}

/**
 * Returns the lists after a row was dragged to another place or into another list. If several rows are selected, they
 * move together. The target index doesn't count the dragged row.
 */
export function moveRows<Row, Name extends string>(
  lists: Readonly<Record<Name, readonly Row[]>>,
  from: ListPosition<Name>,
  to: ListPosition<Name>,
  isSelected: (row: Row) => boolean = () => false,
): Record<Name, Row[]> {
  const draggedRow = lists[from.list][from.index] as Row;
  const listNames = Object.keys(lists) as Name[];
  const movedRows = isSelected(draggedRow)
    ? listNames.flatMap((name) => lists[name].filter(isSelected))
    : [draggedRow];
  const isNotMoved = (row: Row) => !movedRows.includes(row);
  // The rows are inserted before the first row behind the target that doesn't move itself.
  const targetRows = lists[to.list].filter((row) => row !== draggedRow);
  const nextRow = targetRows.slice(to.index).find(isNotMoved);

  const newLists = Object.fromEntries(
    listNames.map((name) => [name, lists[name].filter(isNotMoved)]),
  ) as Record<Name, Row[]>;
  const targetList = newLists[to.list];
  const insertAt = nextRow === undefined ? targetList.length : targetList.indexOf(nextRow);
  targetList.splice(insertAt, 0, ...movedRows);
  return newLists;
}

type TeamsheetLists = Pick<VimblyPlayersData, 'teamsheet' | 'subStaff'>;

const userIdsOn = ({ teamsheet = [], subStaff = [] }: TeamsheetLists) =>
  new Set([...teamsheet, ...subStaff].flatMap(({ userAccountId }) => userAccountId || []));

/** Adds people to the team sheet. Anybody who is already on it isn't added again. */
export function addPeople(
  lists: TeamsheetLists,
  newPeople: readonly VimblyTeamsheetPerson[],
): VimblyTeamsheetPerson[] {
  const listedIds = userIdsOn(lists);
  const missingPeople = newPeople.filter(({ userAccountId = 0 }) => !listedIds.has(userAccountId));
  return [...(lists.teamsheet ?? []), ...missingPeople];
}

/**
 * Merges a team sheet that the person has edited with what the coach has changed meanwhile. `original` is the sheet at
 * the start of the editing, and `current` is the latest one.
 */
export function mergeTeamChanges<EditedLists extends Required<TeamsheetLists>>(
  original: TeamsheetLists,
  edited: EditedLists,
  current: TeamsheetLists,
): EditedLists {
  const originalIds = userIdsOn(original);
  const currentIds = userIdsOn(current);
  const editedIds = userIdsOn(edited);
  const isNotDropped = ({ userAccountId = 0 }: VimblyTeamsheetPerson) =>
    !originalIds.has(userAccountId) || currentIds.has(userAccountId);
  const isNew = ({ userAccountId = 0 }: VimblyTeamsheetPerson) =>
    currentIds.has(userAccountId) && !originalIds.has(userAccountId) && !editedIds.has(userAccountId);
  return {
    ...edited,
    teamsheet: [...edited.teamsheet.filter(isNotDropped), ...(current.teamsheet ?? []).filter(isNew)],
    subStaff: edited.subStaff.filter(isNotDropped),
  };
}
