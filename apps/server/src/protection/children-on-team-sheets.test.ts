import { isSelected } from '@common/events';
import { expect, it } from 'vitest';
import { directoryOf } from '../contacts/state';
import { calendarOf } from '../events/state';
import { requestSender } from '../testing/asking';
import { World } from '../world';

it('names a child to members outside its match only if the family has agreed to name it in public', async () => {
  const world = new World();
  const ask = requestSender(world);
  const { userAccountId } = world.personNamed('Sami Haddad');
  const calendar = calendarOf(world, 'saltmarsh');
  const { events } = calendar;
  const match = [...events.values()].find((event) => {
    const invitee = calendar.inviteesOf(event).get(userAccountId);
    return event.publishOptions?.teamsheetVisible && isSelected(invitee);
  })!;
  const { eventFixtureId } = match;
  const statistics = [{ time: 7, userAccountId }];
  events.set(eventFixtureId, { ...match, statistics });
  const { addresses } = directoryOf(world);
  const { addressId } = world.membership('saltmarsh', userAccountId)!;
  const isNamedTo = async (reader: string, publicationConsent: boolean | undefined) => {
    addresses.set(addressId, { ...addresses.get(addressId), publicationConsent });
    const { eventUsers } = await ask(reader, 'eventFixtureUsers', { eventFixtureId });
    const { eventFixture } = await ask(reader, 'getEventFixture', { eventFixtureId });
    const namedIds = [...eventUsers, ...(eventFixture.statistics ?? [])].map((entry) => entry.userAccountId);
    return namedIds.filter((id) => id === userAccountId).length;
  };
  const [outsider, teamMate] = ['Tariq Yıldız', 'Harriet Fitzgerald'];
  expect([
    await isNamedTo(outsider, true),
    await isNamedTo(outsider, undefined),
    await isNamedTo(outsider, false),
    await isNamedTo(teamMate, false),
  ]).toEqual([2, 0, 0, 2]);
});
