/*
 * Tests how people sign in, refresh, change clubs and sign out, with real services running against
 * a `FakeServer`. `start()` builds new services but leaves localStorage, sessionStorage and
 * IndexedDB as they are, so a second call in a test stands for opening the app again on the same
 * device. The clock is fake: a test starts some work, moves time with `wait()`, and then looks at
 * the account, the stored data and the requests that the server received. Several answer functions
 * read a variable such as `isOut`, which the test changes to make the server refuse from then on.
 */
import { provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { provideRouter, Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { Environment } from '@common/environment';
import { MINUTE_MS } from '@common/time';
import type { ConversationMessage } from '@common/wire/chats';
import type { EventFixture } from '@common/wire/events';
import type { LoginDetails } from '@common/wire/session';
import type { Method } from '@common/wire/wire';
import { NavController } from '@ionic/angular/nav-controller';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it, vi } from 'vitest';
import { noClub } from './club.service';
import { EventPublishService } from './event-publish.service';
import { type ReceivedRequest, FakeServer } from './fake-server';
import { GuestSignInService } from './guest-sign-in.service';
import { loginFormParams } from './signed-out-page';
import { StoreCollection } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { UserAccountService } from './user-account.service';
import { WebsocketService } from './websocket.service';

/** In these tests, no modal covers the page. */
vi.mock('@app/shared/modal.service', async () => {
  // Vitest moves `vi.mock` above the imports, so the factory has to import `InjectionToken`
  // itself. The token brings its own factory, so `ModalService` can be injected without an entry
  // in the providers of `start()`.
  const { InjectionToken } = await import('@angular/core');
  const factory = () => ({ whenAllOpened: async () => undefined, dismissAll: async () => true });
  return { ModalService: new InjectionToken('ModalService', { factory }) };
});

/**
 * The ids follow the position: saltmarsh has 1 and tern has 2. The test about administrators
 * relies on this, and those that call `slice()` or `getClubs()` rely on the order.
 */
const clubs = ['saltmarsh', 'tern'].map((club, index) => ({
  ...noClub,
  club,
  dravoVoucherId: index + 1,
  addressBookId: index + 1,
}));
const login = (userAccountId: number, lastClubCode = ''): LoginDetails => ({
  userAccountId,
  userHash: `hash${userAccountId}`,
  lastClubCode,
  noPushTokens: true,
});
/** Advances the clock, and gives the database time to read and write. */
async function wait(ms: number) {
  // With 40 steps, `wait(100)` advances 2.5 ms at a time. After each step, waiting callbacks get a
  // turn, so a timer that they set can still fire in a later step. One large jump would leave such
  // a timer pending.
  for (let step = 0; step < 40; step++) {
    await vi.advanceTimersByTimeAsync(ms / 40);
    await new Promise(setImmediate);
  }
}

/** Starts the app on a device where somebody may have signed in before. */
async function start(address = '/', answers: FakeServer['answer'] = answer) {
  vi.useFakeTimers();
  // New services forget everything that the previous ones held in memory. What a test finds after
  // a second `start()` therefore comes from the device or from the server.
  TestBed.resetTestingModule();
  const server = new FakeServer();
  server.answer = answers;
  const navigateRoot = vi.fn(async () => true);
  // One mock stands for three ways to show a message, so the tests check the text and the id of a
  // toast, but not which method showed it.
  const presentToast = vi.fn(async () => undefined);
  // The person declines by default. A test in which they agree to sign in again has to call
  // `confirm.mockResolvedValue(true)` first.
  const confirm = vi.fn(async () => false);
  TestBed.configureTestingModule({
    providers: [
      provideHttpClientTesting(),
      provideRouter([{ path: '**', children: [] }]),
      provideTranslateService(),
      { provide: AlertsService, useValue: { confirm, getTop: async () => undefined } },
      { provide: LoaderService, useValue: { withLoader: (work: () => Promise<unknown>) => work() } },
      { provide: NavController, useValue: { navigateRoot } },
      {
        provide: ToastService,
        useValue: {
          presentToast,
          presentToastWithOptions: presentToast,
          presentError: presentToast,
          dismiss: vi.fn(),
        },
      },
    ],
  });
  // Both the window and the router get the address, because code may read either of them. The
  // route `**` accepts any path without showing a component.
  history.replaceState(null, '', address);
  await TestBed.inject(Router).navigateByUrl(address);
  const account = TestBed.inject(UserAccountService);
  // Gives the services time to read the stored login and ask the server, so that a test sees the
  // app after its start and not in the middle of it.
  await wait(100);
  return { account, server, navigateRoot, presentToast, confirm };
}

/**
 * The answers repeat what was asked: account 7 becomes `Person 7`, and an event has the code of
 * the requesting club as its title. A test can thus tell from the data alone for whom and for
 * which club it was fetched.
 */
function answer({ method, userAccountId, club }: ReceivedRequest) {
  if (['initUser', 'phantomUser', 'initWidgetUser'].includes(method)) {
    const user = { userAccountId, firstName: `Person ${String(userAccountId)}` };
    return { responseData: { user, dravoVouchers: clubs } };
  }
  return { responseData: { eventFixtures: [{ eventFixtureId: 1, title: club }] } };
}

it('stores nothing if the person did not choose to be remembered, even after a refresh', async () => {
  const { account } = await start('/welcome');
  await account.login(login(7), false);
  await wait(100);
  expect(account.getCurrentUser().firstName).toBe('Person 7');

  void account.reinit();
  await wait(5000);
  expect(account.getCurrentUser().firstName).toBe('Person 7');
  // Counts keys and databases instead of looking for certain ones, so even an empty database or an
  // unrelated key makes this fail.
  expect([localStorage.length, await indexedDB.databases()]).toEqual([0, []]);
  expect((await start()).account.getCurrentUser().userAccountId).toBe(0);
});

it('signs a remembered person in again, in their last club', async () => {
  const { account } = await start('/welcome');
  await account.login(login(7), true);
  await wait(100);
  // Both calls start before the clock moves, and their results are awaited only after `wait()`,
  // because timers stand still until then. The person isn't in a club called `elsewhere`, so that
  // call returns false and tern stays open.
  const switched = ['tern', 'elsewhere'].map((club) => account.setCurrentClubByCode(club));
  await wait(3000);
  expect(await Promise.all(switched)).toEqual([true, false]);

  const next = await start();
  expect(next.account.getCurrentUser().firstName).toBe('Person 7');
  expect(next.account.clubService.getCurrentClub().club).toBe('tern');

  void next.account.logout(true);
  await wait(100);
  expect(localStorage.length).toBe(0);
  expect(next.account.clubService.getCurrentClub().club).toBe('');
  expect((await start()).account.getCurrentUser().userAccountId).toBe(0);
});

it('opens a new club that the device has not stored yet', async () => {
  // At first, the server lists saltmarsh alone. `setLastClub('tern')` then stores a club that this
  // account hasn't received yet, and the next `start()` uses the default answer, which contains
  // both.
  const before: FakeServer['answer'] = (asked) =>
    asked.method === 'initUser'
      ? { responseData: { user: { userAccountId: 7 }, dravoVouchers: clubs.slice(0, 1) } }
      : answer(asked);
  const { account } = await start('/welcome', before);
  await account.login(login(7), true);
  await wait(3000);
  account.setLastClub('tern');
  const next = await start();
  expect(next.account.clubService.getCurrentClub().club).toBe('tern');
});

it('stays in the club of its tab if another tab changes to another club', async () => {
  const { account } = await start('/welcome');
  await account.login(login(7, 'tern'), true);
  await wait(3000);
  // Writes what another tab would leave on the device. `useStoredDetails()` prefers the club that
  // `clubOfTab()` finds in sessionStorage, so tern stays open. Once sessionStorage is cleared
  // below, the value from the device decides, which is saltmarsh.
  localStorage.setItem('brivel.lastClubCode', 'saltmarsh');
  expect((await start()).account.clubService.getCurrentClub().club).toBe('tern');
  // A new tab opens the club that the person used last.
  localStorage.setItem('brivel.lastClubCode', 'saltmarsh');
  sessionStorage.clear();
  expect((await start()).account.clubService.getCurrentClub().club).toBe('saltmarsh');
});

it('opens another club and deletes the data of the current one when the person is removed from it', async () => {
  let left = clubs;
  const { account, server, presentToast } = await start('/welcome', (asked) =>
    asked.method === 'initUser'
      ? { responseData: { user: { userAccountId: 7 }, dravoVouchers: left } }
      : answer(asked),
  );
  await account.login(login(7, 'saltmarsh'), true);
  await wait(3000);
  const deleteFormerClubs = vi.spyOn(TestBed.inject(StoreWorkerAdapterService), 'deleteFormerClubs');
  // The list has to change before the broadcast arrives. The app asks the server again because of
  // the broadcast, and with the old list it would still find saltmarsh there.
  left = clubs.slice(1);
  server.socket?.sendToApp({ method: 'b_deleteContact', club: 'saltmarsh', broadcastData: {} });
  await wait(1000);
  expect(account.clubService.getCurrentClub().club).toBe('tern');
  expect(deleteFormerClubs).toHaveBeenCalledWith(['saltmarsh']);
  expect(presentToast).toHaveBeenCalledWith(expect.anything(), 'session.takenOut');
});

it('stays in the club that the person chooses while a request is running', async () => {
  const { account } = await start('/welcome');
  await account.login(login(7, 'saltmarsh'), true);
  await wait(100);
  // Nothing is awaited between this request and the change to tern, so the answer can't be handled
  // before the change. It was asked for while saltmarsh was open, and must not bring that club
  // back.
  const asked = account.getFreshUserDetails();
  account.clubService.nextCurrentClub('tern');
  await wait(100);
  await asked;
  expect(account.clubService.getCurrentClub().club).toBe('tern');
});

it('does not show a person the data that somebody else left on the device', async () => {
  const first = await start('/welcome');
  await first.account.login(login(7), true);
  await wait(100);
  const store = TestBed.inject(StoreWorkerAdapterService);
  void store.updateStore({ collectionName: StoreCollection.CONTACTS, row: { userAccountId: 70 } as never });
  await wait(3000);

  // This removes the login of person 7 but leaves the database with contact 70, so the app has to
  // notice by itself that the rows belong to somebody else.
  localStorage.clear();
  const second = await start('/welcome');
  await second.account.login(login(8), true);
  await wait(100);
  expect(second.account.getCurrentUser().firstName).toBe('Person 8');
  const left = TestBed.inject(StoreWorkerAdapterService).getCollectionData(StoreCollection.CONTACTS);
  await wait(100);
  expect(await left).toEqual([]);
});

/**
 * As the answer function of a server, this refuses whatever is asked, including the sign-in
 * itself.
 */
const refusal = () => ({ responseType: 'error' as const, responseMessage: 'Please sign in again' });

it('shows why a sign-in was refused, and stores nothing', async () => {
  const { account, navigateRoot, presentToast } = await start('/welcome', refusal);
  await account.login(login(7), true);
  await wait(100);
  expect(presentToast).toHaveBeenCalledWith('Please sign in again', 'session.signInRefused');
  expect(navigateRoot).toHaveBeenCalledWith('/welcome', loginFormParams);
  expect(localStorage.length).toBe(0);
});

it("keeps an administrator's own session if the server refuses the member as whom they sign in", async () => {
  const { account } = await start('/welcome');
  await account.login(login(7), true);
  await wait(3000);
  // The spread copies the entries at this moment. `localStorage` itself is a live object, so a
  // comparison with it later would compare it with itself and prove nothing.
  const kept = [{ ...localStorage }, await indexedDB.databases()];

  const { account: assumed, presentToast } = await start('/logAdminIn', refusal);
  await wait(3000);
  // The flag is set before `login()`, and the details aren't to be remembered. The refusal may end
  // this attempt, but the stored session of person 7 has to survive it unchanged.
  assumed.loggedInUsingAssume = true;
  await assumed.login(login(8), false);
  await wait(3000);
  expect(presentToast).toHaveBeenCalledWith('Please sign in again', 'session.signInRefused');
  expect([{ ...localStorage }, await indexedDB.databases()]).toEqual(kept);

  // The default answers apply again, and the device still signs person 7 in. The second half then
  // signs in as member 8 with `adminLogin` set, and checks that `adminQr` stays true through a
  // refresh.
  const next = await start();
  expect(next.account.getCurrentUser()).toMatchObject({ firstName: 'Person 7', adminQr: false });
  next.account.adminLogin = true;
  await next.account.login(login(8), false);
  await wait(100);
  void next.account.reinit();
  await wait(5000);
  expect(next.account.getCurrentUser()).toMatchObject({ firstName: 'Person 8', adminQr: true });
});

it('asks a signed-in person before they have to sign in again', async () => {
  const { account } = await start('/welcome');
  await account.login(login(7), true);
  await wait(3000);

  const next = await start('/', refusal);
  expect(next.confirm).toHaveBeenCalledTimes(1);
  expect(next.confirm).toHaveBeenCalledWith(
    'session.signInAgain.header',
    'session.signInAgain.text',
    expect.any(String),
  );
  // The server refuses everything since the second start, so this name can only come from the
  // device. The person declined the question, and therefore keeps their session and their stored
  // data.
  expect(next.account.getCurrentUser().firstName).toBe('Person 7');
});

// The first function never settles, which tests the limit of 3000 ms in `collectUnsentData()`. The
// second rejects, which `readUnsentTextsOfAllTabs()` turns into undefined. In both cases, the
// sign-out has to go on without the texts.
it.each([() => new Promise<never>(() => {}), () => Promise.reject(new Error('The device is full'))])(
  'signs a person out even if the database does not return their unsent data',
  async (tells) => {
    const { account, confirm } = await start('/welcome');
    await account.login(login(7), true);
    await wait(3000);
    confirm.mockResolvedValue(true);
    // The database is replaced only now, so that the sign-in above still works normally. The 6000
    // ms below are longer than the time limit for the unsent data.
    vi.spyOn(TestBed.inject(StoreWorkerAdapterService), 'getCollectionData').mockImplementation(tells);
    TestBed.inject(WebsocketService).signedOutElsewhere.next(true);
    await wait(6000);
    expect(account.getCurrentUser().userAccountId).toBe(0);
    expect(localStorage.length).toBe(0);
  },
);

it('asks a person who was signed out elsewhere only once while they read, but again when they write', async () => {
  let isOut = false;
  const { account, confirm } = await start('/welcome', (asked) => (isOut ? refusal() : answer(asked)));
  await account.login(login(7), true);
  await wait(3000);
  isOut = true;
  const socket = TestBed.inject(WebsocketService);
  // The numbers are totals since the start, not questions per request. The first `syncEvents`
  // asks, the second stays silent, and `sendMessage` asks again, which makes two. The person
  // declines each time and so stays signed in.
  for (const [method, times] of [
    ['syncEvents', 1],
    ['syncEvents', 1],
    ['sendMessage', 2],
  ] as const) {
    socket.push(method, {} as never);
    await wait(1000);
    expect(confirm).toHaveBeenCalledTimes(times);
  }
});

// A row holds the next person, the `respondToEvent` requests that both servers receive together,
// and the chats that are left. For person 7, the refused request is sent once more after the
// sign-in, which makes two. For person 8, it stays at the one that was refused.
it.each([
  [7, ['respondToEvent', 'respondToEvent'], [3]],
  [8, ['respondToEvent'], []],
])(
  'keeps unsent data after a sign-out elsewhere, but only for its author 7; next person: %s',
  async (next, sent, chats) => {
    const { CONVERSATIONS, UNSENT_MESSAGES } = StoreCollection;
    let isOut = false;
    const { account, server, confirm } = await start('/welcome', (asked) =>
      isOut ? refusal() : answer(asked),
    );
    await account.login(login(7), true);
    await wait(3000);
    const before = TestBed.inject(StoreWorkerAdapterService);
    const row = { uuid: '3.1', message: { conversationId: 3 } as ConversationMessage };
    void before.updateStore({ collectionName: UNSENT_MESSAGES, row });
    void before.updateStore({ collectionName: CONVERSATIONS, row: { conversationId: 3 } as never });
    // A draft of a post is kept apart from chats and requests. A sign-out deletes it,
    // `readPostDrafts()` can restore it with the id of its author, and `deleteDraftsOfOthers()`
    // removes it when person 8 signs in.
    localStorage.setItem('brivel.vimblyPost', '{}');
    isOut = true;
    confirm.mockResolvedValue(true);
    void TestBed.inject(WebsocketService).push('respondToEvent' as Method, {} as never);
    await wait(3000);
    expect(account.getCurrentUser().userAccountId).toBe(0);

    // The person signs in on a new page, for example with the link in an email.
    const { account: other, server: same } = await start('/welcome');
    await other.login(login(next), true);
    await wait(3000);
    // Each `start()` creates its own server, so the requests from before and after the sign-out
    // have to be put together.
    const names = [...server.receivedMethods(), ...same.receivedMethods()];
    expect(names.filter((name) => name === 'respondToEvent')).toEqual(sent);
    expect(localStorage.getItem('brivel.vimblyPost')).toBe(next === 7 ? '{}' : null);
    const store = TestBed.inject(StoreWorkerAdapterService);
    const kept = Promise.all([
      store.getCollectionData(UNSENT_MESSAGES),
      store.getCollectionData(CONVERSATIONS),
    ]);
    await wait(100);
    const [messages, conversations] = await kept;
    expect(messages.map(({ message }) => message.conversationId)).toEqual(chats);
    expect(conversations.map(({ conversationId }) => conversationId)).toEqual(chats);
  },
);

// A row holds the address during the sign-in and the path that is opened afterwards, where
// undefined means that the app stays on its page. Paths within `/app` are decoded and opened.
// Sign-in pages, the registration of a club and other hosts lead to `/` instead. Two slashes at
// the beginning also name another host.
it.each([
  ['/welcome?returnUrl=%2Fapp%2Fevents%2Fopen%2F7%3Fday%3D1', '/app/events/open/7?day=1'],
  ['/welcome?returnUrl=%2Fapp%2Fevents%2Fregister%2F7', '/app/events/register/7'],
  ['/welcome?returnUrl=%2Fclub%2Fregister%2Ftern', '/'],
  ['/welcome/login/otc?returnUrl=%2Fwelcome%2Flogin', '/'],
  ['/welcome?returnUrl=%2F%2Fevil.example', '/'],
  ['/welcome?returnUrl=https:%2F%2Fevil.example', '/'],
  ['/welcome/create', undefined],
  ['/app/events', undefined],
])('after a sign-in at %s, opens %s', async (address, target) => {
  const { account, navigateRoot } = await start(address);
  await account.login(login(7), false);
  await wait(100);
  // Compares the complete list of opened paths, so a second navigation after the right one would
  // fail, too.
  expect(navigateRoot.mock.calls.map(([path]: unknown[]) => path)).toEqual(target ? [target] : []);
});

it('never stores the rows of one club in the database of another', async () => {
  const { account, server } = await start();
  await account.login(login(7), false);
  await wait(100);
  const store = TestBed.inject(StoreWorkerAdapterService);
  const socket = TestBed.inject(WebsocketService);
  let milliseconds = 7;
  // Gives delays that look random but are the same in each run: 23, 34, 84 and so on, between 1
  // and 96 ms. Answers thus overtake each other and often arrive after the club has changed.
  server.delay = () => (milliseconds = (milliseconds * 31) % 97);
  const sync = async () => {
    const { eventFixtures } = await socket.request('syncEvents', { syncTimestamp: -1 });
    const known = await store.getCollectionData(StoreCollection.EVENT_FIXTURES);
    // Writes the known rows back together with a new one, whose id is one higher than their
    // number. If the club changed between reading and writing, rows of the old club would end up
    // in the new one and show by their title.
    await store.updateStore({
      collectionName: StoreCollection.EVENT_FIXTURES,
      row: [...known, ...eventFixtures.map((event) => ({ ...event, eventFixtureId: known.length + 1 }))],
    });
  };

  // Even turns open tern and odd turns saltmarsh, with pauses of 0, 37, 74, 111, 35 ms and so on.
  // A request may fail because its club was left, which is expected here, so these errors are
  // dropped.
  for (let turn = 0; turn < 60; turn++) {
    void account.setCurrentClubByCode(turn % 2 ? 'saltmarsh' : 'tern');
    sync().catch(() => undefined);
    await wait((turn * 37) % 113);
  }
  await wait(1000);
  for (const club of ['saltmarsh', 'tern']) {
    void account.setCurrentClubByCode(club);
    await wait(10);
    const rows = store.getCollectionData(StoreCollection.EVENT_FIXTURES) as Promise<EventFixture[]>;
    await wait(10);
    // The set must contain exactly the club's own code. An empty database would fail as well, so
    // the test can't pass because nothing was stored.
    expect(new Set((await rows).map(({ title }) => title))).toEqual(new Set([club]));
  }
});

it('still knows after a refresh which club was used last', async () => {
  const { account } = await start('/welcome');
  await account.login(login(7, 'saltmarsh'), true);
  await wait(100);
  // Set by hand, so that the check below means something. Nothing is awaited before that check, so
  // `setCurrentClubByCode()` has to reset the flag before it returns its promise.
  account.fromReinit = true;
  void account.setCurrentClubByCode('tern');
  // In another club, home may ask its questions again.
  expect(account.fromReinit).toBe(false);
  await wait(100);
  void account.reinit();
  await wait(5000);
  // A club without a time counts as 0 and fails the first check. Tern was opened 100 ms after the
  // sign-in in saltmarsh, so its time has to be later, and the refresh must keep both.
  const [saltmarsh, tern] = account.clubService.getClubs().map(({ clubLastUsed = 0 }) => clubLastUsed);
  expect(saltmarsh).toBeGreaterThan(0);
  expect(tern).toBeGreaterThan(saltmarsh!);
});

it('keeps persisted requests during a refresh', async () => {
  const { account, server } = await start('/welcome');
  await account.login(login(7), false);
  await wait(100);
  server.delay = ({ method }) => (method === 'respondToEvent' ? undefined : 0);
  TestBed.inject(WebsocketService).push('respondToEvent' as never, { eventFixtureId: 3 } as never);
  await wait(100);

  server.delay = () => 0;
  void account.reinit();
  await wait(MINUTE_MS);
  const sent = server.received.filter(({ method }) => method === 'respondToEvent');
  // More than one arrival shows that the request was sent again after the refresh. A single uuid
  // shows that it is still the same request, so the receiver can tell a repetition from a second
  // response to the event.
  expect(sent.length).toBeGreaterThan(1);
  expect(new Set(sent.map(({ metadata }) => metadata.uuid)).size).toBe(1);
});

it('keeps unsent chat messages and unsaved website texts during a refresh', async () => {
  const { account } = await start('/welcome');
  const store = TestBed.inject(StoreWorkerAdapterService);
  const { CONVERSATIONS, DRAFTS, UNSENT_MESSAGES, UNSAVED_PAGES } = StoreCollection;
  await account.login(login(7, 'tern'), true);
  await wait(100);
  const message = { conversationId: 3, message: 'Refused' } as ConversationMessage;
  void store.updateStore({ collectionName: UNSENT_MESSAGES, row: { uuid: '3.1', message } });
  const draft = { conversationId: 4, pendingMessageText: 'Dear' };
  void store.updateStore({ collectionName: DRAFTS, row: draft });
  // Chat 3 has an unsent message, chat 4 has a draft, and chat 5 has neither. The refresh should
  // keep the first two, with `latestMessageId` and `pages` reset, and drop chat 5. `toMatchObject`
  // also compares the length of arrays, so a remaining chat 5 would fail.
  const row = [3, 4, 5].map(
    (conversationId) => ({ conversationId, latestMessageId: 9, pages: [1] }) as never,
  );
  void store.updateStore({ collectionName: CONVERSATIONS, row });
  void store.updateStore({ collectionName: UNSAVED_PAGES, row: { uuid: 'about', before: '[]' } as never });
  await wait(100);

  void account.reinit();
  await wait(5000);
  const kept = Promise.all([
    store.getCollectionData(UNSENT_MESSAGES),
    store.getCollectionData(CONVERSATIONS),
    store.getCollectionData(DRAFTS),
    store.getCollectionData(UNSAVED_PAGES),
  ]);
  await wait(100);
  expect(await kept).toMatchObject([
    [{ message }],
    [
      { conversationId: 3, latestMessageId: null, pages: [] },
      { conversationId: 4, latestMessageId: null, pages: [] },
    ],
    [draft],
    [{ uuid: 'about' }],
  ]);
});

it('restores drafts that an older version stored as a part of their chat', async () => {
  const { CONVERSATIONS } = StoreCollection;
  const chat = { conversationId: 3, pendingMessageText: 'Dear' } as never;
  // Here the text is inside the row of the chat, and there is no separate list of drafts.
  // `takeUnsentData()` finds the record under `written` and accepts it because its author is also
  // person 7.
  const written = { unsent: [], chats: [chat], pages: [], club: 'tern' };
  localStorage.setItem('brivel.written', JSON.stringify({ userAccountId: 7, written }));
  const { account } = await start('/welcome');
  await account.login(login(7, 'tern'), true);
  await wait(3000);
  const store = TestBed.inject(StoreWorkerAdapterService);
  const kept = async () => {
    const rows = store.getCollectionData(CONVERSATIONS);
    await wait(100);
    return rows;
  };
  expect(await kept()).toMatchObject([chat]);
  // Reading the record has deleted it from localStorage. In the refresh, the draft therefore has
  // to be collected from the chat's row in the store and put back there.
  void account.reinit();
  await wait(5000);
  expect(await kept()).toMatchObject([chat]);
});

it('keeps unsent data if a refresh shows that the person was signed out elsewhere', async () => {
  let isOut = false;
  const { account } = await start('/welcome', (asked) => (isOut ? refusal() : answer(asked)));
  await account.login(login(7, 'tern'), true);
  await wait(3000);
  const { CONVERSATIONS, DRAFTS, UNSAVED_PAGES } = StoreCollection;
  const store = TestBed.inject(StoreWorkerAdapterService);
  void store.updateStore({ collectionName: CONVERSATIONS, row: { conversationId: 3 } as never });
  const draft = { conversationId: 3, pendingMessageText: 'Dear' };
  void store.updateStore({ collectionName: DRAFTS, row: draft });
  void store.updateStore({ collectionName: UNSAVED_PAGES, row: { uuid: 'about', before: '[]' } as never });
  await wait(100);
  isOut = true;
  // The promise of `reinit()` has to resolve even if the refresh ends the session.
  // `checkBrivelDidTerminate()` awaits it, for example, and would otherwise hang before it
  // restarts the pages.
  const isOver = vi.fn();
  void account.reinit().then(isOver);
  await wait(5000);
  // `confirm` still returns false in this test, so a refusal during a refresh signs the person out
  // without their consent.
  expect(account.getCurrentUser().userAccountId).toBe(0);
  expect(isOver).toHaveBeenCalled();

  const { account: next } = await start('/welcome');
  // The person returns in saltmarsh, but the website text belongs to tern.
  // `restorePagesWhenClubOpens()` has to hold it in memory until the change to tern below opens
  // the right database.
  await next.login(login(7, 'saltmarsh'), true);
  await wait(3000);
  void next.setCurrentClubByCode('tern');
  await wait(3000);
  const after = TestBed.inject(StoreWorkerAdapterService);
  const kept = Promise.all([
    after.getCollectionData(CONVERSATIONS),
    after.getCollectionData(DRAFTS),
    after.getCollectionData(UNSAVED_PAGES),
  ]);
  await wait(100);
  expect(await kept).toMatchObject([[{ conversationId: 3 }], [draft], [{ uuid: 'about' }]]);
});

it.each([
  [7, 'photo'],
  [8, undefined],
])(
  'keeps the photos of an unsent message after a sign-out elsewhere, but only for its author 7; next person: %s',
  async (id, kept) => {
    let isOut = false;
    const { account } = await start('/welcome', (asked) => (isOut ? refusal() : answer(asked)));
    await account.login(login(7), true);
    await wait(100);
    const files = TestBed.inject(DeviceFilesService);
    // The first file belongs to an unsent message, the second doesn't. The sign-out should delete
    // the portrait for either person, and `takeUnsentData()` removes the folder of unsent files if
    // somebody else signs in.
    for (const path of ['unsent/1/1', 'portraits/1']) {
      await files.write('data', path, new Blob(['photo']));
    }
    const message = { conversationId: 3, message: 'Look' } as ConversationMessage;
    const store = TestBed.inject(StoreWorkerAdapterService);
    void store.updateStore({
      collectionName: StoreCollection.UNSENT_MESSAGES,
      row: { uuid: '3.1', message },
    });
    void store.updateStore({
      collectionName: StoreCollection.CONVERSATIONS,
      row: { conversationId: 3 } as never,
    });
    await wait(100);
    isOut = true;
    void account.reinit();
    await wait(5000);
    isOut = false;
    void account.login(login(id), true);
    await wait(3000);
    // A missing file gives undefined through the optional call, which is what the row for person 8
    // expects.
    expect(await (await files.read('data', 'unsent/1/1'))?.text()).toBe(kept);
    expect(await files.read('data', 'portraits/1')).toBeUndefined();
  },
);

it('passes the login details to the web shop that contains the app in a frame, and to no other page', async () => {
  const { account, server } = await start('/welcome');
  vi.stubGlobal('webshopLogin', true);
  const postMessage = vi.spyOn(window.parent, 'postMessage').mockReturnValue();
  await account.login(login(7), true);
  expect(postMessage).not.toHaveBeenCalled();

  // Until now there was no shop to send to, so the first sign-in posted nothing. The browser
  // delivers a message only to a window of the given origin, so the login details can't reach a
  // different page that frames the app.
  vi.spyOn(Environment, 'webShopOrigin', 'get').mockReturnValue('https://shop.example');
  await account.login(login(7), true);
  const told = JSON.stringify({ webshop: { details: login(7) } });
  expect(postMessage).toHaveBeenCalledExactlyOnceWith(told, 'https://shop.example');
  expect([server.addresses, localStorage.length]).toEqual([[], 0]);
});

it('signs an automated browser in as a member, and stores nothing', async () => {
  const { account, server } = await start('/app/events/open/3?pr=true');
  const drawn = TestBed.inject(EventPublishService).initPuppet(7, 'pass', 'tern', 3, 'order');
  await wait(100);
  expect(await drawn).toBe(true);
  expect(account.getCurrentUser().firstName).toBe('Person 7');
  expect(account.clubService.getCurrentClub().club).toBe('tern');
  // Checks the very first request, so an ordinary `initUser` before it would fail. The password
  // travels as `userHash`, together with the event that the browser should open.
  expect(server.received[0]).toMatchObject({
    method: 'phantomUser',
    userHash: 'pass',
    eventFixtureId: 3,
    e: 'order',
  });
  // Waits before looking at the device, so that a delayed write would be noticed, too.
  await wait(3000);
  expect([localStorage.length, await indexedDB.databases()]).toEqual([0, []]);
});

it('does not let a link put a signed-in person into another account', async () => {
  const { account } = await start('/welcome');
  await account.login(login(7), true);
  await wait(3000);

  const next = await start('/app/events/open/3?pr=true');
  // The account in the call is 8, while the device remembers person 7. The stored session wins,
  // and the server must not even be asked for `phantomUser`.
  void TestBed.inject(EventPublishService).initPuppet(8, 'pass', 'tern', 3, 'order');
  await wait(3000);
  expect(next.account.getCurrentUser().firstName).toBe('Person 7');
  expect(next.server.receivedMethods()).not.toContain('phantomUser');
});

it("signs a widget in with the club's key, and sends this key with every request", async () => {
  const { account, server } = await start();
  void TestBed.inject(GuestSignInService).initWidgetUser(7, 'key', 'tern');
  await wait(100);
  expect(account.getCurrentUser().firstName).toBe('Person 7');
  void TestBed.inject(WebsocketService).request('syncEvents', { syncTimestamp: -1 });
  await wait(100);
  // The list has to match completely and in order. It shows that the key goes along with the later
  // `syncEvents` as well, and that the widget sends no other request in between.
  expect(server.received.map(({ method, apiKey, userHash }) => [method, apiKey, userHash])).toEqual([
    ['initWidgetUser', 'key', ''],
    ['syncEvents', 'key', ''],
  ]);
});

it('keeps the settings from the server when the device has an older copy of the person', async () => {
  const { account } = await start('/welcome', (asked) => {
    const told = answer(asked);
    // Answers without a `user` make this false, and spreading false adds nothing, so they pass
    // through unchanged.
    const user = 'user' in told.responseData && {
      ...told.responseData.user,
      brivelSettings: { quickUpload: true },
    };
    return { responseData: { ...told.responseData, ...(user && { user }) } };
  });
  await account.login(login(7), false);
  await wait(100);
  // The contact differs from the person in two fields. The occupation should be taken over, but
  // `quickUpload` has to stay true, as the server sent it at the sign-in.
  account.processContactIsMe([
    { ...account.getCurrentUser(), occupation: 'Baker', brivelSettings: { quickUpload: false } } as never,
  ]);
  expect(account.getCurrentUser()).toMatchObject({
    occupation: 'Baker',
    brivelSettings: { quickUpload: true },
  });
});

it('gives an administrator of one club no rights in another', async () => {
  const { account } = await start('/welcome', (asked) => {
    const told = answer(asked);
    const user = 'user' in told.responseData && { ...told.responseData.user, voucherAdministrator: true };
    return { responseData: { ...told.responseData, ...(user && { user }) } };
  });
  await account.login(login(7, 'saltmarsh'), true);
  await wait(100);
  // Address book 1 belongs to saltmarsh, the club that is open. The server marks the person as an
  // administrator at both sign-ins, but their contact in this club says otherwise, and that has to
  // count after the second one.
  const member = { addressBookId: 1, voucherAdministrator: false };
  account.processContactIsMe([{ ...account.getCurrentUser(), ...member } as never]);
  await account.login(login(7, 'saltmarsh'), true);
  await wait(100);
  expect(account.getCurrentUser().voucherAdministrator).toBeFalsy();
});
