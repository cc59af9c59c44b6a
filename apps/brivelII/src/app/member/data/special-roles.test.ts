/*
 * Runs the role changes of SpecialRolesService against a simulated server, and compares what the
 * server stores with what the device shows. `open` signs in, enters the club and returns helpers.
 * A test may first set up a failure with `trouble`, then starts a change and lets fake time pass
 * until it has settled. `place` reads the membership in the server's world, while `wren` reads the
 * contact in the address book of the device.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { SpecialRolesService } from './special-roles.service';

// The clock has to be replaced before `open` signs in, because timers that were started on the
// real clock wouldn't move with `advanceTimersByTimeAsync`.
beforeEach(() => vi.useFakeTimers());

async function open() {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const book = TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  // `getContactSync` doesn't wait for anything, so the contacts must have arrived before a test
  // calls `wren`.
  await vi.advanceTimersByTimeAsync(6000);
  vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  const { userAccountId } = device.world.personNamed('Wren Ito');
  // Looks up the contact on each call, so that a test sees the state after a change and not an
  // object from before it.
  const wren = () => book.getContactSync(userAccountId)!;
  const appoint = async () => {
    const choice = {
      title: 'Treasurer',
      specialRole: 'treasurer',
      socialMedia: false,
      manages: false,
    } as const;
    // The promise isn't awaited here, because nobody would advance the clock then. The `catch` is
    // attached at once, so that an error during the next 30 seconds counts as handled and becomes
    // the result.
    const saved = TestBed.inject(SpecialRolesService)
      .saveChanges(wren(), choice, false)
      .catch((error: unknown) => error);
    await vi.advanceTimersByTimeAsync(30_000);
    return saved;
  };
  // Takes work that has already begun, and lets 30 seconds pass before it awaits the result.
  // Unlike `appoint`, it lets errors through, so a rejection fails the test.
  const done = async <T>(work: Promise<T>) => {
    await vi.advanceTimersByTimeAsync(30_000);
    return work;
  };
  return { ...device, appoint, done, wren, place: () => device.world.membership('saltmarsh', userAccountId) };
}

it('makes an officer an administrator with the limits of their role', async () => {
  const { appoint, place, wren } = await open();
  expect(await appoint()).toMatchObject({ voucherAdministrator: true });
  expect(place()).toMatchObject({ isAdministrator: true, isTreasurer: true });
  expect(wren().address.clubAccesses?.access?.noClubAdmin).toBe(true);
});

it('makes nobody a full administrator after a lost connection', async () => {
  const { appoint, place, trouble } = await open();
  // The answer takes 60 seconds, but `appoint` advances the clock by 30, so the request must time
  // out first. The last check holds only if the administrator's right isn't granted before the
  // profile, with its limits, is saved.
  trouble('updateProfile', { delay: 60_000 });
  expect(await appoint()).toBeInstanceOf(TimeOutError);
  expect(place()?.isAdministrator).toBe(false);
});

it('restores a member’s role if the server refuses to make them an administrator', async () => {
  const { appoint, place, trouble } = await open();
  trouble('clubAdmin', { refuse: 'Not today' });
  expect(await appoint()).toBeUndefined();
  expect(place()).toMatchObject({ isAdministrator: false, isTreasurer: false });
});

it('ends a treasurer’s role together with their rights, and says if that fails', async () => {
  const { appoint, done, place, trouble, wren } = await open();
  const said = vi.spyOn(TestBed.inject(ToastService), 'presentToastWithOptions').mockResolvedValue({});
  const roles = TestBed.inject(SpecialRolesService);
  await appoint();
  trouble('updateProfile', { refuse: 'Not today' });
  expect(await done(roles.endAdminRole(wren().userAccountId))).toBeUndefined();
  expect(said).toHaveBeenLastCalledWith('clubTools.roles.keepsPost');
  // Appoints her again, so that the second attempt starts with both the role and the rights,
  // whatever the failed one has left. It relies on the refusal being used up by then.
  await appoint();
  expect(await done(roles.endAdminRole(wren().userAccountId))).toMatchObject({ voucherAdministrator: false });
  expect(place()).toMatchObject({ isAdministrator: false, isTreasurer: false });
  expect(wren().address.clubAccesses).toEqual({ access: { socialMedia: false } });
});

it('makes somebody with a limited role a full administrator', async () => {
  const { appoint, done, wren } = await open();
  const roles = TestBed.inject(SpecialRolesService);
  await appoint();
  // Takes away the right without going through SpecialRolesService, so the limits of the role are
  // still there when `makeFullAdmin` has to lift them.
  await done(TestBed.inject(AddressBookService).clubAdmin(wren().userAccountId, 'remove'));
  await done(roles.makeFullAdmin(wren().userAccountId));
  expect(wren().address.clubAccesses?.access).toMatchObject({ noClubAdmin: false, noTeamAdmin: false });
  expect(wren().address.clubAccesses?.title).toBeUndefined();
  expect(wren().voucherAdministrator).toBe(true);
});

it('lets administrators give up their own role, unless they are the last one', async () => {
  const { done, world } = await open();
  const roles = TestBed.inject(SpecialRolesService);
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  const own = () => world.membership('saltmarsh', userAccountId);
  // Compares objects and not ids, so it relies on the world returning the same membership object
  // each time.
  const others = world.members('saltmarsh').filter((one) => one.isAdministrator && one !== own());
  for (const other of others) {
    other.isAdministrator = false;
  }
  expect(await done(roles.endAdminRole(userAccountId))).toBeUndefined();
  expect(own()).toMatchObject({ isAdministrator: true });
  world.membership('saltmarsh', world.personNamed('Noor Haddad').userAccountId)!.isAdministrator = true;
  // Unlike the treasurer above, somebody with this post ends up without administrator rights.
  // Saving it for oneself is therefore another way to give them up, which works now that there is
  // a second administrator.
  const post = { title: '', specialRole: 'covidOfficer', socialMedia: false, manages: false } as const;
  const me = TestBed.inject(AddressBookService).getContactSync(userAccountId)!;
  expect(await done(roles.saveChanges(me, post, false))).toMatchObject({ voucherAdministrator: false });
  expect(
    TestBed.inject(AddressBookService).getContactSync(userAccountId)?.address.clubAccesses?.roleRef,
  ).toBe('covidOfficer');
});
