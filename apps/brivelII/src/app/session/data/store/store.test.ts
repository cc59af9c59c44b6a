/*
 * Tests the app's local store from the calls of `StoreWorkerAdapterService` down to what IndexedDB
 * holds. The main group runs twice, with a fake worker and with `Worker` undefined, so both paths
 * must give the same results. A test typically calls `start`, writes rows, saves, and calls
 * `start` again to see what was really stored; two services alive at once stand for two tabs.
 * Loaded databases are collected in `opened`, so that their saving can be stopped before the next
 * test. The tests after that group drive `Database` or the message handler directly, or replace
 * the worker to check early calls, call order and failures.
 */
import { TestBed } from '@angular/core/testing';
import { ToastService } from '@app/platform/data/toast.service';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { provideTranslateService } from '@ngx-translate/core';
import { openDB } from 'idb';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { RequestError } from '../request-error';
import type { PersistedRequest } from '../request-queue';
import { createStoreHandler } from './answering';
import { Database } from './database';
import { pauseDatabases, resumeDatabases, StoredDatabase } from './disk';
import { StoreCollection, type StoreRows, SyncTimeKey } from './schema';
import type { StoreReply, StoreRequest } from './store-messages';
import { StoreWorkerAdapterService } from './store-worker-adapter.service';

const { CONTACTS, EVENT_FIXTURES, USER, PERSISTED_WEB_SOCKETS, UNSAVED_PAGES } = StoreCollection;
const { addressBookSyncTime } = SyncTimeKey;
const toast = vi.fn();
/** All databases that the current test has opened. */
const opened: Database[] = [];

/**
 * The cast lets a test give just the key and the fields it checks. The result has no `rowId`, so
 * the store takes it for a new version of a row, not for a copy of a stored one.
 */
const contact = (userAccountId: number, fields: object = {}) => ({ userAccountId, ...fields }) as Contact;
const ids = (rows: Contact[]) => rows.map(({ userAccountId }) => userAccountId);

/** Starts the app, or opens it in another tab. */
async function start(rememberUser = true, club = 'saltmarsh') {
  // The service is built by hand instead of injected, because an injected one would be the same
  // instance at each call, and no test could then have two tabs or a restart.
  const store = TestBed.runInInjectionContext(() => new StoreWorkerAdapterService());
  await store.initMasterDB(rememberUser);
  await store.loadClubDataBase(club);
  return store;
}

/** Runs the worker's code in the test. As in a real worker, messages are copied and take a moment. */
class FakeWorker {
  /**
   * Shared by all instances, so a test that counts messages has to empty it after its own
   * preparation.
   */
  static received: StoreRequest[] = [];
  onmessage?: (event: { data: unknown }) => void;
  private readonly answer = createStoreHandler((message) => {
    // The copy is made before the timer starts, so changes that the handler makes to the object
    // afterwards do not reach the receiver.
    const data = structuredClone(message);
    setTimeout(() => this.onmessage?.({ data }));
  });

  postMessage(request: StoreRequest): void {
    // Records the request before it is copied, so a request that can't be cloned is still listed
    // although `postMessage` throws.
    FakeWorker.received.push(request);
    this.answer(structuredClone(request));
  }
}

beforeEach(() => {
  toast.mockReset();
  // Silences expected messages. One test also checks the arguments of `console.warn`, so it has to
  // remain a spy.
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  const useValue = { presentToastWithOptions: toast };
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: ToastService, useValue }],
  });
  // Taken before the spy replaces it; calling `this.load` inside the replacement would call the
  // replacement again without end.
  const { load } = Database.prototype;
  vi.spyOn(Database.prototype, 'load').mockImplementation(function (this: Database) {
    opened.push(this);
    return load.call(this);
  });
});

// A late save would write into the databases of the next test, which have the same names.
afterEach(async () => {
  // `splice(0)` empties the list while returning its contents, so the next test starts with no
  // databases of this one.
  await Promise.all(opened.splice(0).map((database) => database.stopSaving()));
});

