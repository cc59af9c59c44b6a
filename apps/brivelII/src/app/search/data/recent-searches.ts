import { HOUR_MS } from '@common/time';
import type { RecentSearches } from '@common/wire/contacts';

const MAX_KEYS = 9;
const MAX_TERMS = 8;
/** Two texts with at least this similarity are treated as the same search. */
const MIN_SIMILARITY = 0.6;

type RecentTerm = RecentSearches['terms'][number];

/** Removes searches that are too old. A search at the end of the list is removed sooner than one at the top. */
export function removeOldTerms(terms: readonly RecentTerm[], now = Date.now()): RecentTerm[] {
  return terms.filter(({ time }, place) => time && now - time < 12 * HOUR_MS * (MAX_TERMS - place));
}

export function addRecentKey(keys: readonly string[], key: string): string[] {
  return [key, ...keys.filter((other) => other !== key)].slice(0, MAX_KEYS);
}

export function addRecentTerm(terms: readonly RecentTerm[], term: string, now = Date.now()): RecentTerm[] {
  const others = removeOldTerms(terms, now).filter((known) => similarity(known.term, term) < MIN_SIMILARITY);
  return [{ term, time: now }, ...others.slice(0, MAX_TERMS - 1)];
}

/**
 * Returns the similarity of two texts, from 0 to 1. It is the share of pairs of neighbouring letters that are in both
 * texts.
 */
export function similarity(one: string, other: string): number {
  const [first, second] = [one, other].map((text) => text.replace(/\s/g, '')) as [string, string];
  if (first === second) return 1;
  if (first.length < 2 || second.length < 2) return 0;

  const pairs = new Map<string, number>();
  for (let at = 0; at < first.length - 1; at++) {
    const pair = first.slice(at, at + 2);
    pairs.set(pair, (pairs.get(pair) ?? 0) + 1);
  }
  let shared = 0;
  for (let at = 0; at < second.length - 1; at++) {
    const pair = second.slice(at, at + 2);
    const left = pairs.get(pair) ?? 0;
    if (left <= 0) continue;
    shared++;
    pairs.set(pair, left - 1);
  }
  return (2 * shared) / (first.length + second.length - 2);
}
