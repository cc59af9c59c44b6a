import { localCaptchaToken } from '@common/captcha-token';
import { MINUTE_MS } from '@common/time';
import type { OneTimeAnswer, OneTimeCheck } from '@common/wire/sign-up';
import { expect, it, vi } from 'vitest';
import type { PathRequest } from '../handlers';
import { World } from '../world';
import { checkPassword, createUnconfirmedAccount, setPassword } from './accounts';
import { oneTimeCodePaths } from './one-time-codes';

function setUp() {
  const world = new World();
  const paths = oneTimeCodePaths(world);
  const ask = (path: string, request: Partial<PathRequest>) =>
    paths[`POST /brivel/Login/${path}.do`]?.(request as PathRequest);
  return {
    world,
    send: (action: 'SendOneTimeLogin' | 'SendOneTimeRegister', email: string) =>
      ask(action, {
        fields: { email, recaptchaToken: localCaptchaToken(action), dataMap: '{"targetPage":"/welcome/in"}' },
      }) as OneTimeAnswer,
    check: (email: string, otc: string) =>
      ask('CheckOneTimeLogin', { query: new URLSearchParams({ email, otc }) }) as OneTimeCheck,
    lastLink: () => /\/welcome\/in\/(\w+)/.exec(world.outbox.letters.at(-1)?.text ?? '')?.[1] ?? '',
    lastCode: () => world.outbox.letters.at(-1)?.subject.split(' ')[0] ?? '',
  };
}

it('signs in the owner of an address once, and distinguishes wrong, used and expired codes', () => {
  vi.useFakeTimers();
  const { world, send, check, lastCode } = setUp();
  const noor = [...world.accounts.values()].find(({ firstName }) => firstName === 'Noor')!;

  expect(send('SendOneTimeRegister', noor.email)).toEqual({ result: 'please_use_login' });
  expect(send('SendOneTimeLogin', noor.email.toUpperCase())).toMatchObject({ result: 'sent_email' });
  const code = lastCode();
  expect(check(noor.email, code === '00000' ? '11111' : '00000')).toEqual({ refused: 'wrong' });
  const { user } = check(noor.email, code) as OneTimeCheck;
  expect(world.ownerOf(user!.userHash)).toBe(noor.userAccountId);
  expect(check(noor.email, code)).toEqual({ refused: 'used' });

  send('SendOneTimeLogin', noor.email);
  vi.advanceTimersByTime(16 * MINUTE_MS);
  expect(check(noor.email, lastCode())).toEqual({ refused: 'old' });
});

it('gives a new person a new account, or the account that a club created for the address', () => {
  const { world, send, check, lastCode } = setUp();
  expect(send('SendOneTimeLogin', 'new@people.example')).toEqual({ result: 'please_use_register' });
  send('SendOneTimeRegister', 'new@people.example');
  expect(check('new@people.example', lastCode())).toMatchObject({
    user: { email: 'new@people.example' },
    clubs: [],
  });

  const entered = world.addAccount({
    firstName: 'Ana',
    lastName: 'Ruiz',
    email: 'ana@people.example',
    registered: -1,
  });
  world.joinClub('saltmarsh', entered.userAccountId);
  send('SendOneTimeRegister', 'ana@people.example');
  expect(check('ana@people.example', lastCode())).toMatchObject({
    user: { firstName: 'Ana' },
    clubs: [{ club: 'saltmarsh' }],
  });
});

it('ends a code after five wrong attempts, without affecting other people', () => {
  const { send, check, lastCode, lastLink } = setUp();
  const [mine, theirs] = ['mine@people.example', 'theirs@people.example'];
  const guess = (times: number) => {
    for (let left = times; left; left--) {
      check(mine, `guess ${left}`);
    }
  };
  send('SendOneTimeRegister', theirs);
  const other = lastCode();
  send('SendOneTimeRegister', mine);
  const first = lastCode();
  expect(check(theirs, first)).toEqual({ refused: 'wrong' });
  guess(5);
  expect(check(mine, first)).toEqual({ refused: 'ended' });

  // Requesting a new code after every five attempts only slows the guessing down.
  for (let round = 0; round < 3; round++) {
    send('SendOneTimeRegister', mine);
    guess(5);
  }
  // The next code is therefore longer, and the owner can sign in however many attempts others make.
  expect(send('SendOneTimeRegister', mine)).toMatchObject({ aLen: 8 });
  guess(200);
  expect(send('SendOneTimeRegister', mine)).toMatchObject({ aLen: 8 });
  const [link, code] = [lastLink(), lastCode()];
  expect(check(mine, code)).toMatchObject({ clubs: [] });
  expect(check('', link)).toEqual({ refused: 'used' });
  expect(check(theirs, other)).toMatchObject({ clubs: [] });
});

it('gives an account to the owner of its address, even if a stranger created it', () => {
  const { world, send, check, lastCode } = setUp();
  const account = createUnconfirmedAccount(world, 'later@people.example');
  const { userAccountId } = account;
  setPassword(world, userAccountId, 'known to the stranger');
  const kept = world.createCredential(userAccountId);
  const proven = () => {
    send('SendOneTimeLogin', account.email);
    return check(account.email, lastCode()).user!.userHash;
  };
  const own = proven();
  expect(world.ownerOf(own)).toBe(userAccountId);
  expect([world.ownerOf(kept), checkPassword(world, userAccountId, 'known to the stranger')]).toEqual([
    0,
    false,
  ]);
  // Signing in on another device ends no earlier sign-in.
  proven();
  expect(world.ownerOf(own)).toBe(userAccountId);
});

it('limits the codes that others can request for an address, and keeps the last code valid', () => {
  const { world, send, check, lastCode } = setUp();
  const { email } = world.personNamed('Noor Haddad');
  const before = world.outbox.letters.length;
  for (let left = 100; left; left--) {
    expect(send('SendOneTimeLogin', email)).toMatchObject({ result: 'sent_email' });
  }
  expect(world.outbox.letters.length - before).toBe(5);
  expect(check(email, lastCode())).toHaveProperty('user');
  send('SendOneTimeLogin', email);
  expect(world.outbox.letters.length - before).toBe(6);
});
