/*
 * Runs mass deletion against a simulated club, and checks both what the service answers and who is
 * still a member of that club afterwards. The shared helper signs in an officer, enters the club
 * and lets fake time pass, so that contacts can then be read synchronously. The tests change
 * family links, make requests fail or answer the dialogs in advance, and then delete. Four of them
 * call the deletion directly, while the last two go through the questions and the final message as
 * well.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { PayerInvoicesService } from '@app/payments/invoices/data/payer-invoices.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ProgressService } from '@app/shared/data/progress.service';
import type { ClubAccesses, Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { beforeEach, expect, it, vi } from 'vitest';
import { directoryOf } from '../../../../../server/src/contacts/state';
import { signIn } from '../../../../../server/src/testing/device';
import { MassDeleteService } from './mass-delete.service';

// The helper below advances the clock by hand, which only works while timers are mocked.
beforeEach(() => vi.useFakeTimers());

/**
 * If access is given, it replaces the officer's stored access. This happens before the club is
 * entered, so that the session starts with it.
 */
async function open(access?: ClubAccesses['access']) {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const { userAccountId } = device.world.personNamed('Gwenllian Prys-Abercrombie');
  const place = device.world.membership('saltmarsh', userAccountId)!;
  if (access) {
    directoryOf(device.world).addresses.set(place.addressId, { clubAccesses: { access } });
    place.noPayments = !!access.noPayments;
  }
  // Handles the items strictly in turn. The service relies on this, because each check needs to
  // know who has been deleted before.
  vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(async (_, items, work) => {
    for (const item of items) {
      await work(item);
    }
    return true;
  });
  const book = TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  const member = (name: string) => {
    const { userAccountId } = device.world.personNamed(name);
    // The cast hides a missing contact, so people who are added later must be loaded before they
    // are looked up here.
    return book.getContactSync(userAccountId) as Contact;
  };
  // Asks the simulated club and not the address book, so it shows what was really deleted.
  const stays = (name: string) =>
    !!device.world.membership('saltmarsh', device.world.personNamed(name).userAccountId);
  const mass = TestBed.inject(MassDeleteService);
  // Gives one text for each member who was kept, such as "Wren: unpaid". An empty list means that
  // everybody was deleted.
  const deleteAll = async (...names: string[]) => {
    const kept = await mass.deleteMembers(names.map(member));
    return kept.map(({ member: { firstName }, reason }) => `${firstName}: ${reason}`);
  };
  return { ...device, member, deleteAll, stays };
}

it('never leaves a child without a guardian, even if both parents are selected', async () => {
  const { deleteAll, stays, world } = await open();
  const parents = ['Noor Haddad', 'Bo Li'];
  for (const child of ['Sami Haddad', 'Laila Haddad']) {
    const place = world.membership('saltmarsh', world.personNamed(child).userAccountId);
    if (place) {
      place.namedGuardianIds = parents.map((name) => world.personNamed(name).userAccountId);
    }
  }
  // The first parent may go, because the other one is still there. For the second, the only other
  // guardian is now among the deleted ids, so exactly one parent is kept.
  expect(await deleteAll(...parents, 'Wren Ito')).toHaveLength(1);
  expect(parents.filter(stays)).toHaveLength(1);
  expect([stays('Sami Haddad'), stays('Wren Ito')]).toEqual([true, false]);
});

it('can delete a whole family in any order', async () => {
  const { deleteAll, stays } = await open();
  vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  // The mother comes first here, but the service moves guardians to the end. When her turn comes,
  // both children count as deleted and no longer hold her back.
  const family = ['Noor Haddad', 'Sami Haddad', 'Laila Haddad'];
  expect(await deleteAll(...family)).toEqual([]);
  expect(family.some(stays)).toBe(false);
});

