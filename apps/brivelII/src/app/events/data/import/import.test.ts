/*
 * Exercises the import of match lists from raw text to calendar events, with Vitest and Angular's
 * TestBed. Most table tests follow the import's own path: rows of strings become a table with
 * recognised columns, column types are corrected, the cells are checked, and the rows are turned
 * into events. Others call the date and time readers, the page parser and the comparison with an
 * existing calendar directly. They share one `reading` object, which is built again before each
 * test, so a test that needs another date format spreads it into a copy.
 */
import { TestBed } from '@angular/core/testing';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { Competition, EventFixture, EventVenue } from '@common/wire/events';
import { provideTranslateService } from '@ngx-translate/core';
import { beforeEach, expect, test } from 'vitest';
import { ImportFixturesService, parseFullTimeTeam, parsePlayCricketTeam } from './import-fixtures.service';
import {
  checkValid,
  dataChoices,
  type ImportTable,
  parseHomeOrAway,
  toImportRows,
  withColumnType,
  withHeadingRow,
  withOwnTeam,
} from './import-table';
import {
  fieldsMovedByLeague,
  findMovedMatches,
  fixtureFromRow,
  type ImportSettings,
  isMatchOfOtherClubs,
  isReadyToImport,
  KnownMatches,
} from './imported-fixture';
import { findDateFormat, readDate, type ReadingOptions, readTime } from './reading';

let reading: ReadingOptions;

beforeEach(() => {
  // Each of these services is replaced by an empty object, so a test that ends up calling one of
  // their methods fails instead of reaching a server.
  const unused = [HttpService, LoaderService, ToastService, WebsocketService];
  const providers = unused.map((provide) => ({ provide, useValue: {} }));
  TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' }), ...providers] });
  const dates = TestBed.inject(DateTimeService);
  // The zone is fixed because the expected times below are written with offsets. In London, 12
  // September is at +01:00, whatever zone the test machine uses.
  dates.setTimeZone('Europe/London');
  reading = {
    dates,
    currentDateFormat: 'dd/MM/yyyy',
    currentTimezone: 'Europe/London',
    // Returns the key itself, so `extraInfo` contains 'homeGame' or 'awayGame' and no translations
    // have to be loaded.
    text: (place) => place,
  };
});

/**
 * With no known items, a competition or venue that has a name stays unmatched, and its `valid`
 * stays undefined.
 */
const nothing = { teams: [], competitions: [], venues: [] };
/**
 * The first row is always the heading row. Columns that are empty in every row disappear here, so
 * column indexes in the tests count only the remaining ones.
 */
const tableOf = (...rows: string[][]): ImportTable =>
  withHeadingRow({ columns: [], fixsData: toImportRows(rows) }, 0);
const valuesOf = ({ fixsData }: ImportTable) => fixsData.map(({ cells }) => cells.map(({ value }) => value));

// Index 1 is empty in every row below the title, so it is dropped. Index 3 has no heading but
// contains 'pitch 2', and index 5 contains 'late', so both stay. The remaining source columns are
// 0, 2, 3, 4 and 5.
test('keeps each value under its heading, even if the table has gaps', () => {
  const table = withHeadingRow(
    {
      columns: [],
      fixsData: toImportRows([
        ['Season 2026'],
        ['Date', '', 'Home Team', '', 'Referee'],
        ['12/09/2026', '', 'Rovers', 'pitch 2'],
        [],
        ['19/09/2026', '', 'United', '', 'Ito', 'late'],
      ]),
    },
    1,
  );
  expect(table.columns.map(({ originalLabel, field }) => [originalLabel, field])).toEqual([
    ['Date', 'startDate'],
    ['Home Team', 'homeTeam'],
    ['', ''],
    ['Referee', ''],
    ['', ''],
  ]);
  // The first match has only four cells in the source, so its last two are filled with blank ones.
  // The row without any cells is gone.
  expect(valuesOf(table)).toEqual([
    ['12/09/2026', 'Rovers', 'pitch 2', '', ''],
    ['19/09/2026', 'United', '', 'Ito', 'late'],
  ]);
});

test.each([
  ['Date', 'Time', 'Home', 'Away', 'Venue'],
  ['Fecha', 'Hora', 'Local', 'Visitante', 'Campo'],
])('recognises the headings %s, %s, %s, %s and %s', (...heads) => {
  const { columns } = tableOf(heads, ['12/09/2026', '15:00', 'Rovers', 'United', 'Oxley']);
  expect(columns.map(({ field }) => field)).toEqual([
    'startDate',
    'matchTime',
    'homeTeam',
    'awayTeam',
    'venue/LocationAddress',
  ]);
});

