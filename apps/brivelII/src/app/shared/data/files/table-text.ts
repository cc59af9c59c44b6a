/** Reads a table from a text with commas, semicolons or tabs between its cells, such as a CSV file or copied cells. */
export function parseTable(text: string): string[][] {
  const separator = findSeparator(text);
  const rows: string[][] = [[]];
  let cell = '';
  let isQuoted = false;
  const endCell = () => {
    rows.at(-1)?.push(cell.trim());
    cell = '';
  };
  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index);
    const nextCharacter = text.charAt(index + 1);
    if (isQuoted && character === '"' && nextCharacter === '"') {
      // Two quotes within a quoted cell stand for one.
      cell += character;
      index++;
    } else if (character === '"' && (isQuoted || !cell.trim())) {
      isQuoted = !isQuoted;
    } else if (isQuoted) {
      cell += character;
    } else if (character === separator) {
      endCell();
    } else if (character === '\n' || character === '\r') {
      endCell();
      rows.push([]);
      if (character === '\r' && nextCharacter === '\n') {
        index++;
      }
    } else {
      cell += character;
    }
  }
  endCell();
  removeEmptyRowsAtEnd(rows);
  return rows;
}

/** Empty rows between others stay, because people look for a row by its number. */
function removeEmptyRowsAtEnd(rows: string[][]): void {
  while (rows.length && !rows.at(-1)?.some(Boolean)) {
    rows.pop();
  }
}

/** Finds the most frequent separator in the first line that contains any. A title above the table usually has none. */
function findSeparator(text: string): string {
  const textWithoutQuotes = text.replace(/"[^"]*"/g, '');
  const [firstLine = ''] = /.*[\t;,].*/.exec(textWithoutQuotes) ?? [];
  const countCells = (separator: string) => firstLine.split(separator).length;
  return ['\t', ';', ','].reduce((best, separator) =>
    countCells(separator) > countCells(best) ? separator : best,
  );
}
