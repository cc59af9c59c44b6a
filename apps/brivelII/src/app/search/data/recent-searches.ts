import { HOUR_MS } from '@common/time';
import type { RecentSearches } from '@common/wire/contacts';

const MAX_KEYS = 9;
const MAX_TERMS = 8;
/**
 * How long a search is remembered depends on its position in the full list: the last one for this time, the one above it
 * for twice this time, and so on.
 */
const MAX_AGE_PER_POSITION_MS = 12 * HOUR_MS;
/** Two texts with at least this similarity are treated as the same search. */
const MIN_SIMILARITY = 0.6;

type RecentTerm = RecentSearches['terms'][number];

/** Removes searches that are too old. A search at the end of the list is removed sooner than one at the top. */
export function removeOldTerms(terms: readonly RecentTerm[], now = Date.now()): RecentTerm[] {
  return terms.filter(({ time }, index) => {
    const maxAge = (MAX_TERMS - index) * MAX_AGE_PER_POSITION_MS;
    return time > 0 && now - time < maxAge;
  });
}

/** Puts the key of an opened result at the top of the list. */
export function addRecentKey(keys: readonly string[], key: string): string[] {
  const otherKeys = keys.filter((other) => other !== key);
  return [key, ...otherKeys].slice(0, MAX_KEYS);
}

/** Puts a search term at the top of the list, in place of similar terms. */
export function addRecentTerm(terms: readonly RecentTerm[], term: string, now = Date.now()): RecentTerm[] {
  const isDifferent = (recent: RecentTerm) => similarity(recent.term, term) < MIN_SIMILARITY;
  const otherTerms = removeOldTerms(terms, now).filter(isDifferent);
  return [{ term, time: now }, ...otherTerms].slice(0, MAX_TERMS);
}

/**
 * Returns the similarity of two texts, from 0 to 1. It is the share of pairs of neighbouring letters that are in both
 * texts.
 */
export function similarity(firstText: string, secondText: string): number {
  const first = firstText.replace(/\s/g, '');
  const second = secondText.replace(/\s/g, '');
  if (first === second) return 1;

  const firstPairs = letterPairs(first);
  const secondPairs = letterPairs(second);
  if (!firstPairs.length || !secondPairs.length) return 0;
  return (2 * countSharedPairs(firstPairs, secondPairs)) / (firstPairs.length + secondPairs.length);
}

/** Returns all pairs of neighbouring letters: "team" consists of "te", "ea" and "am". */
function letterPairs(text: string): string[] {
  const pairs: string[] = [];
  for (let index = 0; index + 2 <= text.length; index++) {
    pairs.push(text.slice(index, index + 2));
  }
  return pairs;
}

/** Counts the pairs that are in both lists. A pair that is twice in both lists counts twice. */
function countSharedPairs(firstPairs: string[], secondPairs: string[]): number {
  const remainingPairs = [...secondPairs];
  let sharedCount = 0;
  for (const pair of firstPairs) {
    const index = remainingPairs.indexOf(pair);
    if (index >= 0) {
      remainingPairs.splice(index, 1);
      sharedCount++;
    }
  }
  return sharedCount;
}