describe.each(['in a worker', 'beside the interface'])('%s', (place) => {
  // Without a `Worker`, the service has to do the same work in the thread of the interface.
  beforeEach(() => vi.stubGlobal('Worker', place === 'in a worker' ? FakeWorker : undefined));

  it("stores each club's rows in its own database, and rejects calls for the previous club", async () => {
    const store = await start();
    // Not awaited, so that the change of club begins while this write is still unanswered. The
    // caller gets a rejection, yet the rows are found in the first club's database at the end of
    // the test.
    const written = store.updateStore({ collectionName: CONTACTS, row: [contact(2), contact(1)] });
    const opened = store.loadClubDataBase('tern');
    await expect(written).rejects.toThrow(RequestError);
    await opened;
    expect(await store.getCollectionData(CONTACTS)).toEqual([]);
    await store.loadClubDataBase('saltmarsh');
    // The order is that of writing, 2 before 1, and not that of the keys.
    expect(ids(await store.getCollectionData(CONTACTS))).toEqual([2, 1]);
  });

  it('restores rows and sync times if the person is remembered, and stores nothing otherwise', async () => {
    const first = await start();
    // The keys run down from 1200 (`at` 0) to 1 (`at` 1199), so a store that sorted by key would
    // fail. The emails contain a line break, a tab, a quotation mark and a letter outside ASCII,
    // which have to survive being written as text and read back.
    const row = Array.from({ length: 1200 }, (_, at) => contact(1200 - at, { email: `${at}\n\t"@é.org` }));
    await first.updateStore({ collectionName: CONTACTS, row });
    await first.storeClubSyncTime(addressBookSyncTime, 123);
    await first.save();

    const second = await start();
    expect(await second.getCollectionData(CONTACTS)).toMatchObject(row);
    expect(await second.getClubSyncTime(addressBookSyncTime)).toBe(123);
    await second.remove([{ club: 'saltmarsh' }]);
    // An empty list shows that the databases themselves are gone, not just their rows.
    expect(await indexedDB.databases()).toEqual([]);

    const unremembered = await start(false);
    expect(await unremembered.getCollectionData(CONTACTS)).toEqual([]);
    await unremembered.updateStore({ collectionName: CONTACTS, row });
    await unremembered.save();
    // The rows are held in memory for this session, while the next line shows that no database was
    // created for them.
    expect(await unremembered.getCollectionData(CONTACTS)).toHaveLength(1200);
    expect(await indexedDB.databases()).toEqual([]);
  });

  it('keeps the position of a row if its copy is written, and adds any other version at the end', async () => {
    const store = await start();
    await store.updateStore({ collectionName: CONTACTS, row: [contact(1), contact(2), contact(1)] });
    // Key 1 occurs twice in the array that was written, which is reported but not refused.
    expect(console.warn).toHaveBeenCalledWith(CONTACTS, 'Not unique by', 'userAccountId', 1, [1, 2]);
    const [one] = await store.getCollectionData(CONTACTS);
    // The spread takes `rowId` along, which marks this row as a copy of the stored one, so it
    // keeps its place and its `rowId`.
    await store.updateStore({ collectionName: CONTACTS, row: { ...one, email: 'a' } as Contact });
    expect(await store.getCollectionRowPk(CONTACTS, 1)).toMatchObject({ email: 'a', rowId: one?.rowId });
    // Without a `rowId`, key 1 moves behind key 2, so the rows are now 2, 1.
    await store.updateStore({ collectionName: CONTACTS, row: contact(1, { email: 'b' }) });
    expect(await store.getCollectionData(CONTACTS)).toMatchObject([{ userAccountId: 2 }, { email: 'b' }]);

    expect(
      await store.upsertStore({ collectionName: CONTACTS, row: contact(2, { email: 'c' }) }),
    ).toMatchObject({ userAccountId: 2 });
    // Key 1 is given twice and key 0 has no row; neither disturbs the call. The result is the rows
    // that remain, which is why an empty list below returns row 2.
    expect(await store.removeRows(CONTACTS, [1, 0, 1])).toMatchObject([{ userAccountId: 2, email: 'c' }]);
    expect(ids(await store.removeRows(CONTACTS, []))).toEqual([2]);
    // With `true` as the second argument, the given rows replace the whole collection: 2 is gone
    // and 5 is left.
    await store.updateStore({ collectionName: CONTACTS, row: [contact(5)] }, true);
    expect(ids(await store.getCollectionData(CONTACTS))).toEqual([5]);
  });

  it('sets one field of a row, and keeps other changes made at the same time', async () => {
    const store = await start();
    await store.updateStore({ collectionName: CONTACTS, row: [contact(1), contact(2)] });
    // Not awaited, so that `setField` overlaps with it. Row 1 must end with the email of this
    // write and the phone number of the other.
    const synced = store.updateStore({ collectionName: CONTACTS, row: contact(1, { email: 'new' }) });
    // Key 9 has no row. Setting a field must not create one, as the list of ids below confirms.
    await Promise.all([synced, ...[1, 9].map((key) => store.setField(CONTACTS, key, 'phone', '07'))]);
    expect(await store.getCollectionRowPk(CONTACTS, 1)).toMatchObject({ email: 'new', phone: '07' });
    expect(ids(await store.getCollectionData(CONTACTS)).sort()).toEqual([1, 2]);
  });

  it('merges a row field by field, without long lists of invitees and fields for the screen', async () => {
    const store = await start();
    const event = (fields: object) => ({ eventFixtureId: 1, ...fields }) as EventFixture;
    // The count decides what is kept: a list of 1 is stored, one of 31 is not.
    const invitees = (count: number) => ({ data: Array(count).fill({ invoice: {} }), paymentData: {} });
    const merge = async (row: EventFixture) =>
      (await store.upsert({ collectionName: EVENT_FIXTURES, row }))[0] as object;

    const few = event({ title: 'Away', silent: true, eventUsersData: invitees(1) });
    expect(await merge(few)).toMatchObject({ title: 'Away', eventUsersData: { data: [{}] } });
    // `silent` is left out of the stored row, but the caller's own object must not be changed for
    // that.
    expect(few).toHaveProperty('silent');
    const merged = await merge(event({ opponent: 'Tern', eventUsersData: invitees(31) }));
    expect(merged).toMatchObject({ title: 'Away', opponent: 'Tern' });
    expect(merged).not.toHaveProperty('silent');
    expect(merged).not.toHaveProperty('eventUsersData.paymentData');
    // The answer to this call still has all 31 invitees. The next merge shows that they were not
    // stored, since its result has no `eventUsersData` at all.
    expect(merged).toHaveProperty('eventUsersData.data.length', 31);
    expect(await merge(event({ title: 'Home' }))).not.toHaveProperty('eventUsersData');
    // Even a short list does not come back once the long one was left out: the row has had 1
    // invitee, then 31, and now gets 1 again without showing it.
    expect(await merge(event({ eventUsersData: invitees(1) }))).not.toHaveProperty('eventUsersData');
  });

  it('does not store a person without the credential', async () => {
    const store = await start();
    const user = { userAccountId: 7 } as CurrentUser;
    await store.updateStore({ collectionName: USER, row: user });
    // An array is not stored here even though its row has a `userHash`; only the single objects
    // below are.
    await store.updateStore({ collectionName: USER, row: [{ ...user, userHash: 'hash' }] });
    expect(await store.getCollectionData(USER)).toEqual([]);
    await store.updateStore({ collectionName: USER, row: { ...user, userHash: 'hash' } });
    await store.updateStore({ collectionName: USER, row: { ...user, userHash: 'other' } });
    // The second write replaces the first, so there is one person, still with `rowId` 1.
    expect(await store.getCollectionData(USER)).toMatchObject([{ userHash: 'other', rowId: 1 }]);
  });

  it('does not restore a deleted database by a late save or from another tab', async () => {
    // Both tabs are open before the deletion, so each has changes of its own that a later save
    // could write.
    const [store, other] = [await start(), await start()];
    // Deliberately not awaited: the write is still under way when the other tab writes.
    void store.updateStore({ collectionName: CONTACTS, row: contact(1) });
    await other.updateStore({ collectionName: CONTACTS, row: contact(2) });
    await store.remove([]);
    await store.save();
    await other.save();
    expect(await indexedDB.databases()).toEqual([]);

    // Creates a new database with the same name. The old tab's next save must not reach it, so the
    // name alone can't decide where a tab may write.
    const next = await start();
    await other.updateStore({ collectionName: CONTACTS, row: contact(3) });
    await other.save();
    expect(await (await start()).getCollectionData(CONTACTS)).toEqual([]);
    expect(await next.getCollectionData(CONTACTS)).toEqual([]);
  });

  it('keeps unsent data when everything else is loaded again, also that of other tabs', async () => {
    const [store, other] = [await start(), await start()];
    const write = (tab: typeof store, uuid: string) =>
      tab.updateStore({ collectionName: PERSISTED_WEB_SOCKETS, row: { uuid } as PersistedRequest });
    // Sorted, because the test is about which rows exist and not about the order in which the
    // tabs' rows are put together.
    const waiting = async (tab: typeof store) =>
      (await tab.getRowsOfAllTabs(PERSISTED_WEB_SOCKETS)).map(({ uuid }) => uuid).sort();
    await write(other, 'before');
    await other.updateStore({ collectionName: CONTACTS, row: contact(1) });
    await other.save();

    await store.deleteSyncedData([]);
    // The same service is set up again after the deletion, as opposed to a new one from `start`,
    // while the other tab carries on with what it had in memory.
    await store.initMasterDB(true);
    await store.loadClubDataBase('saltmarsh');
    expect(await store.getCollectionData(CONTACTS)).toEqual([]);
    await write(other, 'after');
    // What the other tab knows from the server is not stored any more.
    await other.updateStore({ collectionName: CONTACTS, row: contact(2) });
    await other.storeClubSyncTime(addressBookSyncTime, 123);
    await other.save();
    await write(store, 'own');
    await store.save();
    // 'before' was stored ahead of the deletion, 'after' was written by the other tab later, and
    // 'own' comes from this tab. Losing one of them would lose something the person has not sent
    // yet.
    expect(await waiting(store)).toEqual(['after', 'before', 'own']);
    expect(await waiting(other)).toEqual(['after', 'before', 'own']);

    const next = await start();
    expect(await waiting(next)).toEqual(['after', 'before', 'own']);
    expect(await next.getCollectionData(CONTACTS)).toEqual([]);
    expect(await next.getClubSyncTime(addressBookSyncTime)).toBeUndefined();
  });

  it('deletes the data of a former club, but no unsent pages, other clubs or other people’s data', async () => {
    const store = await start();
    await store.updateStore({ collectionName: CONTACTS, row: contact(1) });
    const page = { uuid: 'page' } as StoreRows[typeof UNSAVED_PAGES];
    await store.updateStore({ collectionName: UNSAVED_PAGES, row: page });
    await store.loadClubDataBase('tern');
    await store.updateStore({ collectionName: CONTACTS, row: contact(2) });
    await store.save();

    const guestsStore = await start(false);
    // This call comes from a session that is not remembered, so it must leave the stored rows of
    // 'tern' alone; the last expectation checks that.
    await guestsStore.deleteFormerClubs(['tern']);
    await store.deleteFormerClubs(['saltmarsh']);
    // Starts anew for each check, so the rows come from the database and not from the memory of
    // `store`.
    const rows = async (club: string, collectionName: typeof CONTACTS | typeof UNSAVED_PAGES) =>
      (await start(true, club)).getCollectionData(collectionName);
    expect(await rows('saltmarsh', CONTACTS)).toEqual([]);
    expect(await rows('saltmarsh', UNSAVED_PAGES)).toMatchObject([page]);
    expect(await rows('tern', CONTACTS)).toMatchObject([{ userAccountId: 2 }]);
  });

  it('merges what two tabs have written, and keeps the latest version of each row', async () => {
    const [one, other] = [await start(), await start()];
    // These rows are in the same chunk.
    await one.updateStore({ collectionName: CONTACTS, row: [contact(1), contact(33), contact(65)] });
    await one.save();
    // This tab was opened before the first save, so it has to merge its rows with a chunk it has
    // not read. The keys 1, 33, 65, 97 and 129 are 32 apart.
    await other.updateStore({
      collectionName: CONTACTS,
      row: [contact(33, { email: 'other' }), contact(97)],
    });
    // Makes sure that the clock has moved on between the other tab's write and the changes below,
    // although the other tab saves last.
    await new Promise((later) => setTimeout(later, 2));
    await one.updateStore({ collectionName: CONTACTS, row: contact(1, { email: 'one' }) });
    await one.removeRows(CONTACTS, [65]);
    await one.save();
    await other.save();
    // Saves once more after the other tab, so this tab must take over 33 and 97 instead of writing
    // its own older view of the chunk. Row 65 must stay removed.
    await one.updateStore({ collectionName: CONTACTS, row: contact(129) });
    await one.save();

    const stored = await (await start()).getCollectionData(CONTACTS);
    expect(stored.sort((a, b) => a.userAccountId - b.userAccountId)).toMatchObject([
      { userAccountId: 1, email: 'one' },
      { userAccountId: 33, email: 'other' },
      { userAccountId: 97 },
      { userAccountId: 129 },
    ]);
  });

  it('keeps rows that are written during a save, while another tab saves, too', async () => {
    const [one, other] = [await start(), await start()];
    const put = (store: typeof one, userAccountId: number) =>
      store.updateStore({ collectionName: CONTACTS, row: contact(userAccountId) });
    for (let round = 0; round < 20; round++) {
      // Each round adds three keys that are multiples of 32: 32, 64 and 96 in round 0, up to 1920
      // in round 19. No key repeats, so 20 rounds give 60 rows and a lost write shows in the
      // count.
      await put(other, 32 * (3 * round + 1));
      await other.save();
      await put(one, 32 * (3 * round + 2));
      const saving = one.save();
      // Waits for 0 to 4 turns of the event loop, depending on the round, so the next write meets
      // the running save at different moments.
      for (let turn = 0; turn < round % 5; turn++) {
        await new Promise((later) => setTimeout(later));
      }
      await put(one, 32 * (3 * round + 3));
      await saving;
      await one.save();
    }
    expect(await (await start()).getCollectionData(CONTACTS)).toHaveLength(60);
  });

  // Three kinds of damage: no value, a value of the wrong type, and an object without the expected
  // contents.
  it.each([undefined, 'rubbish', { born: 'a' }])(
    'continues to store rows after the list of chunks was damaged: %o',
    async (contents) => {
      const first = await start();
      await first.updateStore({ collectionName: CONTACTS, row: contact(1) });
      await first.save();
      const db = await openDB('managerDB-saltmarsh');
      await db.put('chunks', contents, 'contents');
      db.close();
      // The first tab still has row 1 in memory. Further down, `second` starts with the list
      // already damaged and has to find rows 1 and 2 from the chunks themselves.
      await first.updateStore({ collectionName: CONTACTS, row: contact(2) });
      await first.save();
      expect(ids(await (await start()).getCollectionData(CONTACTS))).toEqual([1, 2]);

      const again = await openDB('managerDB-saltmarsh');
      await again.put('chunks', contents, 'contents');
      again.close();
      const second = await start();
      await second.updateStore({ collectionName: CONTACTS, row: contact(3) });
      await second.save();
      expect(ids(await (await start()).getCollectionData(CONTACTS))).toEqual([1, 2, 3]);
      // A damaged list loses no rows, so the person is not told about it.
      expect(toast).not.toHaveBeenCalled();
    },
  );

  it('reports a damaged chunk, keeps the others, and loads everything again', async () => {
    const first = await start();
    await first.updateStore({ collectionName: CONTACTS, row: [contact(1), contact(2)] });
    await first.setClubSyncTime(addressBookSyncTime);
    await first.save();
    const db = await openDB('managerDB-saltmarsh');
    // Overwrites the chunk of contact 1. Contact 2 is in a different chunk and has to survive.
    await db.put('chunks', 'no rows', 'contacts:1');
    db.close();

    const second = await start();
    expect(toast.mock.calls).toEqual([['store.unreadable']]);
    expect(ids(await second.getCollectionData(CONTACTS))).toEqual([2]);
    // The sync time has to go together with the lost rows; if it stayed, the app would take the
    // incomplete list for up to date.
    expect(await second.getClubSyncTime(addressBookSyncTime)).toBeUndefined();
    await second.save();
    await start();
    // Still one call after the save and another start, so the same damage is not reported again.
    expect(toast).toHaveBeenCalledOnce();
  });

  it('continues in memory while the device is full, and saves when there is space again', async () => {
    const store = await start();
    const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
      throw new DOMException('No room', 'QuotaExceededError');
    });
    await store.updateStore({ collectionName: CONTACTS, row: contact(1) });
    await store.save();
    await store.updateStore({ collectionName: CONTACTS, row: contact(2) });
    await store.save();
    // Two saves have failed, but the person is told once.
    expect(toast.mock.calls).toEqual([['store.full']]);
    expect(await store.getCollectionData(CONTACTS)).toHaveLength(2);
    put.mockRestore();
    // Nothing was written since the last failure, so this save must still know that both rows are
    // waiting.
    await store.save();
    expect(await (await start()).getCollectionData(CONTACTS)).toHaveLength(2);
  });

  it('works without a database in the browser', async () => {
    vi.stubGlobal('indexedDB', undefined);
    const store = await start();
    expect(toast.mock.calls).toEqual([['store.unavailable']]);
    await store.updateStore({ collectionName: CONTACTS, row: contact(1) });
    expect(await store.getCollectionData(CONTACTS)).toHaveLength(1);
    // Has to resolve although there is nothing to delete from.
    await store.remove([]);
  });

  it('continues if the browser’s database never answers', async () => {
    vi.useFakeTimers();
    // A bare `EventTarget` never fires `success` or `error`, so only a time limit of the store can
    // end the wait.
    vi.spyOn(indexedDB, 'open').mockReturnValue(new EventTarget() as IDBOpenDBRequest);
    const starting = start();
    await vi.advanceTimersByTimeAsync(32_000);
    const store = await starting;
    expect(toast.mock.calls).toEqual([['store.unavailable']]);
    const written = store.updateStore({ collectionName: CONTACTS, row: contact(1) });
    // The fake worker answers through `setTimeout`, which stands still until the fake clock is
    // moved.
    await vi.advanceTimersByTimeAsync(10);
    await written;
  });

  it('returns at least the rows of this tab if the browser’s database stops answering', async () => {
    const store = await start();
    await store.updateStore({ collectionName: PERSISTED_WEB_SOCKETS, row: { uuid: 'a' } as never });
    await store.save();
    // Switched on after the save, because everything before it needs real timers to finish.
    vi.useFakeTimers();
    vi.spyOn(indexedDB, 'open').mockReturnValue(new EventTarget() as IDBOpenDBRequest);
    const rows = store.getRowsOfAllTabs(PERSISTED_WEB_SOCKETS);
    // A person who signs out has to wait for this.
    await vi.advanceTimersByTimeAsync(3000);
    expect(await rows).toHaveLength(1);
  });

  it('throws an error if it can’t write members', async () => {
    const store = await start(false);
    const row = contact(1);
    // A row that contains itself can be copied by `structuredClone`, so it reaches the worker's
    // code, but it can't be written as JSON.
    Object.assign(row, { row });
    await expect(store.updateStore({ collectionName: CONTACTS, row })).rejects.toThrow(CONTACTS);
    // The same row is accepted if just one field is to be updated.
    await store.updateStore({ collectionName: CONTACTS, row, updateField: 'localPortraitSource' });
  });

  it('saves all waiting changes when the person leaves the page, even if they may return to it', async () => {
    const store = await start();
    for (const uuid of ['a', 'b', 'c']) {
      void store.updateStore({ collectionName: PERSISTED_WEB_SOCKETS, row: { uuid } as never });
    }
    // `persisted` means that the browser may keep the page and show it again. The changes have to
    // be saved in this case too, since the page may also never return.
    dispatchEvent(Object.assign(new Event('pagehide'), { persisted: true }));
    // Nothing tells the test when the save has ended, so it starts the app again until the three
    // rows are there.
    await vi.waitFor(async () => {
      expect(await (await start()).getCollectionData(PERSISTED_WEB_SOCKETS)).toHaveLength(3);
    });
  });
});

