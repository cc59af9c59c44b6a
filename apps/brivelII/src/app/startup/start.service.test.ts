/*
 * Feeds users and clubs through two subjects into the service under test and counts how often an
 * area's guardian prompt runs. The account is a plain object whose `isSignedInByLink` the service
 * reads anew for each user, so the test can switch it midway. The expectations build on one
 * another: the count keeps growing, and the service compares each user with the one before.
 */
import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import { memberInCurrentClub } from '@app/session/data/member-in-current-club';
import { noUser } from '@app/session/data/user-record';
import type { ContactAddress } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject, NEVER } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { AREA_SLOTS } from '../area-slots';
import { noClub, SUPPORT_CLUB } from '../session/data/club.service';
import { UserAccountService } from '../session/data/user-account.service';
import { StartService } from './start.service';

it('asks for a guardian once for each child and club', () => {
  vi.stubGlobal('fetch', async () => ({ ok: false }));
  vi.spyOn(console, 'log').mockReturnValue();
  const currentUser = new BehaviorSubject(noUser);
  const currentClub = new BehaviorSubject({ ...noClub, club: 'tern', addressBookId: 1 });
  const guardianPrompt = vi.fn();
  const account = {
    isAuthenticated: NEVER,
    member: memberInCurrentClub(currentUser, currentClub),
    clubService: { currentClub },
    isSignedInByLink: false,
  };
  TestBed.configureTestingModule({
    providers: [
      provideRouter([]),
      provideTranslateService(),
      { provide: AREA_SLOTS, useValue: [{ guardianPrompt }] },
      { provide: NavController, useValue: {} },
      { provide: UserAccountService, useValue: account },
    ],
  });
  TestBed.inject(StartService);
  // A birthday on 1 January ten years back makes the child ten on whatever day the test runs.
  const child = (userAccountId: number, addressBookId = 1) => ({
    ...noUser,
    userAccountId,
    dob: `1/1/${new Date().getFullYear() - 10}`,
    addressBookId,
    address: { addressBookId } as ContactAddress,
  });
  // The subject emits synchronously and the job starts within that call, so the count already
  // includes this user's prompt.
  const asked = (user: CurrentUser) => {
    currentUser.next(user);
    return guardianPrompt.mock.calls.length;
  };
  expect([asked(child(7)), asked(child(7)), asked(noUser), asked(child(8))]).toEqual([1, 1, 1, 2]);
  // The club has only now learned how old the child is.
  expect([asked({ ...child(9), dob: '' }), asked(child(9))]).toEqual([2, 3]);
  // Somebody who was signed in by a link in an email can't add a guardian, so they are asked after they have logged in.
  account.isSignedInByLink = true;
  expect(asked(child(10))).toBe(3);
  account.isSignedInByLink = false;
  // The same child gets through now, because `needsGuardian` has changed from false to true
  // although the member's key is still "10 1".
  expect(asked(child(10))).toBe(4);
  currentClub.next({ ...noClub, club: SUPPORT_CLUB, addressBookId: 2 });
  expect(asked(child(8, 2))).toBe(4);
});
