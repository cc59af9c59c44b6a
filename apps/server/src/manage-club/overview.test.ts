import { expect, it } from 'vitest';
import { type PathRequest, Session } from '../handlers';
import { World } from '../world';
import { paths } from './handlers';

it('gives a club’s prepared figures only to its administrators and treasurers', () => {
  const world = new World();
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  const ask = (name: string) => {
    const userId = name ? world.personNamed(name).userAccountId : 0;
    const sessionIn = (club: string) => new Session(world, userId, club);
    const request = { subpath: `${dravoVoucherId}/data.json`, userId, sessionIn };
    return paths(world)['GET /brivel/overview/']!(request as PathRequest);
  };
  expect(() => ask('')).toThrow('can’t find this file');
  expect(() => ask('Noor Haddad')).toThrow('Only administrators');
  expect(ask('Gwenllian Prys-Abercrombie')).toHaveProperty('invoiceOverview.length', 90);
});
