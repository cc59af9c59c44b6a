import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { MINUTE_MS } from '@common/time';
import { repairEncoding } from './mended-text';
import { parseTable } from './table-text';

/** A sheet of a spreadsheet with the texts of its cells. Rows can have different lengths. */
export interface Sheet {
  name: string;
  rows: string[][];
}

/** The file types for an `<input type="file">`. */
export const spreadsheetTypes = '.xlsx,.csv';

/** The largest file in bytes. Larger ones would block the page for minutes. */
const MAX_FILE_BYTES = 50_000_000;

/** Reads spreadsheets from other programs. */
@Service()
export class SpreadsheetsService {
  private readonly toasts = inject(ToastService);

  /**
   * Returns all sheets of an Excel file, or a single one for a CSV file. Dates look like "dd/MM/yyyy", times like
   * "HH:mm". If the file is empty or can't be read, it shows an error message and returns undefined.
   */
  async readSheets(file: File): Promise<Sheet[] | undefined> {
    const result = await readSheetsOrError(file);
    if ('error' in result) {
      void this.toasts.presentToast(result.error);
      return undefined;
    }
    return result.sheets;
  }
}

/** Returns the sheets that contain any text, or the translation key of an error message. */
async function readSheetsOrError(file: File): Promise<{ sheets: Sheet[] } | { error: string }> {
  const extension = /\.(xlsx|csv)$/i.exec(file.name.trim())?.[1]?.toLowerCase();
  if (!extension) return { error: 'shared.unrecognisedFile' };
  if (file.size > MAX_FILE_BYTES) return { error: 'upload.tooLarge' };

  try {
    const allSheets = extension === 'csv' ? [await readCsv(file)] : await readWorkbook(file);
    const sheets = allSheets.filter(({ rows }) => rows.some((row) => row.some(Boolean)));
    return sheets.length ? { sheets } : { error: 'shared.unreadableFile' };
  } catch (error) {
    console.warn('No spreadsheet', error);
    return { error: 'shared.unreadableFile' };
  }
}

async function readCsv(file: File): Promise<Sheet> {
  const text = decodeCsv(await file.arrayBuffer());
  const rows = parseTable(text).map((row) => row.map(repairEncoding));
  return { name: file.name, rows };
}

async function readWorkbook(file: File): Promise<Sheet[]> {
  const [{ default: readExcelFile }, { fillMergedCells }] = await Promise.all([
    import('read-excel-file/universal'),
    import('./merged-cells'),
  ]);
  const workbook = await file.arrayBuffer();
  const excelSheets = await readExcelFile(workbook);
  const sheets = excelSheets.map(({ sheet: name, data }) => {
    const rows = data.map((row) => row.map(formatCell));
    return { name, rows };
  });
  fillMergedCells(workbook, sheets);
  return sheets;
}

function formatCell(value: unknown): string {
  if (value instanceof Date) return formatCellDate(value);
  if (typeof value === 'number') return formatCellNumber(value);
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  return typeof value === 'string' ? repairEncoding(value) : '';
}

function formatCellNumber(value: number): string {
  if (Number.isInteger(value)) return String(value);
  // Use 12 digits, so that the result of 0.1 + 0.2 is 0.3.
  return String(Number(value.toPrecision(12)));
}

/**
 * Formats a date or time. Dates in spreadsheets have no time zone. If a cell only contains a time, its year is before
 * 1900.
 */
function formatCellDate(date: Date): string {
  const roundedDate = new Date(Math.round(date.getTime() / MINUTE_MS) * MINUTE_MS);
  const isoText = roundedDate.toISOString();
  const [year = '', month, day] = isoText.slice(0, 10).split('-');
  const time = isoText.slice(11, 16);
  const hasOnlyTime = Number(year) < 1900;
  if (hasOnlyTime) return time;

  const dayText = `${day}/${month}/${year}`;
  return time === '00:00' ? dayText : `${dayText} ${time}`;
}

/** Decodes the text of a CSV file, because older programs don't use UTF-8. */
function decodeCsv(bytes: ArrayBuffer): string {
  const [firstByte, secondByte] = new Uint8Array(bytes);
  const isUtf16 = firstByte === 0xff && secondByte === 0xfe;
  if (isUtf16) return new TextDecoder('utf-16le').decode(bytes);

  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}
