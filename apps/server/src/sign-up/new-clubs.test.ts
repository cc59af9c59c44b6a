/*
 * Checks which code a new club gets when the requested one is taken or reserved, and when a
 * repeated request replaces the earlier club. Each `setUp` builds its own world, and `create`
 * calls the path’s handler directly, without a server.
 */
import { localCaptchaToken } from '@common/captcha-token';
import type { NewClubAnswer } from '@common/wire/sign-up';
import { expect, it } from 'vitest';
import type { PathRequest } from '../handlers';
import { World } from '../world';
import { newClubPaths } from './new-clubs';

function setUp() {
  const world = new World();
  const paths = newClubPaths(world);
  const founder = world.personNamed('Tomasz Quill').userAccountId;
  const create = (title: string, club: string) => {
    const recaptchaToken = localCaptchaToken('PushCreateClub');
    // The `uuid` is the same in each call, so a second call counts as a repeat of the first
    // request. Only a changed title makes the handler create a club again.
    const query = new URLSearchParams({ recaptchaToken, uuid: 'one', title, club, countryCode: 'GB' });
    const request = { query, fields: {}, userId: founder } as unknown as PathRequest;
    const answer = paths['POST /brivel/Club/Create.do']!(request) as NewClubAnswer;
    return answer.newClubBean!.club;
  };
  return { world, founder, create };
}

it('replaces a club if its founder creates it again while nobody else is a member', () => {
  const { world, founder, create } = setUp();
  expect(create('Rowing club', 'rowing')).toBe('rowing');
  expect(create('Rowing society', 'rowing')).toBe('rowing');
  expect(world.clubs.get('rowing')?.title).toBe('Rowing society');

  // Somebody else must be in the club here: one without any members would also pass as having only
  // its founder, and be replaced.
  world.joinClub('rowing', world.personNamed('Wren Ito').userAccountId, { isAdministrator: true });
  world.leaveClub('rowing', founder);
  expect(create('Another club', 'rowing')).toBe('rowing2');
  expect(world.clubs.get('rowing')?.title).toBe('Rowing society');
  expect(world.members('rowing')).toHaveLength(1);
});

it.each(['brivel', 'support', 'favicons'])(
  'gives no club the code “%s”, which the product itself uses',
  (code) => {
    expect(setUp().create('Summer cup', code)).toBe(`${code}2`);
  },
);
