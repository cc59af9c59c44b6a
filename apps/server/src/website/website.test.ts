import { expect, it } from 'vitest';
import { World } from '../world';
import { paths } from './handlers';

it.each([
  ['Oluwaseun Adébáyò-Fairweather', 'site-images.json', true],
  ['Oluwaseun Adébáyò-Fairweather', 'menu.json', false],
  ['Noor Haddad', 'site-images.json', false],
  ['Noor Haddad', 'about_template_1.json', false],
  ['Noor Haddad', 'events/reports/7_template_1.json', true],
  ['Gwenllian Prys-Abercrombie', 'menu.json', true],
])('%s writes %s of the website: %s', (name, fileName, mayWrite) => {
  const world = new World();
  const { userAccountId } = world.personNamed(name);
  const { addressBookId } = world.clubs.get('saltmarsh')!;
  const fields = { fileName, contents: '{}', ...ids({ userAccountId, addressBookId }) };
  const write = () => paths(world)['POST /brivel/WriteWebsiteJSON.do']!({ fields } as never);
  if (mayWrite) expect(write()).toBe('saved');
  else expect(write).toThrow('webmasters');
});

const ids = (numbers: Record<string, number>) =>
  Object.fromEntries(Object.entries(numbers).map(([name, id]) => [name, String(id)]));
