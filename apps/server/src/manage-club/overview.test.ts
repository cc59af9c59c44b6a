import { expect, it } from 'vitest';
import type { PathRequest } from '../handlers';
import { World } from '../world';
import { paths } from './handlers';

it('gives the prepared figures of a club only to who keeps its money', () => {
  const world = new World();
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  const ask = (name: string) =>
    paths(world)['GET /brivel/overview/']!({
      rest: `${dravoVoucherId}/data.json`,
      userId: name ? world.personNamed(name).userAccountId : 0,
    } as PathRequest);
  expect(() => ask('')).toThrow('no such file');
  expect(() => ask('Noor Haddad')).toThrow('Only administrators');
  expect(ask('Gwenllian Prys-Abercrombie')).toHaveProperty('invoiceOverview.length', 90);
});
