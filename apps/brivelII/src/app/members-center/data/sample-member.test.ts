/*
 * Runs a whole deletion in the test world from `signIn` and then checks that world for who is
 * left. The relatives are changed before `enter`, so that the contacts are loaded with them.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import type { Contact } from '@common/wire/contacts';
import { beforeEach, expect, it, vi } from 'vitest';
import { directoryOf } from '../../../../../server/src/contacts/state';
import { signIn } from '../../../../../server/src/testing/device';
import { SampleMemberService } from './sample-member.service';

beforeEach(() => vi.useFakeTimers());

it('deletes children without another guardian, but no other relatives', async () => {
  const { world, enter } = await signIn('Gwenllian Prys-Abercrombie');
  // A misspelt name fails here at once. `stays` below does its own lookup, because a missing
  // membership is a valid result there.
  const member = (name: string) =>
    world.membership('saltmarsh', world.personNamed(name).userAccountId) ?? expect.fail(name);
  const { relatives } = directoryOf(world);
  relatives.set(member('Sami Haddad').addressId, new Set([member('Bo Li').userAccountId]));
  relatives.set(member('Wren Ito').addressId, new Set([member('Noor Haddad').userAccountId]));
  // With no as the answer, a membership or an unpaid invoice would stop the deletion.
  vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  const book = TestBed.inject(AddressBookService);
  enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  const sample = book.getContactSync(member('Noor Haddad').userAccountId);
  expect(await TestBed.inject(SampleMemberService).deleteMember(sample as Contact)).toBe(true);
  const names = ['Noor Haddad', 'Sami Haddad', 'Laila Haddad', 'Wren Ito'];
  const stays = (name: string) => !!world.membership('saltmarsh', world.personNamed(name).userAccountId);
  // Sami goes although Bo Li is a relative, and Wren stays although related to Noor.
  expect(names.filter(stays)).toEqual(['Wren Ito']);
});
