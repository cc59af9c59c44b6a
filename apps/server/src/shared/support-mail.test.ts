/*
 * Sends one support form to a running server and checks the letter in its outbox.
 */
import { Environment } from '@common/environment';
import { expect, it, onTestFinished } from 'vitest';
import { serve } from '../serve';

it('forwards a message to the support team unchanged', async () => {
  const server = await serve();
  onTestFinished(() => server.close());
  const text = 'Zoë & Łukasz 🙂: +44 1632 960983 = 50%';
  // `escape` writes `Ł` as `%u0141` and leaves `+` alone, unlike `encodeURIComponent`, and the
  // text must still arrive unchanged.
  const body = `recipient=${escape(Environment.supportAddress)}&subject=Help&Comments=${escape(text)}&timezone=0`;
  const headers = { 'content-type': 'application/x-www-form-urlencoded' };
  await fetch(`${server.url}/servlet/EmailForm`, { method: 'POST', headers, body });
  expect(server.world.outbox.letters).toMatchObject([{ subject: 'Help', text }]);
});
