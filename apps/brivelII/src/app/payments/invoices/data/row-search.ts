import { hasWordBeginning, normaliseForSearch } from '@app/shared/data/search-text';

/** Words with a meaning of their own in a search of a table. */
export type SearchWords<Row> = Record<string, (row: Row) => boolean>;

/**
 * Finds the rows that match every tag. A tag has to begin a word in a row's text, whatever its case and accents; "a|b"
 * finds either, "!a" those without.
 */
export function searchRows<Row>(
  rows: readonly Row[],
  tags: readonly string[],
  textOf: (row: Row) => string,
  words: SearchWords<Row> = {},
): Row[] {
  const tests = tags.filter((tag) => tag.replace('!', '').trim()).map((tag) => testOf(tag, textOf, words));
  return tests.length ? rows.filter((row) => tests.every((test) => test(row))) : [...rows];
}

function testOf<Row>(tag: string, textOf: (row: Row) => string, words: SearchWords<Row>) {
  const isWithout = tag.trim().startsWith('!');
  const parts = tag
    .trim()
    .replace(/^!/, '')
    .split('|')
    .map((part) => part.trim())
    .filter(Boolean);
  const tests = parts.map((part) => {
    const word = Object.hasOwn(words, part) ? words[part] : undefined;
    const text = plain(part);
    return word ?? ((row: Row) => hasWordBeginning(textOf(row), text));
  });
  return (row: Row) => tests.some((test) => test(row)) !== isWithout;
}

/** Without capitals and accents, as people type names in a hurry. */
export const plain = normaliseForSearch;
