/*
 * Checks the amounts that members see: their texts, their sums by month and the percentage of the
 * club's target.
 */
import type { RewardTransaction } from '@common/wire/fundraising';
import { expect, it } from 'vitest';
import { formatPounds } from './pounds';
import { rewardAmount, rewardPercentage } from './reward-amount';

it('formats amounts with all decimals, or as short as possible', () => {
  expect([0, 1234.5, 2.505].map((amount) => formatPounds(amount))).toEqual(['£0.00', '£1,234.50', '£2.505']);
  expect([2.5, 3, 1234.56, 0.1 + 0.2].map((amount) => formatPounds(amount, true))).toEqual([
    '£2.5',
    '£3',
    '£1,234.56',
    '£0.3',
  ]);
});

it('adds up purchases exactly, by month', () => {
  // Cuts the ISO date to year and month, so time 0 gives "1970-01".
  const month = (time: number) => new Date(time).toISOString().slice(0, 7);
  const buy = (gbpClubAmount: number, created: number) => ({ gbpClubAmount, created }) as RewardTransaction;
  const now = Date.now();
  const user = {
    hasKindred: true,
    hasKindredDesktop: false,
    dravoVoucherId: 5,
    transactions: [buy(0.1, 0), buy(0.1, now), buy(0.2, now)],
  };
  const club = { partnerData: { brivelKindred: { live: true, target: 50 } } };
  const amount = rewardAmount(user, { gbpClubAmount: 20 }, club, month);
  // Plain addition of 0.1 and 0.2 gives 0.30000000000000004, which would fail here, so the sum
  // must be free of such errors.
  expect(amount).toMatchObject({ total: 0.4, thisMonth: 0.3, clubTarget: 50 });
  expect(amount.transactions.map(({ startMonth }) => startMonth)).toEqual([
    month(now),
    month(now),
    '1970-01',
  ]);
  // 20 of 50 pounds are 40 per cent. A target of 0 falls back to the default one, and 900 of 50
  // pounds would be 1800 per cent without the limit of 100.
  expect(rewardPercentage(amount)).toBe(40);
  expect(rewardPercentage({ ...amount, clubTarget: 0 })).toBe(2);
  expect(rewardPercentage({ ...amount, clubAmount: 900 })).toBe(100);
});

it('formats amounts in the user’s language', () => {
  document.documentElement.lang = 'es';
  // Spanish puts a non-breaking space before the sign, which becomes a plain one for the
  // comparison. It also groups thousands only from five digits on.
  expect(
    [formatPounds(1234.5), formatPounds(12_345.6, true)].map((text) => text.replace(/\s/g, ' ')),
  ).toEqual(['1234,50 £', '12.345,6 £']);
  // The language belongs to the shared document, so it is reset for later tests.
  document.documentElement.lang = '';
});
