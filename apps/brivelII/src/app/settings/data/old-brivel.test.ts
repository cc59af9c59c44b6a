/*
 * Checks how this app and the older web app open each other, sign in and pass commands, together
 * with the throttled page loading, the login form and the roadmap's start position. The tests of
 * the service get it from `start`, which builds it around fake collaborators and records what it
 * emits. Timers are faked wherever delays matter, so a test moves the clock itself and expects
 * results at exact moments.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { NavController } from '@ionic/angular/nav-controller';
import { provideTranslateService } from '@ngx-translate/core';
import { of, Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { adminPageClubCodes } from './admin-frame';
import { createReadyMessage, type FrameCommand, OldBrivelService } from './old-brivel.service';
import { oldBrivelLoginUrl, openOlderApp } from './old-login-form';
import { nextFeatureIndex, type RoadMapItem } from './road-map';

const old = 'https://old.example';

/**
 * The spies must be in place before the service is injected, because its constructor reads
 * `Environment.oldWebApp` and compares `window.top` with `window.self` to choose between listening
 * to a frame and following the surrounding page.
 */
function start({ framed = false, isMobileResolution = false } = {}) {
  vi.useFakeTimers();
  vi.spyOn(Environment, 'oldWebApp', 'get').mockReturnValue(old);
  const parent = { postMessage: vi.fn() };
  if (framed) {
    vi.spyOn(window, 'top', 'get').mockReturnValue(parent as never);
    vi.spyOn(window, 'parent', 'get').mockReturnValue(parent as never);
  }
  const presentToast = vi.fn();
  const navigateRoot = vi.fn();
  const navigateForward = vi.fn();
  const clubs = new ClubService();
  const club = (code: string, at: number) => ({
    ...noClub,
    club: code,
    dravoVoucherId: at,
    addressBookId: at,
  });
  // Both ids are above zero, since the service ignores clubs whose `dravoVoucherId` isn't.
  clubs.nextAllClubs([club('saltmarsh', 1), club('tern', 2)], 'saltmarsh');
  const user = { userAccountId: 7, userHash: 'hash' };
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: AlertsService, useValue: {} },
      { provide: ModalService, useValue: {} },
      { provide: NavController, useValue: { navigateRoot, navigateForward } },
      { provide: ResolutionService, useValue: { isMobileResolution } },
      { provide: ToastService, useValue: { presentToast } },
      {
        provide: UserAccountService,
        useValue: {
          clubService: clubs,
          currentUser: of(user),
          getCurrentUser: () => user,
          isSupportUser: () => true,
        },
      },
    ],
  });
  const service = TestBed.inject(OldBrivelService);
  // The commands come from a `BehaviorSubject`, so this list starts with the latest command and is
  // never empty.
  const orders: FrameCommand[] = [];
  service.getShowHide().subscribe((order) => orders.push(order));
  // The defaults describe a message that is accepted, and a test overrides one part at a time. A
  // plain event with assigned fields is used because `parent` is a simple object and not a window.
  const say = (data: string, source: unknown = parent, origin = old) =>
    window.dispatchEvent(Object.assign(new Event('message'), { data, source, origin }));
  return { service, orders, clubs, parent, presentToast, navigateRoot, navigateForward, say };
}

it('opens the older web app once, and again after a switch to another club', () => {
  const { service, orders, clubs, presentToast } = start();
  service.login();
  // The clock hasn't moved, so the first call still counts as connecting. This call therefore only
  // shows the second toast and sends no login.
  service.login();
  const logins = () =>
    orders.flatMap(({ jsonInput }) => (jsonInput ? [jsonInput.branding.voucher.club] : []));
  expect(logins()).toEqual(['saltmarsh']);
  expect(presentToast).toHaveBeenCalledTimes(2);
  clubs.nextCurrentClub('tern');
  expect(logins()).toEqual(['saltmarsh', 'tern']);
  // The frame is removed before the new login is sent. This also resets the connecting state,
  // without which `login` would stop at the toast.
  expect(orders.at(-2)).toEqual({ remove: true });
});

