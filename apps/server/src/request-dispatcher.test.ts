import { expect, it } from 'vitest';
import { calendarOf } from './events/state';
import { RequestDispatcher } from './request-dispatcher';
import { World } from './world';

function setUp(memory?: number) {
  const world = new World();
  const dispatcher = new RequestDispatcher(world, memory);
  let count = 0;
  const ask = async (name: string, method: string, fields: object = {}, uuid = `uuid ${++count}`) => {
    const { userAccountId } = world.personNamed(name);
    const userHash = world.sharedCredentialOf(userAccountId);
    const text = await dispatcher.answer({
      syncTimestamp: -1,
      localId: 1,
      sendPrompts: false,
      eventFixtureId: 1,
      e: '',
      method,
      club: 'saltmarsh',
      userAccountId,
      userHash,
      metadata: { uuid },
      ...fields,
    });
    return text && JSON.parse(text);
  };
  return { world, dispatcher, ask };
}

const training = { eventFixtureId: -1, updateFields: { title: 'Throw-ins', startDate: 1 } };
const refused = (responseMessage: string) => ({ responseType: 'error', responseMessage });

it.each([
  ['a member of another club', 'Noor Haddad', { club: 'hollowood' }, 'You are not a member of this club'],
  ['who waits to be accepted', 'Priyanka Venkataraghavan', {}, 'The club has to accept you first'],
  ['a wrong hash', 'Noor Haddad', { userHash: 'guess' }, 'Please sign in again'],
  ['no hash', 'Noor Haddad', { userHash: undefined }, 'Please sign in'],
])('refuses %s', async (_, name, fields, words) => {
  const { ask } = setUp();
  expect(await ask(name, 'syncEvents', fields)).toMatchObject(refused(words));
});

it.each([
  ['null for a text', { firstName: null }, 'updateProfile.updateFields.firstName'],
  ['a record for a text', { lastName: { toString: 1 } }, 'updateProfile.updateFields.lastName'],
  ['a text without an end', { firstName: 'x'.repeat(20_000) }, 'This text is too long'],
])('refuses %s before any handler receives it', async (_, updateFields, words) => {
  const { world, ask } = setUp();
  const { userAccountId: targetUserAccountId } = world.personNamed('Noor Haddad');
  const who = { addressId: 1, addressBookId: 101, targetUserAccountId };
  const answer = await ask('Noor Haddad', 'updateProfile', { ...who, updateFields });
  expect(answer.responseMessage).toContain(words);
});

it('refuses a request without a required field, or one that would take too long to process', async () => {
  const { ask } = setUp();
  const deep = '['.repeat(5000) + ']'.repeat(5000);
  const cases: [string, object, string][] = [
    ['getEventFixture', { eventFixtureId: undefined }, 'This is missing: getEventFixture.eventFixtureId'],
    ['eventFixturesUsers', { eventFixtureIds: Array(20_000).fill(1) }, 'That’s too many'],
    [
      'saveEvent',
      { ...training, updateFields: { firstPrompt: 1e300 } },
      'saveEvent.updateFields.firstPrompt',
    ],
    ['getResources', { refresh: false, targets: JSON.parse(deep) }, 'getResources.targets'],
  ];
  for (const [method, fields, words] of cases) {
    expect((await ask('Noor Haddad', method, fields)).responseMessage).toContain(words);
  }
});

it('identifies the sender by the credential, because a method may name another person', async () => {
  const { world, dispatcher, ask } = setUp();
  await ask('Noor Haddad', 'syncEvents', { userAccountId: 1002 });
  const { userAccountId } = world.personNamed('Noor Haddad');
  expect(dispatcher.received).toMatchObject([{ userAccountId, fields: { userAccountId: 1002 } }]);
});

it('handles a repeated request only once, and returns the same answer', async () => {
  const { ask } = setUp();
  const first = ask('Maëlle Kowalczyk', 'saveEvent', training, 'same');
  const again = ask('Maëlle Kowalczyk', 'saveEvent', training, 'same');
  expect(await again).toEqual(await first);
  const { responseData } = await ask('Maëlle Kowalczyk', 'syncEvents');
  const saved = responseData.eventFixtures.filter(({ title }: { title: string }) => title === 'Throw-ins');
  expect(saved).toHaveLength(1);
});

it('remembers a member’s request, however many requests others make', async () => {
  const { ask } = setUp(5000);
  const save = () => ask('Maëlle Kowalczyk', 'saveEvent', training, 'same');
  const { responseData } = await save();
  for (let count = 0; count < 5; count++) {
    await ask('Noor Haddad', 'getMembers');
  }
  expect((await save()).responseData).toEqual(responseData);
});

it('delays, refuses or drops only the next answer of a method', async () => {
  const { dispatcher, ask } = setUp();
  dispatcher.addTrouble('saveEvent', { refuse: 'Not today' });
  dispatcher.addTrouble('saveEvent', { drop: true });
  expect(await ask('Maëlle Kowalczyk', 'saveEvent', training, 'a')).toMatchObject(refused('Not today'));
  expect(await ask('Maëlle Kowalczyk', 'saveEvent', training, 'b')).toBeUndefined();
  const known = (await ask('Maëlle Kowalczyk', 'saveEvent', training, 'b')).responseData.eventFixture;
  const next = (await ask('Maëlle Kowalczyk', 'saveEvent', training, 'c')).responseData.eventFixture;
  expect(next.eventFixtureId).toBe(known.eventFixtureId + 1);
});

