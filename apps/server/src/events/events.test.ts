import { deadlinePassed, freePlacesLeft } from '@common/events';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '@common/time';
import type { ClubAccess } from '@common/wire/contacts';
import type { EventFixture, EventVenue, MatchStatistic } from '@common/wire/events';
import type { Request } from '@common/wire/wire';
import { DateTime } from 'luxon';
import { expect, it, onTestFinished, vi } from 'vitest';
import { clockOf } from '../clock';
import { rolesOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import { type FileResponse, type PathRequest, Session } from '../handlers';
import type { Recipient } from '../letters';
import { countPlacesTakenAt } from '../payments/invoices/places';
import { requestSender } from '../testing/asking';
import { completeRequest } from '../testing/whole';
import { World } from '../world';
import { calendarPaths } from './calendar-file';
import { eventLetters } from './letters';
import { inviteesWithoutAnswer } from './reminders';
import { calendarOf, eventsOf, type StoredEvent } from './state';
import { hasTurnedOffNotifications } from './tell';
import { EventView } from './view';

/** Everything that the demo data contains happened before this time. */
const began = Date.now();
const player = 'Noor Haddad';
const son = 'Sami Haddad';
const coach = 'Oluwaseun Adébáyò-Fairweather';
const manager = 'Maëlle Kowalczyk';

function setUp() {
  const world = new World();
  const id = (name: string) => world.personNamed(name).userAccountId;
  const ask = requestSender(world);
  const { events } = calendarOf(world, 'saltmarsh');
  // The tests plan their own reminders. Some people are also in other clubs.
  const allEvents = world.demoClubs().flatMap(({ club }) => [...calendarOf(world, club).events.values()]);
  for (const event of allEvents) {
    Object.assign(event, { firstPrompt: -1, finalPrompt: -1 });
  }
  const team = (name: string) => world.teamsOf('saltmarsh').find((team) => team.name === name)?.teamId ?? 0;
  const next = (name: string, eventType = 'Fixture') =>
    [...events.values()]
      .filter((event) => event.contactLabelIds.includes(team(name)) && event.eventType === eventType)
      .filter(({ startDate, cancelledDate }) => startDate > Date.now() + 2 * DAY_MS && cancelledDate === -1)
      .sort((a, b) => a.startDate - b.startDate)[0]!;
  const change = ({ eventFixtureId }: StoredEvent, fields: Partial<StoredEvent>) =>
    events.set(eventFixtureId, { ...events.get(eventFixtureId)!, ...fields });
  return { world, ask, id, team, next, change };
}

const answer = ({ eventFixtureId }: Pick<StoredEvent, 'eventFixtureId'>, targetUserAccountId: number) => ({
  eventFixtureId,
  targetUserAccountId,
  responseType: 'Yes' as const,
  sendPush: false,
});

it('reads an event’s invitations only once, even if one request names the event many times', async () => {
  const { ask, next } = setUp();
  const { eventFixtureId } = next('Under 12 Otters');
  const looked = vi.spyOn(EventView.prototype, 'visibleInvitees');
  const times = (count: number) => ({ eventFixtureIds: Array<number>(count).fill(eventFixtureId) });
  const { eventUsersMap } = await ask(player, 'eventFixturesUsers', times(50));
  expect(eventUsersMap[eventFixtureId]?.length).toBeGreaterThan(0);
  expect(looked).toHaveBeenCalledOnce();
  await expect(ask(player, 'eventFixturesUsers', times(51))).rejects.toThrow('That’s too many');
  looked.mockRestore();
});

it('sends each member the calendar of their family and of the teams that they manage', async () => {
  const { ask, team } = setUp();
  const teams = async (name: string) => {
    const { eventFixtures } = await ask(name, 'syncEvents', { syncTimestamp: -1 });
    const matches = eventFixtures.filter(
      ({ eventType, startDate }) => eventType === 'Fixture' && startDate > Date.now(),
    );
    return new Set(matches.flatMap(({ contactLabelIds }) => contactLabelIds));
  };
  const [womens, otters, mens] = [team('Women’s 2nds'), team('Under 12 Otters'), team('Men’s 1sts')];
  expect(await teams(player)).toEqual(new Set([womens, otters]));
  expect(await teams(manager)).toEqual(new Set([womens]));
  expect(await teams(coach)).toEqual(new Set([otters, mens]));
  expect((await teams('Gwenllian Prys-Abercrombie')).size).toBe(8);
});

it('invites members without a team only to the events for the whole club', async () => {
  const { ask, id, team, world } = setUp();
  const eventsFor = async (name: string) => {
    const { eventFixtures } = await ask(name, 'syncEvents', { syncTimestamp: -1 });
    return eventFixtures.filter(({ startDate }) => startDate > Date.now());
  };
  const events = await eventsFor('Tomasz Quill');
  expect(events.map(({ title }) => title)).toContain('Winter ball');
  for (const { eventType, contactLabelIds } of events) {
    expect(eventType).toBe('Social');
    expect(contactLabelIds).toEqual(expect.arrayContaining([team('Seniors'), team('Juniors')]));
  }

  // She leaves her only team.
  const wren = world.membership('saltmarsh', id('Wren Ito'))!;
  expect(wren.roles).toHaveLength(1);
  const { addressLabelId } = wren.roles[0]!;
  await ask(manager, 'unLabelUser', { addressLabelId, targetUserId: id('Wren Ito'), contactLabelId: 0 });
  const titles = (await eventsFor('Wren Ito')).map(({ title }) => title);
  expect(titles).toContain('Winter ball');
  expect(titles).not.toContain('Training');
});

it('always has an unanswered next match in the demo data, at every hour of the week', () => {
  const midnight = DateTime.now().startOf('day');
  try {
    for (let hour = 0; hour < 7 * 24; hour += 5) {
      vi.useFakeTimers({ now: midnight.plus({ hours: hour }).toMillis(), toFake: ['Date'] });
      const { world, team } = setUp();
      const [first] = [...calendarOf(world, 'saltmarsh').events.values()]
        .filter(({ opponent, startDate }) => opponent === 'Hillside Rovers' && startDate > Date.now())
        .filter(({ contactLabelIds }) => contactLabelIds.includes(team('Women’s 2nds')))
        .sort((a, b) => a.startDate - b.startDate);
      const isNear = !!first && first.startDate < Date.now() + 9 * DAY_MS;
      expect([hour, isNear, first && deadlinePassed(first)]).toEqual([hour, true, false]);
    }
  } finally {
    vi.useRealTimers();
  }
});

it('accepts answers for oneself and one’s children, before the deadline and while places are free', async () => {
  const { ask, id, next, change } = setUp();
  const [match, juniors] = [next('Women’s 2nds'), next('Under 12 Otters')];
  const { eventUser } = await ask(player, 'respondToEvent', answer(juniors, id(son)));
  expect(eventUser).toMatchObject({ userAccountId: id(son), responseType: 'Yes' });
  await expect(ask(player, 'respondToEvent', answer(match, id('Wren Ito')))).rejects.toThrow('your family');

  change(match, { responseOptions: { availabilityDeadline: 365 * DAY_MS } });
  await expect(ask(player, 'respondToEvent', answer(match, id(player)))).rejects.toThrow('too late');
  await ask(manager, 'respondToEvent', answer(match, id('Wren Ito')));

  change(match, { responseOptions: { spaces: 1 } });
  await expect(ask(player, 'respondToEvent', answer(match, id(player)))).rejects.toThrow(
    'taken the last place',
  );
});

it('accepts a note to an unchanged answer after the deadline, even from a player who is now in the team', async () => {
  const { ask, id, next, change } = setUp();
  const match = next('Women’s 2nds');
  const { eventFixtureId } = match;
  const who = { eventFixtureId, targetUserAccountId: id(player), notifyUser: false, position: '' };
  await ask(manager, 'dropFromEvent', who);
  await ask(player, 'respondToEvent', answer(match, id(player)));
  await ask(manager, 'selectForEvent', who);
  change(match, { responseOptions: { availabilityDeadline: 365 * DAY_MS } });
  const note = { ...answer(match, id(player)), responseMessage: 'I can take three in my car' };
  expect((await ask(player, 'respondToEvent', note)).eventUser).toMatchObject({
    responseType: 'Yes',
    responseMessage: note.responseMessage,
  });
  const no = ask(player, 'respondToEvent', { ...note, responseType: 'No' });
  await expect(no).rejects.toThrow('too late');
});

it('keeps the newer answer if an older one arrives late from a phone without a connection', async () => {
  const { ask, id, next } = setUp();
  const juniors = answer(next('Under 12 Otters'), id(son));
  await ask(player, 'respondToEvent', { ...juniors, responseType: 'No' }, { waited: 2000 });
  const late = await ask(coach, 'respondToEvent', juniors, { waited: 600_000 });
  expect(late.eventUser.responseType).toBe('No');
  // The coach gave this answer three seconds before the mother’s “No”, so it is outdated, too.
  expect((await ask(coach, 'respondToEvent', juniors, { waited: 5000 })).eventUser.responseType).toBe('No');
  expect((await ask(player, 'respondToEvent', juniors, { waited: 5000 })).eventUser.responseType).toBe('Yes');

  const { eventFixtureId } = next('Under 12 Otters', 'Training');
  const mark = { eventFixtureId, targetUserAccountId: id(son), notifyUser: false };
  await ask(coach, 'selectForEvent', { ...mark, position: '' });
  expect((await ask(coach, 'dropFromEvent', mark, { waited: 600_000 })).eventUser.selected).toBeGreaterThan(
    0,
  );
  expect((await ask(coach, 'dropFromEvent', mark)).eventUser.selected).toBe(-1);
  const again = { ...mark, position: '' };
  expect((await ask(coach, 'selectForEvent', again, { waited: 600_000 })).eventUser.selected).toBe(-1);
  expect((await ask(coach, 'selectForEvent', again)).eventUser.selected).toBeGreaterThan(0);
});

it('does not load long lists of answers in advance, even for parents of an invited child', async () => {
  const { ask, id, world, next } = setUp();
  const { eventFixtureId } = next('Under 12 Otters');
  const event = eventsOf(world)('saltmarsh').get(eventFixtureId)!;
  const places = calendarOf(world, 'saltmarsh').inviteesOf(event);
  const [place] = places.values();
  for (let one = 1; one <= 100; one++) {
    places.set(-one, { ...place!, userAccountId: -one });
  }
  const readers = async (name: string, ahead: boolean) =>
    Object.keys(
      (await ask(name, 'eventFixturesUsers', { eventFixtureIds: [eventFixtureId], ahead })).eventUsersMap,
    );
  expect(places.has(id(son))).toBe(true);
  expect(await readers(coach, true)).toEqual([]);
  expect(await readers(coach, false)).toHaveLength(1);
  expect(await readers(player, true)).toEqual([]);
  expect(await readers(player, false)).toHaveLength(1);
});

it('refuses to select a player if the selection is older than the player’s “No”', async () => {
  const { ask, id, next } = setUp();
  const match = next('Under 12 Otters');
  const who = { eventFixtureId: match.eventFixtureId, targetUserAccountId: id(son), notifyUser: true };
  await ask(coach, 'dropFromEvent', who, { waited: 600_000 });
  await ask(player, 'respondToEvent', { ...answer(match, id(son)), responseType: 'No' });
  const pick = { ...who, position: '' };
  await expect(ask(coach, 'selectForEvent', pick, { waited: 20_000 })).rejects.toThrow('Sami has said “No”');
  // A coach who has read the “No” may still select him.
  expect((await ask(coach, 'selectForEvent', pick)).eventUser.selected).toBeGreaterThan(0);
});

it('confirms a team without players who have answered “No” since they were put into the draft', async () => {
  const { ask, id, next, world } = setUp();
  const match = next('Under 12 Otters');
  const { eventFixtureId } = match;
  const who = { eventFixtureId, targetUserAccountId: id(son), notifyUser: true };
  const place = () => calendarOf(world, 'saltmarsh').inviteesOf(match).get(id(son));
  const draft = { ...who, delete: false, notifyUser: false, position: '' };
  await ask(coach, 'dropFromEvent', who);
  await ask(coach, 'draftForEvent', draft, { waited: 60_000 });
  await ask(player, 'respondToEvent', { ...answer(match, id(son)), responseType: 'No' });
  await ask(coach, 'teamConfirmed', { eventFixtureId });
  expect(place()).toMatchObject({ selected: -1, responseType: 'No' });
  expect(place()?.draftSelection).toBeGreaterThan(0);
  // A coach who has read the “No” may still select him.
  await ask(coach, 'draftForEvent', draft);
  await ask(coach, 'teamConfirmed', { eventFixtureId });
  expect(place()?.selected).toBeGreaterThan(0);
});

it('keeps the time of an event’s last change separate from the time of later answers', async () => {
  const { ask, id, next } = setUp();
  const { eventFixtureId } = next('Women’s 2nds');
  const change = { eventFixtureId, localId: 0, sendPrompts: false };
  const { eventFixture: moved } = await ask(manager, 'saveEvent', {
    ...change,
    updateFields: { kit: 'Red' },
  });
  await ask(player, 'respondToEvent', answer(moved, id(player)));
  const { eventFixture: answered } = await ask(manager, 'getEventFixture', { eventFixtureId });
  expect(answered.editedDate).toBeGreaterThan(moved.editedDate);
  expect(answered.changedDate).toBe(moved.editedDate);
  const again = await ask(manager, 'saveEvent', { ...change, updateFields: { kit: 'Blue' } });
  expect(again.eventFixture.changedDate).toBeUndefined();
});

it('keeps everything that several people record in a match, and the newest score', async () => {
  const { ask, next } = setUp();
  const event = next('Under 12 Otters');
  const { eventFixtureId } = event;
  const entry = (time: number): MatchStatistic => ({ time, opposition: 'Hillside Rovers' });
  const save = async (name: string, fields: Partial<EventFixture>, before: MatchStatistic[], waited = 0) => {
    const change = { eventFixtureId, localId: 1, updateFields: fields, statisticsBefore: before };
    const { eventFixture } = await ask(name, 'saveEvent', { ...change, sendPrompts: false }, { waited });
    const { homeScore, awayScore, statistics } = eventFixture;
    return [homeScore, awayScore, statistics?.map(({ time }) => time)];
  };
  const admin = 'Gwenllian Prys-Abercrombie';
  const first = [entry(12), entry(30)];
  expect(await save(coach, { homeScore: '1', awayScore: '1', statistics: first }, [])).toEqual([
    '1',
    '1',
    [12, 30],
  ]);
  // A phone without a connection recorded a goal that nobody else saw, and removed one that was recorded by mistake.
  const late = { homeScore: '0', awayScore: '1', statistics: [entry(30), entry(7)] };
  expect(await save(admin, late, first, 600_000)).toEqual(['1', '1', [7, 30]]);
  expect(await save(admin, { homeScore: '2', awayScore: '1' }, [])).toEqual(['2', '1', [7, 30]]);
  // If two people enter a score at nearly the same time, the later score wins. Whether the club played at home or away
  // is stored together with the score.
  const side = { homeFixture: event.homeFixture === 'Away' ? 'Home' : 'Away' } as const;
  const older = { ...side, homeScore: '1', awayScore: '1' };
  expect(await save(coach, older, [], 5000)).toEqual(['2', '1', [7, 30]]);
  expect(next('Under 12 Otters').homeFixture).toBe(event.homeFixture);
});

it('tells the coach and a player’s parents when a helper gives the player’s goal to her own son', async () => {
  const { ask, id, next, world } = setUp();
  const [helper, ownSon, parent, scorer] = [player, son, 'Grace Park', 'Imogen Park'];
  const { eventFixtureId, contactLabelIds } = next('Under 12 Otters');
  const member = world.membership('saltmarsh', id(helper))!;
  world.assignToTeam(member, contactLabelIds[0]!, 'Manager');
  const goalBy = (name: string): MatchStatistic => {
    return { event: { keyName: 'goal', title: 'Goal', icon: '' }, time: '', userAccountId: id(name) };
  };
  const save = (name: string, before: string[], after: string[]) => {
    const updateFields = { statistics: after.map(goalBy) };
    const change = { eventFixtureId, localId: 1, updateFields, statisticsBefore: before.map(goalBy) };
    return ask(name, 'saveEvent', { ...change, sendPrompts: false });
  };
  const countNews = async () => {
    const counts = [coach, parent, helper].map(async (reader) => {
      const { unviewedNotifications = [] } = await ask(reader, 'unviewedNotifications', {});
      const texts = unviewedNotifications.map(({ eventFixtures }) => eventFixtures?.[0]?.notificationText);
      const news = 'now name Sami Haddad instead of Imogen Park (changed by Noor Haddad)';
      return texts.filter((text) => text?.includes(news)).length;
    });
    return Promise.all(counts);
  };
  await save(coach, [], [scorer]);
  await save(helper, [scorer], [scorer, ownSon]);
  expect(await countNews()).toEqual([0, 0, 0]);
  await save(helper, [scorer, ownSon], [ownSon, ownSon]);
  expect(await countNews()).toEqual([1, 1, 0]);
});

it('keeps the right winner if a score arrives after someone corrected home and away', async () => {
  const { ask, next, change } = setUp();
  const { eventFixtureId } = next('Under 12 Otters');
  const before = { homeFixture: 'Home', homeScore: null, awayScore: null } as const;
  change({ eventFixtureId } as StoredEvent, before);
  const save = (name: string, updateFields: Partial<EventFixture>) =>
    ask(name, 'saveEvent', { eventFixtureId, localId: 1, updateFields, before, sendPrompts: false });
  await save('Gwenllian Prys-Abercrombie', { homeFixture: 'Away' });
  const { eventFixture } = await save(coach, { homeScore: '3', awayScore: '1' });
  expect(eventFixture).toMatchObject({ homeFixture: 'Away', homeScore: '1', awayScore: '3' });
});

it('keeps one side’s score that arrives late from a phone without a connection, beside the other side’s newer score', async () => {
  const { ask, next, change } = setUp();
  const { eventFixtureId } = next('Under 12 Otters');
  const before = { homeFixture: 'Home', homeScore: '0', awayScore: '0' } as const;
  change({ eventFixtureId } as StoredEvent, before);
  const save = async (name: string, updateFields: Partial<EventFixture>, waited = 0) => {
    const fields = { eventFixtureId, localId: 1, updateFields, before, sendPrompts: false };
    const { eventFixture } = await ask(name, 'saveEvent', fields, { waited });
    return [eventFixture.homeScore, eventFixture.awayScore];
  };
  expect(await save('Gwenllian Prys-Abercrombie', { homeScore: '2', awayScore: '0' })).toEqual(['2', '0']);
  expect(await save(coach, { homeScore: '1', awayScore: '1' }, 600_000)).toEqual(['2', '1']);
});

it('keeps people’s answers if an event was assigned to the wrong team for a moment', async () => {
  const { ask, id, next, world, team } = setUp();
  const match = next('Women’s 2nds');
  const { eventFixtureId, contactLabelIds } = match;
  const place = (name: string) => calendarOf(world, 'saltmarsh').inviteesOf(match).get(id(name));
  const administrator = 'Gwenllian Prys-Abercrombie';
  for (const name of [player, 'Wren Ito']) {
    await ask(name, 'respondToEvent', answer(match, id(name)));
  }
  const pick = { eventFixtureId, targetUserAccountId: id('Wren Ito'), notifyUser: false, position: '' };
  await ask(manager, 'selectForEvent', pick);
  const [before, picked] = [player, 'Wren Ito'].map(place);
  const give = (teams: number[], sendPrompts = false) =>
    ask(administrator, 'saveEvent', { eventFixtureId, localId: 1, contactLabelIds: teams, sendPrompts });
  await give([team('Men’s 1sts')]);
  expect([place(player), place('Wren Ito')?.roleInTeam]).toEqual([undefined, 'Guest']);
  await give(contactLabelIds, true);
  expect([player, 'Wren Ito'].map(place)).toEqual([{ ...before, lastViewedDate: -1 }, picked]);
});

it('invites a family again after telling them that the match is for another team', async () => {
  const { ask, id, next, world, team } = setUp();
  const { eventFixtureId, contactLabelIds } = next('Under 12 Otters');
  await ask(coach, 'dropFromEvent', { eventFixtureId, targetUserAccountId: id(son), notifyUser: false });
  await ask(player, 'respondToEvent', answer({ eventFixtureId }, id(son)));
  const save = (fields: Partial<Request<'saveEvent'>>) =>
    ask('Gwenllian Prys-Abercrombie', 'saveEvent', {
      eventFixtureId,
      localId: 1,
      sendPrompts: true,
      ...fields,
    });
  const { email } = world.personNamed(player);
  const lettersOf = () => world.outbox.letters.filter(({ to }) => to === email).map(({ text }) => text);
  for (const teams of [[team('Men’s 1sts')], contactLabelIds]) {
    await save({ contactLabelIds: teams });
  }
  const [gone, back] = lettersOf().slice(-2);
  expect(gone).toContain('you and Sami are no longer invited');
  expect(back).toMatch(/^Can Sami play [^]*whether your answer is still right/);
});

it('invites a guest to another team’s match without the role that they had while it was their own team’s match', async () => {
  const { ask, id, next, world, team } = setUp();
  const match = next('Under 12 Otters');
  const { eventFixtureId } = match;
  const who = { eventFixtureId, targetUserAccountId: id(son) };
  await ask(coach, 'dropFromEvent', { ...who, notifyUser: false });
  await ask(coach, 'draftForEvent', completeRequest('draftForEvent', who) as Request<'draftForEvent'>);
  await ask(coach, 'setEventUserType', { ...who, userType: 'playerManager' });
  const fields = { eventFixtureId, localId: 1, contactLabelIds: [team('Men’s 1sts')], sendPrompts: false };
  await ask('Gwenllian Prys-Abercrombie', 'saveEvent', fields);
  await ask(coach, 'addEventFixtureUser', { ...who, sendPrompts: false });
  const place = calendarOf(world, 'saltmarsh').inviteesOf(match).get(id(son));
  // The app uses this role to show that he is invited although he isn’t on the team.
  expect(place).toMatchObject({ draftSelection: -1, userType: null, roleInTeam: 'Guest' });
});

it('does not invite a team’s helpers to play', async () => {
  const { ask, team, world } = setUp();
  const helper = world.personNamed('Tomasz Quill');
  const member = world.membership('saltmarsh', helper.userAccountId)!;
  world.assignToTeam(member, team('Women’s 2nds'), 'Member');
  const startDate = Date.now() + 5 * DAY_MS;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await ask(manager, 'saveEvent', {
    eventFixtureId: -1,
    localId: 1,
    sendPrompts: true,
    updateFields: { eventType: 'Fixture', title: 'vs Oxley', startDate, matchTime: startDate },
    contactLabelIds: [team('Women’s 2nds')],
  });
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  const readers = world.outbox.letters.map(({ to }) => to);
  expect(readers).toContain(world.personNamed(player).email);
  expect(readers).not.toContain(helper.email);
});

it('asks a parent for their child’s answer as a first invitation, even if the parent has answered for themselves', async () => {
  const { ask, id, next, world } = setUp();
  const training = next('Under 12 Otters', 'Training');
  const places = calendarOf(world, 'saltmarsh').inviteesOf(training);
  for (const place of places.values()) {
    Object.assign(place, { responseType: 'Yes', selected: -1 });
  }
  places.get(id(son))!.responseType = null;
  const who = {
    eventFixtureId: training.eventFixtureId,
    targetUserAccountId: id(player),
    sendPrompts: false,
  };
  await ask(coach, 'addEventFixtureUser', who);
  await ask(player, 'respondToEvent', answer(training, id(player)));
  await ask(coach, 'saveEvent', { ...who, localId: 1, onlyNonResponders: true, sendPrompts: true });
  const { email } = world.personNamed(player);
  const letter = world.outbox.letters.filter(({ to }) => to === email).at(-1)?.text;
  expect(letter).toMatch(/^Can Sami come to /);
  expect(letter).not.toMatch(/is still right|answer again/);
});

it('restores the answer of a player who returns to an event, unless the place has been taken', async () => {
  const { ask, id, next, world, team, change } = setUp();
  const training = next('Under 12 Otters', 'Training');
  const { eventFixtureId, contactLabelIds } = training;
  const who = { eventFixtureId, targetUserAccountId: id(son) };
  const places = () => calendarOf(world, 'saltmarsh').inviteesOf(training);
  const said = () => places().get(id(son))?.responseType;
  for (const place of places().values()) {
    Object.assign(place, { responseType: null, selected: -1 });
  }
  change(training, { responseOptions: { spaces: 1 } });
  await ask(player, 'respondToEvent', answer(training, id(son)));
  const outAndIn = [
    async (meanwhile: () => unknown) => {
      await ask(coach, 'removeEventFixtureUser', who);
      await meanwhile();
      await ask(coach, 'addEventFixtureUser', { ...who, sendPrompts: false });
    },
    async (meanwhile: () => unknown) => {
      for (const teams of [[team('Men’s 1sts')], contactLabelIds]) {
        const fields = { eventFixtureId, localId: 1, contactLabelIds: teams, sendPrompts: false };
        await ask('Gwenllian Prys-Abercrombie', 'saveEvent', fields);
        if (teams !== contactLabelIds) {
          await meanwhile();
        }
      }
    },
  ];
  for (const goAndComeBack of outAndIn) {
    await goAndComeBack(() => undefined);
    expect(said()).toBe('Yes');
  }
  const other = [...places().values()].find(
    ({ player, userAccountId }) => player && userAccountId !== id(son),
  );
  await outAndIn[0]!(() => ask(coach, 'respondToEvent', answer(training, other!.userAccountId)));
  expect(said()).toBeNull();
});

it('restores the answers, but not the selection, of a player who returns to a team', async () => {
  const { ask, id, next, world, team } = setUp();
  const match = next('Under 12 Otters');
  const { eventFixtureId } = match;
  const teamId = team('Under 12 Otters');
  await ask(player, 'respondToEvent', answer(match, id(son)));
  await ask(coach, 'selectForEvent', {
    eventFixtureId,
    targetUserAccountId: id(son),
    notifyUser: false,
    position: '',
  });
  const { roles } = world.membership('saltmarsh', id(son))!;
  const { addressLabelId } = roles.find((role) => role.teamId === teamId)!;
  const { clubRoleId = 0 } = rolesOf(world, 'saltmarsh').find(({ isPlayer }) => isPlayer) ?? {};
  await ask(coach, 'unLabelUser', { addressLabelId, targetUserId: id(son), contactLabelId: 0 });
  const who = { targetUserId: id(son), contactLabelId: teamId, clubRoleId, sendNotifications: false };
  await ask('Gwenllian Prys-Abercrombie', 'labelUser', who);
  const place = calendarOf(world, 'saltmarsh').inviteesOf(match).get(id(son));
  expect(place).toMatchObject({ responseType: 'Yes', selected: -1, draftSelection: -1 });
});

it('keeps the changes of two managers who edit an event’s options and teams at the same moment', async () => {
  const { ask, next, world } = setUp();
  const { eventFixtureId, responseOptions, contactLabelIds } = next('Under 12 Otters');
  const [first, second] = world
    .teamsOf('saltmarsh')
    .map(({ teamId }) => teamId)
    .filter((id) => !contactLabelIds.includes(id));
  const before = { responseOptions, contactLabelIds };
  const save = (options: EventFixture['responseOptions'], added: number) =>
    ask('Gwenllian Prys-Abercrombie', 'saveEvent', {
      eventFixtureId,
      localId: 1,
      sendPrompts: false,
      before,
      updateFields: { responseOptions: { ...responseOptions, ...options } },
      contactLabelIds: [...contactLabelIds, added],
    });
  await save({ spaces: 14 }, first!);
  const { eventFixture } = await save({ limitManagers: true }, second!);
  expect(eventFixture.responseOptions).toMatchObject({ spaces: 14, limitManagers: true });
  expect(new Set(eventFixture.contactLabelIds)).toEqual(new Set([...contactLabelIds, first, second]));
});

it('exports an event without a time as a whole day, and a party as ending after midnight', async () => {
  const { ask, world, next, change } = setUp();
  const { eventFixtureId, startDate, contactLabelIds } = next('Women’s 2nds');
  const { url } = await ask(player, 'getTeamCalendar', { contactLabelId: contactLabelIds[0]! });
  const day = DateTime.fromMillis(startDate, { zone: 'Europe/London' }).startOf('day');
  const times = (fields: Partial<StoredEvent>) => {
    change({ eventFixtureId } as StoredEvent, fields);
    const rest = url.split('/').at(-1)!;
    const file = calendarPaths(world)['GET /brivel/calendars/']!({
      subpath: rest,
    } as PathRequest) as FileResponse;
    const entry = String(file.content)
      .split('END:VEVENT')
      .find((text) => text.includes(`UID:${eventFixtureId}@`))!;
    return entry.split('\r\n').filter((line) => /^(DT(START|END)|LOCATION)/.test(line));
  };
  const noPlace = { locationAddress: null, matchLocation: '' };
  expect(times({ startDate: day.toMillis(), matchTime: -1, ...noPlace })).toEqual([
    `DTSTART;VALUE=DATE:${day.toFormat('yyyyMMdd')}`,
  ]);
  const utc = (hour: number) => day.plus({ hours: hour }).toUTC().toFormat("yyyyMMdd'T'HHmmss'Z'");
  const party = { matchTime: day.plus({ hours: 20 }).toMillis(), endDate: day.plus({ hours: 1 }).toMillis() };
  expect(times(party)).toEqual([`DTSTART:${utc(20)}`, `DTEND:${utc(25)}`]);
  const clocksChange = (time: string) => DateTime.fromISO(time, { zone: 'Europe/London' }).toMillis();
  expect(
    times({ matchTime: clocksChange('2027-03-27T22:00'), endDate: clocksChange('2027-03-27T02:30') }),
  ).toEqual(['DTSTART:20270327T220000Z', 'DTEND:20270328T013000Z']);
  expect(times({ matchLocation: 'Pitch 2' })).toContain('LOCATION:Pitch 2');
});

it('lets only managers change an event or select its team, and only its creator if the event is restricted', async () => {
  const { ask, id, next, change } = setUp();
  const match = next('Women’s 2nds');
  const { eventFixtureId } = match;
  const fields = { eventFixtureId, localId: 1, sendPrompts: false, updateFields: { kit: 'Second kit' } };
  const pick = { eventFixtureId, targetUserAccountId: id(player), notifyUser: false, position: 'Forward' };
  for (const name of [player, coach]) {
    await expect(ask(name, 'saveEvent', fields)).rejects.toThrow('managers');
    await expect(ask(name, 'selectForEvent', pick)).rejects.toThrow('managers');
  }
  expect((await ask(manager, 'saveEvent', fields)).eventFixture.kit).toBe('Second kit');
  expect((await ask(manager, 'selectForEvent', pick)).eventUser.selected).toBeGreaterThan(0);
  // Managers can’t invite other managers’ teams or change fields that only the server sets.
  const theirs = { ...fields, contactLabelIds: next('Men’s 1sts').contactLabelIds };
  await expect(ask(manager, 'saveEvent', theirs)).rejects.toThrow('managers');
  const stolen = { ...fields, updateFields: { creatorId: id(player), deletedDate: 1 } };
  expect((await ask(manager, 'saveEvent', stolen)).eventFixture).toMatchObject({ deletedDate: -1 });

  change(match, { creatorId: -1 });
  await expect(ask(manager, 'deleteEvent', { eventFixtureId })).rejects.toThrow(
    'Only the person who created',
  );
  change(match, { creatorId: -1, responseOptions: { limitManagers: true } });
  await expect(ask(manager, 'saveEvent', fields)).rejects.toThrow('managers');
});

it('tells invited people about changes, and reminds only those who have not answered', async () => {
  const { ask, change, id, next, world } = setUp();
  const { eventFixtureId, matchTime } = next('Women’s 2nds', 'Training');
  await ask(manager, 'respondToEvent', answer({ eventFixtureId }, id(player)));
  const mails = async (fields: Partial<Request<'saveEvent'>>) => {
    const before = world.outbox.letters.length;
    await ask(manager, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true, ...fields });
    const sent = world.outbox.letters.slice(before);
    return {
      text: sent.at(-1)?.text,
      toPlayer: sent.some(({ to }) => to === world.accounts.get(id(player))?.email),
      sent,
    };
  };
  const own = await mails({ updateFields: { notificationText: 'Bring a torch' } });
  expect(own.sent.map(({ text }) => text)).toContainEqual(
    expect.stringMatching(/^Can you come to Training\?[^]*Bring a torch$/),
  );
  // Noor has already answered, so she is only told about the change.
  const toPlayer = own.sent.filter(({ to }) => to === world.accounts.get(id(player))?.email);
  expect(toPlayer.map(({ text }) => text)).toEqual([
    expect.stringMatching(/^Training has changed[^]*Bring a torch$/),
  ]);
  const moved = await mails({ updateFields: { matchTime: matchTime + 1_800_000 } });
  expect(moved).toMatchObject({ text: expect.stringContaining('has changed') as string, toPlayer: true });
  const reminder = await mails({ onlyNonResponders: true });
  expect(reminder).toMatchObject({
    text: expect.stringContaining('Can you come') as string,
    toPlayer: false,
  });

  // Players haven’t heard of a draft. When it is published, they are invited, even if its time has changed, too.
  const match = next('Women’s 2nds');
  const later = match.matchTime + 14 * DAY_MS;
  change(match, { startDate: later, matchTime: later, publishOptions: { draftEvent: true } });
  const published = await mails({
    eventFixtureId: match.eventFixtureId,
    updateFields: { matchTime: later + 1_800_000, publishOptions: { draftEvent: false } },
  });
  expect(published.text).toMatch(/^Can you play vs /);
});

