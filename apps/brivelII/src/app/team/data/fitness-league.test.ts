/*
 * Checks the calculations of the fitness league with small hand-made members: who is ranked, who
 * may see the league, how members are filtered, and how totals compare with the daily goals.
 * Members belong to team 3 and are players unless a test says otherwise.
 */
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { FitnessActivity } from '@common/wire/team';
import { expect, it } from 'vitest';
import {
  canSeeLeague,
  consecutiveDays,
  hasMixOfPlayers,
  leagueMembers,
  rankMembers,
  startOfWeek,
  summariseActivity,
} from './fitness-league';

const team = { contactLabelId: 3 } as ContactLabel;
const member = (userAccountId: number, isPlayer = true, address: object = { fitnessLeagueOptIn: 5 }) =>
  ({
    userAccountId,
    address,
    addressLabels: [{ contactLabelId: 3, deletedTimestamp: -1, clubRole: { isPlayer, isManager: false } }],
  }) as unknown as Contact;
const day = (steps: number, minutes = 0) => ({ steps, minutes }) as FitnessActivity;
const of = (userAccountId: number, ...fitnessActivity: FitnessActivity[]) => ({
  userAccountId,
  fitnessActivity,
});

it('ranks the members who take part by their activity', () => {
  // Member 3 has opted out, and the activity below also has a person 4 who isn't a member. Both
  // have the most steps, so they would come first if they weren't left out.
  const members = [member(1), member(2), member(3, true, { fitnessLeagueOptIn: 5, fitnessLeagueOptOut: 9 })];
  const activity = [of(1, day(100, 9), day(50)), of(2, day(300)), of(3, day(900)), of(4, day(900))];
  const rows = (type: 'steps' | 'minutes') =>
    rankMembers(members, activity, type).map(({ contact, position, share }) => [
      contact.userAccountId,
      position,
      share,
    ]);
  // Member 1 has 100 + 50 = 150 steps, which is half of the best result, 300.
  expect(rows('steps')).toEqual([
    [2, 1, 100],
    [1, 2, 50],
  ]);
  expect(rows('minutes')[0]).toEqual([1, 1, 100]);
  // If the best result is 0, the daily goal is the divisor instead, so the share is 0 and not NaN.
  expect(rankMembers(members, [of(1, day(0))], 'steps')[0]?.share).toBe(0);
});

it('is visible to the team and to administrators', () => {
  const other = { contactLabelId: 4 } as ContactLabel;
  const coach = { ...member(1, false), voucherAdministrator: false };
  expect([canSeeLeague(coach, team), canSeeLeague(coach, other)]).toEqual([true, false]);
  expect(canSeeLeague({ ...coach, voucherAdministrator: true }, other)).toBe(true);
});

it('can show only players, or only the others', () => {
  const members = [member(1), member(2, false)];
  expect(hasMixOfPlayers(members, team)).toBe(true);
  expect(hasMixOfPlayers([member(1)], team)).toBe(false);
  expect(leagueMembers(members, team, 'nonPlayers')).toEqual([members[1]]);
});

it('compares a week with the goals for its recorded days', () => {
  // 50,000 steps in four recorded days, against a goal of 4 × 10,000, make 125 percent. Days
  // without a record don't raise the goal.
  expect(summariseActivity([day(20_000), day(10_000), day(10_000), day(10_000)], 'steps').percentage).toBe(
    125,
  );
  // A started minute counts as a whole one, whereas steps are rounded to the nearest number.
  expect(summariseActivity([day(0, 30.2)], 'minutes').total).toBe(31);
  expect(summariseActivity([], 'steps')).toEqual({ total: 0, percentage: 0 });
  // Sunday has to close the week that began on Monday the 19th, not open a new one. Where summer
  // time ends on this morning, going back from noon in steps of 24 hours would miss midnight by an
  // hour.
  const sunday = new Date(2026, 9, 25, 12).getTime();
  const week = consecutiveDays(startOfWeek(sunday));
  expect(week.map((time) => new Date(time).getHours())).toEqual(Array(7).fill(0));
  expect([week[0], week[6]].map((time) => new Date(time ?? 0).getDate())).toEqual([19, 25]);
});
