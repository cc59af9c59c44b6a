import type { CheckInData } from '@common/wire/check-in';
import { expect, it } from 'vitest';
import { Answering } from '../answering';
import { labelsOf } from '../contacts/records';
import { World } from '../world';
import { checkInAt, checkInsOf, locationData } from './locations';

const kestroUrl = 'saltmarsh-ground';

it('lets a visitor speak for themselves only, and counts a check-in once that is sent again', () => {
  const world = new World();
  const noor = world.personNamed('Noor Haddad').userAccountId;
  const sami = world.personNamed('Sami Haddad').userAccountId;
  const rows = checkInsOf(world)('saltmarsh');
  const before = rows.length;
  const data: CheckInData = {
    kestroUrl,
    userAccountId: 0,
    name: 'Tom',
    number: '1',
    eventFixtureId: 0,
    checkIn: 7,
  };
  checkInAt(world, data, 0);
  checkInAt(world, data, 0);
  expect(rows.length - before).toBe(1);
  expect(() => checkInAt(world, { ...data, userAccountId: sami }, 0)).toThrow();
  expect(checkInAt(world, { ...data, name: 'Sami', userAccountId: sami }, noor).userAccountId).toBe(sami);
  expect(() => checkInAt(world, { ...data, kestroUrl: 'nowhere' }, noor)).toThrow();
});

it('shows who came to those who keep the books of a section, and to others only themselves', async () => {
  const world = new World();
  const { userAccountId: userId } = world.personNamed('Noor Haddad');
  const request = { method: 'kestroCheckIns', club: 'saltmarsh', kestroUrl: '', startDate: -1, endDate: -1 };
  const count = async () => {
    const metadata = { uuid: crypto.randomUUID() };
    const text = await new Answering(world).answer({ ...request, metadata }, { userId });
    return JSON.parse(text ?? '').responseData.checkIns.length;
  };
  const all = checkInsOf(world)('saltmarsh').length;
  expect(await count()).toBeLessThan(all);
  const section = labelsOf(world, 'saltmarsh').find(({ displayAddressBook }) => displayAddressBook)!;
  const member = world.membership('saltmarsh', userId)!;
  world.assign(member, section.contactLabelId, 'Member').name = 'Treasurer';
  expect(await count()).toBe(all);
});

it('tells who stands at the gate nothing of the people of an event', () => {
  const shown = locationData(new World(), kestroUrl);
  expect(Object.keys(shown.club).sort()).toEqual(
    ['club', 'title', 'branding', 'bannerImage', 'groupIcon', 'sportCodeId', 'clientSettings'].sort(),
  );
  for (const event of shown.eventFixtures) expect(event).not.toHaveProperty('notes');
});
