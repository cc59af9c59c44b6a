/** Removes empty rows, and empty columns at the end. Spreadsheets often contain many of them. */
export function removeEmptyRowsAndColumns(rows: readonly string[][]): string[][] {
  const filled = rows.filter((row) => row.some((cell) => cell.trim()));
  const width = Math.max(
    0,
    ...filled.map((row) => row.reduce((end, cell, at) => (cell.trim() ? at + 1 : end), 0)),
  );
  return filled.map((row) => row.slice(0, width));
}
