/*
 * Tests the administrator check with two subjects in place of the real account service. Each test
 * sets the person and the club first, and then creates the service, which reads both in its
 * constructor.
 */
import { TestBed } from '@angular/core/testing';
import { UserAccountService } from '@app/session/data/user-account.service';
import { BehaviorSubject } from 'rxjs';
import { expect, it } from 'vitest';
import { IsVoucherAdminService } from './is-voucher-admin.service';

const currentUser = new BehaviorSubject({});
const currentClub = new BehaviorSubject({});

/**
 * The subjects replay their latest value to the new service. A club without a code, such as {}, is
 * filtered out there, so the service then behaves as if no club were open.
 */
function setUp(user: object, club: object): IsVoucherAdminService {
  TestBed.overrideProvider(UserAccountService, { useValue: { currentUser, clubService: { currentClub } } });
  currentUser.next(user);
  currentClub.next(club);
  return TestBed.inject(IsVoucherAdminService);
}

it("uses the current club for the signed-in person, and doesn't change other members", () => {
  const me = { userAccountId: 1, addressBookId: 20, voucherAdministrator: true, address: { addressId: 5 } };
  const service = setUp(me, { club: 'terns', addressBookId: 20 });
  // This record has the account of the signed-in person but address book 10, while the club and
  // the person have 20. The check therefore overwrites it in place, including the nested address.
  const stale = {
    userAccountId: 1,
    addressBookId: 10,
    voucherAdministrator: false,
    address: { addressId: 3 },
  };
  const other = { userAccountId: 2, addressBookId: 10, voucherAdministrator: true };

  expect(service.isVoucherAdmin(stale)).toBe(true);
  expect(stale.address).toEqual({ addressId: 5 });
  expect(service.isVoucherAdmin(other)).toBe(false);
  expect(other).toEqual({ userAccountId: 2, addressBookId: 10, voucherAdministrator: true });
  expect(service.isVoucherAdmin(undefined)).toBe(false);
});

it('only reads the flag of the record before a club is open', () => {
  const service = setUp({}, {});
  expect(service.isVoucherAdmin({ userAccountId: 1, voucherAdministrator: true })).toBe(true);
  expect(service.isVoucherAdmin({ userAccountId: 1, voucherAdministrator: false })).toBe(false);
});

it('merges nested records only if both objects have them', () => {
  const target = { address: { addressId: 1, notes: 'kept' }, name: 'old' };
  // JSON.parse creates an own property called __proto__, which an object literal wouldn't do. The
  // target has no own field of that name, nor guardians, so both are skipped.
  const source = JSON.parse(
    '{"address":{"addressId":2},"name":"new","guardians":{},"__proto__":{"polluted":1}}',
  );
  setUp({}, {}).deepCopyAllProp(source, target);
  expect(target).toEqual({ address: { addressId: 2, notes: 'kept' }, name: 'new' });
  expect({}).not.toHaveProperty('polluted');
});
