/*
 * Checks the list helpers for recent searches as pure functions, passing a fixed time so that no
 * result depends on the clock.
 */
import { HOUR_MS } from '@common/time';
import { expect, it } from 'vitest';
import { addRecentKey, addRecentTerm, removeOldTerms, similarity } from './recent-searches';

/**
 * Large enough that every time below stays above zero, since entries with a time of zero or less
 * are dropped.
 */
const now = 1_000 * HOUR_MS;

it('keeps nine results, without repetitions and with the newest first', () => {
  const keys = Array.from({ length: 9 }, (_, at) => `page_${at}`);
  expect(addRecentKey(keys, 'page_4')).toEqual([
    'page_4',
    'page_0',
    'page_1',
    'page_2',
    'page_3',
    ...keys.slice(5),
  ]);
  expect(addRecentKey(keys, 'vc_1')).toEqual(['vc_1', ...keys.slice(0, 8)]);
});

it('removes the first search after 96 hours, and the eighth after 12', () => {
  // Position 0 may reach 8 × 12 = 96 hours, so 95 stays; position 7 only 12, so 13 goes.
  const ages = [95, 1, 1, 1, 1, 1, 1, 13];
  const terms = ages.map((hours, at) => ({ term: `search ${at}`, time: now - hours * HOUR_MS }));
  expect(
    removeOldTerms(terms, now)
      .map(({ term }) => term.slice(-1))
      .join(''),
  ).toBe('0123456');
  expect(removeOldTerms([{ term: 'old', time: now - 97 * HOUR_MS }], now)).toEqual([]);
});

it('replaces a search that is almost the same', () => {
  const terms = [
    { term: 'floodlig', time: now - HOUR_MS },
    { term: 'committee', time: now - HOUR_MS },
  ];
  expect(addRecentTerm(terms, 'floodligh', now).map(({ term }) => term)).toEqual(['floodligh', 'committee']);
});

// "night" and "nacht" share only "ht": 2 × 1 / (4 + 4) = 0.25. A single letter has no pairs, which
// gives 0.
it.each([
  ['night', 'nacht', 0.25],
  ['ann lee', 'annlee', 1],
  ['a', 'ab', 0],
  ['aaaa', 'aa', 0.5],
])('calculates the similarity of %s and %s', (one, other, expected) => {
  expect(similarity(one, other)).toBe(expected);
});
