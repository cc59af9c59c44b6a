import { DAY_MS } from '@common/time';
import { strToU8, zipSync } from 'fflate';

const mainNamespace = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const relationsNamespace = 'http://schemas.openxmlformats.org/package/2006/relationships';
const officeNamespace = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** The number of days from 1 January 1900, at which dates in Excel begin, until 1970. */
const EXCEL_DAYS_UNTIL_1970 = 25_569;

type CellValue = string | number | Date | undefined;

/** Creates an Excel file with one sheet. A `Date` becomes a date in Excel, and `undefined` an empty cell. */
export function createWorkbook(rows: CellValue[][], sheetName = 'Members'): Buffer {
  const rowsXml = rows.map(rowToXml).join('');
  const files = {
    'xl/workbook.xml': `<workbook xmlns="${mainNamespace}" xmlns:r="${officeNamespace}"><sheets><sheet name="${sheetName}" sheetId="1" r:id="r1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': `<Relationships xmlns="${relationsNamespace}"><Relationship Id="r1" Type="${officeNamespace}/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Type="${officeNamespace}/styles" Target="styles.xml"/></Relationships>`,
    'xl/styles.xml': `<styleSheet xmlns="${mainNamespace}"><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet xmlns="${mainNamespace}"><sheetData>${rowsXml}</sheetData></worksheet>`,
  };
  const binaryFiles = Object.entries(files).map(([path, text]) => [path, strToU8(text)]);
  return Buffer.from(zipSync(Object.fromEntries(binaryFiles)));
}

function rowToXml(row: CellValue[], rowIndex: number): string {
  const rowNumber = rowIndex + 1;
  const cells = row.map((value, columnIndex) => {
    const columnLetter = String.fromCharCode('A'.charCodeAt(0) + columnIndex);
    return cellToXml(value, `${columnLetter}${rowNumber}`);
  });
  return `<row r="${rowNumber}">${cells.join('')}</row>`;
}

/** Returns the XML code of a cell. `reference` is its place in the sheet, such as "B2". */
function cellToXml(value: CellValue, reference: string): string {
  if (value === undefined) return '';
  if (typeof value === 'number') return `<c r="${reference}"><v>${value}</v></c>`;
  if (value instanceof Date) {
    const excelDate = value.getTime() / DAY_MS + EXCEL_DAYS_UNTIL_1970;
    return `<c r="${reference}" s="1"><v>${excelDate}</v></c>`;
  }
  const text = value.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  return `<c r="${reference}" t="inlineStr"><is><t xml:space="preserve">${text}</t></is></c>`;
}
