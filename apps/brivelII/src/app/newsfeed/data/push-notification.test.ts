/*
 * Checks how a device is registered for pushes and which page a tapped push leads to. Each test
 * that needs the service calls start(), which builds it on faked neighbours and returns the
 * recorded calls. Registration tests enter through askForPermission or its trigger and then look
 * at the requests that were sent. Tap tests pass a payload to processGotNotification, or to a
 * captured plugin listener, and look at the club switch and the navigation. The path tests compare
 * pushTarget with the function of the push worker, because both must agree on where a push leads.
 */
import { TestBed } from '@angular/core/testing';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { DeviceInfoService } from '@app/platform/data/device-info.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { WebPushService } from '@app/platform/data/web-push.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { NavController } from '@ionic/angular/nav-controller';
import { readFileSync } from 'node:fs';
import { BehaviorSubject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { FavIconService } from './fav-icon.service';
import { NotificationService } from './notification.service';
import { PushNotificationService } from './push-notification.service';
import { pushTarget } from './push-target';

/**
 * Holds the callbacks that the service gives to the plugin, by event name, so that a test can fire
 * an event itself. Only the phone test at the end fills it.
 */
const listeners = new Map<string, (push: unknown) => void>();
vi.mock('@capacitor/push-notifications', () => ({
  PushNotifications: {
    addListener: async (name: string, listener: () => void) => void listeners.set(name, listener),
    checkPermissions: async () => ({ receive: 'granted' }),
  },
}));

// The service loads this module for each push it handles on a phone.
vi.mock('@capacitor/haptics', () => ({ Haptics: { vibrate: async () => undefined } }));

/**
 * The path is relative to the working directory, so the tests must run from the root of the
 * repository.
 */
const worker = readFileSync('apps/brivelII/src/push-worker.js', 'utf8');
/**
 * Takes the text from "function pathOf" to the end of the worker and evaluates it, so the code
 * above that function doesn't run here. What follows the function does run, and it must work
 * outside a worker. If the function gets another name, this line throws and no test in the file
 * starts.
 */
const pathOf = new Function(`${worker.slice(worker.indexOf('function pathOf'))}; return pathOf;`)();

// Each row has the page named in a push and the expected route. For "#chats/open/club/7" only the
// last part counts as the id, so the club is dropped and the route ends in 7. Addresses that lead
// out of the app give undefined, so that no page opens.
it.each([
  ['#chats/open/7', '/app/chats/open/7'],
  ['#chats/open/club/7', '/app/chats/open/7'],
  ['calendar/events/12', '/app/events/open/12'],
  ['connect:strivo:5', '/app/club/team/5'],
  ['/app/payments', '/app/payments'],
  ['#payments', '/app/payments'],
  ['//evil.example/app/', undefined],
  ['https://evil.example', undefined],
  ['javascript:alert(1)', undefined],
  ['', undefined],
])('opens the same page for a push about %s, whether the app is running or not', (ch, page) => {
  expect([pushTarget(ch), pathOf(ch)]).toEqual([page, page]);
});

it('opens the list of notifications for a push that is not about a page', () => {
  // The two results differ on purpose. Inside the app, "notifications" is a marker that makes the
  // service call wsNotifications, while the worker needs a full path.
  expect([pushTarget('join:team:5'), pathOf('join:team:5')]).toEqual(['notifications', '/app/notifications']);
});

/**
 * Builds the service for one situation. By default that is a browser with a connection, whose
 * person accepts the explanation, has no unsaved form and still belongs to the club of the push.
 */
function start({
  isWanted = true,
  last = '',
  known = 'none',
  isWriting = false,
  isNative = false,
  isOnline = true,
  isIn = true,
} = {}) {
  // The service ignores false, so it doesn't ask for permission until a test sends true.
  const trigger = new BehaviorSubject(false);
  const request = vi.fn(async (method: string) => {
    if (!isOnline) {
      // Without a connection the request stays pending forever instead of failing. A rejection
      // would let setupPush go on or end, which is a different case.
      await new Promise(() => {});
    }
    // The device id matches the one from getInfo below, so only the token decides whether the
    // device counts as registered.
    return method === 'findUsersTokens' ? { tokens: [{ deviceUuid: 'phone', token: known }] } : {};
  });
  // A refusal gives undefined and not false, so the service has to convert the answer to a
  // boolean.
  const open = vi.fn(async () => isWanted || undefined);
  const storage = new Map([['lastAskForPermission', last]]);
  const switched: string[] = [];
  const navigateForward = vi.fn();
  const navigateRoot = vi.fn();
  const presentToast = vi.fn();
  const stands = (provide: unknown, useValue: unknown) => ({ provide, useValue });
  TestBed.configureTestingModule({
    providers: [
      stands(UserAccountService, {
        pushNotificationTrigger: trigger,
        hasLoginDetails: new BehaviorSubject(true),
        clubService: { getCurrentClub: () => ({ club: 'reeds' }) },
        // push returns the new length, which is above 0 here, so this records the club and then
        // returns isIn.
        setCurrentClubByCode: async (club: string) => switched.push(club) > 0 && isIn,
      }),
      stands(PlatformService, { isNative, isSafari: false, name: isNative ? 'ios' : 'web' }),
      stands(EventPublishService, { showPuppet: () => false }),
      stands(WebPushService, { isAvailable: true, getToken: async () => 'Token' }),
      stands(WebsocketService, { request }),
      stands(ModalService, { open, dismissAll: async () => !isWriting }),
      stands(KeyValueStorage, {
        get: async (key: string) => storage.get(key),
        set: async (key: string, value: string) => void storage.set(key, value),
      }),
      stands(DeviceInfoService, {
        // The service reads the entries by position and skips the first one, so the order matters.
        getInfo: async () => [
          undefined,
          { model: 'Some', osVersion: '15.2', platform: 'web' },
          { identifier: 'phone' },
        ],
      }),
      stands(UserActionService, { record: vi.fn() }),
      stands(AnalyticsService, {}),
      stands(FavIconService, { updateBadge: vi.fn() }),
      stands(NotificationService, {}),
      stands(ToastService, { presentToast }),
      stands(NavController, { navigateForward, navigateRoot }),
    ],
  });
  // The constructor subscribes to the trigger, so the providers must be complete before this line.
  const push = TestBed.inject(PushNotificationService);
  const methods = () => request.mock.calls.map(([method]) => method);
  return { push, trigger, methods, open, storage, switched, navigateForward, navigateRoot, presentToast };
}

it('registers a browser once the person allows notifications', async () => {
  const { trigger, methods, storage } = start();
  trigger.next(true);
  // The trigger starts the work without returning a promise, so the test has to poll. The known
  // token is "none" and the browser's is "Token", so the second request is needed.
  await vi.waitFor(() => expect(methods()).toEqual(['findUsersTokens', 'saveNotificationToken']));
  expect(Number(storage.get('lastAskForPermission'))).toBeGreaterThan(0);
});

it('does not register a browser without permission, asks only once, and does not send a known token again', async () => {
  const first = start({ isWanted: false });
  // In a browser a refusal ends the method before setupPush, so not even the known tokens are
  // requested.
  await first.push.askForPermission();
  expect(first.methods()).toEqual([]);

  // The providers can't be configured again once a service was injected, so the second start needs
  // a reset.
  TestBed.resetTestingModule();
  // The time is later than the change of the browsers' permissions, so the explanation is skipped.
  // "TOKEN" equals the browser's "Token" because the service ignores case.
  const again = start({ last: String(Date.now()), known: 'TOKEN' });
  await again.push.askForPermission();
  expect(again.open).not.toHaveBeenCalled();
  expect(again.methods()).toEqual(['findUsersTokens']);
});

it('opens the page of a tapped push, in its club', async () => {
  const { push, switched, navigateForward, navigateRoot } = start();
  // This push only arrived and was not tapped, so it may change the badge but must not navigate.
  await push.processGotNotification({ badge: '3', ch: '#chats/open/7' }, false);
  expect(navigateForward).not.toHaveBeenCalled();
  // The current club is "reeds", so "tern" forces a switch. After a switch the service uses
  // navigateRoot, which leaves no page of the previous club behind the back button.
  await push.processGotNotification({ aps: { club: 'tern', ch: '#chats/open/7' } }, true);
  expect(switched).toEqual(['tern']);
  expect(navigateRoot).toHaveBeenCalledWith('/app/chats/open/7', expect.anything());
});

it('shows an error instead of a page if the person has left the club', async () => {
  const { push, navigateForward, navigateRoot, presentToast } = start({ isIn: false });
  await push.processGotNotification({ aps: { club: 'tern', ch: '#chats/open/7' } }, true);
  // Neither way of navigating may be used, because the page would open in the wrong club.
  expect([navigateForward.mock.calls, navigateRoot.mock.calls]).toEqual([[], []]);
  expect(presentToast).toHaveBeenCalledOnce();
});

it('does not switch clubs if the person wants to keep editing a form', async () => {
  const { push, switched, navigateForward } = start({ isWriting: true });
  // dismissAll returns false here, and the service asks it before it touches the club.
  await push.processGotNotification({ aps: { club: 'tern', ch: '#chats/open/7' } }, true);
  expect([switched, navigateForward.mock.calls]).toEqual([[], []]);
});

it('opens the push that started the app on a phone, even without a connection', async () => {
  // Any time other than 0 skips the explanation on a phone, so "1" is enough. In a browser it
  // would count as outdated.
  const { push, navigateForward } = start({ isNative: true, last: '1', isOnline: false });
  // The constructor already loads the plugin to check the permission. This waits until that import
  // is done.
  await vi.dynamicImportSettled();
  // Not awaited, because the request for the tokens never ends and the test would hang.
  void push.askForPermission();
  // The service adds this listener last, so the others are there too once it is found.
  await vi.waitFor(() => expect(listeners.has('pushNotificationActionPerformed')).toBe(true));
  listeners.get('pushNotificationActionPerformed')?.({ notification: { data: { ch: '#chats/open/7' } } });
  // The push names no club, so the page opens on top of the current one, without a switch.
  await vi.waitFor(() => expect(navigateForward).toHaveBeenCalledWith('/app/chats/open/7'));
});