it('sends a parent only one e-mail, whether or not each child has answered', async () => {
  const { ask, id, next, world } = setUp();
  const training = next('Under 12 Otters', 'Training');
  const { eventFixtureId } = training;
  const places = calendarOf(world, 'saltmarsh').inviteesOf(training);
  const told = async (responseType: 'Yes' | null) => {
    places.set(id(son), { ...places.get(id(son))!, responseType });
    const before = world.outbox.letters.length;
    const updateFields = { notificationText: 'Bring a torch' };
    await ask(coach, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true, updateFields });
    const { email } = world.accounts.get(id(player))!;
    return world.outbox.letters.slice(before).flatMap(({ to, text }) => (to === email ? text : []));
  };
  expect(await told(null)).toEqual([expect.stringMatching(/^Can Sami come to Training/)]);
  expect(await told('Yes')).toEqual([expect.stringMatching(/^Training has changed/)]);

  const sister = [...places.keys()].find(
    (one) => one !== id(son) && places.get(one)?.roleInTeam === 'Player',
  )!;
  world.membership('saltmarsh', sister)!.namedGuardianIds = [id(player)];
  places.set(sister, { ...places.get(sister)!, responseType: null });
  expect(await told('Yes')).toEqual([
    expect.stringMatching(/^Can [^S]\S+ come to Training[^]*Bring a torch$/),
  ]);
});

