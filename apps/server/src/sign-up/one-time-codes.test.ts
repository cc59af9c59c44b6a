import { humanToken } from '@common/human-token';
import type { OneTimeAnswer, OneTimeCheck } from '@common/wire/sign-up';
import { expect, it, vi } from 'vitest';
import type { PathRequest } from '../handlers';
import { World } from '../world';
import { oneTimeCodePaths } from './one-time-codes';

function setUp() {
  const world = new World();
  const paths = oneTimeCodePaths(world);
  const ask = (path: string, request: Partial<PathRequest>) =>
    paths[`POST /brivel/Login/${path}.do`]?.(request as PathRequest);
  return {
    world,
    send: (action: 'SendOneTimeLogin' | 'SendOneTimeRegister', email: string) =>
      ask(action, { fields: { email, recaptchaToken: humanToken(action) } }) as OneTimeAnswer,
    check: (otc: string) => ask('CheckOneTimeLogin', { query: new URLSearchParams({ otc }) }) as OneTimeCheck,
    lastCode: () => world.outbox.letters.at(-1)?.subject.slice(0, 5) ?? '',
  };
}

it('signs the owner of an address in, once, and tells a wrong, used and old code apart', () => {
  vi.useFakeTimers();
  const { world, send, check, lastCode } = setUp();
  const noor = [...world.accounts.values()].find(({ firstName }) => firstName === 'Noor')!;

  expect(send('SendOneTimeRegister', noor.email)).toEqual({ result: 'please_use_login' });
  expect(send('SendOneTimeLogin', noor.email.toUpperCase())).toEqual({ result: 'sent_email' });
  const code = lastCode();
  expect(check(code === '00000' ? '11111' : '00000')).toEqual({ refused: 'wrong' });
  const { user } = check(code) as OneTimeCheck;
  expect(world.ownerOf(user!.userHash)).toBe(noor.userAccountId);
  expect(check(code)).toEqual({ refused: 'used' });

  send('SendOneTimeLogin', noor.email);
  vi.advanceTimersByTime(16 * 60_000);
  expect(check(lastCode())).toEqual({ refused: 'old' });
});

it('gives a newcomer an account, or the one that a club made for that address', () => {
  const { world, send, check, lastCode } = setUp();
  expect(send('SendOneTimeLogin', 'new@people.example')).toEqual({ result: 'please_use_register' });
  send('SendOneTimeRegister', 'new@people.example');
  expect(check(lastCode())).toMatchObject({ user: { email: 'new@people.example' }, clubs: [] });

  const entered = world.addAccount({
    firstName: 'Ana',
    lastName: 'Ruiz',
    email: 'ana@people.example',
    registered: -1,
  });
  world.join('saltmarsh', entered.userAccountId);
  send('SendOneTimeRegister', 'ana@people.example');
  expect(check(lastCode())).toMatchObject({ user: { firstName: 'Ana' }, clubs: [{ club: 'saltmarsh' }] });
});

it('takes no code for a minute after many wrong ones', () => {
  vi.useFakeTimers();
  const { send, check, lastCode } = setUp();
  send('SendOneTimeRegister', 'new@people.example');
  for (let guess = 0; guess < 20; guess++) check(`guess ${guess}`);
  expect(check(lastCode())).toEqual({ refused: 'busy' });
  vi.advanceTimersByTime(61_000);
  expect(check(lastCode())).toMatchObject({ clubs: [] });
});