// No teams are known here, yet the row is ready: cells below 'Opposition' become valid when the
// table is built, not when they are matched with something.
test('accepts any name for an opponent', () => {
  const { columns, fixsData } = tableOf(['Date', 'Opposition', 'H/A'], ['12/09/2026', 'United', 'H']);
  const { table } = checkValid({ columns, fixsData }, reading, nothing);
  expect(table.fixsData.map((row) => isReadyToImport(row, table.columns))).toEqual([true]);
});

// Each row mixes good and bad cells, to tell three results apart: true for usable, false for a
// date or score that can't be read, and undefined for a cell that still needs a decision.
test('recognises dates, times, scores and places that can be read', () => {
  const score = { field: 'score', label: '' } as const;
  const start = tableOf(
    ['Date', 'Time', 'H/A', 'Result', 'Ground'],
    ['31/02/2024', 'TBC', 'A', '3 - 1', ''],
    ['5/9/2026', '2:30 pm', 'H', '3-1', 'Result Pending'],
    ['05/09/2026', 'after lunch', 'X', '2 - 2\n(AET)', 'The Saltings'],
  );
  // 'Result' is not a known heading, so its type is set by hand. Changing a type keeps the
  // column's position, so index 4 is still the ground in the outer call.
  const typed = withColumnType(withColumnType(start, 3, score), 4, dataChoices[0]!);
  const { table, unread } = checkValid(typed, reading, nothing);
  // 31 February does not exist, and '3-1' fails because the score pattern needs a space on both
  // sides of the dash. An empty ground and 'Result Pending' both count as an undecided venue,
  // which is valid.
  expect(table.fixsData.map(({ cells }) => cells.map(({ valid }) => valid))).toEqual([
    [false, true, true, true, true],
    [true, true, true, false, true],
    [true, undefined, undefined, true, undefined],
  ]);
  // Only columns with a cell that is exactly false are listed. 'after lunch' leaves its time cell
  // undefined, so 'Time' is not among them.
  expect(unread).toEqual(['Date']);
  expect(table.fixsData[2]?.cells[3]).toMatchObject({ homeScore: '2', awayScore: '2', notes: 'AET' });
  // The cell has no match yet, but its `field` is set, which tells what it can be matched with.
  expect(table.fixsData[2]?.cells[4]?.field).toBe('venue/LocationAddress');
});

test.each([
  ['12.09.26', 'dd.MM.yy'],
  ['Saturday 12 September 2026', 'EEE dd MMMM yyyy'],
  ['Sat 12 September 2026, 2:30', 'EEE dd MMMM yyyy, h:mm'],
  ['09/25/26', 'MM/dd/yy'],
])('finds the format of %s', (date, format) => {
  // The empty text does not prevent a result. For 09/25/26 the month must come first, because
  // there is no month 25.
  expect(findDateFormat([date, ''], reading)).toBe(format);
  // The added date fits the current format, dd/MM/yyyy, and then no other format is suggested for
  // the list.
  expect(findDateFormat([date, '12/09/2026'], reading)).toBeUndefined();
});

test.each([
  '2026-09-12',
  '12 Sep 2026',
  'Sat 12th September 2026',
  '12 sept 26',
  'sábado, 12 septiembre 2026',
])('reads %s no matter which format the other dates have', (text) => {
  // The current format is dd/MM/yyyy, which fits none of these texts. They are unambiguous because
  // the month is a word or the year comes first.
  expect(readDate(text, reading)?.toISODate()).toBe('2026-09-12');
});

test.each(['12/09/2026 14:30', '12/09/2026, 14:30:00', '12/09/2026 2:30 pm', '2026-09-12T14:30'])(
  'reads the time beside the day in %s',
  (text) => {
    expect(readDate(text, reading)?.toFormat('yyyy-MM-dd HH:mm')).toBe('2026-09-12 14:30');
  },
);

