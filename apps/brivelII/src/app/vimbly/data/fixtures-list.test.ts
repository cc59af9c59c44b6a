import type { VimblyFixture } from '@common/wire/vimbly';
import { expect, it } from 'vitest';
import { entriesOf, fixtureRow, lastInPicture, listFrom, subtitleRow, withNewDays } from './fixtures-list';

const match = (eventFixtureId: number) => ({ eventFixtureId }) as VimblyFixture;
const ids = (rows: ReturnType<typeof listFrom>['rows']) =>
  rows.map((row) => (row.type === 'fixture' ? row.fixture.eventFixtureId : row.subTitle));

it('keeps the order, the subtitles and the removed matches when other days are loaded', () => {
  const chosen = entriesOf([subtitleRow('Men'), fixtureRow(match(3)), fixtureRow(match(1))]);
  const { rows, others } = listFrom(chosen, [match(1), match(2), match(3)]);
  expect(ids(rows)).toEqual(['Men', 3, 1]);
  expect(others).toEqual([match(2)]);
  // A match that isn't loaded is removed from the list.
  expect(ids(listFrom(chosen, [match(1)]).rows)).toEqual(['Men', 1]);
  // If the days are completely different, all of their matches are listed.
  expect(ids(listFrom(chosen, [match(8), match(9)]).rows)).toEqual(['Men', 8, 9]);
});

it('adds the matches of new days, but not those that were removed from the other days', () => {
  const on = (eventFixtureId: number, startDate: number) => ({ eventFixtureId, startDate }) as VimblyFixture;
  const loaded = [on(1, 5), on(2, 15), on(3, 18), on(4, 25), on(5, 26)];
  const list = listFrom(entriesOf([subtitleRow('Men'), fixtureRow(on(3, 18))]), loaded);
  expect(ids(withNewDays(list, 10, 20, 'Post'))).toEqual([1, 'Men', 3, 4, 5]);
  const full = { rows: Array.from({ length: 11 }, (_, at) => fixtureRow(match(at + 10))), others: loaded };
  expect(ids(withNewDays(full, 10, 20, 'Post'))).toHaveLength(12);
  expect(ids(withNewDays(full, 10, 20, 'Post')).slice(1)).toEqual(ids(full.rows));
});

it('finds the last row that fits into the picture, without counting hidden rows', () => {
  const rows = Array.from({ length: 14 }, (_, index) => fixtureRow(match(index)));
  expect(lastInPicture(rows, 'Post', () => false)).toBe(11);
  expect(lastInPicture(rows, 'Reel', () => false)).toBe(-1);
  expect(lastInPicture(rows, 'Post', (row) => row === rows[0])).toBe(12);
  expect(lastInPicture(rows.slice(0, 12), 'Post', () => false)).toBe(-1);
});
