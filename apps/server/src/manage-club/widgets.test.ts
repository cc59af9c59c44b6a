import { expect, it } from 'vitest';
import { Session } from '../handlers';
import { World } from '../world';
import { createCalendarSnippet } from './widgets';

it('still shows the club’s calendar on the club’s own site after the member who copied the code has left', () => {
  const world = new World();
  const { userAccountId } = world.personNamed('Maëlle Kowalczyk');
  world.joinClub('saltmarsh', userAccountId, { isAdministrator: true });
  const { snippet } = createCalendarSnippet(
    new Session(world, userAccountId, 'saltmarsh'),
    'saltmarsh.example',
  );
  const [, key = ''] = /([\w-]+)" style/.exec(snippet) ?? [];
  expect(world.passFor(key)).toMatchObject({ userAccountId, club: 'saltmarsh' });
  world.leaveClub('saltmarsh', userAccountId);
  const heir = world.membership('saltmarsh', world.passFor(key)?.userAccountId ?? 0);
  expect(heir).toMatchObject({ isAdministrator: true });
});
