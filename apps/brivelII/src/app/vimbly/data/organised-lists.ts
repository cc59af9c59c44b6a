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
  const allRows = listNames.flatMap((name) => lists[name]);
  const movedRows = isSelected(draggedRow) ? allRows.filter(isSelected) : [draggedRow];
  const isNotMoved = (row: Row) => !movedRows.includes(row);
  // The rows are inserted before the next row that stays in its place.
  const rowsBehindTarget = lists[to.list].filter((row) => row !== draggedRow).slice(to.index);
  const nextRow = rowsBehindTarget.find(isNotMoved);

  const remainingRows = listNames.map((name) => [name, lists[name].filter(isNotMoved)]);
  const newLists = Object.fromEntries(remainingRows) as Record<Name, Row[]>;
  newLists[to.list] = insertRows(newLists[to.list], movedRows, nextRow);
  return newLists;
}

/** Inserts rows before `nextRow`, or at the end if it is missing. */
function insertRows<Row>(rows: readonly Row[], newRows: readonly Row[], nextRow?: Row): Row[] {
  const index = nextRow === undefined ? rows.length : rows.indexOf(nextRow);
  return [...rows.slice(0, index), ...newRows, ...rows.slice(index)];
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
 * Merges a team sheet that the user has edited with what the coach has changed meanwhile. `original` is the sheet at
 * the start of the editing, and `current` is the latest one.
 */
export function mergeTeamChanges<EditedLists extends Required<TeamsheetLists>>(
  original: TeamsheetLists,
  edited: EditedLists,
  current: TeamsheetLists,
): EditedLists {
  const originalIds = userIdsOn(original);
  const currentIds = userIdsOn(current);
  const wasDroppedByCoach = ({ userAccountId = 0 }: VimblyTeamsheetPerson) =>
    originalIds.has(userAccountId) && !currentIds.has(userAccountId);
  const wasAddedByCoach = ({ userAccountId = 0 }: VimblyTeamsheetPerson) =>
    currentIds.has(userAccountId) && !originalIds.has(userAccountId);

  const teamsheet = edited.teamsheet.filter((person) => !wasDroppedByCoach(person));
  const subStaff = edited.subStaff.filter((person) => !wasDroppedByCoach(person));
  const addedPlayers = (current.teamsheet ?? []).filter(wasAddedByCoach);
  return { ...edited, teamsheet: addPeople({ teamsheet, subStaff }, addedPlayers), subStaff };
}
