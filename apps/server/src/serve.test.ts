import { socketPath, socketProtocols } from '@common/wire/connection';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import { serve } from './serve';
import { createUnconfirmedAccount, setPassword } from './sign-up/accounts';

/** Tests get more time, because a build and browsers may run on the same machine. */
const BUSY_MACHINE = { timeout: 20_000 };

const updateFields = { title: 'Throw-ins', startDate: 1 };

async function setUp() {
  const server = await serve();
  onTestFinished(() => server.close());
  const open = async (name: string, prove = true, uuid = '') => {
    const { userAccountId } = server.world.personNamed(name);
    const protocols = socketProtocols(prove ? server.world.sharedCredentialOf(userAccountId) : 'guess');
    const socket = new WebSocket(
      `${server.url.replace('http', 'ws')}${socketPath}?ci=1&userId=${userAccountId}&uuid=${uuid}`,
      protocols,
    );
    const frames: Record<string, unknown>[] = [];
    socket.on('message', (text) => frames.push(JSON.parse(String(text))));
    await new Promise((opened) => socket.on('open', opened));
    return { socket, frames, next: () => new Promise((came) => socket.once('message', came)) };
  };
  return { server, open };
}

it.each(['{', '[]', 'null', '"text"'])(
  'closes a connection that sends %s, and keeps serving the others',
  async (frame) => {
    const { open } = await setUp();
    const bad = await open('Noor Haddad');
    const closed = new Promise((code) => bad.socket.on('close', code));
    bad.socket.send(frame);
    expect(await closed).toBe(1007);

    const good = await open('Noor Haddad');
    for (const odd of [{}, { method: 7 }, { method: '__proto__' }, { method: 'initUser', metadata: 'x' }]) {
      const answered = good.next();
      good.socket.send(JSON.stringify(odd));
      await answered;
    }
    expect(good.frames.map(({ responseType }) => responseType)).toEqual(['error', 'error', 'error', 'error']);
    const pinged = good.next();
    good.socket.send(JSON.stringify({ ping: true }));
    await pinged;
    expect(good.frames.at(-1)).toEqual({ type: 'Ping', message: 'P' });
  },
);

it('sends updates only to members of the club, and not to the device that made the change', async () => {
  const { server, open } = await setUp();
  const [maelle, noor, waiting, stranger] = await Promise.all([
    open('Maëlle Kowalczyk'),
    open('Noor Haddad'),
    open('Priyanka Venkataraghavan'),
    open('Noor Haddad', false),
  ]);
  const team = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds');
  const event = {
    eventFixtureId: -1,
    localId: 1,
    sendPrompts: false,
    updateFields,
    contactLabelIds: [team?.teamId],
  };
  const metadata = { uuid: 'one' };
  maelle.socket.send(JSON.stringify({ method: 'saveEvent', club: 'saltmarsh', ...event, metadata }));
  await vi.waitUntil(() => maelle.frames.length === 1, BUSY_MACHINE);
  server.push('saveEvent', 'saltmarsh', {} as never);
  await vi.waitUntil(() => noor.frames.length === 2 && maelle.frames.length === 2, BUSY_MACHINE);
  expect(maelle.frames.map(({ method }) => method)).toEqual(['r_saveEvent', 'b_saveEvent']);
  expect([...waiting.frames, ...stranger.frames]).toEqual([]);
});

it('answers a posted request in the same form as over the websocket', async () => {
  const { server, open } = await setUp();
  const userAccountId = server.world.personNamed('Maëlle Kowalczyk').userAccountId;
  const asked = {
    method: 'initUser',
    club: '',
    metadata: { uuid: 'long' },
    padding: 'x'.repeat(9000),
    userAccountId,
    userHash: server.world.sharedCredentialOf(userAccountId),
  };
  const post = (body: string) => fetch(`${server.url}${socketPath}?uuid=mine`, { method: 'POST', body });
  expect(await (await post(JSON.stringify(asked))).json()).toMatchObject({
    method: 'r_initUser',
    responseType: 'success',
    metadata: { uuid: 'long' },
    responseData: { user: { firstName: 'Maëlle' } },
  });
  expect((await post('{')).status).toBe(400);

  const [mine, other] = [await open('Maëlle Kowalczyk', true, 'mine'), await open('Maëlle Kowalczyk')];
  const saved = {
    method: 'saveEvent',
    club: 'saltmarsh',
    eventFixtureId: -1,
    localId: 1,
    sendPrompts: false,
    updateFields,
  };
  await post(JSON.stringify({ ...asked, ...saved }));
  await vi.waitUntil(() => other.frames.length, BUSY_MACHINE);
  expect(other.frames).toMatchObject([{ method: 'b_saveEvent', broadcastData: { originUuid: 'mine' } }]);
  expect(mine.frames).toEqual([]);
});

it.each([
  ['more fields than any form has', 'a&'.repeat(200), 413],
  ['a name that is none', `${'+'.repeat(1000)}=1`, 413],
  ['a long text where there is no picture', `userAccountId=${'1'.repeat(20_000)}`, 413],
  ['a long picture, with odd signs', `imageDataString=${'+%zz%'.repeat(20_000)}&userAccountId=1`, 200],
])('stops reading a form with %s at the size limit', async (_, body, status) => {
  const { server } = await setUp();
  const headers = { 'content-type': 'application/x-www-form-urlencoded' };
  const address = `${server.url}/brivel/UserProfile/S3SetProfileImage.do`;
  expect((await fetch(address, { method: 'POST', headers, body })).status).toBe(status);
});

it('reads the fields of a form exactly as they were typed', async () => {
  const { server } = await setUp();
  const typed = { email: 'a+b@people.example', password: '100% “ñ” & = é+%zz' };
  const { userAccountId } = createUnconfirmedAccount(server.world, typed.email);
  setPassword(server.world, userAccountId, typed.password);
  const body = new URLSearchParams({ userAccountId: String(userAccountId), password: typed.password });
  const answer = await fetch(`${server.url}/brivel/Login/CheckPassword.do`, { method: 'POST', body });
  expect(await answer.json()).toHaveProperty('userHash');
});

it('explains what to do if somebody opens an old link to a provider', async () => {
  const { server } = await setUp();
  const headers = { accept: 'text/html', 'accept-language': 'es' };
  const answer = await fetch(`${server.url}/outside/accounts/old`, { headers });
  expect(answer.status).toBe(404);
  expect(await answer.text()).toContain('Este enlace ya no funciona');
});

it('keeps running after a request for an invalid address', async () => {
  const { server } = await setUp();
  const status = async (path: string) => (await fetch(server.url + path)).status;
  expect(await status('/media/portraits/%E0%A4%A')).toBe(400);
  expect(await status('/media/portraits/7.svg')).toBe(404);
  expect(await status('/media/portraits/1001.svg')).toBe(200);
});