it('saves unsent data first, in case the app is closed before the rest is written', async () => {
  const before = new Database('flood', vi.fn());
  await before.load();
  before.put(CONTACTS, 1, '{}');
  before.put(StoreCollection.UNSENT_MESSAGES, 2, '{}');
  const { save } = StoredDatabase.prototype;
  // Holds the `resolve` functions of the saves that are kept from ending.
  const underWay: ((isThere: boolean) => void)[] = [];
  const closing = vi.spyOn(StoredDatabase.prototype, 'save').mockImplementation(function (
    this: StoredDatabase,
    names,
    text,
  ) {
    // Chunks of contacts hang, as if the app were closed while they were being written; other
    // chunks are really saved.
    const isNews = names.some((name) => name.startsWith(CONTACTS));
    return isNews ? new Promise<boolean>((end) => underWay.push(end)) : save.call(this, names, text);
  });
  void before.save();
  // If the contacts were saved first, their save would hang and the second call would never come.
  await vi.waitFor(() => expect(closing).toHaveBeenCalledTimes(2));
  closing.mockRestore();

  const after = new Database('flood', vi.fn());
  await after.load();
  expect(after.getAll(StoreCollection.UNSENT_MESSAGES)).toHaveLength(1);
  // Ends the held saves, so that the first database does not wait for them any longer.
  for (const end of underWay) {
    end(false);
  }
});

