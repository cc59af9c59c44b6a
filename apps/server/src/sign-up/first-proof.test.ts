import { humanToken } from '@common/human-token';
import type { MobileAnswer, OneTimeCheck, SocialAnswer } from '@common/wire/sign-up';
import { expect, it } from 'vitest';
import type { File, PathRequest } from '../handlers';
import { World } from '../world';
import { oneTimeCodePaths } from './one-time-codes';
import { phonePaths } from './phones';
import { providerPaths } from './providers';

const [number, email] = ['+447700955501', 'later@people.example'];

function setUp() {
  const world = new World();
  const paths = { ...phonePaths(world), ...oneTimeCodePaths(world), ...providerPaths(world) };
  const ask = (path: string, query: Record<string, string>, userId = 0) => {
    const request = { query: new URLSearchParams(query), fields: query, userId, language: 'en' };
    return paths[path as keyof typeof paths]?.(request as unknown as PathRequest);
  };
  /** Asks for a code, and tells where it went. */
  const send = (way: string) => {
    const before = world.outbox.letters.length;
    if (way === number) {
      const fields = { mobileNumber: way, recaptchaToken: humanToken('RegisterMobile') };
      expect(ask('GET /brivel/RegisterMobile.do', fields) as MobileAnswer).toMatchObject({ success: true });
    } else {
      const fields = { email: way, recaptchaToken: humanToken('SendOneTimeLogin') };
      ask('POST /brivel/Login/SendOneTimeLogin.do', fields);
    }
    const { to, text } = world.outbox.letters.slice(before).find((letter) => /\b\d{5}\b/.test(letter.text))!;
    return { to, code: /\b\d{5}\b/.exec(text)?.[0] ?? '' };
  };
  const enter = (way: string, code: string, userId = 0) => {
    if (way === number) {
      const query = { mobileNumber: way, activationCode: code };
      return (ask('GET /brivel/VerifyMobile.do', query, userId) as { userHash?: string }).userHash;
    }
    const query = { email: way, otc: code };
    return (ask('POST /brivel/Login/CheckOneTimeLogin.do', query) as OneTimeCheck).user?.userHash;
  };
  return { world, ask, send, enter };
}

it.each([
  ['number', number, email],
  ['address', email, number],
])('gives an account to who first proves its %s, and no code to who held it before', (_, theirs, others) => {
  const { world, send, enter } = setUp();
  const mobiles = [{ number, mobileVerified: others === number }];
  const account = world.addAccount({ firstName: 'Ana', lastName: 'Ruiz', email, mobiles });
  if (theirs === email) world.unproven.add(account.userAccountId);
  const kept = world.signIn(account.userAccountId);
  const { to, code: early } = send(others);
  expect(to).toBe(others);

  const own = enter(theirs, send(theirs).code)!;
  expect([world.ownerOf(own), world.ownerOf(kept)]).toEqual([account.userAccountId, 0]);
  expect(enter(others, early)).toBeUndefined();
  // It is most often their own, too, and so stays.
  expect([account.email, account.mobiles[0]?.number]).toEqual([email, number]);
});

it('sends the code for what was there before to what its owner proved', () => {
  const { world, send, enter } = setUp();
  const mobiles = [{ number, mobileVerified: false }];
  const { userAccountId } = world.addAccount({ firstName: 'Ana', lastName: 'Ruiz', email, mobiles });
  const own = enter(number, send(number).code)!;
  const { to, code } = send(email);
  expect(to).toBe(number);
  expect(world.outbox.letters.at(-1)).toMatchObject({ to: email, subject: expect.stringContaining('phone') });
  expect(world.ownerOf(enter(email, code)!)).toBe(userAccountId);
  expect(world.ownerOf(own)).toBe(userAccountId);
});

it('signs nobody out who proves a number of their own while they are signed in', () => {
  const { world, send, enter } = setUp();
  const mobiles = [{ number, mobileVerified: false }];
  const account = world.addAccount({ firstName: 'Ana', lastName: 'Ruiz', email, mobiles });
  const here = world.signIn(account.userAccountId);
  enter(number, send(number).code, account.userAccountId);
  expect(world.ownerOf(here)).toBe(account.userAccountId);
  expect(account.mobiles[0]?.mobileVerified).toBe(true);
  expect(send(email).to).toBe(email);
});

it('ends the ways in through other services, too', () => {
  const { world, ask, send, enter } = setUp();
  const mobiles = [{ number, mobileVerified: false }];
  world.addAccount({ firstName: 'Sam', lastName: 'Newcomer', email: 'sam.google@people.example', mobiles });
  const login = () => {
    const { content } = ask('GET /outside/sign-in', { client_id: 'google' }) as File;
    const [, authorizationCode = ''] = /code=([\w-]+)[^>]*>Sam Newcomer/.exec(String(content)) ?? [];
    return ask('POST /brivel/GoogleLogin.do', { type: 'google', authorizationCode }) as SocialAnswer;
  };
  expect(login().user).toBeDefined();
  enter(number, send(number).code);
  expect(login()).toEqual({ error: 'please use your phone' });
});
