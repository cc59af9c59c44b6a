import type { VimblyFixture } from '@common/wire/vimbly';
import { expect, it } from 'vitest';
import { entriesOf, fixtureRow, lastInPicture, listFrom, subtitleRow } from './fixtures-list';

const match = (eventFixtureId: number) => ({ eventFixtureId }) as VimblyFixture;
const ids = (rows: ReturnType<typeof listFrom>['rows']) =>
  rows.map((row) => (row.type === 'fixture' ? row.fixture.eventFixtureId : row.subTitle));

it('keeps the order, the words between and what was left out when other days are loaded', () => {
  const chosen = entriesOf([subtitleRow('Men'), fixtureRow(match(3)), fixtureRow(match(1))]);
  const { rows, others } = listFrom(chosen, [match(1), match(2), match(3)]);
  expect(ids(rows)).toEqual(['Men', 3, 1]);
  expect(others).toEqual([match(2)]);
  // A match that isn't loaded leaves no empty row.
  expect(ids(listFrom(chosen, [match(1)]).rows)).toEqual(['Men', 1]);
  // Of quite other days nothing was left out yet.
  expect(ids(listFrom(chosen, [match(8), match(9)]).rows)).toEqual(['Men', 8, 9]);
});

it('says where the picture ends, without counting what is hidden', () => {
  const rows = Array.from({ length: 14 }, (_, index) => fixtureRow(match(index)));
  expect(lastInPicture(rows, 'Post', () => false)).toBe(11);
  expect(lastInPicture(rows, 'Reel', () => false)).toBe(-1);
  expect(lastInPicture(rows, 'Post', (row) => row === rows[0])).toBe(12);
  expect(lastInPicture(rows.slice(0, 12), 'Post', () => false)).toBe(-1);
});