// The table has no time column, so the kick-off has to come from the date cell. The settings use a
// month-first format, since the shared day-first one would take 13 as a month.
test('takes the time from the column with the date', () => {
  const written = '9/13/2026 2:30 PM';
  expect(findDateFormat([written], reading)).toBe('MM/dd/yy');
  const { fixsData, columns } = tableOf(['Date', 'Opponent'], [written, 'United']);
  const settings: ImportSettings = {
    baseEvent: {} as EventFixture,
    team: undefined,
    meetMinutes: 0,
    platformName: '',
    title: '',
    reading: { ...reading, currentDateFormat: 'MM/dd/yyyy' },
  };
  expect(fixtureFromRow(fixsData[0]!, columns, settings)?.matchTime).toBe(
    Date.parse('2026-09-13T14:30+01:00'),
  );
});

test.each(['14:30', '2:30pm', '2.30 PM', '14:30:00', '14h30'])('reads %s as half past two', (text) => {
  expect(readTime(text, reading)?.toFormat('HH:mm')).toBe('14:30');
});

test('recognises a home match in both languages', () => {
  expect(['H', 'home', 'L', 'Local', 'A', 'Visitante', 'V', 'X'].map(parseHomeOrAway)).toEqual([
    'Home',
    'Home',
    'Home',
    'Home',
    'Away',
    'Away',
    'Away',
    undefined,
  ]);
  // 'Away match' and 'The Heath' contain an "h", so the check for a leading "a" must run first.
  // That check needs a word boundary after the "a", so 'At home' passes it and is found by its
  // "h".
  expect(['Away match', 'A – The Heath', 'At home'].map(parseHomeOrAway)).toEqual(['Away', 'Away', 'Home']);
});

test('creates matches from the rows that concern the club', () => {
  const competition = { competitionId: 7, title: 'County League' } as Competition;
  const venue = { addressId: 3, venueName: 'The Saltings' } as EventVenue;
  const team = { contactLabelId: 11, name: 'First Team' } as ContactLabel;
  let table = tableOf(
    ['Date', 'Time', 'Home Team', 'Away Team', 'League', 'Where'],
    ['12/09/2026', '15:00', 'Rovers', 'United', 'county league', 'the saltings'],
    ['25/10/2026', 'tbc', 'Port & Co', 'Rovers', 'County League', 'The Saltings '],
    ['12/09/2026', '15:00', 'Oxley', 'United', 'County League', ''],
  );
  // 'Where' has no known meaning, so the column gets the first choice, which is the venue.
  table = withColumnType(table, 5, dataChoices[0]!);
  for (const at of [2, 3]) {
    // Both team columns need the club's name. Cells equal to 'Rovers' become the own team, and all
    // others become opponents, valid at once.
    table = withOwnTeam(table, at, 'Rovers', (place) => place);
  }
  // The parentheses are required: a statement that begins with a brace would be read as a block,
  // not as an assignment to `table`.
  ({ table } = checkValid(table, reading, { teams: [], competitions: [competition], venues: [venue] }));
  const { columns, fixsData } = table;
  // Oxley against United is ready, since each of its cells is valid, but neither side is Rovers.
  // Readiness alone therefore doesn't show that a row concerns the club.
  expect(fixsData.map((row) => [isReadyToImport(row, columns), isMatchOfOtherClubs(row, columns)])).toEqual([
    [true, false],
    [true, false],
    [true, true],
  ]);

  const baseEvent = {
    eventFixtureId: -1,
    eventType: 'Fixture',
    contactLabelIds: [],
  } as never as EventFixture;
  const settings: ImportSettings = {
    baseEvent,
    team,
    meetMinutes: 45,
    platformName: '',
    reading,
    title: 'Match',
  };
  const [home, away] = fixsData.map((row) => fixtureFromRow(row, columns, settings));
  // The base event has no team ids, so 11 comes from the settings. The meeting time is 45 minutes
  // before kick-off: 15:00 becomes 14:15.
  expect(home).toMatchObject({
    opponent: 'United',
    title: 'vs United',
    homeFixture: 'Home',
    competitionId: 7,
    contactLabelIds: [11],
    locationAddress: venue,
    startDate: Date.parse('2026-09-12T00:00+01:00'),
    matchTime: Date.parse('2026-09-12T15:00+01:00'),
    meetTime: Date.parse('2026-09-12T14:15+01:00'),
  });
  // 'tbc' gives -1 as the time. Clocks go back on 25 October 2026, but only after midnight, so the
  // start of that day still has the offset +01:00.
  expect(away).toMatchObject({
    opponent: 'Port & Co',
    homeFixture: 'Away',
    matchTime: -1,
    startDate: Date.parse('2026-10-25T00:00+01:00'),
  });
});

