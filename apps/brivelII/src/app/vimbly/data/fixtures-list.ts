import { eventStart } from '@common/events';
import type { VimblyEventEntry, VimblyFixture } from '@common/wire/vimbly';

/** A row of the list in the editor: a match or a subtitle. */
export type FixtureListRow =
  | { type: 'subtitle'; key: number; subTitle: string }
  | { type: 'fixture'; key: number; fixture: VimblyFixture };

let lastKey = 0;
function createKey(): number {
  lastKey++;
  return lastKey;
}
export const createSubtitleRow = (subTitle = ''): FixtureListRow => ({
  type: 'subtitle',
  key: createKey(),
  subTitle,
});
export const createFixtureRow = (fixture: VimblyFixture): FixtureListRow => ({
  type: 'fixture',
  key: createKey(),
  fixture,
});

/** How many rows fit on a post and on the other formats. */
export const MAX_ROWS = { Post: 12, other: 16 };
export const maxRowsIn = (format: string): number => (format === 'Post' ? MAX_ROWS.Post : MAX_ROWS.other);

/**
 * Creates the rows of the editor from the entries of a post. Loaded matches that aren't on the post are returned as
 * `unlistedFixtures`. If none of them are on the post, they are all added to the rows.
 */
export function createFixtureRows(
  entries: readonly VimblyEventEntry[],
  loadedFixtures: readonly VimblyFixture[],
): { rows: FixtureListRow[]; unlistedFixtures: VimblyFixture[] } {
  const idsOnPost = new Set(entries.map(({ eventFixturedId }) => eventFixturedId));
  const unlistedFixtures = loadedFixtures.filter(({ eventFixtureId }) => !idsOnPost.has(eventFixtureId));
  const isNoneOnPost = unlistedFixtures.length === loadedFixtures.length;
  if (isNoneOnPost) {
    const subtitles = entries.filter(({ type }) => type === 'subtitle');
    const subtitleRows = subtitles.map(({ subtitle }) => createSubtitleRow(subtitle));
    return { rows: [...subtitleRows, ...loadedFixtures.map(createFixtureRow)], unlistedFixtures: [] };
  }

  const fixturesById = new Map(loadedFixtures.map((fixture) => [fixture.eventFixtureId, fixture]));
  const rows = entries.flatMap(({ type, subtitle, eventFixturedId = -1 }) => {
    if (type === 'subtitle') return createSubtitleRow(subtitle);
    const fixture = fixturesById.get(eventFixturedId);
    return fixture ? createFixtureRow(fixture) : [];
  });
  return { rows, unlistedFixtures };
}

/**
 * Adds matches to a list after its range of days has changed, as far as there is space. Matches of the previous range
 * that the user has removed aren't added again.
 */
export function addMatchesOfNewDays(
  { rows, unlistedFixtures }: ReturnType<typeof createFixtureRows>,
  previousStart: number,
  previousEnd: number,
  format: string,
): FixtureListRow[] {
  const maxRows = maxRowsIn(format);
  const freeRows = Math.max(0, maxRows - rows.length);
  const isBeforePreviousDays = ({ startDate }: VimblyFixture) => startDate < previousStart;
  const isAfterPreviousDays = ({ startDate }: VimblyFixture) => startDate > previousEnd;
  const matchesOfNewDays = unlistedFixtures.filter(
    (fixture) => isBeforePreviousDays(fixture) || isAfterPreviousDays(fixture),
  );
  const matchesToAdd = matchesOfNewDays.slice(0, freeRows);
  const rowsBefore = matchesToAdd.filter(isBeforePreviousDays).map(createFixtureRow);
  const rowsAfter = matchesToAdd.filter(isAfterPreviousDays).map(createFixtureRow);
  return [...rowsBefore, ...rows, ...rowsAfter].slice(0, maxRows);
}

/** Converts the rows of the editor into the entries that a post stores. */
export function toEventEntries(rows: readonly FixtureListRow[]): VimblyEventEntry[] {
  return rows.map((row) => {
    if (row.type === 'subtitle') return { type: 'subtitle', subtitle: row.subTitle };
    const { fixture } = row;
    return { type: 'fixture', eventFixture: fixture, eventFixturedId: fixture.eventFixtureId };
  });
}

/** The index of the last row that fits into the picture, or -1 if all rows fit. Hidden rows don't count. */
export function findLastVisibleRow(
  rows: readonly FixtureListRow[],
  format: string,
  isHidden: (row: FixtureListRow) => boolean,
): number {
  const maxRows = maxRowsIn(format);
  const shownIndexes = rows.flatMap((row, index) => (isHidden(row) ? [] : index));
  const doAllFit = shownIndexes.length <= maxRows;
  return doAllFit ? -1 : (shownIndexes[maxRows - 1] ?? -1);
}

/** The matches for a post, and the range of days from which the user has chosen them. */
export interface ChosenFixtures {
  startDate: string;
  endDate: string;
  eventsList: VimblyEventEntry[];
}

/** Sorts by date or by the names of the teams. */
export function sortFixtures(fixtures: readonly VimblyFixture[], sortKey: 'date' | 'name'): VimblyFixture[] {
  const teamNameOf = ({ teamName = '' }: VimblyFixture) => teamName;
  const compareDates = (first: VimblyFixture, second: VimblyFixture) =>
    eventStart(first) - eventStart(second);
  const compareNames = (first: VimblyFixture, second: VimblyFixture) =>
    teamNameOf(first).localeCompare(teamNameOf(second), undefined, { sensitivity: 'base' });
  return [...fixtures].sort(sortKey === 'date' ? compareDates : compareNames);
}
