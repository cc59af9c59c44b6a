/** Reads a table from a text with commas, semicolons or tabs between its cells, such as a CSV file or copied cells. */
export function parseTable(text: string): string[][] {
  const separator = separatorOf(text);
  const rows: string[][] = [[]];
  let cell = '';
  let isQuoted = false;
  const endCell = () => {
    rows.at(-1)?.push(cell.trim());
    cell = '';
  };
  for (let at = 0; at < text.length; at++) {
    const sign = text.charAt(at);
    if (sign === '"' && isQuoted && text.charAt(at + 1) === '"') {
      cell += sign;
      at++;
    } else if (sign === '"' && (isQuoted || !cell.trim())) {
      isQuoted = !isQuoted;
    } else if (isQuoted) {
      cell += sign;
    } else if (sign === separator) {
      endCell();
    } else if (sign === '\n' || sign === '\r') {
      endCell();
      if (sign === '\r' && text.charAt(at + 1) === '\n') {
        at++;
      }
      rows.push([]);
    } else {
      cell += sign;
    }
  }
  endCell();
  // Remove empty rows at the end only, because people look for a row by its number.
  while (rows.length && !rows.at(-1)?.some(Boolean)) {
    rows.pop();
  }
  return rows;
}

/** Finds the separator that appears most often in the first line with one. Titles above the table are ignored. */
function separatorOf(text: string): string {
  const [line = ''] = /.*[\t;,].*/.exec(text.replace(/"[^"]*"/g, '')) ?? [];
  const count = (sign: string) => line.split(sign).length;
  return ['\t', ';', ','].reduce((best, sign) => (count(sign) > count(best) ? sign : best));
}
