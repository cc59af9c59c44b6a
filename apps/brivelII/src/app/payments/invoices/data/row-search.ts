import { hasWordStartingWith, normaliseForSearch } from '@app/shared/data/search-text';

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
  keywords: SearchKeywords<Row> = {},
): Row[] {
  const nonEmptyTags = tags.filter((tag) => tag.replace('!', '').trim());
  const tests = nonEmptyTags.map((tag) => createTagTest(tag, textOf, keywords));
  return rows.filter((row) => tests.every((matchesTag) => matchesTag(row)));
}

/** Returns a function that says whether a row matches a tag, such as "!U12|U13". */
function createTagTest<Row>(
  tag: string,
  textOf: (row: Row) => string,
  keywords: SearchKeywords<Row>,
): (row: Row) => boolean {
  const isExclusion = tag.trim().startsWith('!');
  const alternatives = tag.trim().replace(/^!/, '').split('|');
  const searchTerms = alternatives.map((term) => term.trim()).filter(Boolean);
  const tests = searchTerms.map((term) => {
    const keywordTest = Object.hasOwn(keywords, term) ? keywords[term] : undefined;
    const searchText = toSearchText(term);
    return keywordTest ?? ((row: Row) => hasWordStartingWith(textOf(row), searchText));
  });
  return (row) => {
    const matchesAny = tests.some((test) => test(row));
    return matchesAny !== isExclusion;
  };
}

/** Removes capital letters and accents, to compare texts. */
export const toSearchText = normaliseForSearch;
