/*
 * Checks how payments are grouped into weeks and months and credited to teams. The first two tests
 * compare the starts of periods, as local midnights, for fixed dates. The last one builds its
 * weeks from the current time, passes them to `leaderboard` with sample members and payments, and
 * sorts the resulting teams.
 */
import { expect, it, vi } from 'vitest';
import {
  leaderboard,
  monthlyBuckets,
  roundAndSortBuckets,
  sortByContribution,
  weeklyBuckets,
} from './leaderboard';
import type { Contact, ContactLabel } from './wire/contacts';
import type { RewardConversion } from './wire/fundraising';

const day = (year: number, month: number, date: number, hour = 0) =>
  new Date(year, month - 1, date, hour).getTime();

it('starts weeks on Sundays, and lists the months since the club began', () => {
  // 10 January 2024 is a Wednesday, so the current week begins on the 7th, and the oldest one 35
  // days earlier.
  const weeks = weeklyBuckets(day(2024, 1, 10, 15)).map(({ timestamp }) => timestamp);
  expect([weeks[0], weeks[5], weeks.length]).toEqual([day(2023, 12, 3), day(2024, 1, 7), 6]);
  const months = (since: number) => monthlyBuckets(since, day(2024, 6, 9)).map(({ timestamp }) => timestamp);
  // March is left out because it began before the 15th.
  expect(months(day(2024, 3, 15))).toEqual([day(2024, 4, 1), day(2024, 5, 1), day(2024, 6, 1)]);
  expect(months(day(2024, 3, 1))[0]).toBe(day(2024, 3, 1));
  expect(months(day(2024, 6, 2))).toEqual([]);
  expect(
    roundAndSortBuckets([
      { timestamp: 2, total: 12.3456 },
      { timestamp: 1, total: 1 },
    ]),
  ).toEqual([
    { timestamp: 1, total: 1 },
    { timestamp: 2, total: 12.35 },
  ]);
});

it('starts weeks on Sundays even if the clocks change', () => {
  // In London the clocks go forward on 28 March 2027. Going back 7 × 24 hours from midnight on 4
  // April would end on Saturday at 23:00.
  vi.stubEnv('TZ', 'Europe/London');
  const weeks = weeklyBuckets(Date.parse('2027-04-07T12:00:00Z'));
  const begin = weeks.map(({ timestamp }) => [new Date(timestamp).getDay(), new Date(timestamp).getHours()]);
  expect(begin).toEqual(weeks.map(() => [0, 0]));
  vi.unstubAllEnvs();
});

it('credits each team with what its members raise', () => {
  const weeks = weeklyBuckets();
  const label = (contactLabelId: number, name: string) =>
    ({
      contactLabelId,
      name,
      displayTeam: true,
      deletedDate: -1,
      archiveSeason: 0,
    }) as unknown as ContactLabel;
  const member = (userAccountId: number, ...teams: number[]) =>
    ({
      userAccountId,
      addressLabels: teams.map((contactLabelId) => ({ contactLabelId, deletedTimestamp: -1 })),
    }) as unknown as Contact;
  const credit = (userAccountId: number, gbpClubAmount: number, created = Date.now(), status = 'Paid') =>
    ({ userAccountId, gbpClubAmount, created, status }) as RewardConversion;
  // The declined 90 is dropped, so 5 + 8 + 1 = 14, or 28% of 50. The 8 dates from 1970, which
  // leaves 6 for the recent weeks.
  const found = leaderboard(
    [credit(1, 5), credit(2, 8, 1), credit(2, 1), credit(1, 90, 1, 'Declined')],
    [member(1, 7, 8), member(2, 8)],
    [label(7, 'Firsts'), label(8, 'Seconds')],
    50,
    weeks,
    [],
  );
  expect(found).toMatchObject({ totalPayment: 14, totalProgress: 28, lastSixWeeksPayment: 6 });
  expect(found.recentWeeklyPayments.at(-1)?.total).toBe(6);
  const rows = sortByContribution(found.paymentsByTeam, { isSixWeeks: true }).map((team) => [
    team.teamName,
    team.contribution,
    team.contributionLastSixWeeks,
    team.payingUserAccountIds,
  ]);
  // Member 1 is on both teams, so the 5 counts for each. Member 2 paid twice but is listed once.
  expect(rows).toEqual([
    ['Seconds', 14, 6, [1, 2]],
    ['Firsts', 5, 5, [1]],
  ]);
});