it('lists the rescheduled matches in one e-mail', async () => {
  const { ask, id, team, next, world } = setUp();
  const first = next('Women’s 2nds');
  const { email } = world.accounts.get(id(player))!;
  const save = (eventFixtureId: number, fields: object, more: object) =>
    ask(manager, 'saveEvent', {
      eventFixtureId,
      localId: 1,
      updateFields: fields,
      sendPrompts: true,
      ...more,
    });
  const made = {
    title: 'vs Tolver',
    eventType: 'Fixture',
    startDate: first.startDate,
    matchTime: first.matchTime,
  };
  const contactLabelIds = [team('Women’s 2nds')];
  const { eventFixture: second } = await save(-1, made, { contactLabelIds, sendPrompts: false });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const matchTime = first.matchTime + HOUR_MS;
    await save(first.eventFixtureId, { matchTime }, { publishICal: false });
    await save(second.eventFixtureId, { matchTime }, { publishICal: true });
    vi.advanceTimersByTime(10_000);
    await save(second.eventFixtureId, { matchTime: matchTime + 1 }, {});
  } finally {
    vi.useRealTimers();
  }
  const letters = world.outbox.letters.filter(({ to }) => to === email);
  expect(letters.map(({ subject }) => subject)).toEqual(['Changes in the calendar', 'vs Tolver']);
  const times = [first.matchTime, first.matchTime + HOUR_MS].map((time) =>
    DateTime.fromMillis(time, { zone: 'Europe/London' }).toFormat('HH:mm'),
  );
  expect(letters[0]?.text).toMatch(/^These events have changed[^]*vs Tolver: /);
  expect(letters[0]?.text).toMatch(new RegExp(`vs Tolver: .*, ${times[1]} \\(previously ${times[0]}\\)`));
  expect(await notedBy(ask, 'edited')).toEqual([
    [first.eventFixtureId, second.eventFixtureId],
    [second.eventFixtureId],
  ]);
});

it('tells people that a match is abandoned while it is played, but not that an old one is cancelled', async () => {
  const { world, ask, next, change } = setUp();
  const match = next('Women’s 2nds');
  const lettersAfterCancelling = async (endDate: number) => {
    const matchTime = Date.now() - 2 * HOUR_MS;
    change(match, { startDate: matchTime, matchTime, endDate, cancelledDate: -1 });
    const before = world.outbox.letters.length;
    await ask(manager, 'cancelEventFixture', match);
    return world.outbox.letters.length - before;
  };
  expect(await lettersAfterCancelling(Date.now() + HOUR_MS)).toBeGreaterThan(5);
  expect(await lettersAfterCancelling(Date.now() - HOUR_MS)).toBe(0);
});

it('reports only once that a match is cancelled or reinstated, even if two managers do so', async () => {
  const { world, ask, id, next } = setUp();
  const { eventFixtureId } = next('Women’s 2nds');
  const sent = async (method: 'cancelEventFixture' | 'reinstateEventFixture') => {
    const before = world.outbox.letters.length;
    for (const who of [manager, 'Gwenllian Prys-Abercrombie']) {
      await ask(who, method, { eventFixtureId });
    }
    return world.outbox.letters.slice(before).map(({ to }) => to);
  };
  for (const method of ['cancelEventFixture', 'reinstateEventFixture', 'cancelEventFixture'] as const) {
    const told = await sent(method);
    expect(told.length).toBeGreaterThan(5);
    expect(new Set(told).size).toBe(told.length);
  }

  // Nobody is invited to a cancelled match any more.
  const before = world.outbox.letters.length;
  await ask(manager, 'selectForEvent', {
    ...answer({ eventFixtureId }, id(player)),
    notifyUser: true,
    position: '',
  });
  await ask(manager, 'teamConfirmed', { eventFixtureId });
  await ask(manager, 'addEventFixtureUser', { ...answer({ eventFixtureId }, id(coach)), sendPrompts: true });
  expect(world.outbox.letters).toHaveLength(before);
  const updateFields = { notificationText: 'The pitch is flooded' };
  await ask(manager, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true, updateFields });
  expect(world.outbox.letters.at(-1)?.text).toMatch(/has changed[^]*Cancelled: [^]*flooded/);
});

it('names the new place in the notification if an event has moved there', async () => {
  const { ask, next } = setUp();
  const { eventFixtureId, locationAddress } = next('Women’s 2nds');
  const venue = { ...locationAddress!, venueName: 'Harbour Field' };
  const updateFields = { locationAddress: venue, matchLocation: '', notificationText: 'It’s flooded.' };
  await ask(manager, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true, updateFields });
  const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
  const texts = unviewedNotifications.map(({ eventFixtures }) => eventFixtures?.[0]?.notificationText);
  expect(texts).toContainEqual(
    expect.stringMatching(/has changed\. It’s now at Harbour Field\. It’s flooded\.$/),
  );
});

it('names a new kit, and mentions new notes', async () => {
  const { ask, id, next, world } = setUp();
  const training = next('Women’s 2nds', 'Training');
  const { eventFixtureId } = training;
  await ask(player, 'respondToEvent', answer(training, id(player)));
  const save = (updateFields: Partial<EventFixture>) =>
    ask(manager, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true, updateFields });
  await save({ kit: 'White shirts', notes: 'Bring water.' });
  const news = 'New kit: White shirts.';
  expect(world.outbox.letters.at(-1)?.text).toContain(`${news}\nYou can read the new notes`);
  const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
  const texts = unviewedNotifications.map(({ eventFixtures }) => eventFixtures?.[0]?.notificationText);
  expect(texts).toContainEqual(expect.stringContaining(`has changed. ${news} You can read`));

  await save({ matchLocation: 'Pitch 9' });
  expect(world.outbox.letters.at(-1)?.text).not.toMatch(/New kit|new notes/);
});

it('names a new meeting time and a new end, but not if the event only moves to another day', async () => {
  const { ask, next, world } = setUp();
  const { eventFixtureId, startDate, matchTime } = next('Women’s 2nds', 'Training');
  const newsAbout = async (updateFields: Partial<EventFixture>) => {
    await ask(manager, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true, updateFields });
    return world.outbox.letters.at(-1)?.text;
  };
  const times = { meetTime: matchTime - HOUR_MS / 4, endDate: matchTime + HOUR_MS };
  const format = (time: number) => DateTime.fromMillis(time, { zone: 'Europe/London' }).toFormat('HH:mm');
  const [meetingTime, end] = [times.meetTime, times.endDate].map(format);
  expect(await newsAbout(times)).toContain(`New meeting time: ${meetingTime}.\nIt now ends at ${end}.`);

  const nextDay = {
    startDate: startDate + DAY_MS,
    matchTime: matchTime + DAY_MS,
    meetTime: times.meetTime + DAY_MS,
    endDate: times.endDate + DAY_MS,
  };
  expect(await newsAbout(nextDay)).not.toMatch(/New meeting time|now ends/);
});

it('gives the new and the previous time in the notification if an event has moved', async () => {
  const { ask, next } = setUp();
  const { eventFixtureId, startDate, matchTime } = next('Women’s 2nds', 'Training');
  const format = (time: number, pattern: string) =>
    DateTime.fromMillis(time, { zone: 'Europe/London', locale: 'en-GB' }).toFormat(pattern);
  const textAfterMove = async (days: number) => {
    const move = HOUR_MS / 2 + days * DAY_MS;
    const updateFields = {
      startDate: startDate + days * DAY_MS,
      matchTime: matchTime + move,
      notificationText: 'Bring a torch',
    };
    await ask(manager, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true, updateFields });
    const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
    const texts = unviewedNotifications.map(({ eventFixtures }) => eventFixtures?.[0]?.notificationText);
    return texts.find((text) => text?.includes(format(matchTime + move, 'cccc d LLLL, HH:mm')));
  };
  expect(await textAfterMove(0)).toContain(`, previously ${format(matchTime, 'HH:mm')}) has changed.`);
  const previousTime = format(matchTime + HOUR_MS / 2, 'cccc d LLLL, HH:mm');
  expect(await textAfterMove(1)).toContain(`, previously ${previousTime}) has changed.`);
});

it('sends no e-mails to members who switched off invitations or a team’s notifications', async () => {
  const { ask, id, next, team, world } = setUp();
  const training = next('Women’s 2nds', 'Training');
  const { eventFixtureId } = training;
  const places = calendarOf(world, 'saltmarsh').inviteesOf(training);
  places.set(id(player), { ...places.get(id(player))!, responseType: null });
  const told = async (fields: Partial<Request<'saveEvent'>>) => {
    const before = world.outbox.letters.length;
    await ask('Gwenllian Prys-Abercrombie', 'saveEvent', {
      eventFixtureId,
      localId: 1,
      sendPrompts: true,
      ...fields,
    });
    const sent = new Set(world.outbox.letters.slice(before).map(({ to }) => to));
    return [player, manager].map((name) => sent.has(world.accounts.get(id(name))!.email));
  };
  const { addressId } = world.membership('saltmarsh', id(player))!;
  const stops = { stopBrivelMailTimestamp: -1, stopBrivelNewMessageTimestamp: -1 };
  const own = { ...stops, id: addressId, stopBrivelSummaryEmailTimestamp: -1, stopEventPrompts: Date.now() };
  const asked = {
    stopBrivelMarketing: false,
    stopBrivelNotification: false,
    singleClub: true,
    returnData: false,
  } as const;
  const addresses = { [addressId]: own };
  await ask(player, 'updateSubscribe', { ...asked, addresses, targetUserAccountId: id(player) });
  expect(await told({ updateFields: { notificationText: 'Bring a torch' } })).toEqual([false, true]);
  const change = {
    contactLabelId: team('Women’s 2nds'),
    type: 'EVENT_NOTIFICATIONS',
    disable: true,
  } as const;
  const silenced = { ...change, targetUserAccountId: id(manager) };
  await ask(manager, 'updateTeamNotifications', silenced);
  // This change was made much earlier, on a phone without a connection.
  await ask(manager, 'updateTeamNotifications', { ...silenced, disable: false }, { waited: 600_000 });
  expect(await told({ updateFields: { matchTime: Date.now() + HOUR_MS } })).toEqual([true, false]);
});

it('lets a section’s manager switch off the notifications of its teams, except for teams that the manager is on', async () => {
  const { ask, id, next, team, world } = setUp();
  const head = 'Benedict Diallo';
  world.assignToTeam(world.membership('saltmarsh', id(head))!, team('Seniors'), 'Manager');
  await ask(head, 'updateTeamNotifications', {
    targetUserAccountId: id(head),
    contactLabelId: team('Seniors'),
    type: 'EVENT_NOTIFICATIONS',
    disable: true,
  });
  const sender = { world, club: 'saltmarsh', userId: 0 };
  const isOff = (name: string) =>
    hasTurnedOffNotifications(sender, next(name), {
      id: id(head),
      dependantIds: [] as number[],
    } as Recipient);
  expect(['Women’s 2nds', 'Men’s 2nds', 'Under 12 Otters'].map(isOff)).toEqual([true, false, false]);
});

it('reminds people without an answer in the morning, and tells managers who is missing', async () => {
  const { ask, id, next, change, world } = setUp();
  const match = next('Women’s 2nds');
  const places = calendarOf(world, 'saltmarsh').inviteesOf(match);
  for (const place of places.values()) {
    place.responseType = 'Yes';
  }
  places.get(id(player))!.responseType = null;
  const now = Date.now();
  vi.useFakeTimers({ now, toFake: ['Date'] });
  const heard = async (name: string) => {
    const { unviewedNotifications = [] } = await ask(name, 'unviewedNotifications', {});
    return unviewedNotifications
      .filter(({ createdMillis }) => Number(createdMillis) >= now)
      .map(({ interactionType }) => interactionType.name);
  };
  try {
    const zone = world.clubs.get('saltmarsh')?.timezone;
    const day = DateTime.fromMillis(match.startDate, { zone }).startOf('day');
    const midnight = day.minus({ days: 1 }).toMillis();
    change(match, { firstPrompt: -1, finalPrompt: midnight });
    const clock = clockOf(world);
    clock.advanceTo(midnight + HOUR_MS);
    expect(world.outbox.letters).toEqual([]);
    clock.advanceTo(midnight + 12 * HOUR_MS);
    expect(world.outbox.letters.map(({ to }) => to)).toEqual([world.accounts.get(id(player))?.email]);
    expect(world.outbox.letters[0]?.text).toMatch(/^Can you play vs .+ Please answer now\./);
    expect(await heard(player)).toContain('finalPrompt');
    expect(await heard(manager)).toContain('finalPromptManager');
    const late = { startDate: day.toMillis(), matchTime: day.set({ hour: 21, minute: 30 }).toMillis() };
    change(next('Under 12 Otters'), { ...late, homeScore: '', awayScore: '' });
    clock.advanceTo(day.plus({ days: 1, hours: 2 }).toMillis());
    expect(await heard(manager)).toContain('resultPrompt');
    // Nobody is asked for the result of a late match during the night.
    const asked = async () => (await heard(coach)).filter((name) => name === 'resultPrompt').length;
    const before = await asked();
    clock.advanceTo(day.plus({ days: 1, hours: 10 }).toMillis());
    expect(await asked()).toBe(before + 1);
    expect(world.outbox.letters).toHaveLength(1);
  } finally {
    vi.useRealTimers();
  }
});

