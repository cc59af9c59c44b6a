import { hasWordBeginning, normaliseForSearch } from '@app/shared/data/search-text';

/** Keywords for searching a table, with the test that each stands for. */
export type SearchKeywords<Row> = Record<string, (row: Row) => boolean>;

/**
 * Returns the rows that match all tags. A tag matches the beginning of a word, regardless of case and accents. "a|b"
 * matches either of them, and "!a" excludes rows.
 */
export function searchRows<Row>(
  rows: readonly Row[],
  tags: readonly string[],
  textOf: (row: Row) => string,
  words: SearchKeywords<Row> = {},
): Row[] {
  const tests = tags
    .filter((tag) => tag.replace('!', '').trim())
    .map((tag) => createTagTest(tag, textOf, words));
  return tests.length ? rows.filter((row) => tests.every((test) => test(row))) : [...rows];
}

function createTagTest<Row>(tag: string, textOf: (row: Row) => string, words: SearchKeywords<Row>) {
  const isWithout = tag.trim().startsWith('!');
  const parts = tag
    .trim()
    .replace(/^!/, '')
    .split('|')
    .map((part) => part.trim())
    .filter(Boolean);
  const tests = parts.map((part) => {
    const word = Object.hasOwn(words, part) ? words[part] : undefined;
    const text = toSearchText(part);
    return word ?? ((row: Row) => hasWordBeginning(textOf(row), text));
  });
  return (row: Row) => tests.some((test) => test(row)) !== isWithout;
}

/** Removes capital letters and accents, to compare texts. */
export const toSearchText = normaliseForSearch;