it('aborts a save when the person leaves the page, and repeats it when they return', async () => {
  const reportProblem = vi.fn();
  const database = new Database('left', reportProblem);
  await database.load();
  database.put(CONTACTS, 1, '{}');
  const { put } = IDBObjectStore.prototype;
  const firstPut = new Promise<void>((resolve) => {
    // Only the first `put` is intercepted, to learn when the save has begun writing; it still
    // stores its row.
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(function (this: IDBObjectStore, ...row) {
      resolve();
      return put.apply(this, row);
    });
  });
  const saving = database.save();
  await firstPut;
  // Comes after a `put` but before the save has ended, so the transaction is open and its rows
  // have to be undone.
  pauseDatabases();
  const otherPage = await openDB('left');
  const storedNames = () => otherPage.getAllKeys('chunks');
  // The aborted save left no chunk behind, just the list that was there already.
  expect(await storedNames()).toEqual(['contents']);

  resumeDatabases();
  await saving;
  // The promise from before the pause ends after the repeated save, which has added the chunk of
  // contact 1 to the list.
  expect(await storedNames()).toHaveLength(2);
  expect(reportProblem).not.toHaveBeenCalled();
  otherPage.close();
});

/** Sends calls to the store before the app starts, as `load-home-early.ts` does. */
async function askAhead(club: string) {
  const worker = new FakeWorker();
  const said: StoreReply[] = [];
  worker.onmessage = ({ data }) => said.push(data as StoreReply);
  // Same order as in the app: the database has to be set up and the club loaded before rows can be
  // read. The calls get the ids `early0` to `early3`, by which their answers are found.
  const calls = [
    ['readAhead', { club }],
    ['initMasterDB', { rememberUser: true }],
    ['loadClubDataBase', { club, reload: false }],
    ['getCollectionData', { collectionName: CONTACTS, club, stripNested: false }],
  ].map(([method, needs], at) => ({ method, parameters: needs, uuid: `early${at}` }) as StoreRequest);
  for (const call of calls) {
    worker.postMessage(call);
  }
  // Messages without a `uuid` answer no call, so they are not counted, but they are passed on with
  // the others.
  await vi.waitFor(() => expect(said.filter(({ uuid }) => uuid)).toHaveLength(calls.length));
  // The service finds the worker, the calls and their answers here and carries on with them.
  vi.stubGlobal('earlyConnection', { store: { worker, calls, messages: said } });
  // From here on, only calls that the service sends itself are counted.
  FakeWorker.received = [];
}

