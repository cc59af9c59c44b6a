/*
 * Follows the list of matches through its steps: rows become stored entries, entries are matched
 * with newly loaded matches, matches of added days join the list, and the cut-off for the picture
 * is found. Row keys come from a running counter, so the checks compare ids and subtitles instead
 * of whole rows.
 */
import type { VimblyFixture } from '@common/wire/vimbly';
import { expect, it } from 'vitest';
import {
  addMatchesOfNewDays,
  createFixtureRow,
  createFixtureRows,
  createSubtitleRow,
  findLastVisibleRow,
  toEventEntries,
} from './fixtures-list';

const match = (eventFixtureId: number) => ({ eventFixtureId }) as VimblyFixture;
const ids = (rows: ReturnType<typeof createFixtureRows>['rows']) =>
  rows.map((row) => (row.type === 'fixture' ? row.fixture.eventFixtureId : row.subTitle));

it('keeps the order, the subtitles and the removed matches when other days are loaded', () => {
  const chosen = toEventEntries([
    createSubtitleRow('Men'),
    createFixtureRow(match(3)),
    createFixtureRow(match(1)),
  ]);
  const { rows, unlistedFixtures } = createFixtureRows(chosen, [match(1), match(2), match(3)]);
  expect(ids(rows)).toEqual(['Men', 3, 1]);
  expect(unlistedFixtures).toEqual([match(2)]);
  // A match that isn't loaded is removed from the list.
  expect(ids(createFixtureRows(chosen, [match(1)]).rows)).toEqual(['Men', 1]);
  // If the days are completely different, all of their matches are listed.
  expect(ids(createFixtureRows(chosen, [match(8), match(9)]).rows)).toEqual(['Men', 8, 9]);
});

it('adds the matches of new days, but not those that were removed from the other days', () => {
  const on = (eventFixtureId: number, startDate: number) => ({ eventFixtureId, startDate }) as VimblyFixture;
  const loaded = [on(1, 5), on(2, 15), on(3, 18), on(4, 25), on(5, 26)];
  const list = createFixtureRows(
    toEventEntries([createSubtitleRow('Men'), createFixtureRow(on(3, 18))]),
    loaded,
  );
  // Match 2 on day 15 lies within the previous range of 10 to 20, so it stays out. Match 1 goes in
  // front, 4 and 5 go behind.
  expect(ids(addMatchesOfNewDays(list, 10, 20, 'Post'))).toEqual([1, 'Men', 3, 4, 5]);
  const full = {
    rows: Array.from({ length: 11 }, (_, at) => createFixtureRow(match(at + 10))),
    unlistedFixtures: loaded,
  };
  // Eleven rows leave one of the 12 places free, which match 1 takes.
  expect(ids(addMatchesOfNewDays(full, 10, 20, 'Post'))).toHaveLength(12);
  expect(ids(addMatchesOfNewDays(full, 10, 20, 'Post')).slice(1)).toEqual(ids(full.rows));
});

it('finds the last row that fits into the picture, without counting hidden rows', () => {
  const rows = Array.from({ length: 14 }, (_, index) => createFixtureRow(match(index)));
  expect(findLastVisibleRow(rows, 'Post', () => false)).toBe(11);
  expect(findLastVisibleRow(rows, 'Reel', () => false)).toBe(-1);
  // With the first row hidden, 13 rows are shown, and the twelfth of them has index 12.
  expect(findLastVisibleRow(rows, 'Post', (row) => row === rows[0])).toBe(12);
  expect(findLastVisibleRow(rows.slice(0, 12), 'Post', () => false)).toBe(-1);
});
