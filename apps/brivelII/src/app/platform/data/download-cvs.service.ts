import { inject, Injectable } from '@angular/core';
import { FilesService } from './files.service';
import { LanguageService } from './language.service';

type Cell = string | number;

/** Tables for other programs. */
@Injectable({ providedIn: 'root' })
export class DownloadCVSService {
  private readonly files = inject(FilesService);
  private readonly language = inject(LanguageService);

  /** Gives the person a file of that name with a first row of headings. */
  makeCVS(header: readonly string[], rows: readonly (readonly Cell[])[], name: string): Promise<void> {
    // Where people write "12,50", spreadsheets part the columns with another sign, and take "12.50" for a text.
    const hasComma = (0.5).toLocaleString(this.language.locale()).includes(',');
    const separator = hasComma ? ';' : ',';
    const asThere = (cell: Cell) =>
      hasComma && /^-?\d+\.\d+$/.test(`${cell}`) ? `${cell}`.replace('.', ',') : cellText(cell, separator);
    const lines = [header, ...rows].map((row) => row.map(asThere).join(separator));
    // Spreadsheets read accents only with this sign in front.
    return this.files.save(`${name}.csv`, `\uFEFF${lines.join('\r\n')}\r\n`);
  }
}

/** A name that begins like a formula would be worked out by the program that opens the file. */
function cellText(cell: Cell, separator: string): string {
  const text =
    typeof cell === 'string' && /^[=+\-@\t\r](?!\s*[\d\s().-]*$)/.test(cell) ? `'${cell}` : `${cell}`;
  return /["\r\n]/.test(text) || text.includes(separator) ? `"${text.replaceAll('"', '""')}"` : text;
}
