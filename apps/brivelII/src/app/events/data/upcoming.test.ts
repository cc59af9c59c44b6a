/*
 * These tests check what a family or a team sees of its events: which ones are listed or shown as
 * slides, who still has to answer, and which attendance counts appear. They also cover the text of
 * a deadline and whether somebody belongs to a team. Events are built relative to a fixed day, and
 * their ids are their distance from that day, so expected lists of ids read as lists of days. Most
 * tests call plain functions with such data; only the deadline test needs Angular's injector, for
 * the language service.
 */
import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { deadlineText } from '@app/shared/data/deadline';
import { DAY_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it, vi } from 'vitest';
import { countAttendance, visibleCountNames } from './attendance-counts';
import type { InviteSummary } from './invite-summary';
import { eventSlides, isAnyoneInTeam, upcomingFamilyEvents } from './upcoming';

/**
 * A whole multiple of a day, far enough from zero that events before today still have positive
 * timestamps. Being fixed, it keeps the results independent of the day on which the tests run.
 */
const today = 1000 * DAY_MS;
/**
 * The current time is noon, half a day after `today`. An event of day 0 has therefore already
 * started, yet it still has to be listed, because the start is compared with `today` and not with
 * `now`.
 */
const clock = { today, now: today + DAY_MS / 2 };
/**
 * Makes an event whose id is also its day: `on(-2)` started two days before today and has id -2.
 * By default it is a match that isn't cancelled and has account 1 in its list of people. The given
 * fields come last, so a test can replace any of these.
 */
const on = (day: number, fields: Partial<EventFixture> = {}) =>
  ({
    eventFixtureId: day,
    eventType: 'Fixture',
    startDate: today + day * DAY_MS,
    matchTime: -1,
    cancelledDate: -1,
    eventUsersData: { data: [{ userAccountId: 1 }], lastUpdated: 1 },
    ...fields,
  }) as EventFixture;

// Each row has the days of the events, the days expected as slides and the index of the slide to
// begin with. The limit is ten slides. With twelve events still to come, the first ten of those
// are shown and the two past ones are dropped. With days -9 to 2, only three are to come, so the
// last ten of all events are shown, -7 to 2, and day 0 is at index 7. If all events are over, the
// index is 0.
it.each([
  ['few', [-2, -1, 3], [-2, -1, 3], 2],
  ['many to come', [-2, -1, ...Array(12).keys()], [...Array(10).keys()], 0],
  [
    'many, of which few to come',
    [...Array(12).keys()].map((day) => day - 9),
    [-7, -6, -5, -4, -3, -2, -1, 0, 1, 2],
    7,
  ],
  ['only past ones', [-3, -2], [-3, -2], 0],
])('shows %s events as slides, and begins with the next one', (_, days, shown, first) => {
  // The events go in sorted by day, as every row lists them. `eventSlides` doesn't sort; it takes
  // slices from the start or the end, so the order of its input decides which events are "next" or
  // "last".
  const { slides, first: start } = eventSlides(
    days.map((day) => on(day)),
    today,
  );
  // The order is compared too, not only which events are included, since the index of the first
  // slide refers to this order.
  expect(slides.map(({ eventFixtureId }) => eventFixtureId)).toEqual(shown);
  expect(start).toBe(first);
});

// Sorts events into the near list, the later list and the next social by their start. Day -1 is
// over and day 40 is beyond the later range, so both are missing from the result. The boundary
// between near and later lies at the end of the ninth day: day 9 is still near and day 10 is not.
it('lists the next nine days, then marks for the weeks after them, and the next social', () => {
  const events = [-1, 0, 9, 10, 20, 40].map((day) => on(day));
  // Day 15 lies in the later range. A social there is taken out of the later events and returned
  // on its own, which is why 15 is missing from the expected days 10 and 20.
  const social = on(15, { eventType: 'Social' });
  // The list of people is loaded but empty, so nobody of the family has a place. The event has to
  // disappear although day 3 is near and `answersFor` returns `me`. If `eventUsersData` were
  // missing instead, the person would be kept, as they might be invited.
  const stranger = on(3, { eventUsersData: { data: [], lastUpdated: 1 } });
  const me = { userAccountId: 1 } as Contact;
  const { nearEvents, laterEvents, nextSocial } = upcomingFamilyEvents(
    [...events, social, stranger],
    clock,
    { me, always: [] },
    () => [me],
  );
  // Reduces a list to the ids of its events, which are their days.
  const days = (list: { event: EventFixture }[]) => list.map(({ event }) => event.eventFixtureId);
  // The social is compared as a whole event, whereas the two lists are compared by day and in
  // order.
  expect([days(nearEvents), days(laterEvents), nextSocial?.event]).toEqual([[0, 9], [10, 20], social]);
});