it('does not remind a parent whose child has answered or is already in the team', async () => {
  const { id, next, change, world, ask } = setUp();
  const match = next('Under 12 Otters');
  const places = calendarOf(world, 'saltmarsh').inviteesOf(match);
  for (const place of places.values()) {
    const isPicked = place.roleInTeam !== 'Guardian' && place.userAccountId !== id(son);
    Object.assign(place, { responseType: null, selected: isPicked ? Date.now() : -1 });
  }
  const remind = async () => {
    const before = world.outbox.letters.length;
    const wish = { eventFixtureId: match.eventFixtureId, localId: 1, sendPrompts: true };
    await ask(coach, 'saveEvent', { ...wish, onlyNonResponders: true });
    return world.outbox.letters.slice(before);
  };
  const toMother = (await remind()).find(({ to }) => to === world.accounts.get(id(player))?.email);
  expect(toMother?.text).toMatch(/^Can Sami play/);
  expect(toMother?.text).not.toContain('tell a manager');
  const { responseOptions } = match;
  const availabilityDeadline = match.startDate - Date.now() + HOUR_MS;
  change(match, { responseOptions: { ...responseOptions, availabilityDeadline } });
  expect((await remind())[0]?.text).toContain('tell a manager');
  change(match, { responseOptions });

  places.set(id(son), { ...places.get(id(son))!, responseType: 'No' });
  expect(await remind()).toEqual([]);
  const finalPrompt = Date.now() + DAY_MS;
  change(match, { firstPrompt: -1, finalPrompt });
  clockOf(world).advanceTo(finalPrompt + DAY_MS);
  const { unviewedNotifications = [] } = await ask(coach, 'unviewedNotifications', {});
  const names = unviewedNotifications.map(({ interactionType }) => interactionType.name);
  expect(names).not.toContain('finalPromptManager');
});

it('marks an invitation as read once it is answered in the calendar, for parents after the last child’s answer', async () => {
  const { ask, id, next, world, change } = setUp();
  const match = next('Under 12 Otters');
  const { eventFixtureId } = match;
  const places = calendarOf(world, 'saltmarsh').inviteesOf(match);
  for (const place of places.values()) {
    Object.assign(place, { responseType: null, selected: -1 });
  }
  const isNew = async (name: string, question: string) => {
    const { unviewedNotifications = [] } = await ask(name, 'unviewedNotifications', {});
    return unviewedNotifications.some(
      ({ interactionType, eventFixtures }) =>
        interactionType.name === question && eventFixtures?.[0]?.eventFixtureId === eventFixtureId,
    );
  };
  await ask(coach, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true });
  expect(await isNew(player, 'firstPrompt')).toBe(true);
  await ask(player, 'respondToEvent', answer(match, id(son)));
  expect(await isNew(player, 'firstPrompt')).toBe(false);

  change(match, { startDate: Date.now() + HOUR_MS, matchTime: Date.now() + HOUR_MS });
  change(match, { homeScore: '', awayScore: '' });
  clockOf(world).advanceTo(Date.now() + 2 * DAY_MS);
  expect(await isNew(coach, 'resultPrompt')).toBe(true);
  const result = { updateFields: { homeScore: '2', awayScore: '1' }, sendPrompts: false };
  await ask('Gwenllian Prys-Abercrombie', 'saveEvent', { eventFixtureId, localId: 2, ...result });
  expect(await isNew(coach, 'resultPrompt')).toBe(false);
});

it('tells managers only about the kinds of answers that they chose', async () => {
  const { ask, id, next, change } = setUp();
  const training = next('Women’s 2nds', 'Training');
  const hears = async (responseType: 'Yes' | 'No') => {
    await ask(player, 'respondToEvent', { ...answer(training, id(player)), responseType: null });
    await ask(player, 'respondToEvent', { ...answer(training, id(player)), responseType });
    const { unviewedNotifications = [] } = await ask(manager, 'unviewedNotifications', {});
    return unviewedNotifications.some(
      ({ interactionType, eventFixtures }) =>
        interactionType.name === 'responded' &&
        eventFixtures?.[0]?.eventFixtureId === training.eventFixtureId,
    );
  };
  const said = (push: boolean) => ({ visible: push, push });
  change(training, { responseOptions: { Yes: said(false), No: said(true) } });
  expect(await hears('Yes')).toBe(false);
  expect(await hears('No')).toBe(true);
});

it('tells a team’s manager that a player can’t come, even if that player is an administrator', async () => {
  const { ask, id, next, world } = setUp();
  const match = next('Women’s 2nds');
  world.membership('saltmarsh', id(player))!.isAdministrator = true;
  const hearsOf = async (name: string) => {
    await ask(player, 'respondToEvent', { ...answer(match, id(name)), responseType: 'No' });
    const { unviewedNotifications = [] } = await ask(manager, 'unviewedNotifications', {});
    return unviewedNotifications.some(
      ({ interactionType, eventFixtures }) =>
        interactionType.name === 'responded' && eventFixtures?.[0]?.eventFixtureId === match.eventFixtureId,
    );
  };
  // Answers that an administrator enters for others are no news.
  expect(await hearsOf('Wren Ito')).toBe(false);
  expect(await hearsOf(player)).toBe(true);
});

it('tells a parent when the other one changes their child’s answer, and nobody else', async () => {
  const { ask, id, next, change } = setUp();
  const [mother, father, child] = ['Leonie Quigley', 'Rhys Quigley', 'Bilal Quigley'];
  const match = next('Under 12 Otters');
  change(match, { title: 'vs Oxley' });
  const newsAfter = async (name: string, responseType: 'Yes' | 'No' | null) => {
    await ask(name, 'respondToEvent', { ...answer(match, id(child)), responseType });
    const textsOf = async (reader: string) => {
      const { unviewedNotifications = [] } = await ask(reader, 'unviewedNotifications', {});
      const texts = unviewedNotifications.map(({ eventFixtures }) => eventFixtures?.[0]?.notificationText);
      return texts.filter((text) => text?.includes('Bilal'));
    };
    return { mother: await textsOf(mother), father: await textsOf(father), others: await textsOf(player) };
  };
  await ask(mother, 'respondToEvent', { ...answer(match, id(child)), responseType: null });
  const before = await newsAfter(mother, 'No');
  const after = await newsAfter(father, 'Yes');
  const added = after.mother.filter((text) => !before.mother.includes(text));
  expect(added).toEqual([
    expect.stringMatching(
      /^The match vs Oxley .*: Bilal’s answer is now “Yes” \(entered by Rhys Quigley\)\.$/,
    ),
  ]);
  expect(after.father).toEqual(before.father);
  expect(after.others).toEqual([]);
});

it('tells adults when a former partner changes their answer', async () => {
  const { world, ask, id, next } = setUp();
  const match = next('Women’s 2nds');
  world.membership('saltmarsh', id(player))!.namedGuardianIds.push(id('Bo Li'));
  await ask(player, 'respondToEvent', answer(match, id(player)));
  await ask('Bo Li', 'respondToEvent', { ...answer(match, id(player)), responseType: 'No' });
  const textsOf = async (reader: string) => {
    const { unviewedNotifications = [] } = await ask(reader, 'unviewedNotifications', {});
    return unviewedNotifications.map(({ eventFixtures }) => eventFixtures?.[0]?.notificationText);
  };
  const news = expect.stringContaining('your answer is now “No” (entered by Bo Li)');
  expect(await textsOf(player)).toContainEqual(news);
  expect(await textsOf('Bo Li')).not.toContainEqual(news);
});

it.each([
  ['before', 2],
  ['after', -30],
])('tells parents when a coach changes their child’s answer %s the event', async (_time, days) => {
  const { ask, id, next, change } = setUp();
  const match = next('Under 12 Otters');
  await ask(player, 'respondToEvent', { ...answer(match, id(son)), responseType: 'No' });
  const startDate = Date.now() + days * DAY_MS;
  change(match, { startDate, endDate: startDate + HOUR_MS });
  await ask(coach, 'respondToEvent', answer(match, id(son)));
  const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
  const texts = unviewedNotifications.map(({ eventFixtures }) => eventFixtures?.[0]?.notificationText);
  expect(texts).toContainEqual(expect.stringContaining('Sami’s answer is now “Yes” (entered by Oluwaseun'));
});

it.each([
  ['refereeManager', ['you are down as referee.']],
  ['captain', []],
])(
  'tells somebody whom a coach makes the referee of an event, but not its captain: %s',
  async (userType, expectedNews) => {
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const { ask, id, next } = setUp();
    const training = next('Under 12 Otters', 'Training');
    const giveRole = (role: string) =>
      ask(coach, 'setEventUserType', { ...answer(training, id(player)), userType: role, player: false });
    await giveRole('physio');
    await giveRole(userType);
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
    const texts = unviewedNotifications.flatMap(
      ({ eventFixtures }) => eventFixtures?.[0]?.notificationText ?? [],
    );
    const dutyTexts = texts.filter((text) => text.includes('down as'));
    expect(dutyTexts).toEqual(expectedNews.map((news) => expect.stringContaining(news)));
  },
);

it('tells an event’s manager that somebody has taken this task away, or has removed them from the event', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { world, ask, id, next } = setUp();
  const training = next('Under 12 Otters', 'Training');
  const target = answer(training, id(player));
  const giveRole = async (userType: string) => {
    await ask(coach, 'setEventUserType', { ...target, userType, player: false });
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
  };
  await giveRole('manager');
  await giveRole('player');
  const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
  const texts = unviewedNotifications.map(({ eventFixtures }) => eventFixtures?.[0]?.notificationText);
  expect(texts).toContainEqual(expect.stringContaining('you are no longer down as manager.'));

  await giveRole('manager');
  await ask(coach, 'removeEventFixtureUser', target);
  expect(world.outbox.letters.at(-1)?.text).toContain('you are no longer invited');
});

it.each([
  ['Yes', ['Sami is no longer invited']],
  [null, ['Sami is no longer invited']],
  ['No', []],
] as const)(
  'tells a family that a coach has removed their child from an event, unless the answer was “No”: %s',
  async (responseType, expectedNews) => {
    const { world, ask, id, next } = setUp();
    const training = next('Under 12 Otters', 'Training');
    await ask(coach, 'dropFromEvent', { ...answer(training, id(son)), notifyUser: false });
    await ask(player, 'respondToEvent', { ...answer(training, id(son)), responseType });
    const sentCount = world.outbox.letters.length;
    await ask(coach, 'removeEventFixtureUser', answer(training, id(son)));
    const { email } = world.personNamed(player);
    const letters = world.outbox.letters.slice(sentCount).filter(({ to }) => to === email);
    expect(letters.map(({ text }) => text)).toEqual(
      expectedNews.map((news) => expect.stringContaining(news)),
    );
  },
);

it('tells a match’s creator about answers only while the team has no manager', async () => {
  const { ask, id, next, change, world, team } = setUp();
  const administrator = 'Gwenllian Prys-Abercrombie';
  const match = next('Women’s 2nds');
  change(match, { creatorId: id(administrator) });
  const hears = async () => {
    await ask(player, 'respondToEvent', { ...answer(match, id(player)), responseType: null });
    await ask(player, 'respondToEvent', answer(match, id(player)));
    const { unviewedNotifications = [] } = await ask(administrator, 'unviewedNotifications', {});
    return unviewedNotifications.some(({ interactionType }) => interactionType.name === 'responded');
  };
  expect(await hears()).toBe(false);
  for (const { roles } of world.members('saltmarsh')) {
    for (const role of roles) {
      if (role.teamId === team('Women’s 2nds')) {
        role.isManager = false;
      }
    }
  }
  expect(await hears()).toBe(true);
});

it.each([
  ['nobody who leads its team uses the app', false],
  ['it is kept from those who lead its team', true],
])('tells the creator of a match who can’t come if %s', async (_, limitManagers) => {
  const { ask, id, next, change, world, team } = setUp();
  const administrator = 'Gwenllian Prys-Abercrombie';
  const match = next('Women’s 2nds');
  change(match, { creatorId: id(administrator), responseOptions: { limitManagers } });
  const leaders = world
    .members('saltmarsh')
    .filter((one) => world.isManagerOfTeam(one, team('Women’s 2nds')));
  if (!limitManagers) {
    for (const one of leaders) {
      world.accounts.get(one.userAccountId)!.lastActive = -1;
    }
  }
  await ask(player, 'respondToEvent', { ...answer(match, id(player)), responseType: 'No' });
  const hears = async (name: string) => {
    const { unviewedNotifications = [] } = await ask(name, 'unviewedNotifications', {});
    return unviewedNotifications.some(
      ({ interactionType, eventFixtures }) =>
        interactionType.name === 'responded' && eventFixtures?.[0]?.eventFixtureId === match.eventFixtureId,
    );
  };
  expect(await hears(administrator)).toBe(true);
  expect(await hears(manager)).toBe(false);
});

it('combines the latest answers to an event into one notification until a manager reads it', async () => {
  const { ask, id, next, change, world } = setUp();
  const match = next('Women’s 2nds');
  const news = async () => {
    const { unviewedNotifications = [] } = await ask(manager, 'unviewedNotifications', {});
    return unviewedNotifications.filter(
      ({ interactionType, eventFixtures }) =>
        interactionType.name === 'responded' && eventFixtures?.[0]?.eventFixtureId === match.eventFixtureId,
    );
  };
  await ask(player, 'respondToEvent', answer(match, id(player)));
  const [before] = await news();
  for (const responseType of ['No', 'Yes', 'No'] as const) {
    for (const name of [player, 'Wren Ito']) {
      await ask(name, 'respondToEvent', { ...answer(match, id(name)), responseType });
    }
  }
  const [line, ...more] = await news();
  expect(more).toEqual([]);
  const ids = line?.interactionUsers.map((one) => 'userAccount' in one && one.userAccount.userAccountId);
  expect(ids?.slice(0, 2)).toEqual([id('Wren Ito'), id(player)]);
  expect(new Set(ids).size).toBe(ids?.length);
  expect(line?.interactionNotificationId).toBe(before?.interactionNotificationId);

  // After the match has moved to another day, the same answer counts as new.
  const calendar = calendarOf(world, 'saltmarsh');
  for (const place of calendar.inviteesOf(match).values()) {
    place.respondedDate = Date.now() - 1000;
  }
  calendar.rememberPreviousStart(match);
  change(match, { startDate: match.startDate + DAY_MS });
  await ask(player, 'respondToEvent', { ...answer(match, id(player)), responseType: 'No' });
  const [latest] = (await news())[0]?.interactionUsers ?? [];
  expect(latest && 'userAccount' in latest && latest.userAccount.userAccountId).toBe(id(player));
});

it('does not remind anyone about a full event, since it accepts no more answers', async () => {
  const reminded = (spaces: number) => {
    const { id, next, change, world } = setUp();
    const training = next('Under 12 Otters', 'Training');
    const places = calendarOf(world, 'saltmarsh').inviteesOf(training);
    for (const [key, place] of places) {
      places.set(key, { ...place, responseType: key === id(coach) ? 'Yes' : null });
    }
    const finalPrompt = Date.now() + DAY_MS;
    change(training, { firstPrompt: -1, finalPrompt, responseOptions: { spaces } });
    const before = world.outbox.letters.length;
    clockOf(world).advanceTo(finalPrompt + DAY_MS);
    const letters = world.outbox.letters.slice(before);
    return letters.some(({ to }) => to === world.accounts.get(id(player))?.email);
  };
  expect([reminded(2), reminded(1)]).toEqual([true, false]);

  // People who had a place before the event was rescheduled still have to confirm it for the new day.
  const { id, next, change, world } = setUp();
  const training = next('Under 12 Otters', 'Training');
  const calendar = calendarOf(world, 'saltmarsh');
  for (const [key, place] of calendar.inviteesOf(training)) {
    const isComing = key === id(son);
    const answer = { responseType: isComing ? ('Yes' as const) : null, respondedDate: Date.now() - 1000 };
    calendar.inviteesOf(training).set(key, { ...place, ...answer });
  }
  calendar.rememberPreviousStart(training);
  const finalPrompt = Date.now() + DAY_MS;
  const startDate = training.startDate + DAY_MS;
  change(training, { firstPrompt: -1, finalPrompt, startDate, responseOptions: { spaces: 1 } });
  const before = world.outbox.letters.length;
  clockOf(world).advanceTo(finalPrompt + DAY_MS);
  const readers = world.outbox.letters.slice(before).map(({ to }) => to);
  expect(readers).toContain(world.accounts.get(id(player))?.email);
  expect(readers).not.toContain(world.accounts.get(id('Wren Ito'))?.email);

  const remindedOfBall = (left: number) => {
    const { id, change, world } = setUp();
    const at = { world, club: 'saltmarsh' };
    const ball = [...eventsOf(world)('saltmarsh').values()].find(({ title }) => title === 'Winter ball')!;
    const emeka = calendarOf(world, 'saltmarsh').inviteesOf(ball).get(id('Emeka Williams'))!;
    Object.assign(emeka, { responseType: null });
    const finalPrompt = Date.now() + DAY_MS;
    const spacesAvailable = countPlacesTakenAt(ball.eventFixtureId, at) + left;
    change(ball, { firstPrompt: -1, finalPrompt, spacesAvailable });
    clockOf(world).advanceTo(finalPrompt + DAY_MS);
    const { email } = world.accounts.get(id('Emeka Williams'))!;
    return world.outbox.letters.some(({ to, subject }) => to === email && subject.includes(ball.title));
  };
  expect([remindedOfBall(1), remindedOfBall(0)]).toEqual([true, false]);
});

