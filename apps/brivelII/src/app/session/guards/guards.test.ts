/*
 * Checks the sign-in, waiting-room and developer guards against a fake account service. Each test
 * first calls `session`, which registers the fakes, and only then injects a guard, because the
 * guards read their services when they are created. Answers are compared as strings, so a redirect
 * appears as its address and a permission as "true".
 */
import { TestBed } from '@angular/core/testing';
import type { ActivatedRouteSnapshot, RouterStateSnapshot } from '@angular/router';
import { convertToParamMap } from '@angular/router';
import type { CurrentUser, LoginDetails } from '@common/wire/session';
import { BehaviorSubject, firstValueFrom, of } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { EventPublishService } from '../data/event-publish.service';
import { memberInCurrentClub } from '../data/member-in-current-club';
import { UserAccountService } from '../data/user-account.service';
import { noUser } from '../data/user-record';
import { AuthGuard } from './auth.guard';
import { DeveloperGuard } from './developer.guard';
import { WaitingRoomGuard } from './waiting-room.guard';

const stored = { userAccountId: 7, userHash: 'hash' } as LoginDetails;

/**
 * The given fields come last and so replace the defaults, which describe a visitor without stored
 * details. The key `puppet` counts by its presence alone: it makes `showPuppet` answer true,
 * whatever its value is.
 */
function session(fields: object) {
  const account = {
    isAuthenticated: of(false),
    observeNativeStorage: () => of(null),
    isDeveloper: of(false),
    adminLogin: false,
    explainSignOutOfTab: vi.fn(),
    setIsDeveloper: vi.fn(),
    login: vi.fn(),
    ...fields,
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: UserAccountService, useValue: account },
      { provide: EventPublishService, useValue: { showPuppet: () => 'puppet' in fields } },
    ],
  });
  return account;
}
const joined = (from?: string) => ({ justRegistered: { uaId: 7, userHash: 'hash', from } });
const signedIn = { isAuthenticated: of(true) };
// The widget case puts a class on the document, which all tests share. Without this reset, later
// cases would still look like a widget.
afterEach(() => (document.documentElement.className = ''));

// The two addresses after joining show that only the path counts. "/app/payments/due" contains the
// allowed "payments", but "/app/chats?from=payments" is cut at the question mark, and "/app/chats"
// contains no allowed page.
it.each([
  ['a member', signedIn, '/app/chats', 'true'],
  [
    'who is remembered, before the sign-in is complete',
    { observeNativeStorage: () => of(stored) },
    '/app/chats',
    'true',
  ],
  ['a visitor', {}, '/app/chats?day=1', '/welcome?returnUrl=%2Fapp%2Fchats%3Fday%3D1'],
  ['a visitor with a code to scan', {}, '/app?targetUrl=1', '/doQR?returnUrl=%2Fapp%3FtargetUrl%3D1'],
  ['a visitor in a club’s calendar widget', { widget: true }, '/app/events', '/not-authed'],
  ['who draws the page', { puppet: true }, '/app/events/open/7', 'true'],
  ['who has just joined', { ...signedIn, ...joined() }, '/app/payments/due', 'true'],
  ['who has just joined', { ...signedIn, ...joined() }, '/app/chats?from=payments', 'false'],
  ['who has just added a relative', { ...signedIn, ...joined('addRelative') }, '/app/chats', 'true'],
])('decides for %s', async (_, fields, url, result) => {
  session(fields);
  if ('widget' in fields) {
    document.documentElement.className = 'ios day-cal-brivel-widget';
  }
  const guard = TestBed.inject(AuthGuard);
  const route = { queryParams: {} } as unknown as ActivatedRouteSnapshot;
  expect(String(await firstValueFrom(guard.canActivate(route, { url } as RouterStateSnapshot)))).toBe(result);
});

it('signs in somebody who has just joined a club', async () => {
  const { login } = session(joined());
  const guard = TestBed.inject(AuthGuard);
  const route = { queryParams: {} } as unknown as ActivatedRouteSnapshot;
  expect(await firstValueFrom(guard.canActivate(route, { url: '/app' } as RouterStateSnapshot))).toBe(true);
  // `joined` names no last club, so the guard fills in an empty code. The second argument is
  // false, so the login isn't remembered.
  expect(login).toHaveBeenCalledWith({ ...stored, lastClubCode: '', noPushTokens: false }, false);
});

it('sends a waiting member to the waiting page, even if the address asks for a picture', async () => {
  const at = (addressBookId: number, waitingData?: object) => ({
    ...noUser,
    addressBookId,
    address: { addressBookId, waitingData, acceptedById: 0 },
  });
  // The user record starts with address book entry 1 while the current club expects entry 2, so it
  // belongs to another club.
  const currentUser = new BehaviorSubject(at(1) as CurrentUser);
  const member = memberInCurrentClub(currentUser, of({ addressBookId: 2 }));
  // Somebody is signed in here, so `puppet` must not let them past the waiting room.
  session({ ...signedIn, puppet: true, member });
  const answers: string[] = [];
  TestBed.inject(WaitingRoomGuard)
    .canActivate()
    .subscribe((answer) => answers.push(String(answer)));
  // The guard must not answer from the record of the other club. It waits until entry 2 arrives.
  expect(answers).toEqual([]);
  currentUser.next(at(2, { registered: 1 }) as CurrentUser);
  expect(answers).toEqual(['/club/waiting']);
});

it('opens the developer pages to developers only', async () => {
  const { setIsDeveloper } = session({});
  // This host name isn't "localhost", so the rule for local browsers doesn't apply yet.
  vi.stubGlobal('location', { hostname: '127.0.0.1' });
  const guard = TestBed.inject(DeveloperGuard);
  const route = { queryParamMap: convertToParamMap({ '': '' }) } as ActivatedRouteSnapshot;
  expect(String(await guard.canActivate(route))).toBe('/welcome');
  expect(setIsDeveloper).toHaveBeenLastCalledWith(false);
  vi.stubGlobal('location', { hostname: 'localhost' });
  expect(await guard.canActivate(route)).toBe(true);
  expect(setIsDeveloper).toHaveBeenLastCalledWith(true);
});
