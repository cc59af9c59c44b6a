import { strFromU8, unzipSync } from 'fflate';

const neededFiles = /^xl\/(workbook\.xml|_rels\/workbook\.xml\.rels|worksheets\/[^/]+\.xml)$/;

/** Copies the text of merged cells into each of their rows, because an Excel file contains it only once. */
export function fillMergedCells(workbook: ArrayBuffer, sheets: readonly { rows: string[][] }[]): void {
  const files = unzipSync(new Uint8Array(workbook), { filter: ({ name }) => neededFiles.test(name) });
  const readText = (path: string) => (files[path] ? strFromU8(files[path]) : '');
  const sheetPaths = sheetPathsById(readText('xl/_rels/workbook.xml.rels'));
  const sheetTags = findTags(readText('xl/workbook.xml'), 'sheet');
  for (const [index, sheetTag] of sheetTags.entries()) {
    const rows = sheets[index]?.rows ?? [];
    const sheetPath = sheetPaths.get(attributeOf(sheetTag, '\\w+:id')) ?? '';
    for (const mergedCell of findTags(readText(sheetPath), 'mergeCell')) {
      fillRows(rows, attributeOf(mergedCell, 'ref'));
    }
  }
}

function sheetPathsById(relationships: string): Map<string, string> {
  return new Map(
    findTags(relationships, 'Relationship').map((tag) => {
      const path = attributeOf(tag, 'Target').replace(/^(\/?xl\/)?/, 'xl/');
      return [attributeOf(tag, 'Id'), path];
    }),
  );
}

/** Copies the text of a merged cell to its other rows. `range` is for example "B3:C7". */
function fillRows(rows: string[][], range: string): void {
  const [, columnName = '', firstRow, lastRow] = /^([A-Z]+)(\d+):[A-Z]+(\d+)$/.exec(range) ?? [];
  const column = columnIndex(columnName);
  const text = rows[Number(firstRow) - 1]?.[column];
  if (!text) return;

  for (const row of rows.slice(Number(firstRow), Number(lastRow))) {
    row[column] ||= text;
  }
}

/** Returns 0 for column A, 25 for Z and 26 for AA. */
const columnIndex = (columnName: string): number =>
  [...columnName].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;

const findTags = (xml: string, name: string): string[] =>
  xml.match(new RegExp(`<(?:\\w+:)?${name}\\s[^>]*>`, 'g')) ?? [];

const attributeOf = (tag: string, name: string): string =>
  new RegExp(`\\s${name}="([^"]*)"`).exec(tag)?.[1] ?? '';
