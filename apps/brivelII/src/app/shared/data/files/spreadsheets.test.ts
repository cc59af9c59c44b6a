import { TestBed } from '@angular/core/testing';
import { ToastService } from '@app/platform/data/toast.service';
import { strToU8, zipSync } from 'fflate';
import { expect, test, vi } from 'vitest';
import { SpreadsheetsService } from './spreadsheets.service';
import { parseTable } from './table-text';

const main = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const relations = 'http://schemas.openxmlformats.org/package/2006/relationships';
const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** Creates an Excel file with one sheet. Use style 1 for dates and style 2 for times. */
function workbook(cells: string, rest = ''): BlobPart {
  const files = {
    'xl/workbook.xml': `<workbook xmlns="${main}" xmlns:r="${office}"><sheets><sheet name="Season" sheetId="1" r:id="r1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': `<Relationships xmlns="${relations}"><Relationship Id="r1" Type="${office}/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Type="${office}/styles" Target="styles.xml"/></Relationships>`,
    'xl/styles.xml': `<styleSheet xmlns="${main}"><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/><xf numFmtId="20"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet xmlns="${main}"><sheetData><row r="1">${cells}</row></sheetData>${rest}</worksheet>`,
  };
  return zipSync(
    Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)])),
  ) as Uint8Array<ArrayBuffer>;
}

function setUp() {
  const presentToast = vi.fn();
  TestBed.configureTestingModule({ providers: [{ provide: ToastService, useValue: { presentToast } }] });
  return { presentToast, files: TestBed.inject(SpreadsheetsService) };
}

test('reads dates, times and empty cells of an Excel file', async () => {
  const { files } = setUp();
  const cells = [
    '<c r="A1" s="1"><v>46277</v></c>',
    '<c r="B1" s="2"><v>0.604166666666667</v></c>',
    '<c r="D1" t="inlineStr"><is><t>Tern &amp; District</t></is></c>',
    '<c r="E1"><v>0.30000000000000004</v></c>',
    '<c r="F1"><v>4915123456789</v></c>',
  ];
  expect(await files.readSheets(new File([workbook(cells.join(''))], 'Season.XLSX'))).toEqual([
    { name: 'Season', rows: [['12/09/2026', '14:30', '', 'Tern & District', '0.3', '4915123456789']] },
  ]);
});

test('repeats the text of merged cells in each row, and repairs wrongly encoded letters', async () => {
  const { files } = setUp();
  const text = (at: string, value: string) => `<c r="${at}" t="inlineStr"><is><t>${value}</t></is></c>`;
  const rows = [
    `${text('A1', 'Club')}</row><row r="3">${text('B3', 'MÃ¼ller')}${text('C3', 'JosÃ©')}`,
    `</row><row r="4">${text('C4', 'RenÃ©e â€“ Zoë')}</row><row r="5">${text('C5', 'ÂNGELA Â')}`,
  ];
  const merged = '<mergeCells count="2"><mergeCell ref="A1:C1"/><mergeCell ref="B3:B4"/></mergeCells>';
  const [sheet] = (await files.readSheets(new File([workbook(rows.join(''), merged)], 'a.xlsx'))) ?? [];
  expect(sheet?.rows.map((row) => row.filter(Boolean))).toEqual([
    ['Club'],
    [],
    ['Müller', 'José'],
    ['Müller', 'RenÃ©e â€“ Zoë'],
    ['ÂNGELA Â'],
  ]);
});

test('reads CSV files with other encodings and separators', async () => {
  const { files } = setUp();
  const old = new File([new Uint8Array([0x4d, 0xe1, 0x6c, 0x61, 0x67, 0x61, 0x3b, 0x31])], 'a.csv');
  expect(await files.readSheets(old)).toEqual([{ name: 'a.csv', rows: [['Málaga', '1']] }]);
  expect(parseTable('\uFEFFa,"b, ""c""\nd"\r\n\r\n 1 ,\r\n')).toEqual([['a', 'b, "c"\nd'], [''], ['1', '']]);
  expect(parseTable('Members 2026\n\nAda;"1,5"\n')).toEqual([['Members 2026'], [''], ['Ada', '1,5']]);
  expect(parseTable('a\tb, c\n5" pipe\td')).toEqual([
    ['a', 'b, c'],
    ['5" pipe', 'd'],
  ]);
});

test.each([
  ['photo.png', 'x', 'shared.unrecognisedFile'],
  ['broken.xlsx', 'no archive', 'shared.unreadableFile'],
  ['empty.csv', ' ,\n', 'shared.unreadableFile'],
])('shows an error message for %s', async (name, content, reason) => {
  const { files, presentToast } = setUp();
  expect(await files.readSheets(new File([content], name))).toBeUndefined();
  expect(presentToast).toHaveBeenCalledWith(reason);
});
