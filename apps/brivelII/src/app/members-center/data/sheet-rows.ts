/** Removes empty rows, and empty columns at the end. Spreadsheets often contain many of them. */
export function removeEmptyRowsAndColumns(rows: readonly string[][]): string[][] {
  const filledRows = rows.filter((row) => row.some((cell) => cell.trim()));
  const width = Math.max(0, ...filledRows.map(filledWidth));
  return filledRows.map((row) => row.slice(0, width));
}

/** The width of a row without the empty cells at its end. */
function filledWidth(row: readonly string[]): number {
  let width = row.length;
  while (width > 0 && !row[width - 1]?.trim()) {
    width--;
  }
  return width;
}
