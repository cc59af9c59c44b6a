/*
 * Checks when a sign-out asks, waits or goes ahead. `setUp` replaces most services around
 * LogOutService but keeps the real StoredLoginService, so that a test can store or delete a login.
 * `confirm` answers no, so each question ends with the person still signed in, and the calls of
 * `confirm` and `logout` show which way it went.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { BrandingService } from '@app/platform/data/branding.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { NavController } from '@ionic/angular/nav-controller';
import { of } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { LogOutService } from './log-out.service';
import { PersistedQueue } from './persisted-queue';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { StoredLoginService } from './stored-login.service';
import { UserAccountService } from './user-account.service';
import { WebsocketService } from './websocket.service';

const confirm = vi.fn(async () => false);
const logout = vi.fn();

/** `notSent` returns the ids of the requests that the server hasn't answered yet. */
function setUp(notSent: () => string[] = () => []) {
  // This forgets earlier calls but keeps the answer `false`.
  confirm.mockClear();
  logout.mockClear();
  const socket = {
    networkConnected: of(true),
    // A getter, because the sign-out reads the ids again at each check and has to notice when they
    // are gone.
    get unsentRequestIds() {
      return notSent();
    },
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: AlertsService, useValue: { confirm } },
      { provide: BrandingService, useValue: { setBrandingDirectly: vi.fn() } },
      { provide: LanguageService, useValue: { text: String } },
      { provide: LoaderService, useValue: { withLoader: (work: () => Promise<unknown>) => work() } },
      { provide: NavController, useValue: { navigateRoot: vi.fn() } },
      { provide: PersistedQueue, useValue: { addRequestsOfOtherTabs: async () => undefined } },
      {
        provide: StoreWorkerAdapterService,
        useValue: { isLoaded: of(true), getRowsOfAllTabs: async () => [] },
      },
      { provide: UserAccountService, useValue: { logout } },
      { provide: WebsocketService, useValue: socket },
    ],
  });
  return TestBed.inject(LogOutService);
}

// This also discards a reload that is still waiting on the fake clock.
afterEach(() => vi.useRealTimers());

it('asks before it signs somebody out who is writing in another tab, if this tab would be signed out, too', async () => {
  // A channel doesn't receive its own messages, but other channels of the same name do, even on
  // the same page. So this one can answer like another tab.
  const other = new BroadcastChannel('unsaved');
  other.onmessage = ({ data }) => data === 'ask' && other.postMessage('yes');
  const leaving = setUp();
  const stored = TestBed.inject(StoredLoginService);

  await stored.storeDetails({
    userAccountId: 4,
    userHash: 'a',
    lastClubCode: 'saltmarsh',
    noPushTokens: true,
  });
  await leaving.logout();
  expect(confirm).toHaveBeenCalledOnce();
  expect(logout).not.toHaveBeenCalled();

  // Without a stored login, the other tab isn't asked, so the count of questions stays at one.
  await stored.deleteLoginAndDrafts();
  // The fake clock prevents the reload after the sign-out.
  vi.useFakeTimers();
  await leaving.logout();
  expect(confirm).toHaveBeenCalledOnce();
  expect(logout).toHaveBeenCalledOnce();
  other.close();
});

// The numbers are the milliseconds until the request is sent, and the expected questions. The
// sign-out waits 3000 ms: after 2000 nothing is left to ask about, but with 5000 one item is still
// unsent, so it asks and the answer no prevents the sign-out.
it.each([
  ['waits a moment for what is on its way', 2000, 0],
  ['asks before what takes long is lost', 5000, 1],
])('%s', async (_what, sentAfter, questions) => {
  // The fake clock has to come first, because `start` and the timeout both use `Date.now()`.
  vi.useFakeTimers();
  const start = Date.now();
  const leaving = setUp(() => (Date.now() - start < sentAfter ? ['mark'] : []));
  const left = leaving.logout();
  await vi.advanceTimersByTimeAsync(1000);
  expect(logout).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3000);
  await left;
  expect(confirm).toHaveBeenCalledTimes(questions);
  expect(logout).toHaveBeenCalledTimes(1 - questions);
});

it('reloads the app even if the welcome page can’t be downloaded', async () => {
  vi.useFakeTimers();
  const leaving = setUp();
  const missing = new TypeError('Failed to fetch dynamically imported module');
  vi.mocked(TestBed.inject(NavController).navigateRoot).mockRejectedValueOnce(missing);
  await expect(leaving.logout()).rejects.toBe(missing);
  // The one timer left is the reload, which is scheduled even though the navigation failed.
  expect(vi.getTimerCount()).toBe(1);
});
