/*
 * Sends getUsersEvents requests as Noor Haddad through a RequestDispatcher and checks the people
 * and events in the parsed answer. Each test builds its own World, looks people up by name, and
 * reads miniUsers and events from responseData. The second test changes the world between two
 * requests to see the answer change.
 */
import type { EventUser } from '@common/wire/events';
import type { FamilyEvent } from '@common/wire/home';
import { expect, it } from 'vitest';
import { directoryOf } from '../contacts/state';
import { RequestDispatcher } from '../request-dispatcher';
import { World } from '../world';

it('returns only the events of one’s own family', async () => {
  const world = new World();
  const [noor, sami, wren] = ['Noor Haddad', 'Sami Haddad', 'Wren Ito'].map(
    (name) => world.personNamed(name).userAccountId,
  ) as [number, number, number];
  // Asks for Wren too, and for the address books of all clubs, so that it is the server that has
  // to leave Wren out.
  const request = {
    method: 'getUsersEvents',
    club: 'saltmarsh',
    metadata: { uuid: 'one' },
    userAccountIds: [noor, sami, wren],
    addressBookIds: [...world.clubs.values()].map(({ addressBookId }) => addressBookId),
  };
  const answer = await new RequestDispatcher(world).answer(request as never, { userId: noor });
  const { miniUsers, events } = JSON.parse(answer ?? '').responseData;
  const ids = (users: { userAccountId: number }[]) => [...new Set(users.map((user) => user.userAccountId))];
  // Both sides are sorted the same way, so the order of the answer doesn’t matter.
  expect(ids(miniUsers).sort()).toEqual([noor, sami].sort());
  // An empty list would also pass the next check, so there must be events.
  expect(events.length).toBeGreaterThan(0);
  expect(
    ids(events.map(({ eventUser }: { eventUser: { userAccountId: number } }) => eventUser)),
  ).not.toContain(wren);
  // She only brings Sami to training, so the list contains his invitation and not hers.
  const trainings = events.filter(({ eventType }: FamilyEvent) => eventType !== 'Social');
  const roles = trainings.map(({ eventUser }: { eventUser: EventUser }) => eventUser.roleInTeam);
  expect(roles).not.toContain('Guardian');
});

it('shows whether a waiting child was declined', async () => {
  const world = new World();
  const { userAccountId: userId } = world.personNamed('Noor Haddad');
  const { userAccountId: laila } = world.personNamed('Laila Haddad');
  const { addressBookId } = world.clubs.get('saltmarsh')!;
  const stateOf = async (uuid: string) => {
    const request = { method: 'getUsersEvents', club: 'saltmarsh', metadata: { uuid } };
    const people = { userAccountIds: [laila], addressBookIds: [addressBookId] };
    // The dispatcher is new for each call but the world is the same, so the second call sees the
    // changed directory.
    const answer = await new RequestDispatcher(world).answer({ ...request, ...people } as never, { userId });
    const [{ waiting, declined }] = JSON.parse(answer ?? '').responseData.miniUsers;
    return { waiting, declined };
  };
  // toEqual ignores undefined properties, so this holds only while declined is undefined or
  // missing.
  expect(await stateOf('one')).toEqual({ waiting: true });
  const { addressId } = world.membership('saltmarsh', laila)!;
  // Replaces the whole directory entry. The cast allows an entry with nothing but the waiting
  // data.
  directoryOf(world).addresses.set(addressId, { waitingData: { declinedById: 1 } } as never);
  expect(await stateOf('two')).toEqual({ waiting: true, declined: true });
});
