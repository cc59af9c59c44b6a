import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { MINUTE_MS } from '@common/time';
import { mended } from './mended-text';
import { parseTable } from './table-text';

/** A sheet of a spreadsheet with the texts of its cells. Rows can have different lengths. */
export interface Sheet {
  name: string;
  rows: string[][];
}

/** The file types for an `<input type="file">`. */
export const spreadsheetTypes = '.xlsx,.csv';

/** The largest file in bytes. Larger ones would block the page for minutes. */
const LARGEST = 50_000_000;

/** Reads spreadsheets from other programs. */
@Injectable({ providedIn: 'root' })
export class SpreadsheetsService {
  private readonly toasts = inject(ToastService);

  /**
   * Returns all sheets of an Excel file, or a single one for a CSV file. Dates look like "dd/MM/yyyy", times like
   * "HH:mm". If the file is empty or can't be read, it shows an error message and returns undefined.
   */
  async read(file: File): Promise<Sheet[] | undefined> {
    const kind = /\.(xlsx|csv)$/i.exec(file.name.trim())?.[1]?.toLowerCase();
    if (!kind) return this.refuse('shared.unrecognisedFile');
    if (file.size > LARGEST) return this.refuse('upload.tooLarge');
    try {
      const sheets = kind === 'csv' ? [await readCsv(file)] : await readWorkbook(file);
      const filled = sheets.filter(({ rows }) => rows.some((row) => row.some(Boolean)));
      return filled.length ? filled : this.refuse('shared.unreadableFile');
    } catch (error) {
      console.warn('No spreadsheet', error);
      return this.refuse('shared.unreadableFile');
    }
  }

  private refuse(reason: string): undefined {
    void this.toasts.presentToast(reason);
  }
}

const readCsv = async (file: File): Promise<Sheet> => ({
  name: file.name,
  rows: parseTable(decode(await file.arrayBuffer())).map((row) => row.map(mended)),
});

async function readWorkbook(file: File): Promise<Sheet[]> {
  const [{ default: readSheets }, { fillMerged }] = await Promise.all([
    import('read-excel-file/universal'),
    import('./merged-cells'),
  ]);
  const workbook = await file.arrayBuffer();
  const sheets = (await readSheets(workbook)).map(({ sheet, data }) => ({
    name: sheet,
    rows: data.map((row) => row.map(cellText)),
  }));
  fillMerged(workbook, sheets);
  return sheets;
}

function cellText(cell: unknown): string {
  if (cell instanceof Date) return dateText(cell);
  // Use 12 digits, so that the result of 0.1 + 0.2 is 0.3.
  if (typeof cell === 'number') return String(Number.isInteger(cell) ? cell : Number(cell.toPrecision(12)));
  if (typeof cell === 'boolean') return cell ? 'TRUE' : 'FALSE';
  return typeof cell === 'string' ? mended(cell) : '';
}

/**
 * Formats a date or time. Dates in spreadsheets have no time zone. If a cell only contains a time, its year is before
 * 1900.
 */
function dateText(date: Date): string {
  const text = new Date(Math.round(date.getTime() / MINUTE_MS) * MINUTE_MS).toISOString();
  const [year = '', month, day] = text.slice(0, 10).split('-');
  const time = text.slice(11, 16);
  if (Number(year) < 1900) return time;
  return `${day}/${month}/${year}${time === '00:00' ? '' : ` ${time}`}`;
}

/** Decodes the text of a CSV file, because older programs don't use UTF-8. */
function decode(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes);
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}