describe('calls before the start of the app', () => {
  beforeEach(async () => {
    vi.stubGlobal('Worker', FakeWorker);
    const first = await start();
    await first.updateStore({ collectionName: CONTACTS, row: [contact(1)] });
    await first.save();
  });

  // The last number is how many calls are still sent. An early call for 'tern' leaves the setup
  // usable, but the club and its rows have to be asked for again, which makes 2. Someone who is
  // not remembered can't use any of the answers, which makes 3.
  it.each([
    ['of the club', 'saltmarsh', true, [1], 0],
    ['of another club, which is then read afresh', 'tern', true, [1], 2],
    ['of who is not remembered, who gets none', 'saltmarsh', false, [], 3],
  ])('uses the early answers: %s', async (_, club, isRemembered, expected, asked) => {
    await askAhead(club);
    const second = await start(isRemembered);
    expect(ids(await second.getCollectionData(CONTACTS))).toEqual(expected);
    expect(FakeWorker.received).toHaveLength(asked);
  });

  it('reads rows again that have changed since the early call', async () => {
    await askAhead('saltmarsh');
    const second = await start();
    // The early answer holds just row 1 and is out of date after this write, so it must not be
    // used below.
    await second.updateStore({ collectionName: CONTACTS, row: [contact(2)] });
    expect(ids(await second.getCollectionData(CONTACTS))).toEqual([1, 2]);
  });

  it('reports a problem that occurred before the start', async () => {
    // Fails once, and the early calls use that up; the toast can therefore only come from a
    // message kept from before the start.
    vi.spyOn(StoredDatabase.prototype, 'load').mockRejectedValueOnce(new Error('broken'));
    await askAhead('saltmarsh');
    await start();
    await vi.waitFor(() => expect(toast).toHaveBeenCalledWith('store.unavailable'));
  });
});

