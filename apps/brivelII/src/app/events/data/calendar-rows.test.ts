/*
 * These tests check how events and days are laid out in the calendar's rows, month weeks and month
 * strip, and which events belong to a member. The layout tests run in three time zones, because a
 * day or month starts at local midnight and may be longer or shorter when the clocks change. They
 * write times as local text, turn them into milliseconds in the chosen zone, and format the
 * results back for comparison. The last two tests need no zone and use small made-up objects.
 */
import { TestBed } from '@angular/core/testing';
import { DateTimeService } from '@app/platform/data/date-time.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { provideTranslateService } from '@ngx-translate/core';
import { describe, expect, it } from 'vitest';
import { calendarRows, firstEventRowFrom } from './calendar-rows';
import { eventsOfMember } from './member-calendar';
import { stripMonths } from './month-strip';
import { eventsByDay, weeksOfMonth } from './month-weeks';

describe.each(['Europe/London', 'Pacific/Auckland', 'America/New_York'])('in %s', (zone) => {
  // The zone must be set before `at` reads a text, since the same text means another moment in
  // each zone. An event's id is its start time, so the texts of one call must differ.
  const setUp = () => {
    TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' })] });
    const dates = TestBed.inject(DateTimeService);
    dates.setTimeZone(zone);
    const at = (text: string) => dates.fromISO(text).toMillis();
    const event = (text: string) => ({ startDate: at(text), matchTime: -1, eventFixtureId: at(text) });
    return { dates, at, events: (...texts: string[]) => texts.map(event) as EventFixture[] };
  };

  // With months, today on 1 April comes below the heading 1Apr, which starts at that same moment.
  // With days, it comes above that heading. In the last case all events are past, so today is the
  // last row before the end.
  it.each([
    ['2026-04-15', 'month', 'start 1Mar 31Mar 1Apr 1Apr today(15Apr) 30Apr'],
    ['2026-04-01', 'month', 'start 1Mar 31Mar 1Apr today(1Apr) 1Apr 30Apr'],
    ['2026-03-20', 'month', 'start 1Mar today(20Mar) 31Mar 1Apr 1Apr 30Apr'],
    ['2026-04-01', 'day', 'start 31Mar 31Mar today(1Apr) 1Apr 1Apr 30Apr 30Apr'],
    ['2027-01-01', 'day', 'start 31Mar 31Mar 1Apr 1Apr 30Apr 30Apr today(1Jan)'],
  ] as const)('shows a row for %s between events that are grouped by %s', (today, headings, expected) => {
    const { dates, at, events } = setUp();
    const rows = calendarRows(
      events('2026-03-31T23:30', '2026-04-01T00:00', '2026-04-30T23:59'),
      at(today),
      dates,
      headings,
    );
    const texts = rows.map(({ kind, startDate }) => {
      const date = dates.toFormat(startDate, 'dLLL');
      if (kind === 'start' || kind === 'end') return kind;
      return kind === 'today' ? `today(${date})` : date;
    });
    expect(texts.join(' ')).toBe(`${expected} end`);
  });

  it('has every day of a month once, also when the clocks change', () => {
    const { dates, at, events } = setUp();
    // The clocks change in March and October in London, in March and November in New York, and in
    // April in Auckland. February 2027 starts on a Monday and has 28 days, so it fills exactly
    // four weeks from Monday to Sunday.
    for (const month of ['2026-03', '2026-04', '2026-10', '2026-11', '2027-02']) {
      const weeks = weeksOfMonth(at(`${month}-15`), dates);
      // Days that fill up the first and last week carry `previous` or `next`, and don't count as
      // the month's own.
      const own = weeks.flat().filter(({ previous, next }) => !previous && !next);
      expect(own.map(({ date }) => date)).toEqual(
        Array.from({ length: dates.fromISO(month).daysInMonth ?? 0 }, (_, index) => index + 1),
      );
      expect(weeks.every((week) => week.length === 7)).toBe(true);
    }
    // In London this day has 25 hours. Both of its events must still share one day, while midnight
    // opens the next.
    const days = eventsByDay(events('2026-10-25T00:30', '2026-10-25T23:30', '2026-10-26T00:00'), dates);
    expect([...days].map(([day, { length }]) => `${day} ${length}`)).toEqual([
      '2026-10-25 2',
      '2026-10-26 1',
    ]);
  });

  it('offers the months around today, and today itself', () => {
    const { dates, at } = setUp();
    const texts = (today: string, before: number) =>
      stripMonths(at(today), before, dates).map(({ millis, today }) =>
        dates.toFormat(millis, today ? "'today' d" : 'd LLL'),
      );
    // Six months before October is April. Some of these months have no day 31, yet each entry
    // falls on the 1st.
    const year = ['1 Apr', '1 May', '1 Jun', '1 Jul', '1 Aug', '1 Sep', '1 Oct'];
    expect(texts('2026-10-31', 6)).toEqual([
      ...year,
      'today 31',
      '1 Nov',
      '1 Dec',
      '1 Jan',
      '1 Feb',
      '1 Mar',
    ]);
    // On the 1st, today takes the place of its month's entry: six months before, today and five
    // after make 12, not 13.
    expect(texts('2026-10-01', 6)[6]).toBe('today 1');
    expect(texts('2026-10-01', 6)).toHaveLength(12);
    expect(texts('2026-10-31', 0).slice(0, 2)).toEqual(['1 Oct', 'today 31']);
  });
});

