import type { ContactLabel } from '@common/wire/contacts';
import type { Competition, EventFixture, EventVenue, PlatformData } from '@common/wire/events';
import { isUnknownTime, readDate, readTime, type ReadingOptions } from './reading';

/** What a column contains. Empty until somebody has chosen it. */
export type ColumnField =
  | 'venue/LocationAddress'
  | 'matchLocation'
  | 'competitionId'
  | 'teamId'
  | 'startDate'
  | 'matchTime'
  | 'homeTeam'
  | 'awayTeam'
  | 'opposition'
  | 'Home/Away'
  | 'platformData'
  | 'notes'
  | 'score'
  | '';

/** What a cell can be matched with: a league or cup, a team of the club, or a venue. */
export type CellMatch = 'competitionId' | 'teamId' | 'venue/LocationAddress';

export interface ImportCell {
  value: string;
  /** The name of the team within its club. */
  sndValue?: string;
  extraInfo?: string;
  /** Further details from the league. */
  srcData?: PlatformData & Record<string, unknown>;
  field?: CellMatch;
  /** Whether the cell can be used. Undefined until it has been checked. */
  valid?: boolean;
  /** The id of the league, team or venue that the value names. -1 if it names none, or for a friendly. */
  matchValue?: number;
  data?: ContactLabel;
  /** The id of the club's team, if the value only names a club. */
  teamId?: number;
  competitionData?: Competition | { competitionId: -1; contactLabelId: number };
  venue?: EventVenue;
  homeScore?: string;
  awayScore?: string;
  notes?: string;
}

export interface ImportColumn {
  originalLabel: string;
  field: ColumnField;
  type?: string;
  label?: string;
  /** In a column with teams: the name that the table uses for the club's own team. Empty until it is known. */
  matchValue?: string;
  infoRequired?: boolean;
  /** The heading, if its meaning is unknown. */
  notMatched?: ImportCell;
}

export interface ImportRow {
  /** Identifies the row, even when other rows are deleted. */
  key: number;
  cells: ImportCell[];
  /** The row's event in the calendar, if it was saved or already existed. */
  event?: EventFixture;
  /** Whether the server has refused the match. */
  isRefused?: boolean;
}

export interface ImportTable {
  fixsData: ImportRow[];
  columns: ImportColumn[];
}

export interface DataChoice {
  /** The key of the text, below `fixtures.choices`. */
  label: string;
  field: ColumnField | 'delete';
  type?: string;
}

export const dataChoices: DataChoice[] = [
  { label: 'venue', field: 'venue/LocationAddress', type: 'locationAddress' },
  { label: 'location', field: 'matchLocation', type: 'text' },
  { label: 'competition', field: 'competitionId', type: 'compId' },
  { label: 'myTeam', field: 'teamId' },
  { label: 'date', field: 'startDate', type: 'date' },
  { label: 'time', field: 'matchTime', type: 'time' },
  { label: 'homeTeam', field: 'homeTeam', type: 'team' },
  { label: 'awayTeam', field: 'awayTeam', type: 'team' },
  { label: 'opposition', field: 'opposition', type: 'opposition' },
  { label: 'homeAway', field: 'Home/Away', type: 'Home/Away' },
  { label: 'platformData', field: 'platformData', type: 'platformData' },
  { label: 'notes', field: 'notes', type: 'text' },
  { label: 'delete', field: 'delete' },
];

type ColumnType = Pick<ImportColumn, 'field' | 'type' | 'matchValue'>;

const homeTeam: ColumnType = { field: 'homeTeam', type: 'team', matchValue: '' };
const awayTeam: ColumnType = { field: 'awayTeam', type: 'team', matchValue: '' };
const date: ColumnType = { field: 'startDate', type: 'date' };
const time: ColumnType = { field: 'matchTime', type: 'time' };
const competition: ColumnType = { field: 'competitionId', type: 'compId' };
const myTeam: ColumnType = { field: 'teamId', type: 'teamId' };
const venue: ColumnType = { field: 'venue/LocationAddress', type: 'locationAddress' };
const opposition: ColumnType = { field: 'opposition', type: 'opposition' };
const side: ColumnType = { field: 'Home/Away', type: 'Home/Away' };

