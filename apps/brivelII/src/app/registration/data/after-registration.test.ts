/*
 * Follows `AfterRegistrationService` from a saved registration, or from the end of the club's
 * questions, to the page that it opens. The account, navigation and log-out services are replaced
 * by small objects, while `ClubRegisterService` is the real one and carries the state between the
 * steps. The replaced methods note pages and calls in arrays or mocks, which the tests compare
 * with the expected path. Several replacements are empty objects, so a test also breaks if the
 * service takes a branch that calls them.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import type { RegistrationSaveResult } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { AddRelativeService } from './add-relative.service';
import { AfterRegistrationService } from './after-registration.service';
import { ClubRegisterService } from './club-register.service';

// The second value is the expected order of steps, where "told" stands for `updateFamily`. With a
// waiting player the family has to be updated before the page opens, because the waiting room
// shows it; otherwise the page opens first.
it.each([
  [false, ['/app/contacts', 'told']],
  [true, ['told', '/club/waiting']],
])('opens the right page after adding a relative who has to wait: %s', async (waiting, steps) => {
  const done: string[] = [];
  const navigateRoot = vi.fn(async (path: string) => done.push(path));
  const account: Partial<UserAccountService> = { getCurrentUser: () => noUser };
  TestBed.configureTestingModule({
    providers: [
      { provide: AddRelativeService, useValue: { updateFamily: async () => done.push('told') } },
      { provide: LanguageService, useValue: {} },
      { provide: LogOutService, useValue: {} },
      { provide: NavController, useValue: { navigateRoot } },
      { provide: PlatformService, useValue: { isNative: false } },
      { provide: ToastService, useValue: {} },
      { provide: UserAccountService, useValue: account },
    ],
  });
  const register = TestBed.inject(ClubRegisterService);
  register.initRegObj('other');
  // A `fromPath` sends the service into `finishAddingRelative` instead of the welcome for new
  // members.
  register.extendRegObject({ fromPath: '/app/contacts' });
  const players = [{ userAccountId: 2, contactAccount: false, waiting }];
  const reply = { userAccountId: 1, userHash: 'h', mobileNumber: '', players, guardians: [] };
  // Without `registrationSettings` the club counts as having a waiting room, and the reply has no
  // guardian who could be exempt from it. So no change of account is offered, although the reply
  // has a `userHash`, and `LogOutService` can stay empty.
  const club = { club: 'tern' } as ClubRecord;
  await TestBed.inject(AfterRegistrationService).continueAfterSaving(
    reply satisfies RegistrationSaveResult,
    club,
  );
  expect(done).toEqual(steps);
  // The registration is over, so the home page and a second registration must not continue it.
  expect([account.justRegistered, register.getRegObj()]).toEqual([undefined, undefined]);
});

// The values are the club's `waitingRoom` setting, the guardian's own `waiting` and the accounts
// that get signed in. The guardian's value wins if there is one, so `true, false` signs in account
// 3. If it is undefined the club's setting decides, so `true, undefined` signs in nobody.
it.each([
  [false, undefined, [3]],
  [true, undefined, []],
  [true, false, [3]],
])(
  'signs in the parent whose email address was stored for the child, unless they have to wait: %s, %s',
  async (waitingRoom, waiting, ids) => {
    const loginOnThisPage = vi.fn();
    const child = { userAccountId: 2, email: 'dan@mail.example' };
    // `getCurrentUser` keeps returning the child, so the service has to log out before it signs in
    // the parent. `currentUser` emits account 3 at once, which ends the wait in `logIn` without
    // its 20-second timer.
    const account = {
      getCurrentUser: () => child,
      currentUser: of({ userAccountId: 3 }),
      loginOnThisPage,
      logoutSilently: vi.fn(),
      storeLoginInTab: vi.fn(),
    };
    TestBed.configureTestingModule({
      providers: [
        { provide: AddRelativeService, useValue: { updateFamily: vi.fn() } },
        { provide: LanguageService, useValue: {} },
        { provide: LogOutService, useValue: { confirmDataLoss: async () => true } },
        { provide: LoaderService, useValue: { withLoader: (work: () => unknown) => work() } },
        { provide: NavController, useValue: { navigateRoot: vi.fn() } },
        { provide: PlatformService, useValue: { isNative: false } },
        { provide: ToastService, useValue: {} },
        { provide: UserAccountService, useValue: account },
      ],
    });
    const register = TestBed.inject(ClubRegisterService);
    register.initRegObj('other');
    // The capital letter differs from the signed-in address on purpose: the service has to ignore
    // case when it compares the two.
    const guardians = [{ ...register.newPerson(), email: 'Dan@mail.example' }];
    register.extendRegObject({ fromPath: '/app/dashboard', guardians });
    // Account 2 is both the signed-in user and a player, which marks the parent as signed in as
    // the child. The account to change to, with its `userHash`, comes from the first guardian.
    const reply = {
      userAccountId: 2,
      userHash: '',
      mobileNumber: '',
      players: [{ userAccountId: 2, contactAccount: true, waiting: false }],
      guardians: [{ userAccountId: 3, userHash: 'h', contactAccount: false, waiting }],
    };
    const club = { club: 'tern', registrationSettings: { waitingRoom } } as ClubRecord;
    await TestBed.inject(AfterRegistrationService).continueAfterSaving(
      reply satisfies RegistrationSaveResult,
      club,
    );
    expect(loginOnThisPage.mock.calls.map(([details]) => details.userAccountId)).toEqual(ids);
  },
);

// Owing money leads to the payments first. The page after them depends on `continueAfterPayment`,
// which is set here only if the person must wait, so the second case ends at `/payments`.
it.each([
  { owes: true, waitingRoom: true, way: ['/payments', '/club/waiting'] },
  { owes: true, waitingRoom: false, way: ['/payments'] },
  { owes: false, waitingRoom: true, way: ['/club/waiting'] },
])(
  'opens the right page after the questions, with payments due $owes and a waiting room $waitingRoom',
  async ({ owes, waitingRoom, way }) => {
    const been: string[] = [];
    const user = {
      userAccountId: 1,
      addressBookId: 7,
      dependants: { 7: { 2: { userAccountId: 2 } } },
      mobiles: [],
    };
    const has = vi.fn(async () => owes);
    // The service imports this class when it needs it and asks the injector for it, so the
    // replacement must be provided under the same class.
    const { FamilyDuesService } = await import('@app/payments/invoices/data/family-dues.service');
    TestBed.configureTestingModule({
      providers: [
        { provide: FamilyDuesService, useValue: { owesAnything: has } },
        { provide: LanguageService, useValue: {} },
        { provide: LogOutService, useValue: {} },
        { provide: LoaderService, useValue: {} },
        { provide: NavController, useValue: { navigateRoot: async (path: string) => been.push(path) } },
        { provide: PlatformService, useValue: { isNative: false } },
        { provide: ToastService, useValue: {} },
        {
          provide: UserAccountService,
          useValue: {
            waitingIsLive: true,
            getCurrentUser: () => user,
            setCurrentClubByCode: async () => true,
          },
        },
      ],
    });
    const club = { club: 'tern', registrationSettings: { waitingRoom } } as ClubRecord;
    await TestBed.inject(AfterRegistrationService).continueAfterQuestions(club);
    // This is called when they have paid, or postponed it.
    await TestBed.inject(ClubRegisterService).continueAfterPayment?.();
    expect(been).toEqual(way);
    // Account 1 is the user, and 2 is the dependant stored under the user's `addressBookId`, 7.
    expect(has).toHaveBeenCalledWith([1, 2]);
  },
);

// The reply names the account that is already signed in, so `wasSignedIn` becomes true. The
// details are then refreshed instead of signing in again, and the waiting child alone decides that
// the waiting room opens.
it('keeps members signed in when they add a child in another club', async () => {
  const been: string[] = [];
  const account = {
    waitingIsLive: true,
    getCurrentUser: () => ({ userAccountId: 1, mobiles: [] }),
    logoutSilently: vi.fn(),
    getFreshUserDetails: vi.fn(),
    setCurrentClubByCode: async () => true,
  };
  const askedAnew = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      { provide: AddressBookService, useValue: { getMissingContactList: askedAnew } },
      { provide: LanguageService, useValue: {} },
      { provide: LogOutService, useValue: {} },
      { provide: LoaderService, useValue: {} },
      { provide: NavController, useValue: { navigateRoot: async (path: string) => been.push(path) } },
      { provide: PlatformService, useValue: { isNative: true } },
      { provide: ToastService, useValue: {} },
      { provide: UserAccountService, useValue: account },
    ],
  });
  const register = TestBed.inject(ClubRegisterService);
  register.initRegObj('myself');
  const reply = {
    userAccountId: 1,
    userHash: 'h',
    mobileNumber: '+447700900001',
    players: [{ userAccountId: 2, contactAccount: false, waiting: true }],
    guardians: [],
  };
  const club = { club: 'tern' } as ClubRecord;
  await TestBed.inject(AfterRegistrationService).continueAfterSaving(
    reply satisfies RegistrationSaveResult,
    club,
  );
  // The contacts on the device predate the new child, so the user and the child are both requested
  // again.
  expect(askedAnew).toHaveBeenCalledWith([1, 2]);
  // This is the app and the reply has a mobile number, yet no confirmation page opens, since it
  // would sign the member out. `showChangeClub` stays true because the service returns before it
  // could change it.
  expect([been, register.showChangeClub]).toEqual([['/club/waiting'], true]);
  expect(account.logoutSilently).not.toHaveBeenCalled();
});

// The last value lists the accounts that get signed in. Its length is also the expected number of
// log-outs: none after a refusal, and one before account 2 signs in.
it.each([
  [false, ['/club/register', 'tern', 'complete'], []],
  [true, '/club/waiting', [2]],
])('signs out the device’s owner only if they accept to lose unsent data: %s', async (mayLose, page, ids) => {
  const been: unknown[] = [];
  const account = {
    waitingIsLive: true,
    // Account 1 differs from the new member, 2, so `wasSignedIn` is false and the question about
    // unsent data is asked.
    getCurrentUser: () => ({ userAccountId: 1 }),
    currentUser: of({ userAccountId: 2 }),
    loginOnThisPage: vi.fn(),
    logoutSilently: vi.fn(),
    storeLoginInTab: vi.fn(),
    setCurrentClubByCode: async () => true,
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: LanguageService, useValue: {} },
      { provide: LogOutService, useValue: { confirmDataLoss: async () => mayLose } },
      { provide: LoaderService, useValue: { withLoader: (work: () => unknown) => work() } },
      { provide: NavController, useValue: { navigateRoot: async (path: unknown) => been.push(path) } },
      { provide: PlatformService, useValue: { isNative: false } },
      { provide: ToastService, useValue: {} },
      { provide: UserAccountService, useValue: account },
    ],
  });
  TestBed.inject(ClubRegisterService).initRegObj('myself');
  const players = [{ userAccountId: 2, contactAccount: false, waiting: true }];
  const reply = { userAccountId: 2, userHash: 'h', mobileNumber: '', players, guardians: [] };
  const club = { club: 'tern' } as ClubRecord;
  await TestBed.inject(AfterRegistrationService).continueAfterSaving(
    reply satisfies RegistrationSaveResult,
    club,
  );
  // Exactly one page may open. After a refusal it is the final page, whose path is an array, and
  // the owner stays signed in.
  expect(been).toEqual([page]);
  expect(account.logoutSilently).toHaveBeenCalledTimes(ids.length);
  expect(account.loginOnThisPage.mock.calls.map(([details]) => details.userAccountId)).toEqual(ids);
});