it('finds the first event from a given day on, or else the last event', () => {
  const event = (startDate: number) =>
    ({ kind: 'event', key: startDate, startDate, event: { matchTime: -1 } }) as never;
  const ends = [{ kind: 'start', key: 'start', startDate: 0 }, event(5), event(9)] as never[];
  // Time 6 skips the event at 5 and finds 9. Nothing follows time 10, so the last event is
  // returned.
  expect([1, 6, 10].map((time) => firstEventRowFrom(ends, time)?.startDate)).toEqual([5, 9, 9]);
  // Without any event, the last row of whatever kind is returned.
  expect(firstEventRowFrom(ends.slice(0, 1), 1)).toMatchObject({ kind: 'start' });
});

it('shows the events of another member’s teams, and of the sections above them', () => {
  const labels = new Map([
    [1, { contactLabelId: 1, parentContactLabelId: 0 }],
    [2, { contactLabelId: 2, parentContactLabelId: 1 }],
    [3, { contactLabelId: 3, parentContactLabelId: 1 }],
  ]) as unknown as Map<number, ContactLabel>;
  // The place in team 2 is current, and the one in team 3 has ended.
  const places = [
    { contactLabelId: 2, deletedTimestamp: -1 },
    { contactLabelId: 3, deletedTimestamp: 9 },
  ];
  const member = { userAccountId: 7, addressLabels: places } as Contact;
  const invited = (...ids: number[]) => ({ data: ids.map((userAccountId) => ({ userAccountId })) });
  const events = [
    { contactLabelIds: [1] },
    { contactLabelIds: [2] },
    { contactLabelIds: [3] },
    { contactLabelIds: [2], eventUsersData: invited(8) },
    { contactLabelIds: [3], eventUsersData: invited(7) },
    // The server doesn't tell this member who is invited.
    { contactLabelIds: [2], eventUsersData: invited(-1, -2) },
  ] as EventFixture[];
  const [ofSection, ofTeam, , , asGuest, withheld] = events;
  // The third event is left out because the place in team 3 has ended, and the fourth because its
  // list names only member 8. An invitation to member 7 is enough for team 3's other event.
  // Negative ids name nobody, so there the team decides.
  expect(eventsOfMember(events, member, labels)).toEqual([ofSection, ofTeam, asGuest, withheld]);
});