/** Headings with a clear meaning, as clubs and leagues write them. */
const columnTypesByHeading = new Map<string, ColumnType>([
  ['date', date],
  ['home team', homeTeam],
  ['home', homeTeam],
  ['away team', awayTeam],
  ['away', awayTeam],
  ['opposition', opposition],
  ['opponent', opposition],
  ['venue', venue],
  ['ground', venue],
  ['location', venue],
  ['division / cup', competition],
  ['league', competition],
  ['competition', competition],
  ['h/a', side],
  ['home/away', side],
  ['start time', time],
  ['time', time],
  ['ko', time],
  ['kick off', time],
  ['kick-off', time],
  ['my team', myTeam],
  ['fecha', date],
  ['equipo local', homeTeam],
  ['local', homeTeam],
  ['equipo visitante', awayTeam],
  ['visitante', awayTeam],
  ['rival', opposition],
  ['campo', venue],
  ['lugar', venue],
  ['liga', competition],
  ['hora', time],
  ['mi equipo', myTeam],
]);

export const blankCell = (value = ''): ImportCell => ({ value });

export const toImportRows = (rows: readonly (readonly string[])[]): ImportRow[] =>
  rows.map((row, key) => ({ key, cells: row.map(blankCell) }));

/** The index of the row with the headings, or -1. Some tables begin with a title. */
export function headingRowIndex(rows: readonly ImportRow[]): number {
  const typicalHeadings = ['date', 'home team', 'start time', 'fecha', 'equipo local', 'hora'];
  const isHeading = ({ value }: ImportCell) => typicalHeadings.includes(normaliseText(value));
  return rows.slice(0, 10).findIndex(({ cells }) => cells.some(isHeading));
}

/** Uses a row as the headings. The rows above it and all empty columns are removed. */
export function withHeadingRow({ fixsData }: ImportTable, headingIndex: number): ImportTable {
  const headings = fixsData[headingIndex]?.cells ?? [];
  const rowsBelow = fixsData.slice(headingIndex + 1);
  const usedIndexes = usedColumnIndexes([headings, ...rowsBelow.map(({ cells }) => cells)]);
  const columns = usedIndexes.map((index) => columnForHeading(headings[index] ?? blankCell()));
  const usedCells = ({ cells }: ImportRow) =>
    usedIndexes.map((index, position) => newCell(columns[position]?.field, cells[index]));
  const filledRows = rowsBelow.filter(({ cells }) => cells.some(hasText));
  return { columns, fixsData: filledRows.map((row) => ({ ...row, cells: usedCells(row) })) };
}

/** The positions of all columns that have a text in at least one row. */
function usedColumnIndexes(rows: readonly ImportCell[][]): number[] {
  const columnCount = Math.max(...rows.map((cells) => cells.length));
  const allIndexes = Array.from({ length: columnCount }, (_, index) => index);
  return allIndexes.filter((index) => rows.some((cells) => hasText(cells[index])));
}

const hasText = (cell: ImportCell | undefined) => !!cell?.value.trim();

/** A cell of a new table. It is already valid if its column needs no check. */
function newCell(field: ColumnField | undefined, cell = blankCell()): ImportCell {
  return needsNoCheck(field) ? { ...cell, valid: true } : cell;
}

/** Whether a column contains text that needs no check. */
const needsNoCheck = (field: ColumnField = '') =>
  ['notes', 'platformData', 'matchLocation', 'opposition'].includes(field);

function columnForHeading(headingCell: ImportCell): ImportColumn {
  const originalLabel = headingCell.value;
  const columnType = columnTypesByHeading.get(originalLabel.trim().toLowerCase());
  if (columnType) return { originalLabel, ...columnType };
  return { originalLabel, field: '', label: 'choose', notMatched: headingCell };
}