it('reminds the players of a team that no longer has a coach', () => {
  const { id, next, change, world } = setUp();
  const training = next('Under 12 Otters', 'Training');
  const places = calendarOf(world, 'saltmarsh').inviteesOf(training);
  places.set(id(son), { ...places.get(id(son))!, responseType: null });
  for (const member of world.members('saltmarsh')) {
    member.roles = member.roles.map((role) => ({ ...role, isManager: false }));
  }
  const finalPrompt = Date.now() + DAY_MS;
  change(training, { creatorId: 0, firstPrompt: -1, finalPrompt, responseOptions: {} });
  clockOf(world).advanceTo(finalPrompt + DAY_MS);
  const { email } = world.accounts.get(id(player))!;
  expect(world.outbox.letters.filter(({ to }) => to === email)).toHaveLength(1);
});

it('reminds people while they can still answer, and afterwards only their managers', async () => {
  const reminded = async (daysBefore: number) => {
    const { ask, id, next, change, world } = setUp();
    const training = next('Under 12 Otters', 'Training');
    const places = calendarOf(world, 'saltmarsh').inviteesOf(training);
    for (const place of places.values()) {
      place.responseType = null;
    }
    const zone = world.clubs.get('saltmarsh')?.timezone;
    const startDate = DateTime.now().setZone(zone).startOf('day').plus({ days: 5 }).toMillis();
    const matchTime = startDate + 18 * HOUR_MS;
    const finalPrompt = startDate - daysBefore * DAY_MS;
    const responseOptions = { availabilityDeadline: 2 * DAY_MS };
    change(training, { startDate, matchTime, firstPrompt: -1, finalPrompt, responseOptions });
    const before = world.outbox.letters.length;
    clockOf(world).advanceTo(matchTime - HOUR_MS);
    const { unviewedNotifications = [] } = await ask(coach, 'unviewedNotifications', {});
    const names = unviewedNotifications.map(({ interactionType }) => interactionType.name);
    const mother = world.accounts.get(id(player))?.email;
    return [
      world.outbox.letters.slice(before).some(({ to }) => to === mother),
      names.includes('finalPromptManager'),
    ];
  };
  // The deadline for answers is the same midnight for which the reminder is planned.
  expect(await reminded(2)).toEqual([true, true]);
  expect(await reminded(1)).toEqual([false, true]);
});

it('resets the invitations to the members of the team, and keeps everyone who attended', async () => {
  const { ask, id, next, change, world } = setUp();
  const training = next('Under 12 Otters', 'Training');
  const { eventFixtureId, startDate, matchTime } = training;
  const guest = id('Gwenllian Prys-Abercrombie');
  const isInvitedAfter = async (times: { startDate: number; matchTime: number }) => {
    change(training, times);
    const who = { eventFixtureId, targetUserAccountId: guest };
    await ask(coach, 'addEventFixtureUser', { ...who, sendPrompts: false });
    await ask(coach, 'selectForEvent', { ...who, notifyUser: false, position: '' });
    await ask(coach, 'resetEventUsers', { eventFixtureIds: [eventFixtureId] });
    return calendarOf(world, 'saltmarsh').inviteesOf(training).has(guest);
  };
  expect(await isInvitedAfter({ startDate, matchTime })).toBe(false);
  const yesterday = Date.now() - DAY_MS;
  expect(await isInvitedAfter({ startDate: yesterday, matchTime: yesterday })).toBe(true);

  // A guest who was in the team is told that she no longer is.
  const match = next('Under 12 Otters').eventFixtureId;
  const who = { eventFixtureId: match, targetUserAccountId: guest };
  await ask(coach, 'addEventFixtureUser', { ...who, sendPrompts: false });
  await ask(coach, 'selectForEvent', { ...who, notifyUser: false, position: '' });
  await ask(coach, 'resetEventUsers', { eventFixtureIds: [match] });
  expect(world.outbox.letters.map(({ text }) => text)).toEqual([expect.stringContaining('not in the team')]);

  // An event that only another manager may change does not stop the others from being reset.
  const other = next('Under 12 Otters', 'Training');
  change(other, { creatorId: guest, responseOptions: { limitManagers: true } });
  const { contactLabelIds } = other;
  const all = { eventTypes: ['Training' as const], contactLabelIds };
  const { eventFixtureIds } = await ask(coach, 'resetEventUsers', all);
  expect(eventFixtureIds.length).toBeGreaterThan(0);
  expect(eventFixtureIds).not.toContain(other.eventFixtureId);
  const one = { eventFixtureIds: [other.eventFixtureId] };
  await expect(ask(coach, 'resetEventUsers', one)).rejects.toThrow('Only managers');
});

it('shows reminders only in the app to members who want fewer notifications', async () => {
  const { ask, id, next, change, world } = setUp();
  const match = next('Women’s 2nds');
  for (const place of calendarOf(world, 'saltmarsh').inviteesOf(match).values()) {
    place.responseType = place.userAccountId === id(player) ? null : 'Yes';
  }
  const brivelSettings = { silent: Date.now(), oneHourSilence: -1, trendingContentSportIds: [] };
  world.accounts.get(id(player))!.notificationSettings = { brivelSettings };
  const finalPrompt = Date.now() + DAY_MS;
  change(match, { firstPrompt: -1, finalPrompt });
  clockOf(world).advanceTo(finalPrompt + DAY_MS);
  const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
  expect(unviewedNotifications.map(({ interactionType }) => interactionType.name)).toContain('finalPrompt');
  expect(world.outbox.letters).toEqual([]);
});

it('leaves out managers who switched off messages to everyone at a team’s events', async () => {
  const { ask, id, next, team } = setUp();
  const { eventFixtureId } = next('Women’s 2nds');
  const chair = 'Gwenllian Prys-Abercrombie';
  const userAccountIds = [id(player), id(manager)];
  const reached = async (people: number[]) => {
    const message = { message: 'Bring a torch', sentLocal: 1, localId: 1, attachments: [] };
    const write = { ...message, conversationHash: 'broadcast', broadcast: true, eventFixtureId };
    await ask(
      chair,
      'sendMessageMkII',
      completeRequest('sendMessageMkII', { ...write, userAccountIds: people }),
    );
    const notification = { message: 'Bring a torch', showNotification: true, eventFixtureId };
    const { sent } = await ask(chair, 'sendNotification', { ...notification, userAccountIds: people });
    const { conversations } = await ask(manager, 'syncConversations', {
      syncTimestamp: -1,
      timezoneOffset: 0,
      clubs: ['saltmarsh'],
    });
    const texts = conversations.map(({ latestMessage }) => latestMessage?.message);
    return { sent, isWrittenTo: texts.includes('Bring a torch') };
  };
  const change = { contactLabelId: team('Women’s 2nds'), type: 'EVENT_MESSAGES', disable: true } as const;
  await ask(manager, 'updateTeamNotifications', { ...change, targetUserAccountId: id(manager) });
  expect(await reached(userAccountIds)).toEqual({ sent: 1, isWrittenTo: false });
  // A message to only one person is always delivered.
  expect(await reached([id(manager)])).toEqual({ sent: 1, isWrittenTo: true });
});

it('asks people to confirm an answer for another day, until they answer or the match returns to its old day', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    const { ask, id, next, world } = setUp();
    const match = next('Women’s 2nds');
    const { eventFixtureId, startDate } = match;
    const nextDay = startDate + DAY_MS;
    const later = () => vi.setSystemTime(Date.now() + 1000);
    const move = async (day: number) => {
      later();
      const change = { eventFixtureId, localId: 1, sendPrompts: true, updateFields: { startDate: day } };
      await ask(manager, 'saveEvent', change);
      later();
    };
    const answeredFor = async () => {
      const { eventUsers } = await ask(manager, 'eventFixtureUsers', { eventFixtureId });
      const dayOf = (name: string) => eventUsers.find((user) => user.userAccountId === id(name))?.answeredFor;
      return [dayOf(player), dayOf('Wren Ito')];
    };
    const wren = world.personNamed('Wren Ito').email;
    const lastLetter = () => world.outbox.letters.filter(({ to }) => to === wren).at(-1)?.text;
    for (const name of [player, 'Wren Ito']) {
      await ask(manager, 'respondToEvent', answer(match, id(name)));
    }
    await move(nextDay);
    expect(await answeredFor()).toEqual([startDate, startDate]);
    // The member’s profile also shows for which day they answered. So does the list of answers without names.
    const span = { targetUserAccountId: id(player), from: nextDay, to: nextDay };
    const { eventFixtures } = await ask(manager, 'getContactsAttendance', span);
    const own = eventFixtures.find((event) => event.eventFixtureId === eventFixtureId)?.eventUserStatus;
    expect(own?.answeredFor).toBe(startDate);
    const { eventUsers } = await ask(coach, 'eventFixtureUsers', { eventFixtureId });
    const coming = eventUsers.filter(({ responseType }) => responseType === 'Yes');
    expect(coming.map(({ userAccountId }) => userAccountId < 0)).toContain(true);
    expect(coming.every((place) => place.answeredFor === startDate)).toBe(true);
    expect(lastLetter()).toContain('Please answer again');
    await ask(player, 'respondToEvent', answer(match, id(player)));
    expect(await answeredFor()).toEqual([undefined, startDate]);
    await move(startDate);
    expect(await answeredFor()).toEqual([nextDay, undefined]);
    // A player who confirms their selection is coming on the new day.
    const who = { eventFixtureId, targetUserAccountId: id(player) };
    await ask(manager, 'selectForEvent', { ...who, notifyUser: false, position: '' });
    await ask(player, 'acknowledgeSelection', who);
    expect(await answeredFor()).toEqual([undefined, undefined]);

    // If a cancelled event takes place after all on another day, the same e-mail asks for a new answer.
    await ask(manager, 'cancelEventFixture', { eventFixtureId });
    await move(nextDay);
    await ask(manager, 'reinstateEventFixture', { eventFixtureId });
    expect(lastLetter()).toMatch(/is back on[^]*Please answer again/);
    // In the app, the notification about the cancellation is below this one.
    const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
    const words = unviewedNotifications.map(({ eventFixtures }) => eventFixtures?.[0]?.notificationText);
    expect(words).toContainEqual(expect.stringMatching(/^The match vs .+ \(.+\) is back on\.$/));
  } finally {
    vi.useRealTimers();
  }
});

it('combines the selections of two managers, and asks players again if the match moves to another day', async () => {
  const { ask, id, next, change } = setUp();
  const match = next('Women’s 2nds');
  const { eventFixtureId } = match;
  const who = { eventFixtureId, targetUserAccountId: id(player), notifyUser: false, position: '' };
  await ask(manager, 'selectForEvent', who);
  // The second manager’s page is outdated and still lists Noor as available.
  const draft = { ...who, delete: false };
  expect((await ask('Gwenllian Prys-Abercrombie', 'draftForEvent', draft)).eventUser.draftSelection).toBe(-1);

  change(match, { publishOptions: { confirmSelection: true } });
  await ask(player, 'acknowledgeSelection', who);
  const confirmed = async (fields: Partial<EventFixture>) => {
    const saved = { eventFixtureId, localId: 1, updateFields: fields, sendPrompts: false };
    await ask(manager, 'saveEvent', saved);
    const { eventUsers } = await ask(player, 'eventFixtureUsers', { eventFixtureId });
    return (eventUsers.find((user) => user.userAccountId === id(player))?.acknowledgedSelection ?? -1) > 0;
  };
  expect(await confirmed({ matchTime: match.startDate + HOUR_MS })).toBe(true);
  expect(await confirmed({ startDate: match.startDate + DAY_MS })).toBe(false);
});

it('tells a player only once that they are in the team, and does not report a selection that was undone at once', async () => {
  const { ask, id, next, world } = setUp();
  const { eventFixtureId } = next('Women’s 2nds');
  const who = { eventFixtureId, targetUserAccountId: id(player), notifyUser: true, position: '' };
  const { email } = world.accounts.get(id(player))!;
  const heard = () =>
    world.outbox.letters.filter(({ to, text }) => to === email && text.includes('in the team')).length;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const stands = () => vi.advanceTimersByTime(10_000);
    await ask(manager, 'dropFromEvent', { ...who, notifyUser: false });
    await ask(manager, 'selectForEvent', who);
    await ask(manager, 'dropFromEvent', who);
    stands();
    expect(heard()).toBe(0);
    await ask(manager, 'selectForEvent', who);
    await ask('Gwenllian Prys-Abercrombie', 'selectForEvent', who);
    stands();
    await ask(manager, 'teamConfirmed', { eventFixtureId });
    expect(heard()).toBe(1);
    await ask(manager, 'dropFromEvent', who);
    stands();
    await ask(manager, 'selectForEvent', who);
    stands();
    expect(heard()).toBe(3);
    // Nobody is told that they attended training.
    const there = { ...who, eventFixtureId: next('Women’s 2nds', 'Training').eventFixtureId };
    await ask(manager, 'selectForEvent', there);
    stands();
    expect(heard()).toBe(3);
  } finally {
    vi.useRealTimers();
  }
});

it('does not tell players about their selection for a hidden draft or a match that is over', async () => {
  const { ask, id, next, world, change } = setUp();
  const match = next('Women’s 2nds');
  const { eventFixtureId } = match;
  const later = Date.now() + 20 * DAY_MS;
  const hidden = { startDate: later, matchTime: later, publishOptions: { draftEvent: true } };
  change(match, hidden);
  const who = { eventFixtureId, targetUserAccountId: id(player), notifyUser: true, position: '' };
  const { email } = world.accounts.get(id(player))!;
  const heard = () => world.outbox.letters.filter(({ to }) => to === email).length;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    for (const method of ['dropFromEvent', 'selectForEvent'] as const) {
      await ask(manager, method, who);
      vi.advanceTimersByTime(10_000);
    }
    await ask(manager, 'teamConfirmed', { eventFixtureId });
    expect(heard()).toBe(0);
    change(match, { publishOptions: { draftEvent: false } });
    await ask(manager, 'teamConfirmed', { eventFixtureId });
    expect(heard()).toBe(1);

    const before = Date.now() - HOUR_MS;
    change(match, { startDate: before, matchTime: before });
    const sent = world.outbox.letters.length;
    await ask(manager, 'selectForEvent', { ...who, targetUserAccountId: id('Wren Ito') });
    vi.advanceTimersByTime(10_000);
    await ask(manager, 'teamConfirmed', { eventFixtureId });
    expect(world.outbox.letters).toHaveLength(sent);
  } finally {
    vi.useRealTimers();
  }
});

