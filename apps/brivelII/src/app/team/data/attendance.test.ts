/*
 * Checks who counts as present at a team's events and what follows from that: the rows of the
 * report, a player's figures for each team, and the member list of an earlier season. The events
 * and places below are shared by the tests, and the time is passed in as 50, so that a start of 10
 * is past and one of 90 is still to come.
 */
import { FOOTBALL } from '@common/sports';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser, MatchStatistic } from '@common/wire/events';
import { expect, it } from 'vitest';
import { createAttendanceRows, eventsWithAttendance, findPastEvents, membersInSeason } from './attendance';
import { playerDetail } from './player-detail';

const event = (eventFixtureId: number, eventType: string, startDate = 10) =>
  ({
    eventFixtureId,
    eventType,
    startDate,
    matchTime: startDate,
    deletedDate: -1,
    cancelledDate: -1,
    contactLabelIds: [3],
  }) as EventFixture;
const events = [event(1, 'Training'), event(2, 'Training'), event(3, 'Fixture'), event(4, 'Training', 90)];
const place = { userAccountId: 7, selected: 5 } as EventUser;
/**
 * Events 1 and 3 have someone present. Events 2 and 4 have no entry at all, which must count as
 * nobody, not fail.
 */
const invited = new Map([1, 3].map((id) => [id, [place]]));

it('counts attendance at past trainings, and at matches if selections are included', () => {
  const report = (incSelection: boolean) =>
    createAttendanceRows(
      [{ userAccountId: 7 } as Contact],
      findPastEvents(events, { includesMatches: incSelection, now: 50 }),
      invited,
    )[0];
  // Event 4 starts at 90 and drops out, so one of two trainings gives 50. With the match it is two
  // of three, rounded to 67.
  expect(report(false)).toMatchObject({ eventsData: ['attended', undefined], percentage: 50 });
  expect(report(true)).toMatchObject({ eventsData: ['attended', undefined, 'match'], percentage: 67 });
  // Without events there is nothing to divide by, and the result must still be 0.
  expect(createAttendanceRows([{ userAccountId: 7 } as Contact], [], invited)[0]?.percentage).toBe(0);
  // At the second training, nobody was marked as present, so the report leaves it out.
  const nobody = new Map([...invited, [2, [{ ...place, selected: -1 }]]]);
  expect(eventsWithAttendance(events, nobody).map(({ eventFixtureId }) => eventFixtureId)).toEqual([1, 3]);
});

it('counts a player’s matches for each team', () => {
  const goal = { event: { keyName: 'goal' }, time: 80, userAccountId: 7 } as MatchStatistic;
  const penalty = { ...goal, event: { keyName: 'penalty' }, time: 88 } as MatchStatistic;
  // In this match, the player scored without having been selected.
  const cameOn = { ...event(5, 'Fixture'), statistics: [goal, penalty] };
  // The match at 90 lies after the passed time of 50, so although its id is among the selected
  // ones, one appearance in two past matches gives 50 percent.
  const matches = [event(3, 'Fixture'), cameOn, event(6, 'Fixture', 90)];
  const team = { contactLabelId: 3 } as ContactLabel;
  const labels = [team, { contactLabelId: 4 } as ContactLabel];
  const stats = [{ kind: 'goals', count: 2 }];
  const detail = (told?: EventFixture[]) =>
    playerDetail(matches, new Set(told ? [] : [3, 6]), 7, labels, { sportCodeId: FOOTBALL }, told, 50);
  // The penalty counts as a goal, hence 2. Team 4 has no matches and gets no entry.
  expect(detail()).toEqual([{ team, appearances: 1, appearancePercentage: 50, stats }]);
  expect(detail([])).toEqual([{ team, appearances: undefined, appearancePercentage: 0, stats }]);
});

it('lists the members of an earlier season, including those who have left', () => {
  const on = (userAccountId: number, contactLabelId: number, name = 'Player') =>
    ({
      userAccountId,
      addressLabels: [{ contactLabelId, deletedTimestamp: -1, clubRole: { name } }],
    }) as unknown as Contact;
  const [then, now] = [{ contactLabelId: 2 } as ContactLabel, 3];
  const book = [on(1, 2), on(4, 2, 'Guardian'), on(5, now), on(7, now)];
  // This person is missing from the contacts and can only be found through the lookup function.
  const gone = on(8, 9);
  const places = new Map([
    [1, [place, { ...place, userAccountId: 8 }, { ...place, userAccountId: 5, selected: -1 }]],
  ]);
  const find = (id: number) => [...book, gone].find(({ userAccountId }) => userAccountId === id);
  const members = membersInSeason(book, then, events, places, find);
  // Person 1 belongs to the team. Persons 7 and 8 are added after it because they were present.
  // Person 4 is only a guardian, and person 5 was invited but not selected.
  expect(members.map(({ userAccountId }) => userAccountId)).toEqual([1, 7, 8]);
});
