import { expect, it } from 'vitest';
import { asking } from '../testing/asking';
import { treasurer } from '../testing/club-money';
import { whole } from '../testing/whole';
import { World } from '../world';

it('claims the tax once for each of two people who give in the same moment', async () => {
  const world = new World();
  const ask = asking(world);
  const charityId = 'AB12345';
  await ask(treasurer, 'setCharityId', whole('setCharityId', { charityId }));
  const claims = () => world.outbox.letters.filter(({ subject }) => subject.startsWith('Gift Aid')).length;
  const give = async (name: string) => {
    const donor = { email: 'donor@mail.example', lastName: 'Donor', addressLine1: '1 Quay Lane' };
    const { donorId } = await ask(name, 'createDonor', whole('createDonor', donor));
    await ask(name, 'setDonorActiveAuth', whole('setDonorActiveAuth', { ...donor, donorId }));
    const donation = whole<never>('makeDonation', { charityId, donorId, donationId: '1767', amount: 20 });
    await ask(name, 'makeDonation', donation);
    await ask(name, 'makeDonation', donation);
  };
  await give('Noor Haddad');
  const first = claims();
  await give('Wren Ito');
  expect([first > 0, claims()]).toEqual([true, 2 * first]);
});