test('reads tables of other websites by their headings, and accepts only web addresses', () => {
  const page = document.createElement('div');
  page.innerHTML = `<table><tr><th colspan="2">Team</th></tr>
    <tr><td><a href="javascript:alert(1)">Rovers</a></td><td><a href="https://a.test/1">United</a></td>
    <td class="ground">Oxley</td><td>?</td></tr></table>`;
  // The heading spans two columns, so both names belong to 'Team' and the later one is kept. The
  // `javascript:` link adds nothing. The ground has no heading and is named by its class, while
  // the cell with neither is left out.
  expect(TestBed.inject(ImportFixturesService).parseTableToJson(page)).toEqual([
    { Team: 'United', Team_href: 'https://a.test/1', ground: 'Oxley' },
  ]);
});

test('finds the most frequent name, or the first of several', () => {
  const service = TestBed.inject(ImportFixturesService);
  // Both names occur twice. B comes first in the list, but that doesn't decide the tie.
  expect(service.mostFrequent(['B', 'A', 'B', 'A'])).toBe('A');
  expect(service.mostFrequent(['Rovers', 'United', 'Rovers'])).toBe('Rovers');
});

test('loads only pages of the league itself', () => {
  expect(parseFullTimeTeam(' 123 ')?.website).toMatch(/\/ff\/TeamDetails\?teamid=123$/);
  expect(parseFullTimeTeam('https://elsewhere.test/ff/TeamDetails?teamid=123')).toBeUndefined();
  expect(parsePlayCricketTeam('https://elsewhere.test/Teams/123')).toBeUndefined();
  expect(parsePlayCricketTeam('123')?.teamId).toBe('123');
});

test('moves a match when its league does, unless it was played', () => {
  const { dates } = reading;
  const time = (text: string) => dates.fromISO(text).toMillis();
  const match = {
    startDate: time('2026-09-12'),
    matchTime: time('2026-09-12T14:00'),
    meetTime: time('2026-09-12T13:15'),
    endDate: -1,
    homeScore: '',
    awayScore: '',
  } as EventFixture;
  // Gives undefined if nothing has to change. Otherwise it lists start, kick-off and meeting time,
  // with 0 for a field that stays as it is.
  const moved = (to: Partial<EventFixture>, known = match) => {
    const fields = fieldsMovedByLeague(known, { ...match, ...to }, dates);
    const { startDate = 0, matchTime = 0, meetTime = 0 } = fields ?? {};
    return fields && [startDate, matchTime, meetTime].map((at) => at && dates.toFormat(at, 'dd HH:mm'));
  };
  const sunday = { startDate: time('2026-09-13'), matchTime: time('2026-09-13T10:30') };
  expect(moved({})).toBeUndefined();
  // A list without a time must not erase the time that the calendar already has.
  expect(moved({ matchTime: -1 })).toBeUndefined();
  // The meeting time keeps its distance to the kick-off. It was 45 minutes before 14:00, so a
  // kick-off at 10:30 gives 09:45.
  expect(moved(sunday)).toEqual(['13 00:00', '13 10:30', '13 09:45']);
  expect(moved({ matchTime: time('2026-09-12T15:00') })).toEqual([0, '12 15:00', '12 14:15']);
  expect(moved(sunday, { ...match, homeScore: '1', awayScore: '0' })).toBeUndefined();

  const [home, away] = (['Home', 'Away'] as const).map((homeFixture) => ({
    ...match,
    homeFixture,
    matchLocation: '',
    locationAddress: { venueName: `${homeFixture} ground` } as EventVenue,
  }));
  expect(fieldsMovedByLeague(home!, away!, dates)).toEqual({
    homeFixture: 'Away',
    locationAddress: away!.locationAddress,
    matchLocation: '',
  });
  // The written location is replaced together with the venue, so that it can't go on describing
  // the old ground.
  expect(fieldsMovedByLeague(home!, { ...home!, locationAddress: away!.locationAddress }, dates)).toEqual({
    locationAddress: away!.locationAddress,
    matchLocation: '',
  });
  // The calendar may describe the place in more words, and the list may not name it at all.
  const exact = { ...home!, matchLocation: 'Pitch 2, by the church' };
  expect(fieldsMovedByLeague(exact, { ...home!, matchLocation: 'pitch 2' }, dates)).toBeUndefined();
  expect(fieldsMovedByLeague(exact, { ...home!, locationAddress: null }, dates)).toBeUndefined();
});

