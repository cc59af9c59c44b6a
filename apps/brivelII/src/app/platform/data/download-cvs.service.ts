import { inject, Service } from '@angular/core';
import { FilesService } from './files.service';
import { LanguageService } from './language.service';

/** Excel reads accents correctly only if the file begins with this character. */
const BYTE_ORDER_MARK = '\uFEFF';

type Cell = string | number;

/** Exports tables as CSV files. */
@Service()
export class DownloadCVSService {
  private readonly files = inject(FilesService);
  private readonly language = inject(LanguageService);

  /** Saves a table as a file. `header` is its first row. */
  makeCVS(header: readonly string[], rows: readonly (readonly Cell[])[], fileName: string): Promise<void> {
    // In countries that write "12,50", spreadsheets expect semicolons between the columns, and would read "12.50" as
    // text.
    const usesDecimalComma = (0.5).toLocaleString(this.language.locale()).includes(',');
    const separator = usesDecimalComma ? ';' : ',';
    const formatCell = (cell: Cell) => {
      const isDecimalNumber = /^-?\d+\.\d+$/.test(String(cell));
      if (isDecimalNumber && usesDecimalComma) return String(cell).replace('.', ',');
      return escapeCell(cell, separator);
    };
    const lines = [header, ...rows].map((row) => row.map(formatCell).join(separator));
    const content = `${lines.join('\r\n')}\r\n`;
    return this.files.save(`${fileName}.csv`, BYTE_ORDER_MARK + content);
  }
}

/**
 * Phone numbers such as "+447700900116" and "07700900116". Shorter numbers that begin with 0 are left out, because they
 * can be postcodes or membership numbers.
 */
const PHONE_NUMBER = /^(\+\d{2,9}|0\d{3,8})(\d{6})$/;

/**
 * Escapes a cell. Text that begins like a formula gets an apostrophe, so that spreadsheets don't run it. Phone numbers
 * get a space, because spreadsheets would remove the "+" or the 0 at the beginning.
 */
function escapeCell(cell: Cell, separator: string): string {
  const looksLikeFormula = typeof cell === 'string' && /^[=+\-@\t\r](?!\s*[\d\s().-]*$)/.test(cell);
  const text = looksLikeFormula ? `'${cell}` : String(cell).replace(PHONE_NUMBER, '$1 $2');
  const needsQuotes = /["\r\n]/.test(text) || text.includes(separator);
  return needsQuotes ? `"${text.replaceAll('"', '""')}"` : text;
}
