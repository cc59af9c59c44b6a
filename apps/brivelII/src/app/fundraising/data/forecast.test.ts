/*
 * Checks the forecast's amounts for several kinds of clubs, and how pounds are rounded for
 * display.
 */
import { expect, test } from 'vitest';
import { type ForecastAnswers, calculateForecast } from './forecast';
import { formatWholePounds } from './pounds';

// Besides pizza, each member brings in 20 + 3.75 + 9 = 32.75. The 40 hockey players lose money on
// pizza, which counts as 0, so 1310 remains.
test.each<[Partial<ForecastAnswers>, pizza: number, total: number]>([
  [{ sport: 'Football' }, 1783.2, 5058.2],
  [{ sport: 'Cricket' }, 3424.8, 6699.8],
  [{ noOfMembers: 40, sport: 'Hockey' }, -186.72, 1310],
  [{ noOfJuniors: 20, ownClubhouse: false }, 0, 130 * 32.75],
])('calculates the forecast for a club like %o', (answers, pizza, total) => {
  const club = { noOfMembers: 100, noOfJuniors: 0, ownClubhouse: true, sport: 'Other', ...answers };
  const { profitInPizza, fundraisingTotal } = calculateForecast(club);
  expect(profitInPizza).toBeCloseTo(pizza, 6);
  expect(fundraisingTotal).toBeCloseTo(total, 6);
});

test('formats whole pounds', () => {
  expect([5058.2, 1310.5, 0].map(formatWholePounds)).toEqual(['£5,058', '£1,311', '£0']);
});