it('withdraws a team’s invitations from former members, and from everyone if the team is deleted', async () => {
  const { ask, id, next, world, change, team } = setUp();
  const [match, training] = [next('Under 12 Otters'), next('Under 12 Otters', 'Training')];
  const calendar = calendarOf(world, 'saltmarsh');
  const isAsked = (event: StoredEvent, name: string) => calendar.inviteesOf(event).has(id(name));
  change(training, { contactLabelIds: [team('Under 12 Otters'), team('Women’s 2nds')] });
  const places = [player, son].map((name) => calendar.inviteesOf(match).get(id(name))!);
  calendar.storeInvitees(training.eventFixtureId, places);
  const { roles } = world.membership('saltmarsh', id(son))!;
  const { addressLabelId } = roles.find(({ teamId }) => teamId === team('Under 12 Otters'))!;
  await ask(coach, 'unLabelUser', { addressLabelId, targetUserId: id(son), contactLabelId: 0 });
  expect([match, training].map((event) => isAsked(event, son))).toEqual([false, false]);
  // Sami’s mother plays for the other team.
  expect([match, training].map((event) => isAsked(event, player))).toEqual([false, true]);

  const ended = team('Under 12 Otters');
  await ask('Gwenllian Prys-Abercrombie', 'deleteContactLabel', { contactLabelId: ended });
  expect(calendar.events.get(match.eventFixtureId)?.deletedDate).toBeGreaterThan(0);
  expect(calendar.events.get(training.eventFixtureId)).toMatchObject({
    deletedDate: -1,
    contactLabelIds: [team('Women’s 2nds')],
  });
});

it.each(['leaves it', 'deletes it'])('withdraws the invitations of a team when someone %s', async (how) => {
  const { ask, id, next, world, team } = setUp();
  const match = next('Under 12 Otters');
  const { eventFixtureId } = match;
  for (const place of calendarOf(world, 'saltmarsh').inviteesOf(match).values()) {
    Object.assign(place, { responseType: null, selected: -1 });
  }
  const isAsked = async () => {
    const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
    return unviewedNotifications.some(
      ({ interactionType, eventFixtures }) =>
        interactionType.name === 'firstPrompt' && eventFixtures?.[0]?.eventFixtureId === eventFixtureId,
    );
  };
  await ask(coach, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true });
  expect(await isAsked()).toBe(true);
  const contactLabelId = team('Under 12 Otters');
  const { roles } = world.membership('saltmarsh', id(son))!;
  const { addressLabelId } = roles.find(({ teamId }) => teamId === contactLabelId)!;
  if (how === 'leaves it') {
    await ask(coach, 'unLabelUser', { addressLabelId, targetUserId: id(son), contactLabelId: 0 });
  } else {
    await ask('Gwenllian Prys-Abercrombie', 'deleteContactLabel', { contactLabelId });
  }
  expect(await isAsked()).toBe(false);
});

it.each([
  ['a selected player', 'the team'],
  ['a selected player', 'the club'],
  ['the referee', 'the team'],
  ['the referee', 'the club'],
])('tells a coach that %s has left %s', async (who, what) => {
  const { ask, id, next, world, team } = setUp();
  const match = next('Under 12 Otters');
  const { eventFixtureId } = match;
  const target = { eventFixtureId, targetUserAccountId: id(son) };
  await (who === 'the referee'
    ? ask(coach, 'setEventUserType', { ...target, userType: 'referee', player: false })
    : ask(coach, 'selectForEvent', { ...target, notifyUser: false, position: '' }));
  const { roles } = world.membership('saltmarsh', id(son))!;
  const { addressLabelId } = roles.find(({ teamId }) => teamId === team('Under 12 Otters'))!;
  const place = { addressLabelId, targetUserId: id(son), contactLabelId: 0 };
  if (what === 'the team') {
    await ask('Gwenllian Prys-Abercrombie', 'unLabelUser', place);
  } else {
    world.leaveClub('saltmarsh', id(son));
  }
  const { unviewedNotifications = [] } = await ask(coach, 'unviewedNotifications', {});
  const told = unviewedNotifications.flatMap(({ eventFixtures = [] }) => eventFixtures);
  expect(told).toContainEqual(
    expect.objectContaining({ eventFixtureId, notificationText: expect.stringContaining(`${son} has left`) }),
  );
});

it('tells a parent that a selected child who has left the team no longer plays', async () => {
  const { ask, id, next, world, team } = setUp();
  const match = next('Under 12 Otters');
  const selection = { targetUserAccountId: id(son), notifyUser: false, position: '' };
  await ask(coach, 'selectForEvent', { eventFixtureId: match.eventFixtureId, ...selection });
  const contactLabelId = team('Under 12 Otters');
  const { roles } = world.membership('saltmarsh', id(son))!;
  const { addressLabelId } = roles.find(({ teamId }) => teamId === contactLabelId)!;
  world.outbox.letters.length = 0;
  await ask('Gwenllian Prys-Abercrombie', 'unLabelUser', {
    addressLabelId,
    targetUserId: id(son),
    contactLabelId: 0,
  });
  const lettersToParent = world.outbox.letters.filter(({ to }) => to === 'noor@club.example');
  expect(lettersToParent.map(({ text }) => text)).toEqual([
    expect.stringContaining('Sami is not in the team any more: vs'),
  ]);
});

it.each([
  ['removed her son from the club', 'deleteContact', {}],
  [
    'put her son back into the waiting room',
    'updateProfile',
    { updateFields: { address: { acceptedById: 0, waitingData: { registered: 1 } } } },
  ],
] as const)(
  'tells a mother before her son’s next training that an administrator has %s',
  async (_, method, fields) => {
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const { ask, id, next, world } = setUp();
    const training = next('Under 12 Otters', 'Training');
    await ask(player, 'respondToEvent', answer(training, id(son)));
    const sentCount = world.outbox.letters.length;
    const request = completeRequest(method, { targetUserAccountId: id(son), ...fields });
    await ask('Gwenllian Prys-Abercrombie', method, request as never);
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    const newLetters = world.outbox.letters.slice(sentCount).filter(({ to }) => to === 'noor@club.example');
    expect(newLetters.map(({ text }) => text)).toEqual([
      expect.stringContaining('Sami is no longer invited'),
    ]);
  },
);

it('doesn’t tell a former member to stay away from the ball for which she has paid', async () => {
  const { ask, id, world } = setUp();
  const buyer = 'Wren Ito';
  const calendar = calendarOf(world, 'saltmarsh');
  const ball = calendar.futureEvents.find(({ title }) => title === 'Winter ball')!;
  for (const event of calendar.futureEvents.filter((other) => other !== ball)) {
    const invitee = calendar.inviteesOf(event).get(id(buyer));
    if (invitee) {
      calendar.inviteesOf(event).set(id(buyer), { ...invitee, responseType: 'No' });
    }
  }
  const sentCount = world.outbox.letters.length;
  await ask('Gwenllian Prys-Abercrombie', 'deleteContact', { targetUserAccountId: id(buyer) });
  expect(world.outbox.letters.slice(sentCount)).toEqual([]);
  expect(calendar.inviteesOf(ball).has(id(buyer))).toBe(true);
});

it.each([
  ['Yes', 'nothing else', ['Sami is no longer invited']],
  [null, 'nothing else', ['Sami is no longer invited']],
  ['No', 'nothing else', []],
  ['Yes', 'is put back', []],
  ['Yes', 'is removed from the club', ['Sami is no longer invited']],
] as const)(
  'tells a family once that a coach has taken their child off the team, unless they have declined all events or the child is put back: %s, %s',
  async (responseType, whatFollows, expectedNews) => {
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const { ask, id, next, world, team } = setUp();
    const { eventFixtureId } = next('Under 12 Otters', 'Training');
    const calendar = calendarOf(world, 'saltmarsh');
    const teamId = team('Under 12 Otters');
    for (const event of calendar.futureEventsOfTeam(teamId)) {
      const invitees = calendar.inviteesOf(event);
      const newAnswer = event.eventFixtureId === eventFixtureId ? responseType : 'No';
      invitees.set(id(son), { ...invitees.get(id(son))!, responseType: newAnswer, selected: -1 });
    }
    const { roles } = world.membership('saltmarsh', id(son))!;
    const { addressLabelId } = roles.find((role) => role.teamId === teamId)!;
    const sentCount = world.outbox.letters.length;
    await ask(coach, 'unLabelUser', { addressLabelId, targetUserId: id(son), contactLabelId: teamId });
    if (whatFollows === 'is put back') {
      const place = { targetUserId: id(son), contactLabelId: teamId, clubRoleId: 1 };
      await ask(coach, 'labelUser', completeRequest('labelUser', place) as never);
    }
    if (whatFollows === 'is removed from the club') {
      await ask('Gwenllian Prys-Abercrombie', 'deleteContact', { targetUserAccountId: id(son) });
    }
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    const newLetters = world.outbox.letters.slice(sentCount).filter(({ to }) => to === 'noor@club.example');
    expect(newLetters.map(({ text }) => text)).toEqual(
      expectedNews.map((news) => expect.stringContaining(news)),
    );
  },
);

it.each(['leaves the team', 'only plays there'])(
  'no longer lets a coach who %s change the events that they planned for the team',
  async (change) => {
    const { ask, id, next, world, change: alter, team } = setUp();
    const administrator = 'Gwenllian Prys-Abercrombie';
    const [training, other] = [next('Under 12 Otters', 'Training'), next('Women’s 2nds')];
    const playedMatch = next('Under 12 Otters');
    for (const event of [training, other]) {
      alter(event, { creatorId: id(coach) });
    }
    const lastMonth = Date.now() - 30 * DAY_MS;
    alter(playedMatch, { creatorId: id(coach), startDate: lastMonth, matchTime: lastMonth });
    const fields = { localId: 1, sendPrompts: false, updateFields: { title: 'Run' } };
    const save = ({ eventFixtureId }: StoredEvent) => ask(coach, 'saveEvent', { eventFixtureId, ...fields });
    await save(training);
    await save(playedMatch);
    const { roles } = world.membership('saltmarsh', id(coach))!;
    const { addressLabelId, teamId } = roles.find((role) => role.teamId === team('Under 12 Otters'))!;
    const who = { targetUserId: id(coach), contactLabelId: teamId };
    if (change === 'leaves the team') {
      await ask(administrator, 'unLabelUser', { ...who, addressLabelId });
    } else {
      await ask(administrator, 'labelUser', { ...who, clubRoleId: 1, sendNotifications: false });
    }
    await expect(save(training)).rejects.toThrow();
    await expect(save(playedMatch)).rejects.toThrow();
    const { events } = calendarOf(world, 'saltmarsh');
    const creators = [training, other].map((event) => events.get(event.eventFixtureId)?.creatorId);
    expect(creators).toEqual([0, id(coach)]);
  },
);

it.each(['the team', 'the club'])(
  'lets a new manager change events that a coach who left %s had reserved for themselves',
  async (what) => {
    const { ask, id, next, world, change, team } = setUp();
    const administrator = 'Gwenllian Prys-Abercrombie';
    const teamId = team('Women’s 2nds');
    const { eventFixtureId } = next('Women’s 2nds', 'Training');
    change({ eventFixtureId } as StoredEvent, {
      creatorId: id(manager),
      responseOptions: { limitManagers: true },
    });
    const { clubRoles } = await ask(administrator, 'getClubRoles', {});
    const { clubRoleId } = clubRoles.find(({ isManager }) => isManager)!;
    const who = { targetUserId: id(player), contactLabelId: teamId, clubRoleId, sendNotifications: false };
    await ask(administrator, 'labelUser', who);
    const fields = { eventFixtureId, localId: 1, sendPrompts: false, updateFields: { title: 'Run' } };
    await expect(ask(player, 'saveEvent', fields)).rejects.toThrow('managers');
    const { roles } = world.membership('saltmarsh', id(manager))!;
    const { addressLabelId } = roles.find((role) => role.teamId === teamId)!;
    if (what === 'the club') {
      world.leaveClub('saltmarsh', id(manager));
    } else {
      await ask(administrator, 'unLabelUser', {
        targetUserId: id(manager),
        contactLabelId: teamId,
        addressLabelId,
      });
    }
    expect((await ask(player, 'saveEvent', fields)).eventFixture.title).toBe('Run');
  },
);

it('does not remind people whom the app does not ask for an answer, such as helpers', async () => {
  const { ask, id, next, world, team } = setUp();
  const training = next('Under 12 Otters', 'Training');
  const calendar = calendarOf(world, 'saltmarsh');
  const isReminded = () =>
    inviteesWithoutAnswer(calendar, training).some(
      ({ userAccountId }) => userAccountId === id('Tomasz Quill'),
    );
  const become = (role: string) => {
    const { clubRoleId = 0 } = rolesOf(world, 'saltmarsh').find(({ name }) => name === role) ?? {};
    return ask('Gwenllian Prys-Abercrombie', 'labelUser', {
      targetUserId: id('Tomasz Quill'),
      contactLabelId: team('Under 12 Otters'),
      clubRoleId,
      sendNotifications: false,
    });
  };
  await become('Member');
  expect(isReminded()).toBe(false);
  await become('Coach');
  expect(isReminded()).toBe(true);
  const parent = calendar.inviteesOf(training).get(id('Noor Haddad'));
  const ofSection = { ...training, contactLabelIds: [team('Juniors')] };
  expect(parent && calendar.hasToAnswer(ofSection, parent)).toBe(false);
});

it('invites a parent who becomes a player to training that was already planned', async () => {
  const { ask, id, next, world, team } = setUp();
  const training = next('Under 12 Otters', 'Training');
  const place = () => calendarOf(world, 'saltmarsh').inviteesOf(training).get(id('Noor Haddad'));
  expect(place()).toMatchObject({ roleInTeam: 'Guardian', player: false });
  const { clubRoleId = 0 } = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Player') ?? {};
  await ask('Gwenllian Prys-Abercrombie', 'labelUser', {
    targetUserId: id('Noor Haddad'),
    contactLabelId: team('Under 12 Otters'),
    clubRoleId,
    sendNotifications: false,
  });
  expect(place()).toMatchObject({ roleInTeam: 'Player', player: true });
});

it('asks a parent to play in their own team, even if an event was first or is also for their child’s team', async () => {
  const { ask, id, world, team } = setUp();
  const admin = 'Gwenllian Prys-Abercrombie';
  const calendar = calendarOf(world, 'saltmarsh');
  const [childTeam, ownTeam, laterTeam] = [
    team('Under 12 Otters'),
    team('Women’s 2nds'),
    team('Women’s 1sts'),
  ];
  // Parents often join a team after their child.
  world.membership('saltmarsh', id(player))?.roles.reverse();
  const save = async (contactLabelIds: number[], eventFixtureId = -1) => {
    const startDate = Date.now() + 3 * DAY_MS;
    const updateFields = { title: 'Training', eventType: 'Training' as const, startDate };
    const fields = { eventFixtureId, localId: 1, contactLabelIds, updateFields, sendPrompts: false };
    return (await ask(admin, 'saveEvent', fields)).eventFixture.eventFixtureId;
  };
  const isAsked = (eventFixtureId: number) => {
    const event = calendar.events.get(eventFixtureId)!;
    const unanswered = inviteesWithoutAnswer(calendar, event);
    return unanswered.some(({ userAccountId }) => userAccountId === id(player));
  };
  expect(isAsked(await save([childTeam, ownTeam]))).toBe(true);

  const movedEvent = await save([childTeam]);
  expect(isAsked(movedEvent)).toBe(false);
  await save([ownTeam], movedEvent);
  expect(isAsked(movedEvent)).toBe(true);

  const jointEvent = await save([childTeam, laterTeam]);
  expect(isAsked(jointEvent)).toBe(false);
  const { clubRoleId = 0 } = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Player') ?? {};
  const newPlace = { targetUserId: id(player), contactLabelId: laterTeam, clubRoleId };
  await ask(admin, 'labelUser', { ...newPlace, sendNotifications: false });
  expect(isAsked(jointEvent)).toBe(true);
});

it('invites the new team of a match, and tells the previous team', async () => {
  const { world, ask, id, team, next } = setUp();
  const match = next('Women’s 2nds');
  const { eventFixtureId } = match;
  const administrator = 'Gwenllian Prys-Abercrombie';
  const isAsked = async (name: string) => {
    const { unviewedNotifications = [] } = await ask(name, 'unviewedNotifications', {});
    return unviewedNotifications.some(
      ({ interactionType, eventFixtures }) =>
        interactionType.name === 'firstPrompt' && eventFixtures?.[0]?.eventFixtureId === eventFixtureId,
    );
  };
  await ask(administrator, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true });
  expect(await isAsked(player)).toBe(true);
  await ask(player, 'respondToEvent', answer(match, id(player)));
  const startDate = match.startDate + DAY_MS;
  const contactLabelIds = [team('Men’s 1sts')];
  await ask(administrator, 'saveEvent', {
    eventFixtureId,
    localId: 1,
    contactLabelIds,
    updateFields: { startDate },
    sendPrompts: true,
  });
  expect([await isAsked(player), await isAsked('Bo Li')]).toEqual([false, true]);
  const lastTo = (name: string) =>
    world.outbox.letters.filter(({ to }) => to === world.personNamed(name).email).at(-1)?.text;
  expect(lastTo(player)).toContain('no longer invited');
  expect(lastTo('Bo Li')).toContain('Can you play');
  const places = calendarOf(world, 'saltmarsh').inviteesOf(match);
  expect([id(player), id('Bo Li')].map((who) => places.has(who))).toEqual([false, true]);
});

