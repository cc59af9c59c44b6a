/*
 * Checks who controls an account, and who may open an inviting club, before and after an address
 * or number is proven. The tests mostly call the path handlers directly on a new `World` and read
 * codes and confirmation links from its outbox, as the recipients would. Requesting a code comes
 * before entering it, and the recipient matters as much as the code: it can differ from the
 * address that was entered. Credentials, memberships and the account object are then inspected in
 * the same `World`, so each step builds on the state that the one before it left.
 */
import { localCaptchaToken } from '@common/captcha-token';
import type { MobileAnswer, OneTimeCheck, SocialAnswer } from '@common/wire/sign-up';
import { expect, it, vi } from 'vitest';
import { rolesOf } from '../contacts/records';
import { changeSignIn, signInChangePaths, signInHandlers } from '../contacts/sign-in-changes';
import { type FileResponse, type PathRequest, Session } from '../handlers';
import { createPass } from '../passes';
import { requestSender } from '../testing/asking';
import { type Account, World } from '../world';
import { isInvitedPerson } from './accounts';
import { oneTimeCodePaths } from './one-time-codes';
import { phonePaths } from './phones';
import { providerPaths } from './providers';

const [number, email] = ['+447700955501', 'later@people.example'];

function setUp() {
  const world = new World();
  const paths = {
    ...phonePaths(world),
    ...oneTimeCodePaths(world),
    ...providerPaths(world),
    ...signInChangePaths(world),
  };
  // The same values are passed as query and as form fields, so one helper serves both GET and POST
  // paths. A `userId` of 0 stands for a device on which nobody is signed in.
  const ask = (path: string, query: Record<string, string>, userId = 0) => {
    const { subpath } = query;
    const request = { query: new URLSearchParams(query), fields: query, subpath, userId, language: 'en' };
    return paths[path as keyof typeof paths]?.(request as unknown as PathRequest);
  };
  /** Requests a code and returns it with the address or number that received it. */
  const send = (way: string, userId = 0) => {
    // Letters from earlier requests stay in the outbox. Only those after this position belong to
    // the current request, so an old code can’t be picked up by mistake.
    const before = world.outbox.letters.length;
    if (way === number) {
      const fields = { mobileNumber: way, recaptchaToken: localCaptchaToken('RegisterMobile') };
      expect(ask('GET /brivel/RegisterMobile.do', fields, userId) as MobileAnswer).toMatchObject({
        success: true,
      });
    } else {
      const fields = { email: way, recaptchaToken: localCaptchaToken('SendOneTimeLogin') };
      ask('POST /brivel/Login/SendOneTimeLogin.do', fields);
    }
    // One request may write to two recipients: the code goes to one, and a letter with links to
    // the other. The search for exactly five digits finds the letter with the code, and a longer
    // phone number doesn’t match because of the word boundaries.
    const { to, text } = world.outbox.letters.slice(before).find((letter) => /\b\d{5}\b/.test(letter.text))!;
    return { to, code: /\b\d{5}\b/.exec(text)?.[0] ?? '' };
  };
  // Returns the new credential, or `undefined` if the code is refused. `userId` matters only for
  // numbers, because the request for an email address is made without it.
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

const both = { firstName: 'Ana', lastName: 'Ruiz', email };

it.each([
  ['number', number, email],
  ['address', email, number],
])(
  'gives the account to the first person who proves its %s, and signs everyone else out',
  (_, way, other) => {
    const { world, send, enter } = setUp();
    const account = world.addAccount({ ...both, mobiles: [{ number, mobileVerified: false }] });
    // With the number unverified too, nothing in this account is confirmed. `addressForCode` then
    // has no confirmed address to fall back on, so each code goes to the address or number that
    // was entered.
    world.unverifiedAccountIds.add(account.userAccountId);
    const kept = world.createCredential(account.userAccountId);
    const { to, code: early } = send(other);
    expect(to).toBe(other);

    // The first proof renews the account’s credentials and withdraws codes sent to its other
    // addresses. That is why `kept` has no owner afterwards, and why `early`, although never used,
    // is refused.
    const own = enter(way, send(way).code)!;
    expect([world.ownerOf(own), world.ownerOf(kept)]).toEqual([account.userAccountId, 0]);
    expect(enter(other, early)).toBeUndefined();
    // The other address or number usually belongs to the same person, so the account keeps it.
    expect([account.email, account.mobiles[0]?.number]).toEqual([email, number]);
  },
);

it.each([
  ['number', number, email],
  ['address', email, number],
])(
  'lets nobody sign in by a mistyped %s, and lets its real owner remove it from the account',
  async (_, way, proven) => {
    const { world, ask, send, enter } = setUp();
    const account = world.addAccount({ ...both, mobiles: [{ number, mobileVerified: proven === number }] });
    // Exactly one of the two is confirmed. If `proven` is the number, the email must be marked as
    // unverified. If it is the email, `mobileVerified` is already false for the number.
    if (proven === number) {
      world.unverifiedAccountIds.add(account.userAccountId);
    }
    const kept = world.createCredential(account.userAccountId);
    const { to, code } = send(way);
    expect(to).toBe(proven);
    // The mistyped address gets a letter too, but without the code. It contains two links, and
    // their order matters here: the first confirms the address, the second releases it from the
    // account.
    const { text } = world.outbox.letters.filter((letter) => letter.to === way).at(-1)!;
    expect(text).not.toContain(code);
    const [confirms = '', releases = ''] = [...text.matchAll(/confirm\/([\w-]+)/g)].map(
      ([, secret]) => secret,
    );

    // The person who reads the message can’t confirm the account. Only someone who is signed in to the account can.
    const page = 'POST /brivel/profile/confirm/';
    const confirm = (userId: number) =>
      signInHandlers.confirmSignIn!({ secret: confirms }, new Session(world, userId, ''));
    expect(() => ask(page, { subpath: confirms })).toThrow('in the app');
    expect(() => confirm(world.personNamed('Bo Li').userAccountId)).toThrow('another account');
    // Releasing works without signing in, since the reader of the letter may have no account. It
    // removes only the unproven address or number, and the owner’s credential stays valid.
    ask(page, { subpath: releases });
    expect([account.email, ...account.mobiles.map((mobile) => mobile.number)].filter(Boolean)).toEqual([
      proven,
    ]);
    expect(world.ownerOf(kept)).toBe(account.userAccountId);

    // If nothing was mistyped, the owner signs in with the code, and can then use the address or number as well.
    Object.assign(account, { email, mobiles: [{ number, mobileVerified: proven === number }] });
    // The code was sent to the proven address but is entered together with the unproven one. It
    // signs in the owner without confirming `way`, which takes the separate `confirm` step.
    expect(world.ownerOf(enter(way, code)!)).toBe(account.userAccountId);
    await confirm(account.userAccountId);
    // The fake clock is two minutes ahead. It would stay in place for the following tests, so
    // `useRealTimers` has to come after the request.
    vi.useFakeTimers({ now: Date.now() + 120_000 });
    expect(send(way).to).toBe(way);
    vi.useRealTimers();
  },
);

it('opens a club only to a person who reads messages at the invited number', async () => {
  const { world, send } = setUp();
  const account = world.addAccount({ ...both, mobiles: [{ number, mobileVerified: false }] });
  const { userAccountId } = account;
  // The empty email leaves the number as the only invited address. The account’s confirmed email
  // therefore doesn’t count as proof, and the club stays closed.
  world.joinClub('saltmarsh', userAccountId, { detailsTypedByClub: { ...account, email: '' } });
  const open = () => new Session(world, userAccountId, 'saltmarsh').member;
  expect(open).toThrow('that it has invited');

  // This code reaches the confirmed email, so entering it would say nothing about the number. Only
  // the link in the letter to the number can prove that.
  expect(send(number).to).toBe(email);
  const { text } = world.outbox.letters.filter(({ to }) => to === number).at(-1)!;
  const [, secret = ''] = /confirm\/([\w-]+)/.exec(text) ?? [];
  await signInHandlers.confirmSignIn!({ secret }, new Session(world, userAccountId, ''));
  expect(open()).toBeTruthy();
});

it('keeps a club open to an invited member who changes their proven address, and to nobody else', async () => {
  const { world, ask, send, enter } = setUp();
  const [old, wanted] = ['before@people.example', 'after@people.example'];
  const [inviting = '', trusted = ''] = [...world.clubs.keys()];
  const invited = (proven: boolean) => {
    const account = world.addAccount({ ...both, email: old });
    const { userAccountId } = account;
    if (!proven) {
      world.unverifiedAccountIds.add(userAccountId);
    }
    world.joinClub(trusted, userAccountId);
    // The invitation needs its own copy of the details. With a shared object, changing the
    // account’s email would change the invited address as well, and the test would prove nothing.
    world.joinClub(inviting, userAccountId, { detailsTypedByClub: { ...account } });
    return account;
  };
  const opens = ({ userAccountId }: Account) => {
    const member = world.membership(inviting, userAccountId);
    return !!member && isInvitedPerson(world, member);
  };
  const secretFor = (way: string) => {
    const { text } = world.outbox.letters.filter(({ to }) => to === way).at(-1)!;
    return /confirm\/([\w-]+)/.exec(text)?.[1] ?? '';
  };
  const change = async (account: Account) => {
    const session = new Session(world, account.userAccountId, trusted);
    changeSignIn(session, account, { email: wanted });
    await signInHandlers.confirmSignIn!({ secret: secretFor(wanted) }, session);
    expect(account.email).toBe(wanted);
  };

  const owner = invited(true);
  await change(owner);
  expect(opens(owner)).toBe(true);
  // The club changes the invitation to another person’s address.
  const place = world.membership(inviting, owner.userAccountId)!;
  place.detailsTypedByClub!.email = 'other@people.example';
  expect(opens(owner)).toBe(false);
  // Accounts are looked up by email, and the first registered match wins. Each account gives up
  // `wanted` before the next one takes it, so that the last sign-in finds `left`.
  owner.email = '';

  const pretender = invited(false);
  // The old address was never confirmed, so nothing is remembered for the invitation. Proving
  // `wanted` afterwards doesn’t help, because the club didn’t invite that address.
  await change(pretender);
  expect(opens(pretender)).toBe(false);
  pretender.email = '';

  // The owner agreed to an address that a club had mistyped, so the person who reads e-mails there gets the account.
  const left = invited(true);
  const administrator = world.members(trusted).find((member) => member.isAdministrator)!;
  changeSignIn(new Session(world, administrator.userAccountId, trusted), left, { email: wanted });
  ask('POST /brivel/profile/confirm/', { subpath: secretFor(old) });
  expect([left.email, opens(left)]).toEqual([wanted, true]);
  expect(world.ownerOf(enter(wanted, send(wanted).code)!)).toBe(left.userAccountId);
  // Nobody had proven `wanted` before, so this sign-in resets the account and deletes
  // `confirmedAddresses`. The new owner doesn’t inherit the proof of the old address, and the
  // invitation no longer matches.
  expect(opens(left)).toBe(false);
});

it('keeps members signed in when they prove their own number', () => {
  const { world, send, enter } = setUp();
  const account = world.addAccount({ ...both, mobiles: [{ number, mobileVerified: false }] });
  const { userAccountId } = account;
  const here = world.createCredential(userAccountId);
  // For somebody who is signed in to the account, the code goes to the new number itself. Without
  // `userId`, it would go to the confirmed email, as in the test of the invited number.
  const { to, code } = send(number, userAccountId);
  expect(to).toBe(number);
  // The code is useless to anyone who is not signed in to the account.
  expect(enter(number, code)).toBeUndefined();
  enter(number, code, userAccountId);
  expect(world.ownerOf(here)).toBe(userAccountId);
  expect(account.mobiles[0]?.mobileVerified).toBe(true);
  // Had the account been reset, its email would count as unconfirmed and this code would go to the
  // number instead.
  expect(send(email).to).toBe(email);
});

it('does not let anyone sign in through another service by an unproven address', () => {
  const { world, ask, send, enter } = setUp();
  const mobiles = [{ number, mobileVerified: false }];
  const sam = { firstName: 'Sam', lastName: 'Newcomer', email: 'sam.google@people.example', mobiles };
  world.unverifiedAccountIds.add(world.addAccount(sam).userAccountId);
  const login = () => {
    const { content } = ask('GET /outside/sign-in', { client_id: 'google' }) as FileResponse;
    // The page offers several people. `[^>]*` keeps the match within one tag, so the code belongs
    // to Sam and not to a person listed earlier.
    const [, authorizationCode = ''] = /code=([\w-]+)[^>]*>Sam Newcomer/.exec(String(content)) ?? [];
    return ask('POST /brivel/GoogleLogin.do', { type: 'google', authorizationCode }) as SocialAnswer;
  };
  // This confirms the number and leaves the email unproven. The account now has an owner, and a
  // matching email from the other service isn’t enough to get in.
  enter(number, send(number).code);
  expect(login()).toEqual({ error: 'please use your phone' });
});

it('sends a new code to a phone at once after the last one was used or ended', () => {
  const { world, send, enter } = setUp();
  world.addAccount({ ...both, mobiles: [{ number, mobileVerified: true }] });
  expect(enter(number, send(number).code)).toBeTruthy();
  const { code } = send(number);
  for (let tries = 0; tries < 5; tries++) {
    // The guess must be wrong for every possible code: if the code happens to be 00000, 11111 is
    // entered. Five wrong guesses end the code, so even the right one is refused below.
    enter(number, code === '00000' ? '11111' : '00000');
  }
  expect(enter(number, code)).toBeUndefined();
  expect(enter(number, send(number).code)).toBeTruthy();
});

it('shows nothing of an inviting club until the invited address is proven, and then everything', async () => {
  const { world, send, enter } = setUp();
  const account = world.addAccount({ ...both, mobiles: [] });
  const { userAccountId } = account;
  world.unverifiedAccountIds.add(userAccountId);
  const ask = requestSender(world);
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!.teamId;
  const clubRoleId = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Coach')!.clubRoleId;
  const { billingAddress } = world.clubs.get('saltmarsh')!;
  // Without this check, a missing billing address would look the same as a hidden one in `told`.
  expect(billingAddress).toBeDefined();
  await ask('Gwenllian Prys-Abercrombie', 'inviteUser', {
    ...both,
    mobileNumber: '',
    contactLabelId: otters,
    clubRoleId,
  });
  // Reports whether Ana gets the billing address, any conversations and any events, in this order.
  // She asks as a signed-in person both times, so only the proof of her address can make the
  // difference.
  const told = async () => {
    const clubs = ['saltmarsh'];
    const { dravoVouchers } = await ask('Ana Ruiz', 'initUser', {} as never);
    const { conversations } = await ask('Ana Ruiz', 'syncConversations', {
      syncTimestamp: -1,
      timezoneOffset: 0,
      clubs,
    });
    const family = { userAccountIds: [userAccountId], addressBookIds: [101] };
    const { events } = await ask('Ana Ruiz', 'getUsersEvents', family);
    const [club] = dravoVouchers;
    return [!!club?.billingAddress, conversations.length > 0, events.length > 0];
  };
  expect(await told()).toEqual([false, false, false]);
  enter(email, send(email).code);
  expect(await told()).toEqual([true, true, true]);
});

it('does not lock out an invited member if someone changes their address through a mailed link', () => {
  const { world } = setUp();
  const bo = world.personNamed('Bo Li');
  // With `registered: -1` and no mobiles, these details describe somebody who hasn’t signed in yet
  // and was invited by email only. Bo’s own account is unchanged and remains the one whose
  // confirmed addresses are compared.
  const entered = { ...bo, mobiles: [], registered: -1 };
  const member = world.joinClub('tern', bo.userAccountId, { detailsTypedByClub: entered });
  const pass = createPass('registration', bo.userAccountId, 'tern');
  const found = new Session(world, bo.userAccountId, 'tern', undefined, '', pass);
  changeSignIn(found, entered, { email: 'finder@people.example' });
  expect(isInvitedPerson(world, member)).toBe(true);
  // The club changes the invitation to another person’s address.
  const officer = world.members('tern').find(({ isAdministrator }) => isAdministrator)!;
  // The same call has a different effect here because an administrator makes it. Bo’s address no
  // longer counts as invited, whereas a change through the pass left it valid.
  changeSignIn(new Session(world, officer.userAccountId, 'tern'), entered, { email: 'other@people.example' });
  expect(isInvitedPerson(world, member)).toBe(false);
});

it('still accepts the owner’s code after many wrong guesses by others', () => {
  const { world, ask } = setUp();
  const { userAccountId } = world.addAccount({ ...both, mobiles: [{ number, mobileVerified: true }] });
  const send = () => {
    const query = { mobileNumber: number, recaptchaToken: localCaptchaToken('RegisterMobile') };
    const { aLen = 0 } = ask('GET /brivel/RegisterMobile.do', query) as MobileAnswer;
    // The answer tells how many digits the code has, so the pattern is built from `aLen`. The
    // `send` of `setUp` accepts exactly five digits and wouldn’t find a code of another length.
    return new RegExp(`\\b\\d{${aLen}}\\b`).exec(world.outbox.letters.at(-1)!.text)![0];
  };
  const enter = (activationCode: string) =>
    ask('GET /brivel/VerifyMobile.do', { mobileNumber: number, activationCode }) as {
      userAccountId?: number;
    };
  // These are 25 wrong guesses, five for each of five codes. The last code then withstands 50
  // more, although five were enough to end a code in the earlier test. “guess” contains no digits,
  // so it can’t be right by chance.
  for (let round = 0; round < 5; round++) {
    send();
    for (let tries = 0; tries < 5; tries++) {
      enter('guess');
    }
  }
  const code = send();
  for (let tries = 0; tries < 50; tries++) {
    enter('guess');
  }
  expect(enter(code).userAccountId).toBe(userAccountId);
});
