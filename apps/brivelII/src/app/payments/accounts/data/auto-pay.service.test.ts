import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { expect, it } from 'vitest';
import { directoryOf } from '../../../../../../server/src/contacts/state';
import { signIn } from '../../../../../../server/src/testing/device';
import { AutoPayService } from './auto-pay.service';

it('takes nothing of who agreed before a sum was named, and still shows their months', async () => {
  const { enter, world } = await signIn('Wren Ito');
  const noor = world.personNamed('Noor Haddad').userAccountId;
  const { addresses } = directoryOf(world);
  const { addressId } = world.membership('tern', noor)!;
  const clubData = { autoPay: { paymentMethod: 'STRIPE' } };
  addresses.set(addressId, { ...addresses.get(addressId), autoPayerId: noor, clubData });
  enter('tern');
  const [member] = await TestBed.inject(AddressBookService).getMissingContact(noor, true);
  const service = TestBed.inject(AutoPayService);
  const club = TestBed.inject(ClubService).getCurrentClub();
  expect([service.checkUserAutoPayLimit(club, member), service.isPaidMonthly(member!)]).toEqual([0, true]);
});
