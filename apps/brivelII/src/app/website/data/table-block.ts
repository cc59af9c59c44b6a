import { parseColour } from '@common/colours';
import type { TableBlockData } from '@common/wire/website';

/** The widths of a table's columns add up to this number of units. */
const TABLE_WIDTH = 12;
const MIN_COLUMN_WIDTH_PX = 112;

export const MAX_COLUMNS = 6;
/** A pasted table can have more columns, but each column needs at least one twelfth of the table's width. */
export const MAX_PASTED_COLUMNS = 12;
export const MAX_ROWS = 60;

export const createTable = (): TableBlockData => ({
  cols: [6, 6],
  data: [
    ['', ''],
    ['', ''],
  ],
  hasHead: true,
  style: 'brand',
});

/** Divides the width of a table, which is twelve units, into columns that are as equal as possible. */
export function evenColumnWidths(count: number): number[] {
  const width = Math.floor(TABLE_WIDTH / count);
  const remainingUnits = TABLE_WIDTH % count;
  return Array.from({ length: count }, (_, index) => (index < remainingUnits ? width + 1 : width));
}

/** Returns the table with an empty row at this position. */
export function insertRow({ data, ...table }: TableBlockData, position: number): TableBlockData {
  const emptyRow = table.cols.map(() => '');
  return { ...table, data: [...data.slice(0, position), emptyRow, ...data.slice(position)] };
}

export function removeRow({ data, ...table }: TableBlockData, rowIndex: number): TableBlockData {
  return { ...table, data: data.filter((_, index) => index !== rowIndex) };
}

/** Returns the table with an empty column at this position. All columns get the same width. */
export function insertColumn({ data, cols, ...table }: TableBlockData, position: number): TableBlockData {
  return {
    ...table,
    cols: evenColumnWidths(cols.length + 1),
    data: data.map((row) => [...row.slice(0, position), '', ...row.slice(position)]),
  };
}

/**
 * Writes these cells into a table, beginning at a row and a column. The table grows as necessary, up to the maximum
 * number of columns.
 */
export function insertCells(
  { data, cols, ...table }: TableBlockData,
  firstRow: number,
  firstColumn: number,
  newCells: readonly string[][],
): TableBlockData {
  const neededColumns = newCells.map((row) => firstColumn + row.length);
  const columnCount = Math.min(MAX_PASTED_COLUMNS, Math.max(cols.length, ...neededColumns));
  const rowCount = Math.max(data.length, firstRow + newCells.length);
  const cellAt = (row: number, column: number) => {
    const newCell = newCells[row - firstRow]?.[column - firstColumn];
    return newCell ?? data[row]?.[column] ?? '';
  };
  return {
    ...table,
    cols: columnCount > cols.length ? evenColumnWidths(columnCount) : cols,
    data: Array.from({ length: rowCount }, (_row, row) =>
      Array.from({ length: columnCount }, (_cell, column) => cellAt(row, column)),
    ),
  };
}

/** Returns the table without this column. Its width goes to the column next to it. */
export function removeColumn({ data, cols, ...table }: TableBlockData, columnIndex: number): TableBlockData {
  const widths = cols.filter((_, index) => index !== columnIndex);
  const neighbour = Math.max(0, columnIndex - 1);
  widths[neighbour] = (widths[neighbour] ?? 0) + (cols[columnIndex] ?? 0);
  return {
    ...table,
    cols: widths,
    data: data.map((row) => row.filter((_, index) => index !== columnIndex)),
  };
}

/**
 * Changes the width of a column, in twelfths of the table's width. The other columns become wider or narrower to fit,
 * beginning with those after it. Each column keeps at least one twelfth.
 */
export function resizeColumn(cols: readonly number[], columnIndex: number, wantedWidth: number): number[] {
  if (cols.length < 2) return [TABLE_WIDTH];

  const maxWidth = TABLE_WIDTH - (cols.length - 1);
  const newWidth = Math.min(Math.max(1, Math.round(wantedWidth) || 1), maxWidth);
  const widths = [...cols];
  let freeUnits = (widths[columnIndex] ?? 1) - newWidth;
  widths[columnIndex] = newWidth;

  const indexes = [...widths.keys()];
  const columnsAfter = indexes.filter((index) => index > columnIndex);
  const columnsBefore = indexes.filter((index) => index < columnIndex).reverse();
  for (const index of [...columnsAfter, ...columnsBefore]) {
    const oldWidth = widths[index] ?? 1;
    const adjustedWidth = Math.max(1, oldWidth + freeUnits);
    freeUnits -= adjustedWidth - oldWidth;
    widths[index] = adjustedWidth;
  }
  return widths;
}

/**
 * The minimum width of a table. Narrower columns would break words, so the table scrolls instead. With many columns,
 * the width depends on the text.
 */
export function minTableWidth({ cols }: TableBlockData): string {
  const hasManyColumns = cols.length > MAX_COLUMNS;
  return hasManyColumns ? 'auto' : `${cols.length * MIN_COLUMN_WIDTH_PX}px`;
}

/** The colour of the first row, if the table has its own colours. */
export function headerColour(
  { style, colours }: TableBlockData,
  part: 'primary' | 'contrast',
): string | null {
  const hasOwnColours = style === 'coloured';
  const colour = hasOwnColours ? colours?.[part] : undefined;
  return colour && parseColour(colour) ? colour : null;
}