/** Changes what a column contains, or deletes it. */
export function withColumnType(table: ImportTable, columnIndex: number, choice: DataChoice): ImportTable {
  const { field, type, label } = choice;
  if (field === 'delete') return withoutColumn(table, columnIndex);

  const containsTeams = field === 'homeTeam' || field === 'awayTeam';
  const matchValue = containsTeams ? '' : undefined;
  const columns = changeItem(table.columns, columnIndex, (column) => ({
    ...column,
    field,
    type,
    label,
    matchValue,
    notMatched: undefined,
  }));
  return changeColumnCells({ ...table, columns }, columnIndex, ({ value, sndValue, srcData }) =>
    newCell(field, { value, sndValue, srcData }),
  );
}

function withoutColumn({ columns, fixsData }: ImportTable, columnIndex: number): ImportTable {
  const withoutItem = <Item>(items: Item[]) => items.filter((_, index) => index !== columnIndex);
  return {
    columns: withoutItem(columns),
    fixsData: fixsData.map((row) => ({ ...row, cells: withoutItem(row.cells) })),
  };
}

/** Returns the list with one item changed. */
function changeItem<Item>(items: readonly Item[], itemIndex: number, change: (item: Item) => Item): Item[] {
  return items.map((item, index) => (index === itemIndex ? change(item) : item));
}

/**
 * Sets the name that a column of home or away teams uses for the club's own team. `text` translates where a match takes
 * place.
 */
export function withOwnTeam(
  table: ImportTable,
  columnIndex: number,
  ownTeamName: string,
  text: (place: 'homeGame' | 'awayGame' | 'opponentAway' | 'opponentHome') => string,
): ImportTable {
  const isHomeColumn = table.columns[columnIndex]?.field === 'homeTeam';
  const ownTeamInfo = text(isHomeColumn ? 'homeGame' : 'awayGame');
  const opponentInfo = text(isHomeColumn ? 'opponentAway' : 'opponentHome');
  const columns = changeItem(table.columns, columnIndex, (column) => ({
    ...column,
    matchValue: ownTeamName,
  }));
  return changeColumnCells({ ...table, columns }, columnIndex, ({ value, sndValue, srcData }) => {
    const cell = { value, sndValue, srcData };
    const isOwnTeam = value.trim() === ownTeamName;
    if (!isOwnTeam) return { ...cell, extraInfo: opponentInfo, valid: true };
    // `sndValue` names one of the club's teams, which still has to be matched.
    if (sndValue) return { ...cell, extraInfo: ownTeamInfo, field: 'teamId' };
    return { ...cell, extraInfo: ownTeamInfo, valid: true };
  });
}

/** Sets the club's team for a cell, and for all cells with the same text in this column. */
export function withTeam(
  table: ImportTable,
  columnIndex: number,
  tappedCell: ImportCell,
  team: ContactLabel,
): ImportTable {
  const { value: tappedName, sndValue: tappedTeamOfClub } = tappedCell;
  return changeColumnCells(table, columnIndex, (cell) => {
    const namesTeamOfClub = !!cell.sndValue && cell.field === 'teamId';
    if (namesTeamOfClub) {
      const isSameTeam = cell.sndValue === tappedTeamOfClub;
      return isSameTeam ? withTeamOfClub(cell, team) : cell;
    }

    const isSameTeam = !tappedTeamOfClub && cell.value === tappedName;
    if (!isSameTeam) return cell;
    return { ...cell, matchValue: team.contactLabelId, data: team, extraInfo: team.name, valid: true };
  });
}

/** Sets the team, and names it in front of the text that says where the match takes place. */
function withTeamOfClub(cell: ImportCell, team: ContactLabel): ImportCell {
  const { data: previousTeam, extraInfo: previousInfo } = cell;
  const homeOrAwayText = previousTeam ? previousInfo?.replace(`${previousTeam.name}, `, '') : previousInfo;
  const extraInfo = homeOrAwayText ? `${team.name}, ${homeOrAwayText}` : team.name;
  return { ...cell, teamId: team.contactLabelId, data: team, extraInfo, valid: true };
}

/**
 * Sets the league or cup for a cell, and for all cells with the same text in this column. If `competition` is undefined,
 * the match is a friendly, and `friendlyText` is shown.
 */
