import { eventStart } from '@common/events';
import type { VimblyEventEntry, VimblyFixture } from '@common/wire/vimbly';

/** A row of the list that is put together: a match, or words between them. */
export type ListRow =
  | { type: 'subtitle'; key: number; subTitle: string }
  | { type: 'fixture'; key: number; fixture: VimblyFixture };

let keys = 0;
export const subtitleRow = (subTitle = ''): ListRow => ({ type: 'subtitle', key: ++keys, subTitle });
export const fixtureRow = (fixture: VimblyFixture): ListRow => ({ type: 'fixture', key: ++keys, fixture });

/** So many rows have room in a picture. */
export const ROOM = { Post: 12, other: 16 };
export const roomIn = (format: string): number => (format === 'Post' ? ROOM.Post : ROOM.other);

/**
 * The list as the person left it, with the matches as they are now, and those that they left out. Of days from which
 * nothing was chosen yet it has all.
 */
export function listFrom(
  chosen: readonly VimblyEventEntry[],
  loaded: readonly VimblyFixture[],
): { rows: ListRow[]; others: VimblyFixture[] } {
  const chosenIds = new Set(chosen.map(({ eventFixturedId }) => eventFixturedId));
  if (!loaded.some(({ eventFixtureId }) => chosenIds.has(eventFixtureId))) {
    const words = chosen.filter(({ type }) => type === 'subtitle');
    return {
      rows: [...words.map(({ subtitle }) => subtitleRow(subtitle)), ...loaded.map(fixtureRow)],
      others: [],
    };
  }
  const byId = new Map(loaded.map((fixture) => [fixture.eventFixtureId, fixture]));
  const rows = chosen.flatMap(({ type, subtitle, eventFixturedId = -1 }) => {
    if (type === 'subtitle') return subtitleRow(subtitle);
    const fixture = byId.get(eventFixturedId);
    return fixture ? fixtureRow(fixture) : [];
  });
  return { rows, others: loaded.filter(({ eventFixtureId }) => !chosenIds.has(eventFixtureId)) };
}

/**
 * The list of other days than before, `from` one time to another, with the matches of those that are new, as far as there is
 * room. What somebody left out of the former days stays out.
 */
export function withNewDays(
  { rows, others }: ReturnType<typeof listFrom>,
  from: number,
  to: number,
  format: string,
): ListRow[] {
  const room = roomIn(format);
  const isEarlier = ({ startDate }: VimblyFixture) => startDate < from;
  const added = others
    .filter((fixture) => isEarlier(fixture) || fixture.startDate > to)
    .slice(0, Math.max(0, room - rows.length));
  const [earlier, later] = [added.filter(isEarlier), added.filter((fixture) => !isEarlier(fixture))];
  return [...earlier.map(fixtureRow), ...rows, ...later.map(fixtureRow)].slice(0, room);
}

export function entriesOf(rows: readonly ListRow[]): VimblyEventEntry[] {
  return rows.map((row) =>
    row.type === 'subtitle'
      ? { type: 'subtitle', subtitle: row.subTitle }
      : { type: 'fixture', eventFixture: row.fixture, eventFixturedId: row.fixture.eventFixtureId },
  );
}

/** The last row for which a picture has room, or -1 when all fit. Those that are hidden take none. */
export function lastInPicture(
  rows: readonly ListRow[],
  format: string,
  isHidden: (row: ListRow) => boolean,
): number {
  const room = roomIn(format);
  const shown = rows.flatMap((row, index) => (isHidden(row) ? [] : index));
  return shown.length > room ? (shown[room - 1] ?? -1) : -1;
}

export interface ChosenFixtures {
  startDate: string;
  endDate: string;
  eventsList: VimblyEventEntry[];
}

/** In the order of the calendar, or by the names of the teams. */
export function sortFixtures(fixtures: readonly VimblyFixture[], by: 'date' | 'name'): VimblyFixture[] {
  const name = ({ teamName = '' }: VimblyFixture) => teamName;
  return [...fixtures].sort((one, other) =>
    by === 'date'
      ? eventStart(one) - eventStart(other)
      : name(one).localeCompare(name(other), undefined, { sensitivity: 'base' }),
  );
}
