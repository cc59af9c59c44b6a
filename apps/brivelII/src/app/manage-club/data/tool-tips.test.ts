/*
 * Checks the dates of Black Friday week and the choice of tips.
 */
import { expect, test } from 'vitest';
import { isBlackFriday, tipsFor } from './tool-tips';

// In 2026 the fourth Thursday is 26 November, so the week runs from the 23rd through Monday the
// 30th.
test.each([
  ['2026-11-22', false],
  ['2026-11-23', true],
  ['2026-11-30', true],
  ['2026-12-01', false],
  ['2029-11-19', true],
])('knows whether %s is in the week of Black Friday', (day, is) => {
  expect(isBlackFriday(new Date(`${day}T12:00:00`))).toBe(is);
});

test('recommends only tools that the person has', () => {
  const tips = tipsFor(new Set(['vimbly', 'products']));
  expect(tips.map(({ name, cards }) => [name, cards.length])).toEqual([
    ['season', 1],
    ['seen', 1],
  ]);
});