export function withCompetition(
  table: ImportTable,
  columnIndex: number,
  tappedCell: ImportCell,
  competition: Competition | undefined,
  team: ContactLabel,
  friendlyText: string,
): ImportTable {
  const { contactLabelId } = team;
  const competitionFields: Partial<ImportCell> = competition
    ? { matchValue: competition.competitionId, competitionData: competition, extraInfo: competition.title }
    : { matchValue: -1, competitionData: { competitionId: -1, contactLabelId }, extraInfo: friendlyText };
  return changeColumnCells(table, columnIndex, (cell) => {
    const hasSameText = cell.value === tappedCell.value;
    return hasSameText ? { ...cell, ...competitionFields, valid: true } : cell;
  });
}

/** Sets the venue for a cell, and for all cells with the same text in this column. */
export function withVenue(
  table: ImportTable,
  columnIndex: number,
  tappedCell: ImportCell,
  venue: EventVenue,
): ImportTable {
  return changeColumnCells(table, columnIndex, (cell) => {
    const hasSameText = cell.value === tappedCell.value;
    return hasSameText ? { ...cell, ...matchedVenueFields(venue) } : cell;
  });
}

/** Corrects one cell, which then has to be checked again. */
export function withCorrectedValue(
  table: ImportTable,
  columnIndex: number,
  rowKey: number,
  value: string,
): ImportTable {
  const fixsData = table.fixsData.map((row) => {
    if (row.key !== rowKey) return row;
    return { ...row, cells: changeItem(row.cells, columnIndex, () => ({ value })) };
  });
  return { ...table, fixsData };
}

/** What the club already has. Cells with the same name are matched automatically. */
export interface KnownItems {
  teams: readonly ContactLabel[];
  competitions: readonly Competition[];
  venues: readonly EventVenue[];
}

/** Checks all cells. `unread` contains the headings of columns with dates or times that can't be read. */
export function checkValid(
  { fixsData, columns }: ImportTable,
  reading: ReadingOptions,
  known: KnownItems,
): { table: ImportTable; unread: string[] } {
  const knownByName = {
    teams: uniqueByName(known.teams, ({ name }) => name),
    competitions: uniqueByName(known.competitions, ({ title }) => title),
    venues: uniqueByName(known.venues, ({ venueName }) => venueName),
  };
  const checkedCells = ({ cells }: ImportRow) =>
    columns.map(({ field }, index) => checkCell(cells[index] ?? blankCell(), field, reading, knownByName));
  const checkedRows = fixsData.map((row) => ({ ...row, cells: checkedCells(row) }));
  const unreadColumns = columns.filter(({ field }, index) => {
    const isDateOrTime = field === 'startDate' || field === 'matchTime';
    return isDateOrTime && checkedRows.some(({ cells }) => cells[index]?.valid === false);
  });
  return {
    table: { columns, fixsData: checkedRows },
    unread: unreadColumns.map(({ originalLabel }) => originalLabel),
  };
}

interface KnownItemsByName {
  teams: Map<string, ContactLabel>;
  competitions: Map<string, Competition>;
  venues: Map<string, EventVenue>;
}

function checkCell(
  cell: ImportCell,
  field: ColumnField,
  reading: ReadingOptions,
  knownByName: KnownItemsByName,
): ImportCell {
  const { value } = cell;
  switch (field) {
    case 'startDate':
      return { ...cell, valid: !!readDate(value, reading) };
    case 'matchTime':
      return isUnknownTime(value) || readTime(value, reading) ? { ...cell, valid: true } : cell;
    case 'Home/Away':
      return checkHomeOrAway(cell, reading);
    case 'score':
      return cell.valid ? cell : checkScore(cell);
    case 'competitionId':
      return cell.valid ? cell : matchCompetition(cell, knownByName.competitions);
    case 'teamId':
      return cell.valid ? cell : matchTeam(cell, knownByName.teams);
    case 'venue/LocationAddress':
      return cell.valid ? cell : matchVenue(cell, knownByName.venues);
    default:
      return cell;
  }
}

