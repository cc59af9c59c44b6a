import '@angular/compiler';
import { Injector } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import type { Contact } from '@common/wire/contacts';
import { openDB } from 'idb';
import { NEVER } from 'rxjs';
import type { StoreFigures, StoreTimes } from './store';

type Times = Record<keyof StoreTimes, number[]>;

const collectionName = StoreCollection.CONTACTS;
/** The store saves each collection as this number of texts. */
const TEXTS = 32;

async function measure(count: number): Promise<StoreFigures> {
  const rows = members(count);
  const times = newTimes();
  const alone = newTimes();

  for (let run = 0; run < 7; run++) {
    const store = await newStore();
    await store.remove([]);
    await open(store);
    await timed(times.writeAll, async () => {
      await store.updateStore({ collectionName, row: rows });
      await store.save();
    });
    for (let change = 0; change < 20; change++) {
      const row = { ...(rows[(change * 617) % rows.length] as Contact), lastActiveTimestamp: change };
      await timed(times.oneRowChanged, async () => {
        await store.updateStore({ collectionName, row });
        await store.save();
      });
    }

    const again = await newStore();
    await timed(times.loadAll, async () => {
      await open(again);
      const stored = await again.getCollectionData(collectionName);
      if (stored.length !== rows.length) throw new Error('Rows are missing');
    });
    await measureBrowser(rows, alone);
  }
  return { rows: rows.length, ...medians(times), alone: medians(alone) };
}
Object.assign(window, { measure });

/** Measures the same work with only the browser's database, to find out how much time the store itself needs. */
async function measureBrowser(rows: Contact[], times: Times): Promise<void> {
  const db = await openDB(`bare-${crypto.randomUUID()}`, 1, {
    upgrade: (opened) => void opened.createObjectStore('texts'),
  });
  const share = rows.length / TEXTS;
  const textOf = (at: number) => JSON.stringify(rows.slice(at * share, (at + 1) * share));
  await timed(times.writeAll, async () => {
    const { store, done } = db.transaction('texts', 'readwrite');
    for (let at = 0; at < TEXTS; at++) {
      void store.put(textOf(at), at);
    }
    await done;
  });
  for (let at = 0; at < 20; at++) {
    await timed(times.oneRowChanged, async () => void (await db.put('texts', textOf(at), at)));
  }
  await timed(times.loadAll, async () => {
    for (const text of await db.getAll('texts')) {
      JSON.parse(text);
    }
  });
  db.close();
}

/** Creates a store with its own worker, as in the app. */
async function newStore(): Promise<StoreWorkerAdapterService> {
  const store = Injector.create({
    providers: [{ provide: AppStateService, useValue: { paused: NEVER } }, StoreWorkerAdapterService],
  }).get(StoreWorkerAdapterService);
  await store.save();
  return store;
}

async function open(store: StoreWorkerAdapterService): Promise<void> {
  await store.initMasterDB(true);
  await store.loadClubDataBase('bench');
}

async function timed(times: number[], work: () => Promise<void>): Promise<void> {
  const start = performance.now();
  await work();
  times.push(performance.now() - start);
}

function newTimes() {
  return { writeAll: [] as number[], oneRowChanged: [] as number[], loadAll: [] as number[] };
}

function medians({ writeAll, oneRowChanged, loadAll }: Times): StoreTimes {
  return {
    writeAll: median(writeAll),
    oneRowChanged: median(oneRowChanged),
    loadAll: median(loadAll),
  };
}

function median(times: number[]): number {
  return Math.round((times.sort((a, b) => a - b)[times.length >> 1] as number) * 10) / 10;
}

function members(count: number): Contact[] {
  return Array.from({ length: count }, (_, at) => ({
    userAccountId: at + 1,
    firstName: `First${at}`,
    lastName: `Last${at}`,
    email: `member${at}@example.org`,
    mobiles: [{ number: '+447700900000', mobileVerified: true }],
    dob: '14/05/2009',
    portraitSource: `/portraits/${at}.svg`,
    lastEditedTimestamp: 1_780_000_000_000,
    address: { addressId: at, addressBookId: 1, inactive: -1, deleted: -1, createdTimestamp: 1 },
    addressLabels: [1, 2].map((contactLabelId) => ({
      addressLabelId: at * 2 + contactLabelId,
      contactLabelId,
      clubRole: { clubRoleId: 3, name: 'Player', isManager: false, isPlayer: true },
      deletedTimestamp: -1,
    })),
  })) as unknown as Contact[];
}