it('lets managers manage their own teams and those below, administrators all teams, and nobody another club', () => {
  const { world } = setUp();
  const team = (name: string) => world.teamsOf('saltmarsh').find((one) => one.name === name)!.teamId;
  const may = (name: string, teamName: string, club = 'saltmarsh') =>
    world.canManageTeam(club, world.personNamed(name).userAccountId, team(teamName));
  const maelle = world.membership('saltmarsh', world.personNamed('Maëlle Kowalczyk').userAccountId)!;
  expect([may('Maëlle Kowalczyk', 'Women’s 2nds'), may('Maëlle Kowalczyk', 'Men’s 1sts')]).toEqual([
    true,
    false,
  ]);
  world.assignToTeam(maelle, team('Seniors'), 'Manager');
  expect(may('Maëlle Kowalczyk', 'Men’s 1sts')).toBe(true);
  expect(may('Noor Haddad', 'Women’s 2nds')).toBe(false);
  expect(may('Gwenllian Prys-Abercrombie', 'Under 10 Sprats')).toBe(true);
  expect(may('Gwenllian Prys-Abercrombie', 'Under 10 Sprats', 'hollowood')).toBe(false);
});

it('creates the same people at every start, and no address twice', () => {
  const [one, other] = [new World({ key: 'k' }), new World({ key: 'k' })];
  expect([...one.accounts.values()].map(({ email }) => email)).toEqual(
    [...other.accounts.values()].map(({ email }) => email),
  );
  expect(one.sharedCredentialOf(1001)).toBe(other.sharedCredentialOf(1001));
  const emails = [...one.accounts.values()].map(({ email }) => email).filter(Boolean);
  expect(new Set(emails).size).toBe(emails.length);
});

it('lets a page that draws an event show the event, but do nothing else', async () => {
  const { world, ask } = setUp();
  const { userAccountId } = world.personNamed('Maëlle Kowalczyk');
  const userHash = world.issuePass({ userAccountId, club: 'saltmarsh', eventFixtureId: 1 });
  const draw = (method: string, fields = {}) => ask('Maëlle Kowalczyk', method, { userHash, ...fields });

  const { responseData } = await draw('phantomUser');
  expect(responseData.user).toMatchObject({ firstName: 'Maëlle', userHash: '' });
  expect(responseData.dravoVouchers.map(({ club }: { club: string }) => club)).toEqual(['saltmarsh']);
  expect(await draw('syncEvents')).toMatchObject({ responseType: 'success' });

  const no = refused('This page may only show what it was made for');
  expect(await draw('saveEvent', training)).toMatchObject(no);
  expect(await draw('initUser')).toMatchObject(no);
  expect(await draw('syncEvents', { club: 'tern' })).toMatchObject(no);
});

it('gives the website only public information about the club, and no e-mail addresses', async () => {
  const { world, ask } = setUp();
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  const userHash = world.issuePass({ purpose: 'render', userAccountId, club: 'saltmarsh' });
  const record = world.clubs.get('saltmarsh')!;
  const alertTicker = { text: 'Pitch closed', expiry: Date.now() + 1000, onWeb: true };
  record.partnerData = { ...record.partnerData, alertTicker };
  record.sitesData = { ...record.sitesData!, clubEmail: { general: ['hello@club.example'], juniors: [''] } };
  const answer = await ask('Gwenllian Prys-Abercrombie', 'phantomUser', { userHash });
  const [club] = answer.responseData.dravoVouchers;
  expect(club.partnerData).toEqual({ alertTicker });
  expect(club.sitesData.clubEmail).toEqual({ general: ['*'], juniors: [] });
});

it('hides members from a widget on the web', async () => {
  const { world, ask } = setUp();
  const { userAccountId } = world.personNamed('Maëlle Kowalczyk');
  const apiKey = world.issuePass({ userAccountId, club: 'saltmarsh' });
  const show = (method: string) => ask('Maëlle Kowalczyk', method, { userHash: '', apiKey });
  expect(await show('initWidgetUser')).toMatchObject({ responseType: 'success' });
  expect(await show('getContacts')).toMatchObject({ responseType: 'error' });
});

it('hides the notes of events from a widget on the web', async () => {
  const { world, ask } = setUp();
  const { userAccountId } = world.personNamed('Maëlle Kowalczyk');
  const { events } = calendarOf(world, 'saltmarsh');
  const [event] = events.values();
  const { eventFixtureId } = event!;
  const apiKey = world.issuePass({ userAccountId, club: 'saltmarsh' });
  const show = async (fields: object) =>
    (await ask('Maëlle Kowalczyk', 'getEventFixture', { eventFixtureId, ...fields })).responseData
      .eventFixture;
  events.set(eventFixtureId, { ...event!, notes: 'The key lies under the mat' });
  expect((await show({})).notes).toContain('under the mat');
  expect((await show({ userHash: '', apiKey })).notes).toBe('');
  events.set(eventFixtureId, { ...event!, notes: '<p>Conceded</p><p>Their keeper was ill</p>' });
  expect((await show({ userHash: '', apiKey })).notes).toBe('Conceded');
  // Events of a committee are not shown at all.
  const { teamId } = world.teamsOf('saltmarsh').find(({ kind }) => kind === 'group')!;
  events.set(eventFixtureId, { ...event!, contactLabelIds: [teamId] });
  expect((await show({})).eventFixtureId).toBe(eventFixtureId);
  const asked = { eventFixtureId, userHash: '', apiKey };
  expect(await ask('Maëlle Kowalczyk', 'getEventFixture', asked)).toMatchObject({ responseType: 'error' });
});
