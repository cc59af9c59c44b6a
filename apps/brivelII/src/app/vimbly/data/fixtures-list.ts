import { eventStart } from '@common/events';
import type { VimblyEventEntry, VimblyFixture } from '@common/wire/vimbly';

/** A row of the list in the editor: a match or a subtitle. */
export type FixtureListRow =
  | { type: 'subtitle'; key: number; subTitle: string }
  | { type: 'fixture'; key: number; fixture: VimblyFixture };

let lastKey = 0;
export const createSubtitleRow = (subTitle = ''): FixtureListRow => ({
  type: 'subtitle',
  key: ++lastKey,
  subTitle,
});
export const createFixtureRow = (fixture: VimblyFixture): FixtureListRow => ({
  type: 'fixture',
  key: ++lastKey,
  fixture,
});

/** How many rows fit into a picture. */
export const MAX_ROWS = { Post: 12, other: 16 };
export const maxRowsIn = (format: string): number => (format === 'Post' ? MAX_ROWS.Post : MAX_ROWS.other);

/**
 * Returns the person's list with the latest data of the matches, and separately the matches that they have removed. If
 * none of the loaded matches were chosen before, all are listed.
 */
export function createFixtureRows(
  chosen: readonly VimblyEventEntry[],
  loaded: readonly VimblyFixture[],
): { rows: FixtureListRow[]; others: VimblyFixture[] } {
  const chosenIds = new Set(chosen.map(({ eventFixturedId }) => eventFixturedId));
  if (!loaded.some(({ eventFixtureId }) => chosenIds.has(eventFixtureId))) {
    const words = chosen.filter(({ type }) => type === 'subtitle');
    return {
      rows: [...words.map(({ subtitle }) => createSubtitleRow(subtitle)), ...loaded.map(createFixtureRow)],
      others: [],
    };
  }
  const byId = new Map(loaded.map((fixture) => [fixture.eventFixtureId, fixture]));
  const rows = chosen.flatMap(({ type, subtitle, eventFixturedId = -1 }) => {
    if (type === 'subtitle') return createSubtitleRow(subtitle);
    const fixture = byId.get(eventFixturedId);
    return fixture ? createFixtureRow(fixture) : [];
  });
  return { rows, others: loaded.filter(({ eventFixtureId }) => !chosenIds.has(eventFixtureId)) };
}

/**
 * Adds the matches of new days to a list, as far as there is space. `from` and `to` are the previous range, and matches
 * that were removed from it stay removed.
 */
export function addMatchesOfNewDays(
  { rows, others }: ReturnType<typeof createFixtureRows>,
  from: number,
  to: number,
  format: string,
): FixtureListRow[] {
  const room = maxRowsIn(format);
  const isEarlier = ({ startDate }: VimblyFixture) => startDate < from;
  const added = others
    .filter((fixture) => isEarlier(fixture) || fixture.startDate > to)
    .slice(0, Math.max(0, room - rows.length));
  const [earlier, later] = [added.filter(isEarlier), added.filter((fixture) => !isEarlier(fixture))];
  return [...earlier.map(createFixtureRow), ...rows, ...later.map(createFixtureRow)].slice(0, room);
}

export function toEventEntries(rows: readonly FixtureListRow[]): VimblyEventEntry[] {
  return rows.map((row) =>
    row.type === 'subtitle'
      ? { type: 'subtitle', subtitle: row.subTitle }
      : { type: 'fixture', eventFixture: row.fixture, eventFixturedId: row.fixture.eventFixtureId },
  );
}

/** The index of the last row that fits into the picture, or -1 if all rows fit. Hidden rows don't count. */
export function findLastVisibleRow(
  rows: readonly FixtureListRow[],
  format: string,
  isHidden: (row: FixtureListRow) => boolean,
): number {
  const room = maxRowsIn(format);
  const shown = rows.flatMap((row, index) => (isHidden(row) ? [] : index));
  return shown.length > room ? (shown[room - 1] ?? -1) : -1;
}

export interface ChosenFixtures {
  startDate: string;
  endDate: string;
  eventsList: VimblyEventEntry[];
}

/** Sorts by date or by the names of the teams. */
export function sortFixtures(fixtures: readonly VimblyFixture[], by: 'date' | 'name'): VimblyFixture[] {
  const name = ({ teamName = '' }: VimblyFixture) => teamName;
  return [...fixtures].sort((one, other) =>
    by === 'date'
      ? eventStart(one) - eventStart(other)
      : name(one).localeCompare(name(other), undefined, { sensitivity: 'base' }),
  );
}
