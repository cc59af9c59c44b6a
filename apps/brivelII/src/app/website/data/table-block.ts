/** A table on a page. */
export interface TableData {
  /** The width of each column in twelfths, together 12. */
  cols: number[];
  /** Rows of cells, which may carry formatting. */
  data: string[][];
  /** The first row names the columns. */
  hasHead: boolean;
  style: string;
  colours?: { primary: string; contrast: string };
}

export const newTable = (): TableData => ({
  cols: [6, 6],
  data: [
    ['', ''],
    ['', ''],
  ],
  hasHead: true,
  style: 'brand',
});

/** As even as twelfths allow. */
export function evenWidths(count: number): number[] {
  const width = Math.floor(12 / count);
  return Array.from({ length: count }, (_, at) => width + (at < 12 % count ? 1 : 0));
}

/** The same table with as many rows and columns; what is in cells that stay is kept. */
export function resized(table: TableData, rows: number, columns: number): TableData {
  const data = Array.from({ length: rows }, (_, row) =>
    Array.from({ length: columns }, (__, column) => table.data[row]?.[column] ?? ''),
  );
  return { ...table, data, cols: columns === table.cols.length ? table.cols : evenWidths(columns) };
}