// The referee isn't among the people returned by `answersFor`, which is empty here. The match is
// listed only because `upcomingFamilyEvents` itself adds the signed-in person when they help at
// the event.
it('lists a match for its referee, who has nothing to answer', () => {
  const me = { userAccountId: 1 } as Contact;
  const own = { userAccountId: 1, userType: 'referee' } as EventUser;
  // The same record is needed in two places. `eventUserStatus` decides whether the signed-in
  // person is added as a helper, and the list in `eventUsersData` is where their place is then
  // looked up.
  const match = on(1, {
    eventType: 'Fixture',
    eventUserStatus: own,
    eventUsersData: { data: [own], lastUpdated: 1 },
  });
  const { nearEvents } = upcomingFamilyEvents([match], clock, { me, always: [] }, () => []);
  // There has to be exactly one event. It is settled although the referee has given no answer,
  // because a helper's place asks for no answer, and this match doesn't ask for a confirmation
  // either.
  expect(nearEvents).toMatchObject([{ event: match, isSettled: true }]);
});

it('asks people again if their answer was for another day', () => {
  const me = { userAccountId: 1 } as Contact;
  // Builds an event for tomorrow with one answer, Yes, and returns whether the family has nothing
  // left to do for it. If the event weren't listed at all, the result would be undefined, which
  // matches neither of the expected values, so a missing event can't pass as an unsettled one.
  const said = (more: Partial<EventUser>, spaces?: number) => {
    const data = [{ userAccountId: 1, responseType: 'Yes', ...more }] as EventUser[];
    // Without the second argument `spaces` is undefined, so the event has no limit. Only the last
    // call sets a limit of one place, which the person's own Yes already takes.
    const event = on(1, { eventUsersData: { data, lastUpdated: 1 }, responseOptions: { spaces } });
    return upcomingFamilyEvents([event], clock, { me, always: [] }, () => [me]).nearEvents[0]?.isSettled;
  };
  // The event is on day 1. An answer without `answeredFor` still counts, while one given for
  // `today`, a day earlier, doesn't, so the same Yes leaves the event unsettled.
  expect([said({}), said({ answeredFor: today })]).toEqual([true, false]);
  // Even if the event is full, somebody with a place has to answer again for the new day.
  expect(said({ answeredFor: today }, 1)).toBe(false);
});

// The family is collected in the order of the events, and that order alone would put the child
// first here. The test makes sure that the signed-in person is moved to the front and that the
// others keep their order.
it('lists the person before their children, no matter who has the next event', () => {
  const [me, child, idle] = [{ userAccountId: 1 }, { userAccountId: 2 }, { userAccountId: 3 }] as Contact[];
  // Both people have a place at both events, so neither is filtered out by the place lookup. Who
  // is listed with an event then depends on `answersFor` alone. The lookup needs just the account
  // id, so the contacts can stand in for places.
  const data = [me, child] as unknown as EventUser[];
  const events = [1, 2].map((day) => on(day, { eventUsersData: { data, lastUpdated: 1 } }));
  // The child has the first event and the signed-in person the second. Collecting people therefore
  // gives child, then me, the opposite of the expected order.
  const answersFor = ({ eventFixtureId }: EventFixture) => [eventFixtureId === 1 ? child! : me!];
  // The child is in `always` and also has an event, but must be listed once. The third person has
  // no event and appears only because of this list.
  const family = { me: me!, always: [child!, idle!] };
  // The people are kept by account id: child, me, then idle, with the second mention of the child
  // changing nothing about its position. Sorting moves `me` to the front, and as the sort is
  // stable, the child stays before idle.
  expect(upcomingFamilyEvents(events, clock, family, answersFor).family).toEqual([me, child, idle]);
});

// Each row has the label that a person is in, the role they have there and whether this gives them
// a team. Of the four labels only 11 counts as a team. The player is in it directly. The manager
// of 10 isn't, but runs the section above it. Labels 12 and 13 each fail one condition: one isn't
// marked as a team, the other belongs to an archived season.
it.each([
  ['a player', 11, 'isPlayer', true],
  ['who runs the section above it', 10, 'isManager', true],
  ['a member of a group', 12, 'isPlayer', false],
  ['who played in a season that is over', 13, 'isPlayer', false],
])('knows whether somebody has a team: %s', (_, contactLabelId, part, expected) => {
  // By default a label is live, has no season in the archive and isn't a team. Each label below
  // then names only what sets it apart.
  const label = (id: number, fields: Partial<ContactLabel>) =>
    ({
      contactLabelId: id,
      parentContactLabelId: 0,
      deletedDate: -1,
      archiveSeasonId: 0,
      ...fields,
    }) as ContactLabel;
  // Label 11 is the only one with a parent among these. The second row depends on that link from
  // 11 up to 10; without it, managing the section would reach no team.
  const labels = [
    label(10, {}),
    label(11, { displayTeam: true, parentContactLabelId: 10 }),
    label(12, {}),
    label(13, { displayTeam: true, archiveSeasonId: 5 }),
  ];
  // The role's name comes from the row, so the same place can be a player's or a manager's. The
  // timestamp of -1 keeps the place live; a deleted one wouldn't count whatever its role.
  const place = { contactLabelId, deletedTimestamp: -1, clubRole: { [part]: true } };
  expect(isAnyoneInTeam([{ addressLabels: [place] } as unknown as Contact], labels)).toBe(expected);
});

