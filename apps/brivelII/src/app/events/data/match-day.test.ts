/*
 * Checks the calculations behind an event's screens: who is in the team, who counts as a player,
 * the table of dates, the weather around a match, the order of match entries and the figures of a
 * scorecard. Small builders create people, rows and forecasts with just the fields that a case
 * needs, and casts hide the rest. The functions get plain data, so no services or server are
 * involved.
 */
import { sortByMinute } from '@common/scores';
import { HOUR_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { BattingRow, CricketScorecard } from '@common/wire/scorecards';
import { describe, expect, it, test } from 'vitest';
import { availabilityRows, draftTeamChange, type AvailabilityRow } from './availability-grid';
import { forecastAroundMatch, type Forecast } from './event-weather.service';
import { inviteeLists, isPlayer } from './invitee-lists';
import { sortInvitees } from './invitee-order';
import { battingFigures, sideTotal } from './scorecard-figures';

/**
 * Someone invited who hasn't answered and isn't selected, unless `fields` says otherwise. The
 * event id 7 matches the key of the `invited` maps below.
 */
const user = (userAccountId: number, fields: Partial<EventUser> = {}): EventUser => ({
  eventUserId: userAccountId,
  eventFixtureId: 7,
  userAccountId,
  responseType: null,
  selected: -1,
  contact: { firstName: 'A', lastName: `Player ${userAccountId}` } as Contact,
  ...fields,
});

describe('the people of an event', () => {
  it('are in the team once they are selected or drafted, and otherwise sorted by their answer', () => {
    const invited = [
      user(1, { responseType: 'No' }),
      user(2),
      user(3, { responseType: 'Yes', selected: 5 }),
      user(4, { draftSelection: 5 }),
      user(5, { responseType: 'Yes' }),
      // Some servers send 0 for never.
      user(6, { responseType: 'Maybe', selected: 0, draftSelection: 0 }),
      user(7, { responseType: 'Yes', answeredFor: 3 }),
    ];
    // 3 is selected and 4 only drafted, yet both are in the team. The zeros of 6 count as neither.
    // Among the others, 7 said yes but has `answeredFor`, so 7 comes after 6 instead of next to 5.
    const { selectedTeam, viewListData } = inviteeLists({ eventType: 'Fixture' }, { invited });
    const ids = (rows: typeof selectedTeam) => rows.map(({ eventUser }) => eventUser.userAccountId);
    expect(ids(selectedTeam)).toEqual([3, 4]);
    expect(ids(sortInvitees(viewListData, 'statusName'))).toEqual([5, 2, 6, 7, 1]);
  });

  it('are coming to a social event if they have a ticket, even without an answer', () => {
    const invited = [user(1), user(2, { paid: 5 })];
    const { viewListData } = inviteeLists({ eventType: 'Social' }, { invited });
    expect(viewListData.map(({ eventStatus }) => eventStatus)).toEqual(['unknown', 'available']);
  });

  // A role such as Guardian outweighs `player: true`, while Guest doesn't. Without that flag, the
  // role or the user type decides. "Non-Player" contains "Player", so a plain search for the word
  // would give the wrong answer.
  test.each<[Partial<EventUser>, boolean]>([
    [{ player: true }, true],
    [{ player: true, roleInTeam: 'Captain' }, true],
    [{ player: true, roleInTeam: 'Guest' }, true],
    [{ player: true, roleInTeam: 'Guardian' }, false],
    [{ roleInTeam: 'Player, Manager' }, true],
    [{ roleInTeam: 'Non-Player' }, false],
    [{ userType: 'nonPlayer' }, false],
    [{ userType: 'playerManager' }, true],
    [{ player: true, userType: 'captain', roleInTeam: 'Capitán' }, true],
    [{ player: true, userType: 'viceCaptain', roleInTeam: 'Vice-captain' }, true],
  ])('decides whether %o is a player: %s', (fields, counts) => {
    expect(isPlayer(user(1, fields))).toBe(counts);
  });
});

describe('the table of dates', () => {
  const place = (member: AvailabilityRow) => member.eventsData[0];
  // Without `fields` the entry is undefined, which means not invited. An empty object still
  // creates an invited person.
  const member = (id: number, fields?: Partial<EventUser>): AvailabilityRow => ({
    contact: { userAccountId: id } as Contact,
    eventsData: [fields && user(id, fields)],
  });

  it('changes the draft as ticked, but not the team or people who aren’t invited', () => {
    const members = [
      member(1, {}),
      member(2, { draftSelection: 5 }),
      member(3, { draftSelection: 5 }),
      member(4, { selected: 5, draftSelection: 5 }),
      member(5),
    ];
    // 1 is ticked and joins the draft, 2 is in it already, and 3 is no longer ticked and leaves. 4
    // isn't ticked either, but stays because of being selected. 5 is ticked but has no entry to
    // change.
    const { addToDraft, removeFromDraft } = draftTeamChange(members, place, new Set([1, 2, 5]));
    expect(addToDraft.map(({ eventUser }) => eventUser.userAccountId)).toEqual([1]);
    expect(removeFromDraft.map(({ eventUser }) => eventUser.userAccountId)).toEqual([3]);
  });

  it('shows each answer below its date, even if somebody wasn’t invited to all events', () => {
    const dates = [{ eventFixtureId: 6 }, { eventFixtureId: 7, contactLabelIds: [1] }] as EventFixture[];
    const contact = { userAccountId: 1, addressLabels: [] } as unknown as Contact;
    const invited = new Map([[7, [user(1, { player: true, responseType: 'Yes' })]]]);
    // Nobody is listed for event 6, so its place must stay as undefined. If it were left out, the
    // answer for event 7 would move below the wrong date.
    const [row] = availabilityRows([contact], dates, invited, dates[1]!);
    expect(row?.eventsData.map((entry) => entry?.responseType)).toEqual([undefined, 'Yes']);
  });

  it('lists managers who are ticked as players, so that the ticks aren’t lost', () => {
    const [event] = [{ eventFixtureId: 7, contactLabelIds: [1] }] as EventFixture[];
    const contacts = [1, 2, 3].map((userAccountId) => ({ userAccountId, addressLabels: [] }));
    const managers = [user(1, { player: false }), user(2, { player: false, draftSelection: 5 })];
    const invited = new Map([[7, [...managers, user(3, { player: false })]]]);
    // None of the three is a player. 1 is kept by the ticked ids in the last argument and 2 by the
    // draft, while 3 has neither and is left out.
    const members = availabilityRows(contacts as unknown as Contact[], [event!], invited, event!, [1]);
    expect(members.map(({ contact }) => contact.userAccountId)).toEqual([1, 2]);
  });
});

it('shows the weather from three hours before kick-off to five after it', () => {
  const kickOff = 1_000 * HOUR_MS;
  // Forecasts count in seconds, but the kick-off is in milliseconds.
  const at = (hours: number) => ({ dt: (kickOff + hours * HOUR_MS) / 1000 }) as Forecast;
  // Both limits are exclusive: exactly -3 and exactly 5 hours are dropped.
  expect(forecastAroundMatch([-3, -2.9, 0, 4.9, 5].map(at), kickOff)).toEqual([-2.9, 0, 4.9].map(at));
});

it('sorts what happened in a match by minute, with entries without a minute at the end', () => {
  // Minute 0 is a real time and comes first, so a check for falsy values would wrongly put it with
  // the empty one.
  const entries = [{ time: '' }, { time: 90 }, { time: 0 }, { time: 9 }] as const;
  expect(sortByMinute([...entries]).map(({ time }) => time)).toEqual([0, 9, 90, '']);
});

describe('a scorecard', () => {
  const row = (fields: Partial<BattingRow>) =>
    battingFigures({
      batsman_id: 1,
      batsman_name: 'Ito',
      how_out: 'ct',
      fielder_id: 2,
      fielder_name: 'Oxley',
      bowler_name: 'Reed',
      runs: '30',
      balls: '40',
      fours: '',
      sixes: 1,
      ...fields,
    });

  // The figures are runs, balls, fours and sixes, and 30 runs from 40 balls give 75.00. A run out
  // leaves out the bowler although the row names one. Blank fours become 0 for someone who batted,
  // but all four figures are blank for someone who didn't, even with `sixes: 1` in the row.
  test.each<[Partial<BattingRow>, string, (string | number)[], string]>([
    [{}, 'ct Oxley b Reed', ['30', '40', 0, 1], '75.00'],
    [{ how_out: 'b', fielder_name: '' }, 'b Reed', ['30', '40', 0, 1], '75.00'],
    [{ how_out: 'run out' }, 'run out Oxley', ['30', '40', 0, 1], '75.00'],
    [
      { how_out: 'retired hurt', fielder_name: '', bowler_name: '' },
      'retired hurt',
      ['30', '40', 0, 1],
      '75.00',
    ],
    [
      { how_out: 'did not bat', fielder_name: '', runs: '', balls: '' },
      'did not bat',
      ['', '', '', ''],
      '0.00',
    ],
  ])('reads %o as "%s"', (fields, dismissal, figures, strikeRate) => {
    expect(row(fields)).toMatchObject({ dismissal, figures, strikeRate });
  });

  it('subtracts runs for wickets in a game of pairs, and knows who hasn’t batted', () => {
    const innings = [{ team_batting_id: '2', runs: '180', wickets: '4', overs: '16' }];
    const card = { innings, game_type: 'Pairs' } as unknown as CricketScorecard;
    expect(sideTotal(card, '2')).toEqual({ text: '180 - 4 (16)', net: 360 });
    // Side 1 has no innings, which gives undefined rather than a total of zero.
    expect(sideTotal(card, '1')).toBeUndefined();
  });
});
