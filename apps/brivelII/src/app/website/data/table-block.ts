import { parseColour } from '@common/colours';
import type { TableBlockData } from '@common/wire/website';

export const MOST_COLUMNS = 6;
/** Pasted tables can have more columns, up to one for each twelfth of the width. */
export const WIDEST = 12;
export const MOST_ROWS = 60;

export const newTable = (): TableBlockData => ({
  cols: [6, 6],
  data: [
    ['', ''],
    ['', ''],
  ],
  hasHead: true,
  style: 'brand',
});

/** Divides twelve units of width as evenly as possible. */
export function evenWidths(count: number): number[] {
  const width = Math.floor(12 / count);
  return Array.from({ length: count }, (_, at) => width + (at < 12 % count ? 1 : 0));
}

/** Returns the table with an empty row at this position. */
export function withRow({ data, ...table }: TableBlockData, at: number): TableBlockData {
  return { ...table, data: [...data.slice(0, at), table.cols.map(() => ''), ...data.slice(at)] };
}

export function withoutRow({ data, ...table }: TableBlockData, at: number): TableBlockData {
  return { ...table, data: data.filter((_, row) => row !== at) };
}

/** Returns the table with an empty column at this position. All columns get the same width. */
export function withColumn({ data, cols, ...table }: TableBlockData, at: number): TableBlockData {
  return {
    ...table,
    cols: evenWidths(cols.length + 1),
    data: data.map((row) => [...row.slice(0, at), '', ...row.slice(at)]),
  };
}

/**
 * Returns the table with these cells inserted at a position. It grows as necessary, up to the maximum number of
 * columns.
 */
export function withCells(
  { data, cols, ...table }: TableBlockData,
  row: number,
  column: number,
  cells: readonly string[][],
): TableBlockData {
  const columns = Math.min(WIDEST, Math.max(cols.length, ...cells.map(({ length }) => column + length)));
  const rows = Math.max(data.length, row + cells.length);
  return {
    ...table,
    cols: columns > cols.length ? evenWidths(columns) : cols,
    data: Array.from({ length: rows }, (_, r) =>
      Array.from({ length: columns }, (_, c) => cells[r - row]?.[c - column] ?? data[r]?.[c] ?? ''),
    ),
  };
}

/** Returns the table without this column. Its width goes to the column next to it. */
export function withoutColumn({ data, cols, ...table }: TableBlockData, at: number): TableBlockData {
  const widths = cols.filter((_, column) => column !== at);
  const neighbour = Math.max(0, at - 1);
  widths[neighbour] = (widths[neighbour] ?? 0) + (cols[at] ?? 0);
  return { ...table, cols: widths, data: data.map((row) => row.filter((_, column) => column !== at)) };
}

/**
 * Changes the width of a column, in twelfths. The other columns make up for the difference, starting with those after
 * it. Each keeps at least one twelfth.
 */
export function resizedColumn(cols: readonly number[], at: number, wanted: number): number[] {
  const width = Math.min(Math.max(1, Math.round(wanted) || 1), 12 - (cols.length - 1));
  const widths = [...cols];
  if (cols.length < 2) return [12];

  let rest = (widths[at] ?? 1) - width;
  widths[at] = width;
  const others = [...widths.keys()].filter((other) => other !== at);
  const order = [...others.filter((other) => other > at), ...others.filter((other) => other < at).reverse()];
  for (const other of order) {
    const next = Math.max(1, (widths[other] ?? 1) + rest);
    rest -= next - (widths[other] ?? 1);
    widths[other] = next;
  }
  return widths;
}

/**
 * The minimum width of a table. Narrower columns would break words, so the table scrolls instead. With many columns,
 * the width depends on the text.
 */
export const leastWidth = ({ cols }: TableBlockData): string =>
  cols.length > MOST_COLUMNS ? 'auto' : `${cols.length * 112}px`;

/** The colour of the first row, if the table has its own colours. */
export function headColour({ style, colours }: TableBlockData, part: 'primary' | 'contrast'): string | null {
  const colour = style === 'coloured' ? colours?.[part] : undefined;
  return colour && parseColour(colour) ? colour : null;
}
