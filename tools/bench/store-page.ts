/*
 * Measures the app's contact store inside a browser page, next to a bare IndexedDB database that
 * does comparable work. Each run writes generated members and changes some of them through one
 * store, then reads them back through a second one, so reading depends on what the writing before
 * it has saved. The durations collect in two sets of lists that the runs share, and only their
 * medians leave the page.
 */
import '@angular/compiler';
import { Injector } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import type { Contact } from '@common/wire/contacts';
import { openDB } from 'idb';
import { NEVER } from 'rxjs';
import { median } from './median';
import type { StoreFigures, StoreTimes } from './store';

/** The times of all runs, in milliseconds. */
type RunTimes = Record<keyof StoreTimes, number[]>;

const collectionName = StoreCollection.CONTACTS;
/** The store divides the rows of each collection into this number of parts, and saves each part as a JSON text. */
const TEXT_COUNT = 32;
const CHANGES_PER_RUN = 20;

/**
 * Seven runs give seven durations each for writing and loading all rows, but 7 * 20 = 140 for a
 * single changed row.
 */
async function measure(rowCount: number): Promise<StoreFigures> {
  const rows = createMembers(rowCount);
  const storeTimes = createRunTimes();
  const browserTimes = createRunTimes();
  for (let run = 0; run < 7; run++) {
    await measureWriting(rows, storeTimes);
    await measureReading(rows.length, storeTimes);
    await measureBrowser(rows, browserTimes);
  }
  return { rows: rows.length, ...medianTimes(storeTimes), browserOnly: medianTimes(browserTimes) };
}
// Names in a module aren't global. The benchmark outside the page waits for this property, and
// then calls it by name.
Object.assign(window, { measure });

async function measureWriting(rows: Contact[], times: RunTimes): Promise<void> {
  const store = await createStore();
  await store.remove([]);
  await openDatabases(store);
  // A duration covers both handing over the rows and saving them.
  const saveRows = async (row: Contact | Contact[]) => {
    await store.updateStore({ collectionName, row });
    await store.save();
  };

  await addTime(times.writeAll, () => saveRows(rows));
  for (let change = 0; change < CHANGES_PER_RUN; change++) {
    // Change rows in different parts of the list.
    const row = rows[(change * 617) % rows.length] as Contact;
    // The copy leaves `rows` as it was, so every run starts with the same members. With 10,000
    // rows, change 16 takes index 9872, and change 17 wraps around from 10,489 to 489.
    const changedRow = { ...row, lastActiveTimestamp: change };
    await addTime(times.oneRowChanged, () => saveRows(changedRow));
  }
}

async function measureReading(expectedCount: number, times: RunTimes): Promise<void> {
  const store = await createStore();
  // Creating the store isn't part of this time, but opening its databases is. When writing, both
  // happen before the clock starts.
  await addTime(times.loadAll, async () => {
    await openDatabases(store);
    const storedRows = await store.getCollectionData(collectionName);
    if (storedRows.length !== expectedCount) throw new Error('Rows are missing');
  });
}

/** Measures the same work with only the browser's database, to find out how much time the store itself needs. */
async function measureBrowser(rows: Contact[], times: RunTimes): Promise<void> {
  // A new name in each run means an empty database, so `upgrade` runs and creates the object
  // store.
  const database = await openDB(`bare-${crypto.randomUUID()}`, 1, {
    upgrade: (newDatabase) => void newDatabase.createObjectStore('texts'),
  });
  // This may be a fraction: 10,000 rows give 312.5. `slice` cuts off the decimals at both ends, so
  // the first text has rows 0 to 311 and the second 312 to 624, without gaps or duplicates.
  const rowsPerText = rows.length / TEXT_COUNT;
  const createText = (index: number) =>
    JSON.stringify(rows.slice(index * rowsPerText, (index + 1) * rowsPerText));

  await addTime(times.writeAll, async () => {
    const { store, done } = database.transaction('texts', 'readwrite');
    for (let index = 0; index < TEXT_COUNT; index++) {
      void store.put(createText(index), index);
    }
    // The single writes aren't awaited. This waits for the whole transaction, and fails if it is
    // aborted.
    await done;
  });
  for (let index = 0; index < CHANGES_PER_RUN; index++) {
    // Changing one row costs a whole text here, including the time to create its JSON.
    await addTime(times.oneRowChanged, async () => {
      await database.put('texts', createText(index), index);
    });
  }
  await addTime(times.loadAll, async () => {
    const texts = await database.getAll('texts');
    texts.forEach((text) => JSON.parse(text));
  });
  database.close();
}

/** Creates a store with its own worker, as in the app. */
async function createStore(): Promise<StoreWorkerAdapterService> {
  // Each injector creates its own service, so the store that reads isn't the object that wrote.
  // The replaced app state never reports a pause.
  const injector = Injector.create({
    providers: [{ provide: AppStateService, useValue: { paused: NEVER } }, StoreWorkerAdapterService],
  });
  const store = injector.get(StoreWorkerAdapterService);
  await store.save();
  return store;
}

async function openDatabases(store: StoreWorkerAdapterService): Promise<void> {
  await store.initMasterDB(true);
  await store.loadClubDataBase('bench');
}

/** Runs a function, and adds the time that it needs to the list. */
async function addTime(times: number[], work: () => Promise<void>): Promise<void> {
  const start = performance.now();
  // If the work fails, no time is added, and the error ends the measurement.
  await work();
  times.push(performance.now() - start);
}

function createRunTimes(): RunTimes {
  return { writeAll: [], oneRowChanged: [], loadAll: [] };
}

function medianTimes({ writeAll, oneRowChanged, loadAll }: RunTimes): StoreTimes {
  return {
    writeAll: median(writeAll),
    oneRowChanged: median(oneRowChanged),
    loadAll: median(loadAll),
  };
}

/**
 * The rows depend only on their index, so they are the same each time. The label IDs stay unique:
 * 1 and 2 for the first member, 3 and 4 for the second.
 */
function createMembers(count: number): Contact[] {
  return Array.from({ length: count }, (_, index) => ({
    userAccountId: index + 1,
    firstName: `First${index}`,
    lastName: `Last${index}`,
    email: `member${index}@example.org`,
    mobiles: [{ number: '+447700900000', mobileVerified: true }],
    dob: '14/05/2009',
    portraitSource: `/portraits/${index}.svg`,
    lastEditedTimestamp: 1_780_000_000_000,
    address: { addressId: index, addressBookId: 1, inactive: -1, deleted: -1, createdTimestamp: 1 },
    addressLabels: [1, 2].map((contactLabelId) => ({
      addressLabelId: index * 2 + contactLabelId,
      contactLabelId,
      clubRole: { clubRoleId: 3, name: 'Player', isManager: false, isPlayer: true },
      deletedTimestamp: -1,
    })),
  })) as unknown as Contact[];
}