it('does nothing on phones', () => {
  const { service, orders, presentToast } = start({ isMobileResolution: true });
  service.login();
  // Looks for a login instead of an empty list, because `orders` already holds the replayed
  // command.
  expect([orders.some(({ jsonInput }) => jsonInput), presentToast.mock.calls]).toEqual([false, []]);
});

it('follows commands from the page around it, but from nobody else', () => {
  const { parent, navigateRoot, navigateForward, say } = start({ framed: true });
  expect(parent.postMessage.mock.calls).toEqual([[createReadyMessage(7, 1), old]]);
  // The keys are partly unquoted and the quotes are single, so this text isn't valid JSON, much
  // like the ready message that goes the other way.
  const go = (dest: string) => `{'source':'brivel1',action:'navigate',dest:'${dest}'}`;
  // Each of these four messages differs from the accepted one in a single respect: origin, sending
  // window, destination or signature.
  say(go('/app/events'), parent, 'https://evil.example');
  say(go('/app/events'), window);
  say(go('https://evil.example'));
  say(go('/app/events').replace('brivel1', 'brivel3'));
  expect(navigateRoot).not.toHaveBeenCalled();

  say(go('/app/events'));
  vi.advanceTimersByTime(1100);
  expect(navigateRoot.mock.calls).toEqual([['/app/events'], ['/app/events']]);
  // This reaches 3000 ms. The fake navigation never changes the address, so the last attempt uses
  // `navigateForward`.
  vi.advanceTimersByTime(1900);
  expect(navigateForward).toHaveBeenCalledWith('/app/events');
});

it('loads a page for the support team at most every five seconds, but always the last one', () => {
  vi.useFakeTimers();
  const codes = new Subject<string>();
  const loaded: string[] = [];
  adminPageClubCodes(codes, 'template').subscribe((code) => loaded.push(code));
  // 'template' was emitted at 300 ms, so the next request may start at 5300 ms. At 3000 ms the
  // remaining wait is 2300 ms, and 'saltmarsh' cancels the wait for 'tern'. Nothing new has
  // arrived at 4000 ms, but it has at 6000 ms.
  vi.advanceTimersByTime(3000);
  codes.next('tern');
  codes.next('saltmarsh');
  vi.advanceTimersByTime(1000);
  expect(loaded).toEqual(['template']);
  vi.advanceTimersByTime(2000);
  expect(loaded).toEqual(['template', 'saltmarsh']);
  codes.next('saltmarsh');
  vi.advanceTimersByTime(9000);
  expect(loaded).toHaveLength(2);
});

it('sends login data only over a secure connection', () => {
  expect(oldBrivelLoginUrl(old)).toBe(`${old}/drills/i/t2/index.jsp`);
  expect(oldBrivelLoginUrl('http://127.0.0.1:4303')).not.toBe('');
  expect(oldBrivelLoginUrl('http://old.example')).toBe('');
});

it('signs in to the older web app in a new window, and leaves no login data on the page', () => {
  vi.useFakeTimers();
  vi.spyOn(Environment, 'oldWebApp', 'get').mockReturnValue(old);
  const posted: string[] = [];
  // Reads the field during the submission, because `submitLogin` empties it straight afterwards.
  // It has to be a `function`, so that `this` is the form.
  vi.spyOn(HTMLFormElement.prototype, 'submit').mockImplementation(function (this: HTMLFormElement) {
    posted.push(this.action, this.target, String(new FormData(this).get('jsonInput')));
  });
  openOlderApp({ uaId: 7, userHash: 'hash', target: 'wholeSite', branding: { voucher: noClub } });
  // Covers both the submission after 100 ms and the removal of the form after 1000 ms.
  vi.advanceTimersByTime(1000);
  const [action, target, login = ''] = posted;
  expect([action, target]).toEqual([oldBrivelLoginUrl(old), '_blank']);
  expect(JSON.parse(login)).toMatchObject({ uaId: 7, userHash: 'hash' });
  expect(document.querySelector('[name=jsonInput]')).toBeNull();
});

it('starts the roadmap at the next feature', () => {
  const items = [true, true, false].map((complete) => ({ complete }) as RoadMapItem);
  expect(nextFeatureIndex(items)).toBe(2);
  // With only completed items left, the index falls back to 0.
  expect(nextFeatureIndex(items.slice(0, 2))).toBe(0);
});