function checkHomeOrAway(cell: ImportCell, reading: ReadingOptions): ImportCell {
  const side = parseHomeOrAway(cell.value);
  const extraInfo = reading.text(side === 'Home' ? 'homeGame' : 'awayGame');
  return side ? { ...cell, extraInfo, valid: true } : { ...cell, extraInfo };
}

function matchCompetition(cell: ImportCell, competitions: ReadonlyMap<string, Competition>): ImportCell {
  const field = 'competitionId';
  const competition = competitions.get(normaliseText(cell.value));
  if (!competition) return { ...cell, field };

  const { competitionId, title } = competition;
  return {
    ...cell,
    field,
    matchValue: competitionId,
    competitionData: competition,
    extraInfo: title,
    valid: true,
  };
}

function matchTeam(cell: ImportCell, teams: ReadonlyMap<string, ContactLabel>): ImportCell {
  const field = 'teamId';
  const team = teams.get(normaliseText(cell.value));
  if (!team) return { ...cell, field };
  return { ...cell, field, matchValue: team.contactLabelId, data: team, extraInfo: team.name, valid: true };
}

function matchVenue(cell: ImportCell, venues: ReadonlyMap<string, EventVenue>): ImportCell {
  const name = normaliseText(cell.value);
  const isVenueUndecided = !name || /result pending/i.test(cell.value);
  if (isVenueUndecided) return { ...cell, value: '', valid: true, matchValue: -1 };

  const field = 'venue/LocationAddress';
  const venue = venues.get(name);
  return venue ? { ...cell, field, ...matchedVenueFields(venue) } : { ...cell, field };
}

const scorePattern = /(\d+|P)\s-\s(\d+|P)\s*\n?\s*(?:\((.*)\))?/;

function checkScore(cell: ImportCell): ImportCell {
  const isNotPlayed = !cell.value.trim() || cell.value.includes('VS');
  if (isNotPlayed) return { ...cell, value: '', valid: true, matchValue: -1 };

  const text = cell.value.replace(/\n{3}/g, '\n');
  const [, homeScore, awayScore, notes = ''] = scorePattern.exec(text) ?? [];
  return homeScore ? { ...cell, homeScore, awayScore, notes, valid: true } : { ...cell, valid: false };
}

/** Reads "H" and "A", or the words for them. In Spanish, these are "L" and "V". */
export function parseHomeOrAway(value: string): 'Home' | 'Away' | undefined {
  const text = value.trim();
  // Check this first, because "Away match" also contains an "h".
  const beginsWithAway = /^(a|away)\b/i.test(text);
  if (beginsWithAway) return 'Away';

  const isHomeInSpanish = /^(l|local|casa)$/i.test(text);
  if (isHomeInSpanish || /h/i.test(text)) return 'Home';

  const isAwayInSpanish = /^(v|visitante)$/i.test(text);
  return isAwayInSpanish || /a/i.test(text) ? 'Away' : undefined;
}

function matchedVenueFields(venue: EventVenue): Partial<ImportCell> {
  return { venue, matchValue: venue.addressId, extraInfo: venue.venueName, valid: true };
}

/** The items by their name. Names that occur twice are left out. */
function uniqueByName<Item>(items: readonly Item[], nameOf: (item: Item) => string): Map<string, Item> {
  const itemsByName = new Map<string, Item>();
  const repeatedNames = new Set<string>();
  for (const item of items) {
    const name = normaliseText(nameOf(item));
    if (itemsByName.has(name)) {
      repeatedNames.add(name);
    }
    itemsByName.set(name, item);
  }
  for (const name of [...repeatedNames, '']) {
    itemsByName.delete(name);
  }
  return itemsByName;
}

export const normaliseText = (text: string) => text.trim().replace(/\s+/g, ' ').toLowerCase();

/** Changes the cells of one column, except in rows that are already in the calendar. */
function changeColumnCells(
  table: ImportTable,
  columnIndex: number,
  change: (cell: ImportCell) => ImportCell,
): ImportTable {
  const changeRow = (row: ImportRow) => ({ ...row, cells: changeItem(row.cells, columnIndex, change) });
  return { ...table, fixsData: table.fixsData.map((row) => (row.event ? row : changeRow(row))) };
}
