/*
 * Runs the client's monthly payment checks against a test server, and compares a member's
 * collectable limit and paid-monthly flag before and after their agreement is removed there.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { expect, it } from 'vitest';
import { directoryOf } from '../../../../../../server/src/contacts/state';
import { signIn } from '../../../../../../server/src/testing/device';
import { AutoPayService } from './auto-pay.service';

it("collects nothing from a payer who hasn't agreed, but still shows their statements", async () => {
  const { enter, world } = await signIn('Wren Ito');
  const noor = world.personNamed('Noor Haddad').userAccountId;
  const { addresses } = directoryOf(world);
  const { addressId } = world.membership('tern', noor)!;
  enter('tern');
  const service = TestBed.inject(AutoPayService);
  const club = TestBed.inject(ClubService).getCurrentClub();
  // Stores the club's account, from which the limit is worked out.
  await service.checkClubAutoPay(club);
  const told = async () => {
    // Fetches the member again on each call, so that the second one sees the changed address.
    const member = await TestBed.inject(AddressBookService).reloadContact(noor);
    return [service.checkUserAutoPayLimit(club, member), service.isPaidMonthly(member!)];
  };
  expect(await told()).toEqual([60, true]);
  // Only the agreement is cleared. The payer and payment method stay, and `isPaidMonthly` reads
  // just those, so the limit drops from 60 to 0 while the flag remains true.
  addresses.set(addressId, { ...addresses.get(addressId), autoPayAgreed: null });
  expect(await told()).toEqual([0, true]);
});
