/*
 * Checks the season figures as pure calculations on small hand-made matches and players. Most of
 * the match tests pass 50 as the current time, so a start of 10 is past and 90 is still to come.
 * The cricket test derives averages, strike rates and ranks from one player's totals.
 */
import type { CricketPlayerStats } from '@app/events/data/cricket-stats';
import { CRICKET, FOOTBALL, HOCKEY, NETBALL } from '@common/sports';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { describe, expect, it } from 'vitest';
import {
  columnKeys,
  countResults,
  createMemberRows,
  filterMatches,
  findHeadlines,
  findHiddenColumns,
  firstNonZeroOutcome,
  type VisibleMatches,
} from './season-stats';

/**
 * Without overrides this is a past home friendly with no score. The cast hides absent fields from
 * the type checker.
 */
const match = (fields: Partial<EventFixture>) =>
  ({
    startDate: 10,
    matchTime: 10,
    homeScore: '',
    awayScore: '',
    homeFixture: 'Home',
    competitionId: 0,
    deletedDate: -1,
    cancelledDate: -1,
    eventFixtureId: 1,
    ...fields,
  }) as EventFixture;

describe('the season of a team', () => {
  it('counts the results of its matches, without those that didn’t take place', () => {
    const all = [
      match({ homeScore: 2, awayScore: 1 }),
      match({ homeScore: 2, awayScore: 1, homeFixture: 'Away', competitionId: 5 }),
      match({ homeScore: 0, awayScore: 0, competitionId: 5 }),
      match({ homeScore: 3, awayScore: 0, cancelledDate: 5 }),
      match({}),
      match({ startDate: 90, matchTime: 90 }),
    ];
    // The cancelled match is filtered out first. Of the two without scores, only the past one
    // counts as noResult.
    const sum = countResults(filterMatches(all, 'all'), 50);
    expect(sum).toEqual({ won: 1, drawn: 1, lost: 1, played: 3, noResult: 1 });
    // The competition matches are one loss and one draw, and a draw is looked for before a loss.
    expect(firstNonZeroOutcome(countResults(filterMatches(all, 'comps'), 50))).toBe('drawn');
    // Friendlies include the match still to come, because the filter ignores time.
    expect(filterMatches(all, 'friendlies')).toHaveLength(3);
  });

  it('has the columns of its sport', () => {
    expect(columnKeys(NETBALL, 'batting')).toEqual(['available', 'selected', 'played']);
    expect(columnKeys(HOCKEY, 'batting')).toContain('greenCard');
    expect(columnKeys(FOOTBALL, 'batting')).not.toContain('greenCard');
    expect(columnKeys(CRICKET, 'fielding')).toEqual(['available', 'selected', 'catches', 'runOuts']);
    const goal = { time: 3, userAccountId: 7, event: { keyName: 'goal', title: '', icon: '' } } as const;
    const matches = [match({ statistics: [goal, goal] }), match({ eventFixtureId: 2 })];
    const place = { userAccountId: 7, responseType: 'Yes', selected: 5 } as EventUser;
    const cells = (told?: VisibleMatches) => {
      const members = [{ userAccountId: 7 } as Contact];
      return createMemberRows(members, matches, new Map([[1, [place]]]), FOOTBALL, told, 50)[0]?.cells;
    };
    // Selected in one of two past matches gives 50 percent.
    expect(cells()).toEqual([1, 1, 50, 2, 0, 0, 0, 0]);
    // Only managers can see the team of the second match.
    const told = { withVisibleAnswers: [], withVisibleTeam: matches.slice(0, 1) };
    // The percentage now divides by the one visible match, while goals still come from all past
    // matches.
    expect(cells(told)).toEqual([0, 1, 100, 2, 0, 0, 0, 0]);
    expect(findHiddenColumns(told)).toEqual(['available']);
  });
});

it('puts a cricketer’s best figures first', () => {
  const stats = {
    batting: { innings: 12, notOuts: 2, runs: 340 },
    bowling: { overs: 20, runs: 80, wickets: 4 },
    fielding: { catches: 2, runOuts: 2 },
  } as CricketPlayerStats;
  const ranks = (type: 'batting' | 'bowling' | 'fielding') =>
    findHeadlines(stats, type).map(({ type: name, count, rank }) => [name, count, rank]);
  expect(ranks('batting')).toEqual([
    ['Runs', 340, 1],
    ['Average', 34, 2],
    ['Innings', 12, 3],
  ]);
  // Strike rate is 120 balls / 4 = 30, then average and overs tie at 20, so rank 3 is skipped.
  expect(ranks('bowling').map(([, , rank]) => rank)).toEqual([1, 2, 2, 4]);
  expect(ranks('fielding')[1]).toEqual(['RunOuts', 2, 1]);
  const more = { ...stats, bowling: { ...stats.bowling, overs: 20.3, wickets: 3 } };
  // 20.3 overs are 20 * 6 + 3 = 123 balls, and 123 / 3 wickets is 41.
  expect(findHeadlines(more, 'bowling').find(({ type }) => type === 'SR')?.count).toBe(41);
});
