/*
 * Checks the membership requirements of individual members, with a signed-in test device as the
 * source of people and contacts. Each test waits for the address book, looks people up by name and
 * passes their contacts to `getRequirements`. The team ids stay empty, so the expected products
 * come only from the members' own teams.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { expect, it } from 'vitest';
import { signIn } from '../../../../../../server/src/testing/device';
import { TeamRequirementsService } from './team-requirements.service';

it('requires only her own membership of a player who is also a mother', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  const service = TestBed.inject(TeamRequirementsService);
  const book = TestBed.inject(AddressBookService);
  await book.waitForAllMembers();
  const ids = ['Noor Haddad', 'Sami Haddad'].map((name) => device.world.personNamed(name).userAccountId);
  // A contact that isn't found is dropped here. Its entry in `asked` is then undefined, and the
  // comparison fails.
  const family = ids.flatMap((id) => book.getContactSync(id) ?? []);
  // Assignments as a parent are left out before the team ids are collected, so the child's team
  // adds no junior membership to the mother's list.
  const { members } = await service.getRequirements([], family);
  const asked = ids.map((id) => members.get(id)?.products.map(({ title }) => title));
  expect(asked).toEqual([['Adult membership'], ['Junior membership']]);
});

it('requires no junior membership of somebody who only coaches juniors', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  const service = TestBed.inject(TeamRequirementsService);
  const book = TestBed.inject(AddressBookService);
  await book.waitForAllMembers();
  const id = device.world.personNamed('Oluwaseun Adébáyò-Fairweather').userAccountId;
  // An assignment with `isManager` but not `isPlayer` is skipped, so only teams that the coach
  // plays for count.
  const { members } = await service.getRequirements([], [book.getContactSync(id)!]);
  // This coach plays for the Men’s 1sts.
  expect(members.get(id)?.products.map(({ title }) => title)).toEqual(['Adult membership']);
});

it('doesn’t say that a guest from another team owes their membership', async () => {
  const device = await signIn('Maëlle Kowalczyk');
  device.enter('saltmarsh');
  const service = TestBed.inject(TeamRequirementsService);
  const book = TestBed.inject(AddressBookService);
  await book.waitForAllMembers();
  const ids = ['Rosa Tanaka', 'Urszula Castellanos'].map(
    (name) => device.world.personNamed(name).userAccountId,
  );
  const { members } = await service.getRequirements(
    [],
    ids.flatMap((id) => book.getContactSync(id) ?? []),
  );
  const [guest, own] = ids.map((id) => members.get(id)?.checkedMembership);
  // Unknown differs from missing: only the second person is known to have no membership.
  expect([guest?.isUnknown, own?.isUnknown, own?.hasMembership]).toEqual([true, undefined, false]);
});
