/*
 * Checks the event helpers and services around the calendar: moved times, scores, filters, the
 * list of invited people, chats, messages and products. The first tests pass small handmade
 * objects to functions, or to services from a plain `TestBed`. The later ones sign somebody in on
 * a simulated device, and most of them enter a club, so that the injected services hold that
 * club's data. There the order matters: sign in, inject, replace what would open a screen or send
 * something, and only then call the method under test.
 */
import { TestBed } from '@angular/core/testing';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import { outcomeOf } from '@common/scores';
import { CRICKET, FOOTBALL } from '@common/sports';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { provideTranslateService } from '@ngx-translate/core';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { SHOW_ALL_EVENTS, filterEvents } from './calendar-filter';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';
import { EventMessagesService } from './event-messages.service';
import { EventProductsService } from './event-products.service';
import { withTimesOnStartDay } from './event-times';
import { summariseInvited, withMemberDetails } from './invite-summary';
import { type InviteeRow, sortListData, sortListDataPaidResponse } from './invitee-order';

/**
 * Reads the text in the time zone that is set on the service, so it must be called inside a test,
 * after `beforeEach` has chosen London.
 */
const london = (text: string) => TestBed.inject(DateTimeService).fromISO(text).toMillis();

describe('in a club in London', () => {
  beforeEach(() => {
    TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' })] });
    TestBed.inject(DateTimeService).setTimeZone('Europe/London');
  });

  // The times stay text in this table because it is built before `beforeEach` runs. The two clock
  // changes show why whole days can't simply be added in milliseconds: from 24 October 14:00 to 25
  // October 14:00 there are 25 hours in London, so adding 24 would give 13:00.
  it.each([
    ['another day', '2026-03-12T00:00', '2026-03-10T14:00', '2026-03-12T14:00'],
    ['the day on which clocks go forward', '2026-03-29T00:00', '2026-03-21T14:00', '2026-03-29T14:00'],
    ['the day on which they go back', '2026-10-25T00:00', '2026-10-24T14:00', '2026-10-25T14:00'],
    ['the evening before', '2026-06-01T18:00', '2026-06-02T01:00', '2026-06-01T01:00'],
  ])('moves a time to %s without changing its hour', (_, start, time, moved) => {
    // `meetTime` is -1, which means that it isn't set. It has to come back unchanged and not as a
    // time on the start day.
    const event = { startDate: london(start), matchTime: london(time), meetTime: -1 };
    const fixed = withTimesOnStartDay(event, TestBed.inject(DateTimeService), { marksCorrection: true });
    expect(fixed).toEqual({ ...event, matchTime: london(moved), dateCorrected: true });
    // A second pass finds nothing to move and has to return the very same object, which `toBe`
    // checks by identity.
    expect(withTimesOnStartDay(fixed, TestBed.inject(DateTimeService))).toBe(fixed);
  });

  // Scores come as text, numbers, JSON or objects. The text keeps the home side first, but the
  // outcome is the club's own: 0 : 2 is won if the club plays away. In cricket 145 runs against
  // 146 are a home defeat, however many wickets fell. If a score is missing or unreadable, there
  // is neither a text nor an outcome.
  it.each([
    [FOOTBALL, '2', '1', 'Home', '2 : 1', 'won'],
    [FOOTBALL, '0', '0', 'Home', '0 : 0', 'drawn'],
    [FOOTBALL, 0, 2, 'Away', '0 : 2', 'won'],
    [FOOTBALL, '2', '', 'Home', '', undefined],
    [CRICKET, '{"runs":145,"wickets":6}', '{"runs":146,"wickets":3}', 'Home', '145/6 ~ 146/3', 'lost'],
    [CRICKET, { runs: 0, wickets: 10 }, { runs: 12, wickets: 0 }, 'Away', ' ~ 12/0', 'won'],
    [CRICKET, 'rain', '{}', 'Home', '', undefined],
  ] as const)('reads sport %i: %j and %j', (sport, homeScore, awayScore, homeFixture, text, outcome) => {
    const match = { homeScore, awayScore, homeFixture };
    expect(TestBed.inject(SimpleScoreService).formatResult(match)).toBe(text);
    expect(outcomeOf(match)).toBe(outcome);
  });
});

