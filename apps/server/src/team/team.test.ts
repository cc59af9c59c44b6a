import type { ContactAddress } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { directoryOf } from '../contacts/state';
import { asking } from '../testing/asking';
import { World } from '../world';

it('invents no steps for who has just joined', async () => {
  const world = new World();
  const { userAccountId } = world.addAccount({
    firstName: 'Ana',
    lastName: 'Roca',
    email: 'ana@mail.example',
  });
  const { addressId } = world.join('saltmarsh', userAccountId);
  directoryOf(world).addresses.set(addressId, { fitnessLeagueOptIn: 1 } as ContactAddress);
  const yesterday = Date.now() - 86_400_000;
  const asked = { activityDates: [yesterday], userAccountIds: [userAccountId] };
  const answer = () => asking(world)('Ana Roca', 'findFitnessActivity', asked);
  expect(await answer()).toEqual({ userFitnessActivity: [{ userAccountId, fitnessActivity: [] }] });
});