it('invites parents to a social event together with their child', async () => {
  const { world, ask, team } = setUp();
  const startDate = Date.now() + 7 * DAY_MS;
  const administrator = 'Gwenllian Prys-Abercrombie';
  const { eventFixture } = await ask(administrator, 'saveEvent', {
    eventFixtureId: -1,
    localId: 1,
    sendPrompts: false,
    updateFields: { title: 'Spring fair', eventType: 'Social', startDate },
    contactLabelIds: [team('Under 12 Otters')],
  });
  const { eventFixtureId } = eventFixture;
  await ask(administrator, 'saveEvent', { eventFixtureId, localId: 1, sendPrompts: true });
  const { email } = world.personNamed('Leandro Campbell');
  expect(world.outbox.letters.find(({ to }) => to === email)?.text).toMatch(/^Can you and Umar come to/);
});

it('frees the event places of people who leave the club, or whose last team in a section is deleted', async () => {
  const { ask, id, world, team } = setUp();
  const administrator = 'Gwenllian Prys-Abercrombie';
  const calendar = calendarOf(world, 'saltmarsh');
  const quiz = [...calendar.events.values()].find(({ title }) => title === 'Quiz and curry night')!;
  const isAsked = (name: string) => calendar.inviteesOf(quiz).has(id(name));
  const people = [player, 'Wren Ito', coach];
  expect(people.map(isAsked)).toEqual([true, true, true]);
  const wren = world.membership('saltmarsh', id('Wren Ito'))!;
  const ended = team('Women’s 2nds');
  wren.roles = wren.roles.filter(({ teamId }) => teamId === ended);
  expect(wren.roles).toHaveLength(1);
  // Without any group, she would still be invited to events for the whole club.
  world.assignToTeam(wren, team('Committee'), 'Member');
  await ask(administrator, 'deleteContactLabel', { contactLabelId: ended });
  await ask(administrator, 'deleteContact', { targetUserAccountId: id(coach) });
  // Members with another team are still invited through that team.
  expect(people.map(isAsked)).toEqual([true, false, false]);
});

it('asks parents by name whether their children can come, in the club’s language', () => {
  const say = (news: keyof typeof eventLetters, title: string, children: string[], isForReader: boolean) => {
    const about = { title, events: [], children, isForReader, name: '', address: '', club: '' };
    return [eventLetters[news].en(about).text, eventLetters[news].es(about).text];
  };
  expect([
    say('invited', 'Training', [], true),
    say('invited', 'Training', ['Sami', 'Leila'], true),
    say('invited', 'vs Oxley', ['Umar'], false),
    say('selected', 'vs Oxley', ['Umar'], false),
    say('dropped', 'vs Oxley', ['Ana', 'Iker'], false),
  ]).toEqual([
    ['Can you come to Training?', '¿Puedes venir a Training?'],
    ['Can you, Sami and Leila come to Training?', '¿Sami, Leila y tú podéis venir a Training?'],
    ['Can Umar play vs Oxley?', '¿Umar puede jugar contra Oxley?'],
    ['Umar is in the team: vs Oxley', 'Umar está en el equipo: Partido contra Oxley'],
    [
      'Ana and Iker are not in the team any more: vs Oxley',
      'Ana e Iker ya no están en el equipo: Partido contra Oxley',
    ],
  ]);
});

it.each([
  ['a series of trainings', 'Training', ['Night training', 'Night training'], 'Night training'],
  ['the matches of a season', 'Fixture', ['vs Oxley', 'vs Tolver'], 'New in the calendar'],
] as const)('sends the invitations to %s in one e-mail', async (_, eventType, titles, subject) => {
  const { ask, id, team, next, world } = setUp();
  const { startDate, matchTime } = next('Women’s 2nds', 'Training');
  const to = world.accounts.get(id(player))?.email;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    for (const [week, title] of titles.entries()) {
      const later = week * 7 * DAY_MS;
      const times = { startDate: startDate + later, matchTime: matchTime + later };
      const how = { contactLabelIds: [team('Women’s 2nds')], sendPrompts: true, localId: week };
      await ask(manager, 'saveEvent', {
        eventFixtureId: -1,
        updateFields: { title, eventType, ...times },
        ...how,
      });
    }
    vi.advanceTimersByTime(10_000);
  } finally {
    vi.useRealTimers();
  }
  const letters = world.outbox.letters.filter((letter) => letter.to === to);
  expect(letters.map((letter) => letter.subject)).toEqual([subject]);
  expect(letters[0]?.text.match(/events\/goto/g)).toHaveLength(2);
  for (const title of titles) {
    expect(letters[0]?.text).toContain(title);
  }

  const [asked = []] = (await notedBy(ask, 'firstPrompt')).filter((ids) => ids.length > 1);
  expect(asked).toHaveLength(2);
  // A player who has answered for the first event is still asked about the second.
  await ask(player, 'respondToEvent', answer({ eventFixtureId: asked[0]! }, id(player)));
  expect(await notedBy(ask, 'firstPrompt')).toContainEqual(asked.slice(1));
  await ask(player, 'respondToEvent', answer({ eventFixtureId: asked[1]! }, id(player)));
  expect((await notedBy(ask, 'firstPrompt')).flat()).not.toContain(asked[1]);
});

/** Returns the events of each new notification of this type for the player. */
async function notedBy(ask: ReturnType<typeof setUp>['ask'], name: string): Promise<number[][]> {
  const { unviewedNotifications = [] } = await ask(player, 'unviewedNotifications', {});
  return unviewedNotifications
    .filter(
      ({ interactionType, createdMillis }) => interactionType.name === name && Number(createdMillis) > began,
    )
    .map(({ eventFixtures = [] }) => eventFixtures.map(({ eventFixtureId }) => eventFixtureId));
}

const messageTo = (userAccountId: number, link: string) =>
  completeRequest<Request<'sendMessageMkII'>>('sendMessageMkII', {
    conversationHash: 'broadcast',
    broadcast: true,
    sentLocal: 1,
    quotedMessageId: -1,
    userAccountIds: [userAccountId],
    message: `<a class="internalLink" ${link}>Please</a>`,
  });

it('lets a member write a match report after a manager asked them to, visible only to the team', async () => {
  const { ask, id, next } = setUp();
  const url = `events/reports/${next('Women’s 2nds').eventFixtureId}`;
  const page = { sitesPageId: -1, uuid: 'report', url, data: { visible: 'public' } };
  const { sitesPage } = completeRequest<Request<'saveSitesPage'>>('saveSitesPage', { sitesPage: page });
  const link = `data-link="editreport:${url}"`;
  await ask(player, 'sendMessageMkII', messageTo(id(manager), link));
  await expect(ask(player, 'saveSitesPage', { sitesPage })).rejects.toThrow('webmasters');
  await ask(manager, 'sendMessageMkII', messageTo(id(player), link));
  const saved = (await ask(player, 'saveSitesPage', { sitesPage })).sitesPage;
  expect(saved.data.visible).toBe('teamOnly');
  const moved = { ...saved, url: 'about' };
  await expect(ask(player, 'saveSitesPage', { sitesPage: moved })).rejects.toThrow('webmasters');
});

it('keeps a match report down after a manager has taken it down, until a manager publishes it again', async () => {
  const { ask, id, next } = setUp();
  const { eventFixtureId } = next('Women’s 2nds');
  const url = `events/reports/${eventFixtureId}`;
  await ask(manager, 'sendMessageMkII', messageTo(id(player), `data-link="editreport:${url}"`));
  const page = { sitesPageId: -1, uuid: 'report', url, authorId: id(player), data: { isDraft: true } };
  const { sitesPage } = completeRequest<Request<'saveSitesPage'>>('saveSitesPage', { sitesPage: page });
  let { sitesPage: report } = await ask(player, 'saveSitesPage', { sitesPage });
  const setDraft = async (name: string, isDraft: boolean) => {
    const changed = { ...report, data: { ...report.data, isDraft } };
    report = (await ask(name, 'saveSitesPage', { sitesPage: changed, before: report })).sitesPage;
    return report.data.isDraft;
  };
  // The writer can take it down and publish it again.
  for (const isDraft of [false, true, false]) {
    expect(await setDraft(player, isDraft)).toBe(isDraft);
  }
  await setDraft(manager, true);
  await expect(setDraft(player, false)).rejects.toThrow('taken down');
  const updateFields = { publishOptions: { reportUrl: url } };
  const link = { eventFixtureId, localId: 1, updateFields, sendPrompts: false };
  await expect(ask(player, 'saveEvent', link)).rejects.toThrow('taken down');
  expect(await setDraft(manager, false)).toBe(false);
  await setDraft(player, true);
  expect(await setDraft(player, false)).toBe(false);

  // The writer can restore it with their latest changes after it was deleted, but it stays down.
  const deleted = { ...report, deleted: Date.now() };
  report = (await ask('Gwenllian Prys-Abercrombie', 'saveSitesPage', { sitesPage: deleted, before: report }))
    .sitesPage;
  const restored = { sitesPage: { ...report, deleted: -1 }, before: report };
  ({ sitesPage: report } = await ask(player, 'saveSitesPage', restored));
  expect(report).toMatchObject({ deleted: -1, data: { isDraft: true } });
  await expect(setDraft(player, false)).rejects.toThrow('taken down');
});

it.each([
  ['a manager', manager],
  ['a captain who manages it for once', 'Wren Ito'],
])('lets a member record the attendance at training after %s asked them to', async (_, sender) => {
  const { ask, id, next, world, change } = setUp();
  const training = next('Women’s 2nds', 'Training');
  const { eventFixtureId } = training;
  const places = calendarOf(world, 'saltmarsh').inviteesOf(training);
  places.set(id('Wren Ito'), { ...places.get(id('Wren Ito'))!, userType: 'captainManager' });
  const send = (name: string, userAccountId: number) =>
    ask(
      name,
      'sendMessageMkII',
      messageTo(userAccountId, `data-href="/app/events/register/${eventFixtureId}"`),
    );
  const pick = { eventFixtureId, targetUserAccountId: id(player), notifyUser: false, position: '' };
  await send(player, id(manager));
  await expect(ask(player, 'selectForEvent', pick)).rejects.toThrow('managers');
  const sentMessage = await send(sender, id(player));
  if (sender === manager) {
    change(training, { creatorId: -1, responseOptions: { limitManagers: true } });
    await expect(ask(player, 'selectForEvent', pick)).rejects.toThrow('managers');
    change(training, { responseOptions: {} });
  }
  expect((await ask(player, 'selectForEvent', pick)).eventUser.selected).toBeGreaterThan(0);
  // The sender deletes the message, because it went to the wrong person.
  await ask(sender, 'deleteMessage', { ...sentMessage, conversationHash: '' });
  await expect(ask(player, 'selectForEvent', pick)).rejects.toThrow('managers');
});

it('ends a member’s task to record the attendance when they are taken off the team', async () => {
  const { ask, id, next, world } = setUp();
  const { eventFixtureId, contactLabelIds } = next('Women’s 2nds', 'Training');
  const link = `data-href="/app/events/register/${eventFixtureId}"`;
  await ask(manager, 'sendMessageMkII', messageTo(id(player), link));
  const namesVisible = async () => {
    const { eventUsers } = await ask(player, 'eventFixtureUsers', { eventFixtureId });
    return eventUsers.some(({ userAccountId }) => userAccountId > 0);
  };
  expect(await namesVisible()).toBe(true);

  const member = world.membership('saltmarsh', id(player))!;
  const roleInTeam = member.roles.find(({ teamId }) => contactLabelIds.includes(teamId))!;
  const { addressLabelId, teamId: contactLabelId } = roleInTeam;
  await ask(manager, 'unLabelUser', { targetUserId: id(player), contactLabelId, addressLabelId });
  expect(await namesVisible()).toBe(false);
});

it('shows managers who has looked at an event', async () => {
  const { ask, id, next } = setUp();
  const { eventFixtureId } = next('Women’s 2nds');
  const seen = async () => {
    const { eventUsers } = await ask(manager, 'eventFixtureUsers', { eventFixtureId });
    return eventUsers.find(({ userAccountId }) => userAccountId === id(player))?.lastViewedDate ?? -1;
  };
  const before = Date.now();
  await ask(player, 'eventFixtureUsers', { eventFixtureId });
  expect(await seen()).toBeLessThan(before);
  await ask(player, 'eventFixtureUsers', { eventFixtureId, isOpened: true });
  expect(await seen()).toBeGreaterThanOrEqual(before);
});

it('hides answers from other members if the event’s settings say so', async () => {
  const { ask, id, next, change, world } = setUp();
  const match = next('Women’s 2nds');
  const answers = async (name: string) => {
    const { eventUsers } = await ask(name, 'eventFixtureUsers', { eventFixtureId: match.eventFixtureId });
    return eventUsers.filter(({ responseType }) => responseType).map(({ userAccountId }) => userAccountId);
  };
  await ask(player, 'respondToEvent', answer(match, id(player)));
  const all = await answers(player);
  expect(all.length).toBeGreaterThan(3);
  change(match, { publishOptions: { availabilityVisible: false } });
  expect(await answers(player)).toEqual([id(player)]);
  expect(await answers(manager)).toEqual(all);

  // Members who can’t see the answers still learn how many places are free.
  const going = [...calendarOf(world, 'saltmarsh').inviteesOf(match).values()].filter(
    ({ responseType }) => responseType === 'Yes',
  );
  change(match, { responseOptions: { spaces: going.length + 1 } });
  const { eventFixtureId } = match;
  const { eventFixture } = await ask(player, 'getEventFixture', { eventFixtureId });
  const { eventUsers } = await ask(player, 'eventFixtureUsers', { eventFixtureId });
  expect(freePlacesLeft(eventFixture, eventUsers)).toBe(1);
});

it('shows only managers who comes to a social, but everybody how many places are free', async () => {
  const { ask, id, change, world } = setUp();
  const { events } = calendarOf(world, 'saltmarsh');
  const quiz = [...events.values()].find(({ title }) => title === 'Quiz and curry night')!;
  const { eventFixtureId } = quiz;
  const going = [...calendarOf(world, 'saltmarsh').inviteesOf(quiz).values()].filter(
    ({ responseType }) => responseType === 'Yes',
  );
  change(quiz, { responseOptions: { spaces: going.length + 2 } });

  const { eventUsers } = await ask(player, 'eventFixtureUsers', { eventFixtureId });
  const strangers = eventUsers.filter(({ userAccountId }) => ![id(player), id(son)].includes(userAccountId));
  expect(strangers.length).toBeGreaterThan(3);
  expect(strangers.filter(({ responseType }) => responseType)).toEqual([]);
  const { eventFixture } = await ask(player, 'getEventFixture', { eventFixtureId });
  expect(freePlacesLeft(eventFixture, eventUsers)).toBe(2);
});

it('shows people outside a match who plays and how many are coming, but nobody’s reasons', async () => {
  const { ask, next, change, id } = setUp();
  const event = next('Under 12 Otters');
  change(event, { publishOptions: { teamsheetVisible: true } as EventFixture['publishOptions'] });
  const { eventFixtureId } = event;
  const no = { responseType: 'No', responseMessage: 'Still injured' } as const;
  await ask(player, 'respondToEvent', {
    eventFixtureId,
    targetUserAccountId: id(son),
    sendPush: false,
    ...no,
  });
  const seen = async (name: string) => (await ask(name, 'eventFixtureUsers', { eventFixtureId })).eventUsers;
  const [all, shown] = [await seen(coach), await seen('Tomasz Quill')];
  const reason = (list: typeof all) =>
    list.find(({ userAccountId }) => userAccountId === id(son))?.responseMessage;
  const others = await seen('Leandro Campbell');
  expect([all, await seen(player), others].map(reason)).toEqual(['Still injured', 'Still injured', '']);
  expect(others).toContainEqual(expect.objectContaining({ userAccountId: id(son), responseType: 'No' }));
  expect(shown.filter(({ responseMessage }) => responseMessage)).toEqual([]);
  const named = (list: typeof all) => list.filter(({ userAccountId }) => userAccountId > 0);
  expect(named(shown).every(({ selected }) => selected > 0)).toBe(true);
  const count = (list: typeof all) => list.filter(({ responseType }) => responseType === 'No').length;
  expect([shown.length, count(shown)]).toEqual([all.length, count(all)]);
});

