/*
 * Tests how the app takes over a connection that was opened before it started. A fake worker, its
 * past events and one early request are put into a global variable before the app starts. The
 * messages posted to that worker then show whether the app kept the connection or opened another.
 */
import { Environment } from '@common/environment';
import { afterEach, expect, it, vi } from 'vitest';
import { socketEndpoint } from './ahead';
import { startConnectedApp } from './fake-server';

/** Simulates a connection that was opened before the app started. */
function connectAhead(userHash: string, events: object[]) {
  // The hash becomes part of the protocols, so another hash gives an address that doesn't fit the
  // person who starts the app.
  const address = socketEndpoint(Environment.websocketHost, userHash, {
    connectionNumber: 0,
    userId: '7',
    uuid: 'early',
  });
  const worker = { postMessage: vi.fn(), onmessage: null as ((event: object) => void) | null };
  const questions = [{ method: 'initUser', club: 'saltmarsh', metadata: { uuid: 'asked' } }];
  const order = { id: 0, ...address };
  Object.assign(globalThis, {
    earlyConnection: { worker, uuid: 'early', openCommand: order, events, requests: questions },
  });
  return worker;
}

const told = (uuid: string, responseData: object) => {
  const frame = { method: 'r_initUser', club: 'saltmarsh', metadata: { uuid }, responseData };
  return { id: 0, text: JSON.stringify(frame) };
};

// The variable is global and would otherwise reach the next test.
afterEach(() => (globalThis.earlyConnection = undefined));

it('continues the connection that was opened before the app started, and repeats no early request', async () => {
  const worker = connectAhead('hash', [{ id: 0, isOpen: true }, told('asked', { is: 'early' })]);
  const { server, socket } = await startConnectedApp();
  expect(await socket.request('initUser', {})).toEqual({ is: 'early' });
  expect(worker.postMessage).not.toHaveBeenCalled();

  // The early answer is used up now, so an equal request is really sent, and its answer must carry
  // the new uuid.
  const again = socket.request('initUser', {});
  const { metadata } = JSON.parse(worker.postMessage.mock.calls[0]?.[0].text);
  worker.onmessage?.({ data: told(metadata.uuid, { is: 'late' }) });
  expect(await again).toEqual({ is: 'late' });
  expect(server.addresses).toEqual([]);
});

it.each([
  ['for somebody else', 'another', [{ id: 0, isOpen: true }]],
  ['and broke', 'hash', [{ id: 0, code: 1006 }]],
])('opens a new connection if an early one existed %s', async (_, userHash, events) => {
  const worker = connectAhead(userHash, events);
  await startConnectedApp();
  // Id 0 belongs to the early connection, and id 1 to its replacement.
  expect(worker.postMessage.mock.calls).toEqual([
    [{ id: 0 }],
    [expect.objectContaining({ id: 1, protocols: expect.arrayContaining(['hash.hash']) })],
  ]);
});