test('finds the match that a list has on another day or at another time, unless it belongs to another row or was played', () => {
  // UTC midnight is also midnight in London on all days used here, because they lie outside summer
  // time.
  const match = (day: string, opponent: string, more: Partial<EventFixture> = {}) =>
    ({
      startDate: Date.parse(`${day}T00:00Z`),
      opponent,
      homeFixture: 'Home',
      contactLabelIds: [1],
      ...more,
    }) as EventFixture;
  const calendar = [
    match('2026-11-07', 'Rovers'),
    match('2027-02-06', 'Rovers'),
    match('2026-11-14', 'United', { homeScore: '2', awayScore: '1' }),
    match('2026-11-21', 'City', { homeFixture: 'Away' }),
    match('2026-11-28', 'Albion', { contactLabelIds: [2] }),
    match('2026-12-05', 'Athletic'),
  ];
  // Only the first pair counts as moved, and its name differs in case. The second Rovers match is
  // already on its day, United was played, City has the other side, Albion belongs to another
  // team, and the Athletic row carries a league number that the calendar's match lacks.
  const list = [
    match('2026-11-08', 'rovers'),
    match('2027-02-06', 'Rovers'),
    match('2026-11-15', 'United'),
    match('2026-11-22', 'City'),
    match('2026-11-29', 'Albion'),
    match('2026-12-06', 'Athletic', { platformData: { platformName: 'fullTime', fixtureId: 7 } }),
  ];
  expect([...findMovedMatches(list, calendar, reading)]).toEqual([[list[0], calendar[0]]]);

  // A cancelled match that the league sets again becomes a new match, unless that exists already.
  const platformData = { platformName: 'fullTime', fixtureId: 7 };
  const off = match('2026-11-07', 'Rovers', { platformData, cancelledDate: 1 });
  const [again, sameDay] = ['2026-11-08', '2026-11-07'].map((day) => match(day, 'Rovers', { platformData }));
  expect(findMovedMatches([match('2026-11-08', 'Rovers')], [off], reading).size).toBe(0);
  // The cancelled match has the same number but another day, so it is not returned. On its own
  // day, it is.
  expect(new KnownMatches([off], [], reading).findByNumber(again!)).toBeUndefined();
  expect(new KnownMatches([off], [], reading).findByNumber(sameDay!)).toBe(off);
  expect(
    new KnownMatches([off, again!], [], reading).findByNumber(
      match('2026-11-09', 'Rovers', { platformData }),
    ),
  ).toBe(again);

  // The hour needs two digits to form a valid ISO time.
  const at = (hour: number) =>
    match('2026-11-07', 'Rovers', { matchTime: Date.parse(`2026-11-07T${hour}:00Z`) });
  const there = at(10);
  const found = (...rows: EventFixture[]) => [...findMovedMatches(rows, [there], reading).values()];
  expect(found(at(10))).toEqual([]);
  // The only event is at 10:00 and no row claims that time, so the row at 14:00 is the same match,
  // moved.
  expect(found(at(14))).toEqual([there]);
  // The two sides meet twice that day.
  expect(found(at(10), at(14))).toEqual([]);
  expect([...findMovedMatches([at(10)], [there, at(14)], reading)]).toEqual([]);
  const ofDay = (calendar: EventFixture[], ...rows: EventFixture[]) => {
    const known = new KnownMatches(calendar, rows, reading);
    return rows.map((row) => known.findOnSameDay(row));
  };
  // The row with the exact time gets the event. Even if no time fits, as with 11:00 and 14:00
  // below, one event is given to one row only.
  expect(ofDay([there], at(10), at(14))).toEqual([there, undefined]);
  expect(ofDay([there], at(14))).toEqual([there]);
  expect(ofDay([there], at(11), at(14))).toEqual([there, undefined]);
  const numbered = [7, 8].map((fixtureId) => ({ ...there, platformData: { ...platformData, fixtureId } }));
  // Rows at the same time are told apart by their league numbers, so number 8 doesn't get the
  // event of number 7.
  expect(ofDay([numbered[0]!], ...numbered)).toEqual([numbered[0], undefined]);
  // The league has given the match another number.
  expect(ofDay([numbered[0]!], numbered[1]!)).toEqual([numbered[0]]);
  // On the same day, a change of sides still finds the match, unlike City above, where the day
  // differs too.
  expect(found({ ...at(10), homeFixture: 'Away' })).toEqual([there]);
});