it('shows in which matches a member played to everyone who may see the team', async () => {
  const { ask, id, change, world } = setUp();
  const { events } = calendarOf(world, 'saltmarsh');
  const period = { startDate: Date.now() - 60 * DAY_MS, endDate: Date.now() };
  const asked = { ...period, targetUserAccountId: id('Wren Ito') };
  const played = async (name: string) => {
    const { selectedEventUsers } = await ask(name, 'usersSelectedEvents', asked);
    const ids = selectedEventUsers.map(({ eventFixtureId }) => eventFixtureId);
    return ids.filter((eventFixtureId) => events.get(eventFixtureId)?.eventType === 'Fixture');
  };
  const all = await played(manager);
  expect(all.length).toBeGreaterThan(1);
  expect([await played(player), await played('Tomasz Quill')]).toEqual([all, all]);
  const [hidden = 0, ...others] = all;
  change(events.get(hidden)!, { publishOptions: { teamsheetVisible: false } });
  expect([await played(player), await played('Wren Ito')]).toEqual([others, all]);
});

it('hides a draft from invited people until the team is selected, and removes it from their devices', async () => {
  const { ask, id, next, change } = setUp();
  const match = next('Women’s 2nds');
  const { eventFixtureId } = match;
  const save = (draftEvent: boolean) =>
    ask(manager, 'saveEvent', {
      eventFixtureId,
      localId: 1,
      sendPrompts: false,
      updateFields: { notes: 'For coaches', publishOptions: { ...match.publishOptions, draftEvent } },
    });
  const synced = async (name: string, syncTimestamp: number) => {
    const { eventFixtures } = await ask(name, 'syncEvents', { syncTimestamp });
    return eventFixtures.find((event) => event.eventFixtureId === eventFixtureId);
  };
  const since = Date.now() - 1;
  const place = { eventFixtureId, targetUserAccountId: id(player), notifyUser: false, position: 'Bench' };
  await save(true);
  await ask(manager, 'draftForEvent', { ...place, delete: false });
  expect(await synced(manager, since)).toMatchObject({ notes: 'For coaches', deletedDate: -1 });
  expect(await synced(player, -1)).toBeUndefined();
  const hidden = await synced(player, since);
  expect(hidden).toMatchObject({ title: '', notes: '' });
  expect(hidden?.deletedDate).toBeGreaterThan(0);
  await expect(ask(player, 'getEventFixture', { eventFixtureId })).rejects.toThrow('can’t find this event');

  // Shortly before the match, players can see it as soon as the team is selected.
  const soon = Date.now() + 3 * DAY_MS;
  change(match, { startDate: soon, matchTime: soon });
  expect(await synced(player, Date.now())).toBeUndefined();
  await ask(manager, 'selectForEvent', place);
  expect(await synced(player, Date.now() + 1000)).toMatchObject({ notes: 'For coaches' });

  await save(false);
  await ask(manager, 'dropFromEvent', place);
  await ask(manager, 'draftForEvent', { ...place, delete: false });
  const told = (await ask(player, 'getEventFixture', { eventFixtureId })).eventFixture.eventUserStatus;
  expect(told).toMatchObject({ draftSelection: -1, position: '' });
});

it('publishes no page for an event that is still a draft', async () => {
  const { ask, next, change } = setUp();
  const match = next('Under 12 Otters');
  change(match, { publishOptions: { draftEvent: true } });
  const { eventFixtureId } = match;
  const sharing = ask(coach, 'publishEvent', completeRequest('publishEvent', { eventFixtureId }));
  await expect(sharing).rejects.toThrow('have a public page yet');
});

it('lets a coach invite other coaches’ teams only to a social event', async () => {
  const { ask, team } = setUp();
  const startDate = Date.now() + 5 * DAY_MS;
  const ofAnotherTeam = 'Jana Almeida';
  const plan = (eventType: 'Training' | 'Social', fields: Partial<EventFixture> = {}) =>
    ask(ofAnotherTeam, 'saveEvent', {
      eventFixtureId: -1,
      localId: 1,
      sendPrompts: false,
      updateFields: { eventType, title: 'Together', startDate, matchTime: startDate, ...fields },
      contactLabelIds: [team('Women’s 2nds'), team('Men’s 1sts')],
    });
  await expect(plan('Training')).rejects.toThrow('managers of the team');
  const { eventFixtureId } = (await plan('Social')).eventFixture;
  const change = { eventFixtureId, localId: 1, sendPrompts: false };
  const toTraining = { ...change, updateFields: { eventType: 'Training' as const } };
  await expect(ask(ofAnotherTeam, 'saveEvent', toTraining)).rejects.toThrow('managers of the team');
  await expect(plan('Social', { startDate: 1e300 })).rejects.toThrow('startDate');
});

it('lets members with special access see or plan every team’s matches', async () => {
  const { world, ask, id, team, next } = setUp();
  const wren = 'Wren Ito';
  const appoint = (access: ClubAccess) => {
    const { addressId } = world.membership('saltmarsh', id(wren))!;
    directoryOf(world).addresses.set(addressId, { clubAccesses: { access: { [access]: true } } });
  };
  const others = next('Men’s 1sts');
  const { eventFixtureId, startDate } = others;
  const calendar = async () => (await ask(wren, 'syncEvents', { syncTimestamp: -1 })).eventFixtures;
  const hasIt = async () => (await calendar()).some((event) => event.eventFixtureId === eventFixtureId);
  const moved = { eventFixtureId, localId: 1, sendPrompts: false, updateFields: { kit: 'Red' } };
  const match = {
    eventFixtureId: -1,
    localId: 2,
    sendPrompts: false,
    contactLabelIds: [team('Men’s 1sts')],
    updateFields: { eventType: 'Fixture', title: 'vs Oxley', opponent: 'Oxley', startDate } as const,
  };
  expect(await hasIt()).toBe(false);

  appoint('clubFixturesReadOnly');
  expect(await hasIt()).toBe(true);
  expect(
    (await calendar()).some(({ eventType, contactLabelIds }) => {
      return eventType === 'Training' && contactLabelIds.includes(team('Men’s 1sts'));
    }),
  ).toBe(false);
  await expect(ask(wren, 'saveEvent', moved)).rejects.toThrow('Only managers');

  appoint('clubFixtures');
  expect((await ask(wren, 'saveEvent', moved)).eventFixture.kit).toBe('Red');
  expect((await ask(wren, 'saveEvent', match)).eventFixture.opponent).toBe('Oxley');
});

it('lets only check-in administrators change a venue with a printed check-in code', async () => {
  const { ask, world } = setUp();
  const ground = [...calendarOf(world, 'saltmarsh').venues.values()].find(({ kestroUrl }) => kestroUrl)!;
  const save = (name: string, fields: object) =>
    ask(name, 'saveAddress', { address: { ...ground, ...fields } });
  await expect(save(coach, { kestroUrl: 'mine' })).rejects.toThrow('check-in code');
  await expect(save(coach, { deleted: Date.now() })).rejects.toThrow('check-in code');
  await save(coach, { latitude: 50.7 });
  const { address } = await save('Gwenllian Prys-Abercrombie', { kestroUrl: 'ours' });
  expect(address).toMatchObject({ kestroUrl: 'ours', addressId: ground.addressId });
});

it('lets a manager correct a venue until other teams play there too', async () => {
  const { ask, change, next, world } = setUp();
  const add = { addressId: -1, addressBookId: 101, venueName: 'Oxly Park', addressType: 'Fixture' as const };
  const { address } = await ask(coach, 'saveAddress', { address: add });
  const now = () => calendarOf(world, 'saltmarsh').venues.get(address.addressId)!;
  const save = (fields: Partial<EventVenue>) =>
    ask(coach, 'saveAddress', { address: { ...now(), ...fields } });
  change(next('Under 12 Otters'), { locationAddress: address });
  expect((await save({ venueName: 'Oxley Park' })).address.venueName).toBe('Oxley Park');
  change(next('Women’s 2nds'), { locationAddress: address });
  await expect(save({ deleted: Date.now() })).rejects.toThrow('that several events use');
  await save({ latitude: 50.7 });
  expect(now().deleted).toBe(-1);
});

it('updates a venue’s address in all its events, and tells people whose event starts soon', async () => {
  const { ask, world } = setUp();
  const { events } = calendarOf(world, 'saltmarsh');
  const event = [...events.values()].find(
    ({ startDate, locationAddress }) => locationAddress && startDate > Date.now(),
  )!;
  events.set(event.eventFixtureId, { ...event, startDate: Date.now() + MINUTE_MS, matchTime: -1 });
  const ground = event.locationAddress!;
  const save = (fields: Partial<EventVenue>) =>
    ask('Gwenllian Prys-Abercrombie', 'saveAddress', { address: { ...ground, ...fields } });
  const pushed: number[] = [];
  world.sendPush = ({ data }) =>
    pushed.push((data as { eventFixture?: EventFixture }).eventFixture?.eventFixtureId ?? 0);
  await save({ latitude: 50.7 });
  expect(pushed).toEqual([]);
  await save({ address1: '1 New Road' });
  expect(pushed).toContain(event.eventFixtureId);
  const there = [...events.values()].filter(
    ({ locationAddress }) => locationAddress?.addressId === ground.addressId,
  );
  expect(new Set(there.map(({ locationAddress }) => locationAddress?.address1))).toEqual(
    new Set(['1 New Road']),
  );
  await save({ deleted: Date.now() });
  expect(there[0]?.locationAddress?.deleted).toBe(-1);
});

it('lets a new venue take over the check-in code of a deleted venue, which is restored without it', async () => {
  const { ask, world } = setUp();
  const ground = [...calendarOf(world, 'saltmarsh').venues.values()].find(({ kestroUrl }) => kestroUrl)!;
  const save = async (fields: Partial<EventVenue>) =>
    (await ask('Gwenllian Prys-Abercrombie', 'saveAddress', { address: { ...ground, ...fields } })).address;
  const pitch = { addressId: -1, venueName: 'New pitch' };
  await expect(save(pitch)).rejects.toThrow('Another venue has this link');
  await save({ deleted: Date.now() });
  expect((await save({ deleted: -1 })).kestroUrl).toBe(ground.kestroUrl);
  await save({ deleted: Date.now() });
  expect((await save(pitch)).kestroUrl).toBe(ground.kestroUrl);
  expect((await save({ deleted: -1 })).kestroUrl).toBe('');
});

it('sends an event without anyone’s own status, so that each device keeps its own', async () => {
  const { ask, next, world } = setUp();
  const { eventFixtureId } = next('Women’s 2nds');
  const pushed: unknown[] = [];
  world.sendPush = ({ data }) => pushed.push(JSON.parse(JSON.stringify(data)));
  const fields = { eventFixtureId, localId: 1, sendPrompts: false, updateFields: { kit: 'Second kit' } };
  await ask(manager, 'saveEvent', fields);
  expect(pushed).toMatchObject([{ eventFixture: { kit: 'Second kit' } }]);
  expect(pushed[0]).not.toHaveProperty('eventFixture.eventUserStatus');
  expect(pushed[0]).not.toHaveProperty('eventFixture.unseen');
});

it('removes an event from a family’s calendars if their child is no longer invited', async () => {
  const { ask, id, next, world } = setUp();
  const training = next('Under 14 Herons', 'Training');
  const guest = answer(training, id(son));
  const admin = 'Gwenllian Prys-Abercrombie';
  await ask(admin, 'addEventFixtureUser', { ...guest, sendPrompts: false });
  const told = new Map<number, EventFixture>();
  world.sendPush = ({ data, userIds = [] }) => {
    for (const who of userIds) {
      told.set(who, (data as { eventFixture: EventFixture }).eventFixture);
    }
  };
  await ask(admin, 'removeEventFixtureUser', guest);
  const isGone = (name: string) => (told.get(id(name))?.deletedDate ?? -1) > 0;
  expect([player, son, admin].map(isGone)).toEqual([true, true, false]);

  // A phone that was switched off receives the change later.
  const isLiveFor = async (name: string) => {
    const { eventFixtures } = await ask(name, 'syncEvents', { syncTimestamp: Date.now() - MINUTE_MS });
    const found = eventFixtures.find(({ eventFixtureId }) => eventFixtureId === training.eventFixtureId);
    return found && found.deletedDate === -1;
  };
  expect([await isLiveFor(player), await isLiveFor(son), await isLiveFor(admin)]).toEqual([
    false,
    false,
    true,
  ]);
  await ask(admin, 'addEventFixtureUser', { ...guest, sendPrompts: false });
  expect(await isLiveFor(son)).toBe(true);
});

it('does not show members a draft selection or other people’s answers when they answer', async () => {
  const { ask, id, next, world } = setUp();
  const match = next('Women’s 2nds');
  const { eventFixtureId, startDate } = match;
  const place = { eventFixtureId, targetUserAccountId: id(player), notifyUser: false, position: 'Bench' };
  await ask(manager, 'dropFromEvent', place);
  await ask(manager, 'draftForEvent', { ...place, delete: false });

  const hidden = { responseType: 'No', draftSelection: -1, position: '' };
  const no = { ...answer(match, id(player)), responseType: 'No' as const, responseMessage: 'Surgery' };
  expect((await ask(player, 'respondToEvent', no)).eventUser).toMatchObject(hidden);
  const own = { targetUserAccountId: id(player), from: Date.now(), to: startDate };
  const attended = (await ask(player, 'getContactsAttendance', own)).eventFixtures;
  expect(attended.find((event) => event.eventFixtureId === eventFixtureId)?.eventUserStatus).toMatchObject(
    hidden,
  );
  const { addressBookId } = world.clubs.get('saltmarsh')!;
  const family = { userAccountIds: [id(player)], addressBookIds: [addressBookId] };
  const { events } = await ask(player, 'getUsersEvents', family);
  expect(events.find((event) => event.eventFixtureId === eventFixtureId)?.eventUser).toMatchObject(hidden);

  // The reply to an outdated answer contains the newer one. Other families mustn’t see it, so their request is refused.
  const late = ask('Wren Ito', 'respondToEvent', answer(match, id(player)), { waited: 600_000 });
  await expect(late).rejects.toThrow('your family');
});

it('puts a series of events into one batch, however long its planning takes', async () => {
  const { ask, next, team } = setUp();
  const { startDate } = next('Women’s 2nds');
  const plan = async (series?: string) => {
    const updateFields = { title: 'Training', eventType: 'Training' as const, startDate };
    const contactLabelIds = [team('Women’s 2nds')];
    const made = {
      eventFixtureId: -1,
      localId: 1,
      updateFields,
      contactLabelIds,
      sendPrompts: false,
      series,
    };
    return (await ask(manager, 'saveEvent', made)).eventFixture.batchId;
  };
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    const first = await plan('Tuesdays');
    const others = [await plan('Thursdays'), await plan(), await plan()];
    vi.setSystemTime(Date.now() + HOUR_MS);
    expect(await plan('Tuesdays')).toBe(first);
    expect(new Set([first, ...others]).size).toBe(4);
  } finally {
    vi.useRealTimers();
  }
});

it('shows no events to people in the waiting room, even through methods that they may use', () => {
  const { world, id, next } = setUp();
  const { eventFixtureId } = next('Women’s 2nds');
  const open = () => new EventView(new Session(world, id(player), 'saltmarsh')).find(eventFixtureId);
  expect(open()).toMatchObject({ eventFixtureId });
  world.membership('saltmarsh', id(player))!.waiting = { since: Date.now(), teamId: -1, message: '' };
  expect(open).toThrow('We can’t find this event');
});