it('sends one call at a time to the worker', async () => {
  vi.stubGlobal('Worker', FakeWorker);
  const store = await start();
  FakeWorker.received = [];
  const calls = [store.getCollectionData(CONTACTS), store.getCollectionData(USER)];
  // Checked before anything is awaited: the first call has gone out, the second waits for its
  // answer.
  expect(FakeWorker.received).toHaveLength(1);
  await Promise.all(calls);
  expect(FakeWorker.received).toHaveLength(2);
});

// With 0, the very first message fails. With 3, the two calls of `start` and the update succeed,
// and the first read fails.
it.each([
  ['cannot be started', { failsAfter: 0 }],
  ['breaks down', { failsAfter: 3 }],
])('answers even if the worker %s', async (_, { failsAfter }) => {
  let calls = 0;
  class BrokenWorker extends FakeWorker {
    onerror?: (event: Partial<ErrorEvent>) => void;
    override postMessage(request: StoreRequest): void {
      if (calls++ === failsAfter) {
        setTimeout(() => this.onerror?.({ message: 'Broken' }));
      } else {
        super.postMessage(request);
      }
    }
  }
  vi.stubGlobal('Worker', BrokenWorker);
  const store = await start();
  await store.updateStore({ collectionName: CONTACTS, row: contact(1) });
  // After a breakdown, the read that was under way is answered with no rows instead of hanging,
  // and the next read finds the row.
  expect(await store.getCollectionData(CONTACTS)).toHaveLength(failsAfter ? 0 : 1);
  expect(await store.getCollectionData(CONTACTS)).toHaveLength(1);
});