it('hides what the filter excludes, but never the rows that lead to more events', () => {
  const match = { eventType: 'Fixture', homeFixture: 'Home', contactLabelIds: [42], locationAddress: null };
  const training = { ...match, eventType: 'Training', homeFixture: 'Unknown' };
  const rows = [{ paddingStart: true }, match, training] as EventFixture[];
  // `slice(1)` takes off the padding row, which each filter has to keep. If a filter dropped it,
  // the match would be cut off instead and the expectations would fail.
  const shown = (filter: object) => filterEvents(rows, { ...SHOW_ALL_EVENTS, ...filter }).slice(1);
  expect(shown({})).toEqual([match, training]);
  expect(shown({ homeAway: 'Home' })).toEqual([match]);
  expect(shown({ homeAway: 'Away' })).toEqual([]);
  expect(shown({ location: true })).toEqual([match]);
  expect(shown({ cL: 7 })).toEqual([]);
  expect(shown({ eventTypesExcluded: ['Fixture'] })).toEqual([training]);
});

describe('the invited people of an event', () => {
  const [u12, u14] = [12, 14];
  const labels = new Map(
    [u12, u14].map((id) => [id, { contactLabelId: id, deletedDate: -1 } as ContactLabel]),
  );
  const place = (contactLabelId: number, name: string) => ({
    contactLabelId,
    deletedTimestamp: -1,
    clubRole: { name, isPlayer: name === 'Player', isManager: name === 'Coach' },
  });
  const member = (userAccountId: number, fields: object = {}) =>
    ({ userAccountId, addressLabels: [], address: { deleted: -1 }, ...fields }) as unknown as Contact;
  // Each person stands for one case at an event of the team `u14`. 1 plays in another team but
  // coaches this one, 2 belongs only to the other team, 3 is still waiting to be accepted, 4 is
  // the parent of 2, 5 has left, and 6 is a guardian. Nobody has the id 7, although that id is
  // invited below.
  const people = [
    member(1, { addressLabels: [place(u12, 'Player'), place(u14, 'Coach')] }),
    member(2, { addressLabels: [place(u12, 'Player')] }),
    member(3, { address: { deleted: -1, waitingData: {}, acceptedById: 0 } }),
    member(4, { dependants: { 9: { 2: { userAccountId: 2 } } }, addressLabels: [place(u14, 'Parent')] }),
    member(5, { address: { deleted: 400 }, addressLabels: [place(u14, 'Player')] }),
    member(6, { addressLabels: [place(u14, 'Guardian')] }),
  ];
  const event = {
    eventType: 'Training',
    contactLabelIds: [u14],
    startDate: 500,
    matchTime: -1,
  } as EventFixture;
  const user = (userAccountId: number, fields: object = {}) =>
    ({ userAccountId, selected: -1, responseType: null, ...fields }) as EventUser;
  const summary = (of: EventFixture, users: EventUser[], showGuardians = true) => {
    const find = (id: number) => people.find(({ userAccountId }) => userAccountId === id);
    const partName = (part: string) => part.toUpperCase();
    return summariseInvited(
      withMemberDetails(of, users, { findMember: find, labels, eventRoleName: partName, addressBookId: 9 }),
      showGuardians,
    );
  };

  it('are listed with their role, without people who have left or only bring their child', () => {
    const users = [1, 2, 3, 4, 5, 6, 7].map((id) =>
      user(id, { roleInTeam: id === 4 ? 'Parent' : 'Player', player: id === 2 }),
    );
    const shown = (lists: EventUser[]) =>
      lists.map(({ userAccountId, roleInTeam }) => `${userAccountId} ${roleInTeam}`);
    // 1 gets the role from the event's own team, not from `u12`. The space in the guest's role is
    // a non-breaking one, so an ordinary space wouldn't match.
    expect(shown(summary(event, users).invited)).toEqual(['1 Coach', '2 Guest\u00A0Player', '6 Guardian']);
    expect(shown(summary(event, users, false).invited)).toEqual(['1 Coach', '2 Guest\u00A0Player']);
    expect(shown(summary({ ...event, eventType: 'Social' }, users).invited)).toContain('4 Parent');
    // Only an invited id without a contact counts as missing. 3, 4 and 5 are known and are just
    // left out of the list.
    expect(summary(event, users).missing).toMatchObject([{ userAccountId: 7 }]);
    // A role for this one event replaces the role in the team, which stays available in
    // `originalRoleInTeam`.
    const captain = summary(event, [user(1, { userType: 'captain' })]).invited;
    expect(captain).toMatchObject([{ roleInTeam: 'CAPTAIN', originalRoleInTeam: 'Coach' }]);
  });

  it('are sorted by status, role, name and time of payment', () => {
    const row = (name: string, eventStatus: string, fields: object = {}): InviteeRow => ({
      eventStatus,
      eventUser: user(1, { contact: { lastName: name }, roleInTeam: 'Player', player: true, ...fields }),
    });
    // The names work against the other criteria: Adams would come first by name but has the last
    // status, and Zeta would come last but is the captain.
    const rows = [
      row('Adams', 'unknown'),
      row('Zeta', 'available', { roleInTeam: 'Captain' }),
      row('Baker', 'available', { paid: 0 }),
      row('Clark', 'available', { paid: 1_700_000_000_000 }),
      row('Evans', 'available', { roleInTeam: 'Guest', player: false }),
    ];
    // Sorts a copy, because `sort` changes its array and both orders should start from the same
    // rows.
    const names = (order: typeof sortListData) =>
      [...rows].sort(order).map(({ eventUser }) => eventUser.contact?.lastName);
    expect(names(sortListData)).toEqual(['Zeta', 'Baker', 'Clark', 'Evans', 'Adams']);
    // The time of payment goes before the name, so Clark overtakes Baker. It doesn't go before the
    // role, as the captain stays first without a payment.
    expect(names(sortListDataPaidResponse)).toEqual(['Zeta', 'Clark', 'Baker', 'Evans', 'Adams']);
  });
});

