/*
 * Checks the path from rows to saved file, with a mocked `save` that receives the finished text.
 */
import { TestBed } from '@angular/core/testing';
import { expect, it, vi } from 'vitest';
import { DownloadCVSService } from './download-cvs.service';
import { FilesService } from './files.service';
import { LanguageService } from './language.service';

// Quotes depend on the locale's separator: `Li, Bo` needs them between commas, `Ana;` between
// semicolons. The apostrophe keeps `=1+1` from running as a formula, while the number -2.5 stays
// bare.
it.each([
  ['en-GB', 'Name,Due\r\n"Li, Bo",40.00\r\nAna;,-2.5\r\n\'=1+1,12\r\n+447700 900116,07700 900116\r\n'],
  ['es-ES', 'Name;Due\r\nLi, Bo;40,00\r\n"Ana;";-2,5\r\n\'=1+1;12\r\n+447700 900116;07700 900116\r\n'],
])('writes a table in the format that spreadsheets expect in %s', async (locale, content) => {
  const save = vi.fn(async () => undefined);
  TestBed.configureTestingModule({
    providers: [
      { provide: FilesService, useValue: { save } },
      { provide: LanguageService, useValue: { locale: () => locale } },
    ],
  });
  const rows = [
    ['Li, Bo', '40.00'],
    ['Ana;', -2.5],
    ['=1+1', 12],
    ['+447700900116', '07700900116'],
  ];
  await TestBed.inject(DownloadCVSService).makeCVS(['Name', 'Due'], rows, 'dues');
  // The byte order mark tells spreadsheets that the text is UTF-8.
  expect(save).toHaveBeenCalledWith('dues.csv', `\uFEFF${content}`);
});
