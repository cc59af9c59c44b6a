import { TestBed } from '@angular/core/testing';
import { NavigationEnd, Router } from '@angular/router';
import { HttpService } from '@app/platform/data/http.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { TextZoomService } from '@app/platform/data/text-zoom.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { NavController } from '@ionic/angular/nav-controller';
import { NEVER, Subject } from 'rxjs';
import { describe, expect, it, vi } from 'vitest';
import { FeedbackService } from './feedback.service';
import { LastPageService } from './last-page.service';

/** A test may run beside a build and browsers. */
const BUSY_MACHINE = { timeout: 20_000 };

const keyboard: Record<string, (info?: object) => void> = {};
vi.mock('@capacitor/keyboard', () => ({
  Keyboard: { addListener: async (name: string, told: () => void) => void (keyboard[name] = told) },
}));
const device = { zoom: 1.18, set: vi.fn() };
vi.mock('@capacitor/text-zoom', () => ({
  TextZoom: { getPreferred: async () => ({ value: device.zoom }), set: async (to: object) => device.set(to) },
}));

function on(isNative: boolean): void {
  TestBed.overrideProvider(PlatformService, { useValue: { isNative } });
}

describe('the last page', () => {
  function open(isNative: boolean, stored?: string, url?: string) {
    on(isNative);
    const events = new Subject<NavigationEnd>();
    const storage = { get: vi.fn(async () => stored), set: vi.fn(async () => {}) };
    const navigation = { navigateForward: vi.fn(), navigateRoot: vi.fn() };
    const router = { events, navigated: !!url, url, currentNavigation: () => null };
    TestBed.overrideProvider(Router, { useValue: router });
    TestBed.overrideProvider(KeyValueStorage, { useValue: storage });
    TestBed.overrideProvider(NavController, { useValue: navigation });
    const service = TestBed.inject(LastPageService);
    const go = async (address: string) => {
      router.url = address;
      events.next(new NavigationEnd(1, address, address));
      await new Promise((done) => setTimeout(done));
    };
    return { service, go, storage, navigation };
  }

  it.each([
    ['/app/chats', true],
    ['/app/manage/kestro/venues', true],
    ['/app/kestro', false],
    ['/welcome/app', false],
  ])('reopens %s after a restart: %s', async (page, again) => {
    const { go, navigation } = open(true, page);
    await go('/app/dashboard');
    expect(navigation.navigateForward.mock.calls).toEqual(again ? [[page]] : []);
    await go('/app/dashboard');
    expect(navigation.navigateForward).toHaveBeenCalledTimes(again ? 1 : 0);
  });

  it('stores the current page, but no temporary addresses and none with login data', async () => {
    const { go, storage } = open(true);
    for (const address of [
      '/app/dashboard',
      '/app/events',
      '/app/events?x=1',
      '/resume',
      '/resume/x',
      '/doQR/7/hash',
    ]) {
      await go(address);
    }
    expect(storage.set.mock.calls).toEqual([
      ['lastPage', '/app/events'],
      ['lastPage', '/resume/x'],
    ]);
  });

  it('stays on the page of a link that started the app', async () => {
    const { go, navigation } = open(true, '/app/chats');
    await Promise.all([go('/app/dashboard'), go('/app/events/open/7')]);
    expect(navigation.navigateForward).not.toHaveBeenCalled();
  });

  it('also reopens the last page if the home page was opened before the service', async () => {
    const early = open(true, '/app/chats', '/app/dashboard');
    await vi.waitUntil(() => early.navigation.navigateForward.mock.calls.length, BUSY_MACHINE);
    expect(early.navigation.navigateForward).toHaveBeenCalledWith('/app/chats');
  });

  it('stores the page of a link, and stays on the home page if the person goes there', async () => {
    const { go, storage, navigation } = open(true, '/app/chats');
    await go('/app/events');
    expect(storage.set.mock.calls).toEqual([['lastPage', '/app/events']]);
    await go('/app/dashboard');
    expect(navigation.navigateForward).not.toHaveBeenCalled();
  });

  it('does nothing in a browser', async () => {
    const { go, storage } = open(false, '/app/chats');
    await go('/app/dashboard');
    await go('/app/events');
    expect(storage.set).not.toHaveBeenCalled();
  });
});

it('makes room for the keyboard while it is open', async () => {
  on(true);
  const { classList, style } = document.documentElement;
  const service = TestBed.inject(KeyboardService);
  await vi.waitUntil(() => keyboard['keyboardDidHide'], BUSY_MACHINE);

  keyboard['keyboardWillShow']?.({ keyboardHeight: 336 });
  expect(await service.ready()).toBe(true);
  expect(style.getPropertyValue('--app-keyboard-height')).toBe('336px');
  expect(classList.contains('keyboardOpen')).toBe(true);
  keyboard['keyboardWillHide']?.();
  expect(classList.contains('keyboardOpen')).toBe(false);
});

it.each([
  [1.18, 112, '19.04px', '112'],
  [1, 94, '15.98px', '94'],
  [0, 0, undefined, ''],
])('scales text for a device at %d', async (zoom, textZoom, font, variable) => {
  on(true);
  device.zoom = zoom;
  document.documentElement.removeAttribute('style');
  const service = TestBed.inject(TextZoomService);
  await vi.waitUntil(() => device.set.mock.calls.length, BUSY_MACHINE);
  expect(service.textZoom).toBe(textZoom);
  expect(service.getFont17()).toBe(font);
  expect(document.documentElement.style.getPropertyValue('--text-zoom')).toBe(variable);
  expect(device.set.mock.calls).toEqual([[{ value: 1 }]]);
  device.set.mockClear();
});

it('sends a report without login data, and without extra fields from the address', () => {
  const formPost = vi.fn<HttpService['formPost']>(() => NEVER);
  const dependants = { 101: { 7: { userAccountId: 7, userHash: 'theirs' } } };
  const user = { ...noUser, userAccountId: 3, userHash: 'mine', usersDirectory: '/3', dependants };
  TestBed.overrideProvider(HttpService, { useValue: { formPost } });
  TestBed.overrideProvider(UserAccountService, { useValue: { getCurrentUser: () => user } });
  TestBed.overrideProvider(Router, { useValue: { url: '/app/x?a=1&recipient=thief' } });
  TestBed.overrideProvider(LanguageService, { useValue: {} });

  TestBed.inject(FeedbackService).sendFeedback('Failed & lost', 'So it was');
  const fields = new URLSearchParams(formPost.mock.calls[0]?.[1]);
  expect([...fields.keys()].join()).toBe(
    'recipient,d,subject,order,email,user-agent,Comments,getCurrentRoute,timezone,userDetails,dateTime',
  );
  expect(fields.get('subject')).toBe('2020.2.3: BRIVEL 24/1: Failed & lost');
  expect(fields.get('userDetails')).not.toMatch(/mine|theirs|usersDirectory/);
  expect(JSON.parse(fields.get('userDetails') ?? '').userAccountId).toBe(3);
});
