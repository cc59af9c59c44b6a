import { strFromU8, unzipSync } from 'fflate';

const needed = /^xl\/(workbook\.xml|_rels\/workbook\.xml\.rels|worksheets\/[^/]+\.xml)$/;

/** Copies the text of merged cells into each of their rows, because an Excel file contains it only once. */
export function fillMerged(workbook: ArrayBuffer, sheets: readonly { rows: string[][] }[]): void {
  const filter = ({ name }: { name: string }) => needed.test(name);
  const files = unzipSync(new Uint8Array(workbook), { filter });
  const textOf = (name: string) => (files[name] ? strFromU8(files[name]) : '');
  const targets = new Map(
    tags(textOf('xl/_rels/workbook.xml.rels'), 'Relationship').map((tag) => [
      attribute(tag, 'Id'),
      attribute(tag, 'Target').replace(/^(\/?xl\/)?/, 'xl/'),
    ]),
  );
  for (const [at, tag] of tags(textOf('xl/workbook.xml'), 'sheet').entries()) {
    const rows = sheets[at]?.rows ?? [];
    for (const merged of tags(textOf(targets.get(attribute(tag, '\\w+:id')) ?? ''), 'mergeCell')) {
      const [, column = '', first, last] = /^([A-Z]+)(\d+):[A-Z]+(\d+)$/.exec(attribute(merged, 'ref')) ?? [];
      const x = [...column].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
      const text = rows[Number(first) - 1]?.[x];
      if (!text) continue;
      for (const row of rows.slice(Number(first), Number(last))) {
        row[x] ||= text;
      }
    }
  }
}

const tags = (xml: string, name: string): string[] =>
  xml.match(new RegExp(`<(?:\\w+:)?${name}\\s[^>]*>`, 'g')) ?? [];

const attribute = (tag: string, name: string): string =>
  new RegExp(`\\s${name}="([^"]*)"`).exec(tag)?.[1] ?? '';
