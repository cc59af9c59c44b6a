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
  /** Identifies the row, even when others are deleted. */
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
export const headingRowIndex = (rows: readonly ImportRow[]): number =>
  rows
    .slice(0, 10)
    .findIndex(({ cells }) =>
      cells.some(({ value }) =>
        ['date', 'home team', 'start time', 'fecha', 'equipo local', 'hora'].includes(normaliseText(value)),
      ),
    );

/** Uses a row as the headings. The rows above it and all empty columns are removed. */
export function withHeadingRow({ fixsData }: ImportTable, at: number): ImportTable {
  const head = fixsData[at]?.cells ?? [];
  const below = fixsData.slice(at + 1);
  const width = Math.max(head.length, ...below.map(({ cells }) => cells.length));
  const places = Array.from({ length: width }, (_, place) => place).filter(
    (place) => head[place]?.value.trim() || below.some(({ cells }) => cells[place]?.value.trim()),
  );
  const columns = places.map((place) => columnForHeading(head[place] ?? blankCell()));
  return {
    columns,
    // An empty row is no match.
    fixsData: below
      .filter(({ cells }) => cells.some(({ value }) => value.trim()))
      .map((row) => ({
        ...row,
        cells: places.map((place, at) => ({
          ...(row.cells[place] ?? blankCell()),
          ...(needsNoCheck(columns[at]?.field) && { valid: true }),
        })),
      })),
  };
}

/** Whether a column contains text that needs no check. */
const needsNoCheck = (field: ColumnField = '') =>
  ['notes', 'platformData', 'matchLocation', 'opposition'].includes(field);

function columnForHeading(cell: ImportCell): ImportColumn {
  const kind = columnTypesByHeading.get(cell.value.trim().toLowerCase());
  const originalLabel = cell.value;
  return kind ? { originalLabel, ...kind } : { originalLabel, field: '', label: 'choose', notMatched: cell };
}

/** Changes what a column contains, or deletes it. */
export function withColumnType(table: ImportTable, at: number, choice: DataChoice): ImportTable {
  const { field, type, label } = choice;
  if (field === 'delete') {
    const others = <Item>(items: Item[]) => items.filter((_, place) => place !== at);
    return {
      columns: others(table.columns),
      fixsData: table.fixsData.map((row) => ({ ...row, cells: others(row.cells) })),
    };
  }
  const matchValue = field === 'homeTeam' || field === 'awayTeam' ? '' : undefined;
  const columns = table.columns.map((column, place) =>
    place === at ? { ...column, field, type, label, matchValue, notMatched: undefined } : column,
  );
  return changeColumnCells({ ...table, columns }, at, ({ value, sndValue, srcData }) => ({
    value,
    sndValue,
    srcData,
    ...(needsNoCheck(field) && { valid: true }),
  }));
}

/**
 * Sets the name that a column of home or away teams uses for the club's own team. `text` translates where a match takes
 * place.
 */
export function withOwnTeam(
  table: ImportTable,
  at: number,
  chosen: string,
  text: (place: 'homeGame' | 'awayGame' | 'opponentAway' | 'opponentHome') => string,
): ImportTable {
  const isHome = table.columns[at]?.field === 'homeTeam';
  const [own, other] = isHome
    ? ([text('homeGame'), text('opponentAway')] as const)
    : ([text('awayGame'), text('opponentHome')] as const);
  const columns = table.columns.map((column, place) =>
    place === at ? { ...column, matchValue: chosen } : column,
  );
  return changeColumnCells({ ...table, columns }, at, ({ value, sndValue, srcData }) => {
    const cell = { value, sndValue, srcData };
    if (value.trim() !== chosen) return { ...cell, extraInfo: other, valid: true };
    return { ...cell, extraInfo: own, ...(sndValue ? { field: 'teamId' as const } : { valid: true }) };
  });
}

/** Sets the club's team for a cell, and for all cells with the same text in this column. */
export function withTeam(
  table: ImportTable,
  at: number,
  tapped: ImportCell,
  data: ContactLabel,
): ImportTable {
  const { contactLabelId, name } = data;
  return changeColumnCells(table, at, (cell) => {
    if (cell.sndValue && cell.field === 'teamId') {
      if (cell.sndValue !== tapped.sndValue) return cell;
      const place = cell.data ? cell.extraInfo?.replace(`${cell.data.name}, `, '') : cell.extraInfo;
      const extraInfo = place ? `${name}, ${place}` : name;
      return { ...cell, teamId: contactLabelId, data, extraInfo, valid: true };
    }
    if (cell.value !== tapped.value || tapped.sndValue) return cell;
    return { ...cell, matchValue: contactLabelId, data, extraInfo: name, valid: true };
  });
}

/**
 * Sets the league or cup for a cell, and for all cells with the same text in this column. Without `matched`, it is a
 * friendly, and `friendly` is the text for that.
 */
export function withCompetition(
  table: ImportTable,
  at: number,
  { value }: ImportCell,
  matched: Competition | undefined,
  { contactLabelId }: ContactLabel,
  friendly: string,
): ImportTable {
  const fields: Partial<ImportCell> = matched
    ? { matchValue: matched.competitionId, competitionData: matched, extraInfo: matched.title }
    : { matchValue: -1, competitionData: { competitionId: -1, contactLabelId }, extraInfo: friendly };
  return changeColumnCells(table, at, (cell) =>
    cell.value === value ? { ...cell, ...fields, valid: true } : cell,
  );
}

