/*
 * Checks the functions that edit a table block: resizing columns, adding and removing rows and
 * columns, and pasting cells. Each test passes plain data in and compares the returned cells or
 * widths.
 */
import { expect, it } from 'vitest';
import {
  createTable,
  insertCells,
  insertColumn,
  insertRow,
  removeColumn,
  removeRow,
  resizeColumn,
} from './table-block';

it.each<[before: number[], at: number, wanted: number, after: number[]]>([
  [[6, 6], 0, 8, [8, 4]],
  [[6, 6], 1, 2, [10, 2]],
  [[4, 4, 4], 0, 7, [7, 1, 4]],
  [[4, 4, 4], 0, 99, [10, 1, 1]],
  [[3, 3, 3, 3], 3, 9, [1, 1, 1, 9]],
  [[4, 4, 4], 1, 0, [4, 1, 7]],
  [[12], 0, 3, [12]],
])(
  'resizes the column of %j at %i to %i twelfths, and keeps the total at 12',
  (before, at, wanted, after) => {
    // In the fourth case, 99 is capped at 10 because two other columns need a unit each. The
    // missing 6 units come from the next column first (4 to 1), then from the last.
    expect(resizeColumn(before, at, wanted)).toEqual(after);
  },
);

it('adds and removes rows and columns at the cursor, and keeps the other cells', () => {
  const table = {
    ...createTable(),
    data: [
      ['Who', 'When'],
      ['Otters', 'Tuesday'],
    ],
  };
  expect(insertRow(table, 1).data).toEqual([
    ['Who', 'When'],
    ['', ''],
    ['Otters', 'Tuesday'],
  ]);
  expect(removeRow(table, 0).data).toEqual([['Otters', 'Tuesday']]);
  const wider = insertColumn(table, 1);
  expect([wider.cols, wider.data[1]]).toEqual([
    [4, 4, 4],
    ['Otters', '', 'Tuesday'],
  ]);
  // The first column's 2 units go to the new first column, as there is none before it: 7 + 2 = 9.
  const narrower = removeColumn({ ...wider, cols: [2, 7, 3] }, 0);
  expect([narrower.cols, narrower.data[0]]).toEqual([
    [9, 3],
    ['', 'When'],
  ]);
});

it('inserts a pasted table at a cell, and grows if necessary', () => {
  const table = {
    ...createTable(),
    cols: [8, 4],
    data: [
      ['Who', 'When'],
      ['Otters', ''],
    ],
  };
  expect(insertCells(table, 1, 1, [['Tuesday'], ['Friday']])).toMatchObject({
    cols: [8, 4],
    data: [
      ['Who', 'When'],
      ['Otters', 'Tuesday'],
      ['', 'Friday'],
    ],
  });
  // A third column is needed, so the widths 8 and 4 give way to equal ones.
  const wider = insertCells(table, 0, 1, [['2025', '2026']]);
  expect([wider.cols, wider.data[0]]).toEqual([
    [4, 4, 4],
    ['Who', '2025', '2026'],
  ]);
});