it('asks before deleting members who owe money, and keeps those that the server refuses to delete', async () => {
  const { deleteAll, stays, trouble } = await open();
  const ask = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  // Only the first lookup returns an invoice, so it belongs to Wren, who is checked first. The
  // invoice can be empty, because the service only looks at the length of the list before it asks.
  vi.spyOn(TestBed.inject(PayerInvoicesService), 'getPaymentsDue').mockResolvedValueOnce([{} as Invoice]);
  trouble('deleteContact', { refuse: 'Not today' });
  const names = ['Wren Ito', 'Bo Li', 'Gwenllian Prys-Abercrombie'];
  expect(await deleteAll(...names)).toEqual(['Wren: unpaid', 'Bo: refused', 'Gwenllian: oneself']);
  // Bo owes nothing, and the signed-in officer is turned away before payments are looked up, so
  // only Wren leads to a question.
  expect(ask).toHaveBeenCalledTimes(1);
  trouble('getPaymentsDue', { refuse: 'Not today' });
  expect(await deleteAll('Wren Ito')).toEqual(['Wren: unknown']);
  trouble('getContacts', { refuse: 'Not today' });
  expect(await deleteAll('Wren Ito')).toEqual(['Wren: unknown']);
  expect(names.every(stays)).toBe(true);
});

it('doesn’t mention payments to officers who may not see them', async () => {
  const { deleteAll, stays } = await open({ noPayments: true });
  // An empty result shows that hidden payments count as no unpaid invoices. If they counted as not
  // loaded, the answer would be "Wren: unknown".
  expect(await deleteAll('Wren Ito')).toEqual([]);
  expect(stays('Wren Ito')).toBe(false);
});

it('asks once about all parents who were only there for the deleted children', async () => {
  const { member, stays, world } = await open();
  const join = (firstName: string, dob: string, guardianIds: number[] = []) => {
    const { userAccountId } = world.addAccount({ firstName, lastName: 'Ruiz', email: '', dob });
    return world.joinClub('saltmarsh', userAccountId, { namedGuardianIds: guardianIds }).userAccountId;
  };
  const parents = [join('Ana', '1/1/1980'), join('Ben', '1/1/1980')];
  join('Leo', '1/1/2016', parents);
  // Mia only has Ana as a guardian, while Leo has both. Ana is thus found through two children,
  // but must appear in just one question.
  join('Mia', '1/1/2016', parents.slice(0, 1));
  const book = TestBed.inject(AddressBookService);
  // These people joined after the club was loaded, so the address book has to fetch them first.
  await book.getMissingContactList(
    ['Ana', 'Ben', 'Leo', 'Mia'].map((name) => world.personNamed(`${name} Ruiz`).userAccountId),
  );
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  const children = [member('Leo Ruiz'), member('Mia Ruiz')];
  expect(await TestBed.inject(MassDeleteService).doMassDelete(children)).toBe(true);
  expect(confirm.mock.calls.map(([header]) => header)).toEqual(['massDelete.question', 'massDelete.parents']);
  expect(['Ana Ruiz', 'Ben Ruiz'].filter(stays)).toEqual([]);
});

it('deletes nobody without confirmation, and names the members who weren’t deleted', async () => {
  const { member, stays } = await open();
  const alerts = TestBed.inject(AlertsService);
  const mass = TestBed.inject(MassDeleteService);
  // The first attempt is cancelled, and later questions are answered with yes.
  const agree = vi.spyOn(alerts, 'confirm').mockResolvedValueOnce(false).mockResolvedValue(true);
  const shown = vi.spyOn(alerts, 'create').mockResolvedValue({
    present: async () => undefined,
    onDidDismiss: async () => ({}),
  } as HTMLIonAlertElement);
  const ticked = [member('Wren Ito'), member('Noor Haddad')];
  expect(await mass.doMassDelete(ticked)).toBe(false);
  expect(stays('Wren Ito')).toBe(true);
  expect(await mass.doMassDelete(ticked)).toBe(true);
  // One question for each attempt: Wren's deletion leaves no parent behind to ask about.
  expect(agree).toHaveBeenCalledTimes(2);
  expect([stays('Wren Ito'), stays('Noor Haddad')]).toEqual([false, true]);
  const [said] = shown.mock.calls.flat();
  expect(JSON.stringify(said?.message)).toContain('Noor Haddad');
  expect(JSON.stringify(said?.message)).not.toContain('Wren');
  const [undeleted] = await mass.deleteMembers([member('Noor Haddad')]);
  expect(undeleted).toMatchObject({ reason: 'onlyGuardian', child: { lastName: 'Haddad' } });
});