export function withVenue(
  table: ImportTable,
  at: number,
  { value }: ImportCell,
  venue: EventVenue,
): ImportTable {
  return changeColumnCells(table, at, (cell) =>
    cell.value === value ? { ...cell, ...matchedVenueFields(venue) } : cell,
  );
}

/** Corrects one cell, which then has to be checked again. */
export const withCorrectedValue = (
  table: ImportTable,
  at: number,
  key: number,
  value: string,
): ImportTable => ({
  ...table,
  fixsData: table.fixsData.map((row) =>
    row.key === key
      ? { ...row, cells: row.cells.map((cell, place) => (place === at ? { value } : cell)) }
      : row,
  ),
});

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
  const names = {
    teams: uniqueByName(known.teams, ({ name }) => name),
    competitions: uniqueByName(known.competitions, ({ title }) => title),
    venues: uniqueByName(known.venues, ({ venueName }) => venueName),
  };
  const rows = fixsData.map((row) => ({
    ...row,
    cells: columns.map(({ field }, at) => checkCell(row.cells[at] ?? blankCell(), field, reading, names)),
  }));
  const isUnread = ({ field }: ImportColumn, at: number) =>
    (field === 'startDate' || field === 'matchTime') && rows.some(({ cells }) => cells[at]?.valid === false);
  return {
    table: { columns, fixsData: rows },
    unread: columns.filter(isUnread).map(({ originalLabel }) => originalLabel),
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
  names: KnownItemsByName,
): ImportCell {
  const { value } = cell;
  const name = normaliseText(value);
  switch (field) {
    case 'startDate':
      return { ...cell, valid: !!readDate(value, reading) };
    case 'matchTime':
      return isUnknownTime(value) || readTime(value, reading) ? { ...cell, valid: true } : cell;
    case 'Home/Away': {
      const side = parseHomeOrAway(value);
      const extraInfo = reading.text(side === 'Home' ? 'homeGame' : 'awayGame');
      return { ...cell, extraInfo, ...(side && { valid: true }) };
    }
    case 'score':
      return cell.valid ? cell : checkScore(cell);
    case 'competitionId': {
      const found = cell.valid ? undefined : names.competitions.get(name);
      if (!found) return cell.valid ? cell : { ...cell, field };
      const { competitionId, title } = found;
      return {
        ...cell,
        field,
        matchValue: competitionId,
        competitionData: found,
        extraInfo: title,
        valid: true,
      };
    }
    case 'teamId': {
      const data = cell.valid ? undefined : names.teams.get(name);
      if (!data) return cell.valid ? cell : { ...cell, field };
      return { ...cell, field, matchValue: data.contactLabelId, data, extraInfo: data.name, valid: true };
    }
    case 'venue/LocationAddress': {
      if (cell.valid) return cell;
      if (!name || /result pending/i.test(value)) return { ...cell, value: '', valid: true, matchValue: -1 };
      const venue = names.venues.get(name);
      return { ...cell, field, ...(venue && matchedVenueFields(venue)) };
    }
    default:
      return cell;
  }
}

const scorePattern = /(\d+|P)\s-\s(\d+|P)\s*\n?\s*(?:\((.*)\))?/;

function checkScore(cell: ImportCell): ImportCell {
  if (!cell.value.trim() || cell.value.includes('VS')) {
    return { ...cell, value: '', valid: true, matchValue: -1 };
  }
  const [, homeScore, awayScore, notes = ''] = scorePattern.exec(cell.value.replace(/\n{3}/g, '\n')) ?? [];
  return homeScore ? { ...cell, homeScore, awayScore, notes, valid: true } : { ...cell, valid: false };
}

/** Reads "H" and "A", or the words for them. In Spanish, these are "L" and "V". */
export function parseHomeOrAway(value: string): 'Home' | 'Away' | undefined {
  const text = value.trim();
  // Check this first, because "Away match" also contains an "h".
  if (/^(a|away)\b/i.test(text)) return 'Away';
  if (/^(l|local|casa)$/i.test(text) || /h/i.test(text)) return 'Home';
  return /a/i.test(text) || /^v$/i.test(text) ? 'Away' : undefined;
}

function matchedVenueFields(venue: EventVenue): Partial<ImportCell> {
  return { venue, matchValue: venue.addressId, extraInfo: venue.venueName, valid: true };
}

/** The items by their name. Names that occur twice are left out. */
function uniqueByName<Item>(items: readonly Item[], nameOf: (item: Item) => string): Map<string, Item> {
  const found = new Map<string, Item>();
  const twice = new Set<string>();
  for (const item of items) {
    const name = normaliseText(nameOf(item));
    if (found.has(name)) {
      twice.add(name);
    }
    found.set(name, item);
  }
  for (const name of twice) {
    found.delete(name);
  }
  found.delete('');
  return found;
}

export const normaliseText = (text: string) => text.trim().replace(/\s+/g, ' ').toLowerCase();

function changeColumnCells(
  table: ImportTable,
  at: number,
  change: (cell: ImportCell) => ImportCell,
): ImportTable {
  const changed = (row: ImportRow) => ({
    ...row,
    cells: row.cells.map((cell, place) => (place === at ? change(cell) : cell)),
  });
  return { ...table, fixsData: table.fixsData.map((row) => (row.event ? row : changed(row))) };
}
