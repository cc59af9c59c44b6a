import { inject, Injectable } from '@angular/core';
import { FilesService } from './files.service';

type Cell = string | number;

/** Tables for other programs. */
@Injectable({ providedIn: 'root' })
export class DownloadCVSService {
  private readonly files = inject(FilesService);

  /** Gives the person a file of that name with a first row of headings. */
  makeCVS(header: readonly string[], rows: readonly (readonly Cell[])[], name: string): Promise<void> {
    const lines = [header, ...rows].map((row) => row.map(cellText).join(','));
    // Spreadsheets read accents only with this sign in front.
    return this.files.save(`${name}.csv`, `\uFEFF${lines.join('\r\n')}\r\n`);
  }
}

/** A name that begins like a formula would be worked out by the program that opens the file. */
function cellText(cell: Cell): string {
  const text =
    typeof cell === 'string' && /^[=+\-@\t\r](?!\s*[\d\s().-]*$)/.test(cell) ? `'${cell}` : `${cell}`;
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
