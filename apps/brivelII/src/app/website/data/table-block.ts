import { parseColour } from '@common/colours';
import type { TableBlockData } from '@common/wire/website';

export const MOST_COLUMNS = 6;
/** What was pasted may have as many: each has a twelfth then. */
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

/** As even as twelfths allow. */
export function evenWidths(count: number): number[] {
  const width = Math.floor(12 / count);
  return Array.from({ length: count }, (_, at) => width + (at < 12 % count ? 1 : 0));
}

/** With an empty row at that place. */
export function withRow({ data, ...table }: TableBlockData, at: number): TableBlockData {
  return { ...table, data: [...data.slice(0, at), table.cols.map(() => ''), ...data.slice(at)] };
}

export function withoutRow({ data, ...table }: TableBlockData, at: number): TableBlockData {
  return { ...table, data: data.filter((_, row) => row !== at) };
}

/** With an empty column at that place. All are as wide as each other then. */
export function withColumn({ data, cols, ...table }: TableBlockData, at: number): TableBlockData {
  return {
    ...table,
    cols: evenWidths(cols.length + 1),
    data: data.map((row) => [...row.slice(0, at), '', ...row.slice(at)]),
  };
}

/** With these from that place on. It grows as far as they reach, up to the widest. */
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

/** What a column leaves goes to its neighbour. */
export function withoutColumn({ data, cols, ...table }: TableBlockData, at: number): TableBlockData {
  const widths = cols.filter((_, column) => column !== at);
  const neighbour = Math.max(0, at - 1);
  widths[neighbour] = (widths[neighbour] ?? 0) + (cols[at] ?? 0);
  return { ...table, cols: widths, data: data.map((row) => row.filter((_, column) => column !== at)) };
}

/**
 * Another width for one column, in twelfths. The others give or take what that needs, those behind it first, and keep
 * at least one each.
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

/** Narrower columns would break words, so the table scrolls. With many of them it is as wide as its words. */
export const leastWidth = ({ cols }: TableBlockData): string =>
  cols.length > MOST_COLUMNS ? 'auto' : `${cols.length * 112}px`;

/** Of the first row, when the table has colours of its own. */
export function headColour({ style, colours }: TableBlockData, part: 'primary' | 'contrast'): string | null {
  const colour = style === 'coloured' ? colours?.[part] : undefined;
  return colour && parseColour(colour) ? colour : null;
}
