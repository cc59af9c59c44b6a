import { inject, Injectable } from '@angular/core';
import { FilesService } from './files.service';
import { LanguageService } from './language.service';

type Cell = string | number;

/** Exports tables as CSV files. */
@Injectable({ providedIn: 'root' })
export class DownloadCVSService {
  private readonly files = inject(FilesService);
  private readonly language = inject(LanguageService);

  /** Saves a table as a file. `header` is its first row. */
  makeCVS(header: readonly string[], rows: readonly (readonly Cell[])[], name: string): Promise<void> {
    // In countries that write "12,50", spreadsheets expect semicolons between the columns, and would read "12.50" as
    // text.
    const hasComma = (0.5).toLocaleString(this.language.locale()).includes(',');
    const separator = hasComma ? ';' : ',';
    const asThere = (cell: Cell) =>
      hasComma && /^-?\d+\.\d+$/.test(`${cell}`) ? `${cell}`.replace('.', ',') : escapeCell(cell, separator);
    const lines = [header, ...rows].map((row) => row.map(asThere).join(separator));
    // Excel reads accents correctly only if the file begins with this character, the byte order mark.
    return this.files.save(`${name}.csv`, `\uFEFF${lines.join('\r\n')}\r\n`);
  }
}

/** Escapes a cell. Text that begins like a formula gets an apostrophe, so that spreadsheets don't run it. */
function escapeCell(cell: Cell, separator: string): string {
  const text =
    typeof cell === 'string' && /^[=+\-@\t\r](?!\s*[\d\s().-]*$)/.test(cell) ? `'${cell}` : `${cell}`;
  return /["\r\n]/.test(text) || text.includes(separator) ? `"${text.replaceAll('"', '""')}"` : text;
}