it('knows for whom a parent answers', async () => {
  vi.useFakeTimers();
  const device = await signIn('Noor Haddad');
  const [events, utils] = [TestBed.inject(EventFixtureService), TestBed.inject(EventFixtureUtilsService)];
  device.enter('saltmarsh');
  // Entering the club starts loading that goes on in the background. Advancing the fake clock lets
  // it finish, and without that the lookups below would have no events or teams to search.
  await vi.advanceTimersByTimeAsync(7000);
  const asked = async (eventType: string, team: string, place?: Partial<EventUser>) => {
    const { contactLabelId = 0 } = utils.contactLabels?.find(({ name }) => name === team) ?? {};
    const isNext = (event: EventFixture) =>
      event.eventType === eventType &&
      event.startDate > Date.now() &&
      event.contactLabelIds.includes(contactLabelId);
    const { eventFixtureId = 0 } = events.events.find(isNext) ?? {};
    await events.getInviteData(eventFixtureId);
    // Looks the event up again by its id, so that it includes what `getInviteData` has just
    // loaded.
    const event = events.events.find((known) => known.eventFixtureId === eventFixtureId) as EventFixture;
    // Lays `place` over a copy of the person's status, so the event held by the service stays as
    // it was for the next question.
    const eventUserStatus = event.eventUserStatus && { ...event.eventUserStatus, ...place };
    const views = utils.buildAvailabilityViews(
      { ...event, eventUserStatus },
      device.user.value,
      utils.currentClub,
      utils.contactLabels ?? [],
    );
    return views.map(({ firstName }) => firstName);
  };
  expect(await asked('Fixture', 'Women’s 2nds')).toEqual(['Noor']);
  expect(await asked('Fixture', 'Under 12 Otters')).toEqual(['Sami']);
  expect(await asked('Social', 'Juniors')).toEqual(['Noor', 'Sami']);
  // A captain still answers as a member of the team, while somebody who is there as the umpire
  // isn't asked.
  expect(await asked('Fixture', 'Women’s 2nds', { userType: 'captain' })).toEqual(['Noor']);
  expect(await asked('Fixture', 'Women’s 2nds', { userType: 'umpire' })).toEqual([]);
  // She plays for another team, and helps out in her son's.
  expect(await asked('Fixture', 'Under 12 Otters', { roleInTeam: 'Guest' })).toEqual(['Noor', 'Sami']);
});