it('starts as soon as its script can be loaded', async () => {
  vi.useFakeTimers();
  // Another test may have loaded this module already.
  vi.resetModules();
  // Makes the import of the store's code fail, so doing the work beside the interface is no way
  // out and a new worker has to be tried.
  vi.doMock('./local-store.service', () => {
    throw new Error('Failed to fetch');
  });
  let started = 0;
  class LateWorker extends FakeWorker {
    onerror?: (event: Partial<ErrorEvent>) => void;
    constructor() {
      super();
      // Only the first worker reports a failure; those created later work.
      if (!started++) {
        setTimeout(() => this.onerror?.({ message: 'Failed to fetch' }));
      }
    }
    override postMessage(request: StoreRequest): void {
      // Messages sent while there is just the first worker get no answer, as its script never ran.
      if (started > 1) {
        super.postMessage(request);
      }
    }
  }
  vi.stubGlobal('Worker', LateWorker);
  const read = vi.fn();
  // Not awaited, because the start can't end before the fake clock is moved. `waitFor` moves it by
  // the interval at each check.
  void start(false).then(async (store) => read(await store.getCollectionData(CONTACTS)));
  // Loading modules takes real time, whatever the fake clock says.
  await vi.waitFor(() => expect(read).toHaveBeenCalledWith([]), { timeout: 4000, interval: 200 });
  expect(started).toBe(2);
  vi.doUnmock('./local-store.service');
});

it('returns nothing for an unknown method', async () => {
  // Every plain object inherits `toString`, so a handler that merely looked up the name would find
  // a function and call it.
  const reply = await new Promise((answered) =>
    createStoreHandler(answered)({ method: 'toString' as never, uuid: 'a' }),
  );
  expect((reply as StoreReply).result).toBeUndefined();
});