// The expected texts fix the limits between the units and show that amounts are rounded down: 119
// seconds are "1 min" and only 120 are "2 min". Half a second left already counts as ended, and
// less than ten seconds are "now" without a number.
it('counts down in the largest unit that fits', () => {
  // The translate service is provided so that the injector can create the real `LanguageService`.
  // No translations are loaded, as the test replaces the method that would look them up.
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const language = TestBed.inject(LanguageService);
  // Returns the count and the last part of the translation key instead of a translated text, so
  // the result shows which unit was chosen. A text without a count would begin with a space, which
  // `trim` removes, as in "ended" and "now".
  vi.spyOn(language, 'text').mockImplementation((key, values) =>
    `${values?.['count'] ?? ''} ${key.split('.').at(-1)}`.trim(),
  );
  // The amounts are in seconds and are turned into milliseconds for the call. With 0 as the last
  // argument, each value is also the time that is left. They lie on both sides of a limit, such as
  // 9 and 10, or exactly on one, such as 3600 for an hour.
  const texts = [0.5, 9, 10, 119, 120, 3600, 86_400, 30 * 86_400, 365 * 86_400].map((seconds) =>
    deadlineText(1000 * seconds, language, 0),
  );
  expect(texts).toEqual([
    'ended',
    'now',
    '10 second',
    '1 min',
    '2 min',
    '1 hour',
    '1 day',
    '1 month',
    '1 year',
  ]);
});

// Follows one set of answers from the counting to the choice of which counts to show. The same
// counts are shown differently depending on the type of event, whether it is about attendance,
// whether it has to be paid for, and whether the reader is a manager.
it('counts the answers, and shows what matters for each type of event', () => {
  // Starts with somebody who hasn't answered and isn't selected, for which -1 is the value. Each
  // person below then differs from that in one or two fields.
  const user = (fields: object) => ({ selected: -1, responseType: null, ...fields }) as EventUser;
  const invited = [
    user({ responseType: 'Yes', selected: 5 }),
    user({ responseType: 'No' }),
    user({ lastViewedDate: 3 }),
    // This answer is from before the event was moved to another day.
    user({ responseType: 'Yes', answeredFor: 1 }),
  ];
  // The missing person counts as well: the four in `invited` and this one make 5. Their Yes also
  // brings `going` to 2, together with the first person's. The outdated Yes isn't in that number,
  // otherwise it would be 3.
  const summary = { invited, missing: [user({ responseType: 'Yes' })] } as unknown as InviteSummary;
  const training = on(1, { eventType: 'Training' });
  const counts = countAttendance(training, summary);
  // `maybe` and `paid` are expected as 0 rather than left out, so a count exists even if nobody
  // falls into it. Which of them are worth showing is decided separately, by `visibleCountNames`.
  expect(counts).toMatchObject({
    invited: 5,
    going: 2,
    notGoing: 1,
    maybe: 0,
    attended: 1,
    viewed: 1,
    paid: 0,
  });
  // Setting `attended` to 0 removes it from view here. `maybe` is 0 too and still shown, so being
  // zero doesn't hide every count.
  expect(visibleCountNames(training, { ...counts, attended: 0 }, { isAttendance: false })).toEqual([
    'going',
    'maybe',
    'notGoing',
    'viewed',
    'invited',
  ]);
  // While attendance is being taken, `attended` comes first even at 0, and the number of invited
  // people is left out.
  expect(visibleCountNames(training, { ...counts, attended: 0 }, { isAttendance: true })).toEqual([
    'attended',
    'going',
    'maybe',
    'notGoing',
    'viewed',
  ]);
  // If the event has to be paid for beforehand, `paid` takes the place of the three counts of
  // answers. It is shown although nobody has paid yet.
  const sold = { ...training, requiresPrepayment: true };
  expect(visibleCountNames(sold, { ...counts, attended: 0 }, { isAttendance: false })).toEqual([
    'paid',
    'viewed',
    'invited',
  ]);

  // From here on the reader isn't a manager. They don't see how many people have viewed the event,
  // although that count is 1.
  const match = on(1, { eventType: 'Fixture' });
  const answers = ['going', 'maybe', 'notGoing', 'invited'];
  expect(visibleCountNames(match, counts, { isAttendance: false, isManager: false })).toEqual(answers);
  // Once the team sheet is visible, readers who aren't managers also get `selected`, ahead of the
  // counts of answers. Before that, the previous check makes sure that it is left out.
  const open = { ...match, publishOptions: { teamsheetVisible: true } } as EventFixture;
  expect(visibleCountNames(open, counts, { isAttendance: false, isManager: false })).toEqual([
    'selected',
    ...answers,
  ]);
  // Uses the unchanged counts, in which `attended` is 1. A reader who isn't a manager still
  // doesn't see it, so they get the same names as for a match.
  expect(visibleCountNames(training, counts, { isAttendance: false, isManager: false })).toEqual(answers);
});