it('opens the chat of a match for its coach, too, who doesn’t play', async () => {
  vi.useFakeTimers();
  const device = await signIn('Oluwaseun Adébáyò-Fairweather');
  const events = TestBed.inject(EventFixtureService);
  const messages = TestBed.inject(EventMessagesService);
  // The loader just runs the work, and both chat methods are replaced, so no chat is really looked
  // up or opened.
  vi.spyOn(TestBed.inject(LoaderService), 'withLoader').mockImplementation((work) => work());
  vi.spyOn(messages, 'findAndOpenEventChat').mockResolvedValue(7);
  const opened = vi.spyOn(messages, 'openChat').mockResolvedValue();
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const { teamId } = device.world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const match = events.events.find(
    ({ eventType, contactLabelIds, startDate }) =>
      eventType === 'Fixture' && contactLabelIds.includes(teamId) && startDate > Date.now(),
  );
  await messages.matchDayChat([], match!);
  // 7 exists only as the result of the replaced lookup, so this proves that the id found there is
  // the one that gets opened.
  expect(opened).toHaveBeenCalledWith(7);
});

it('doesn’t tell the guardians of selected children that somebody isn’t selected', async () => {
  await signIn('Oluwaseun Adébáyò-Fairweather');
  const messages = TestBed.inject(EventMessagesService);
  // Answers the sheet at once with the choice of writing to those who aren't selected.
  vi.spyOn(TestBed.inject(SheetsService), 'choose').mockResolvedValue('notSelected');
  const sent = vi.spyOn(messages, 'sendEventBroadcastMessage').mockResolvedValue();
  const match = { eventType: 'Fixture' } as EventFixture;
  const invited = [
    { userAccountId: 1, selected: 5 },
    { userAccountId: 2, selected: -1 },
    { userAccountId: 3, selected: -1, originalRoleInTeam: 'Guardian' },
  ] as EventUser[];
  await messages.messageInvited(match, invited);
  // 1 has a selection time and is left out. 2 and 3 both have -1, but 3 is a guardian, so only 2
  // gets the message.
  expect(sent).toHaveBeenCalledWith(match, [invited[1]], 'notSelected');
});

it('can still describe what an event sells after another one was opened', async () => {
  const device = await signIn('Maëlle Kowalczyk');
  const products = TestBed.inject(EventProductsService);
  device.enter('saltmarsh');
  const [one, other] = (await products.initProducts()) || [];
  // Puts an outdated title into the shared list. The test can then tell whether the next load
  // replaces it.
  products.products.set(one && [{ ...one, title: 'As it was called before' }]);
  const event = { eventType: 'Social', stripeProductIds: [one?.stripeProductId] } as EventFixture;
  await products.initProducts(false, [one?.stripeProductId ?? 0]);
  // Loading the other product mustn't remove the first one, whose current title is needed below.
  await products.initProducts(false, [other?.stripeProductId ?? 0]);
  // Without this check, a club with no products could let the last comparison pass with undefined
  // on both sides.
  expect(one && other).toBeTruthy();
  expect(products.calcProductSentence(event)).toBe(one?.title);
});
