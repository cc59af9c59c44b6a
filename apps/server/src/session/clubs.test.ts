import { expect, it } from 'vitest';
import { RequestDispatcher } from '../request-dispatcher';
import { World } from '../world';

it('tells people in the waiting room only how they can pay the club', async () => {
  const world = new World();
  const dispatcher = new RequestDispatcher(world);
  const own = { stripeConnectedAccountId: 4711, goCardlessAccountId: 4712, autoPayLimit: 90 };
  world.clubs.set('saltmarsh', { ...world.clubs.get('saltmarsh')!, ...own });
  const clubOf = async (name: string) => {
    const userHash = world.createCredential(world.personNamed(name).userAccountId);
    const answer = await dispatcher.answer({ method: 'getDravoVoucher', club: 'saltmarsh', userHash });
    return JSON.parse(answer!).responseData.dravoVoucher;
  };
  expect(await clubOf('Noor Haddad')).toMatchObject(own);
  const { autoPayLimit, ...accounts } = own;
  const open = await clubOf('Priyanka Venkataraghavan');
  expect(open).toMatchObject(accounts);
  expect(Object.values(open)).not.toContain(autoPayLimit);
});
