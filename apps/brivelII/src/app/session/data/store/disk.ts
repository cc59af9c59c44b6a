import { deleteDB, type IDBPDatabase, openDB } from 'idb';

/** The name of the browser's object store with all texts. */
const OBJECT_STORE = 'chunks';
/** The key of the text with the id of the database and the versions of its chunks. */
const CONTENTS_KEY = 'contents';

/** Some browsers never answer when their database is broken, but a busy phone may need several seconds. */
const DATABASE_TIMEOUT_MS = 15_000;
/**
 * The timeout for reading the changes of other tabs. It is short, because a person who signs out has to wait for it.
 */
const OTHER_TABS_TIMEOUT_MS = 2000;

/** A failed transaction reports its first error. All further ones are ignored. */
const ignoreError = () => undefined;

interface Transaction {
  db: { close(): void };
  done: Promise<void>;
  abort(): void;
}
const runningTransactions = new Set<Transaction>();
let isPaused = false;
let pauseCount = 0;
let pauseEnd = Promise.resolve();
let endPause = () => {};

/**
 * Aborts all transactions. Their work begins again after `resumeDatabases()`. Call this when the person leaves the page,
 * but may return to it: Safari then stops the store in the middle of its work, and a transaction that never ends would
 * lock the database for the app when it is opened again.
 */
export function pauseDatabases(): void {
  isPaused = true;
  pauseCount++;
  pauseEnd = new Promise((resolve) => (endPause = resolve));
  for (const transaction of runningTransactions) {
    // An open connection would prevent others from deleting the database.
    transaction.db.close();
    try {
      transaction.abort();
    } catch {
      // The transaction is already ending.
    }
  }
}

export function resumeDatabases(): void {
  isPaused = false;
  endPause();
}

/** What a database stores about itself. */
interface Contents {
  /** The id of the database. It changes when the database is emptied. */
  born: string;
  /** The ids that the database had before `emptyStoredDatabase()` emptied it. */
  before?: string[];
  /** How often each chunk has been written, by its name. */
  versions: Record<string, number>;
}

/** Returns the text of a chunk. `textOfOtherTab` is what another tab has written there in the meantime. */
type GetChunkText = (chunk: string, textOfOtherTab?: unknown) => string;

/**
 * Stores named texts, the chunks, in a database of the browser, which other tabs use as well. It is only open while it
 * is needed.
 */
export class StoredDatabase {
  private databaseId = '';
  /** The versions of the chunks that this tab has read or written last. */
  private readonly chunkVersions = new Map<string, number>();

  constructor(private readonly name: string) {}

  /** Returns the texts of all chunks. A chunk that can't be read is undefined. */
  load(): Promise<Map<string, unknown>> {
    return useDatabase(() => this.readChunks());
  }

  /**
   * Writes chunks. Returns false if the database was deleted, for example by a sign-out in another tab. If another tab
   * has emptied it to load all data again, only chunks with unsent data are written. For these, set `isUnsentData`.
   */
  save(chunks: string[], getText: GetChunkText, { isUnsentData = false } = {}): Promise<boolean> {
    return useDatabase(() => this.writeChunks(chunks, getText, isUnsentData));
  }

  /** Returns those of the given chunks that other tabs have changed. */
  loadChangesOfOtherTabs(chunks: string[]): Promise<Map<string, unknown>> {
    return useDatabase(() => this.readChangesOfOtherTabs(chunks), OTHER_TABS_TIMEOUT_MS);
  }

  private async readChunks(): Promise<Map<string, unknown>> {
    const db = await openOrCreateDatabase(this.name);
    try {
      const chunks = await readAllTexts(db);
      let contents = chunks.get(CONTENTS_KEY);
      if (!isValidContents(contents)) {
        contents = createContents();
        await startTransaction(db, 'readwrite').store.put(contents, CONTENTS_KEY);
      }
      chunks.delete(CONTENTS_KEY);

      const { born: databaseId, versions } = contents as Contents;
      this.databaseId = databaseId;
      for (const [chunk, version] of Object.entries(versions)) {
        this.chunkVersions.set(chunk, version);
      }
      return chunks;
    } finally {
      db.close();
    }
  }

  private async readChangesOfOtherTabs(chunks: string[]): Promise<Map<string, unknown>> {
    const changedChunks = new Map<string, unknown>();
    const db = await openExistingDatabase(this.name);
    if (!db) return changedChunks;

    try {
      const { store } = startTransaction(db, 'readonly');
      const contents: unknown = await store.get(CONTENTS_KEY);
      if (!isValidContents(contents) || !this.isSameDatabase(contents)) return changedChunks;

      const isChanged = (chunk: string) => contents.versions[chunk] !== this.chunkVersions.get(chunk);
      for (const chunk of chunks.filter(isChanged)) {
        const text: unknown = await store.get(chunk);
        changedChunks.set(chunk, text);
      }
      return changedChunks;
    } finally {
      db.close();
    }
  }

  /** Returns false if the database was deleted and created again since this tab has loaded it. */
  private isSameDatabase({ born: currentId, before: previousIds = [] }: Contents): boolean {
    return currentId === this.databaseId || previousIds.includes(this.databaseId);
  }

  private async writeChunks(
    chunks: string[],
    getText: GetChunkText,
    isUnsentData: boolean,
  ): Promise<boolean> {
    const db = await openExistingDatabase(this.name);
    if (!db) return false;

    try {
      const { store, done } = startTransaction(db, 'readwrite');
      const storedContents: unknown = await store.get(CONTENTS_KEY);
      const contents = isValidContents(storedContents)
        ? storedContents
        : { born: this.databaseId, versions: {} };
      if (!this.isSameDatabase(contents)) return false;

      const wasEmptied = contents.born !== this.databaseId;
      if (wasEmptied && !isUnsentData) return true;

      const { versions } = contents;
      for (const chunk of chunks) {
        const isChangedByOtherTab = versions[chunk] !== this.chunkVersions.get(chunk);
        let textOfOtherTab: unknown;
        if (isChangedByOtherTab) {
          textOfOtherTab = await store.get(chunk);
        }
        store.put(getText(chunk, textOfOtherTab), chunk).catch(ignoreError);
        versions[chunk] = (versions[chunk] ?? 0) + 1;
      }
      store.put(contents, CONTENTS_KEY).catch(ignoreError);
      await done;
      for (const chunk of chunks) {
        this.chunkVersions.set(chunk, versions[chunk] as number);
      }
      return true;
    } finally {
      db.close();
    }
  }
}

function startTransaction<Mode extends 'readonly' | 'readwrite'>(db: IDBPDatabase, mode: Mode) {
  if (isPaused) throw new Error('The page is about to stop');

  const transaction = db.transaction(OBJECT_STORE, mode);
  trackTransaction(transaction);
  return transaction;
}

function trackTransaction(transaction: Transaction): void {
  runningTransactions.add(transaction);
  const forget = () => runningTransactions.delete(transaction);
  transaction.done.then(forget, forget);
}

/** Reads everything in the database. A text that can't be read is undefined. */
async function readAllTexts(db: IDBPDatabase): Promise<Map<string, unknown>> {
  const { store } = startTransaction(db, 'readonly');
  const namesRequest = store.getAllKeys() as Promise<string[]>;
  const readEachTextByItself = async () => {
    const names = await namesRequest;
    const readText = (name: string) => startTransaction(db, 'readonly').store.get(name);
    return Promise.all(names.map((name) => readText(name).catch(() => undefined)));
  };
  // `getAll()` fails if a single text can't be read.
  const texts: unknown[] = await store.getAll().catch(readEachTextByItself);
  const names = await namesRequest;
  return new Map(names.map((name, index) => [name, texts[index]]));
}

/** Returns the names of all databases, or undefined if the browser doesn't list them. */
export async function listStoredDatabases(): Promise<string[] | undefined> {
  try {
    const databases = await withDatabaseTimeout(indexedDB.databases());
    return databases.map(({ name = '' }) => name);
  } catch {
    return undefined;
  }
}

/**
 * Deletes a database. If another tab still has it open, the browser deletes it a little later, and this function
 * doesn't wait for that.
 */
export async function deleteStoredDatabase(name: string): Promise<void> {
  try {
    await new Promise<void>((resolve, reject) => {
      const stopWaiting = () => resolve();
      const deletion = deleteDB(name, { blocked: stopWaiting });
      withDatabaseTimeout(deletion).then(resolve, reject);
    });
  } catch (error) {
    console.warn('Could not delete', name, error);
  }
}

/** Deletes all chunks of a database, in all tabs, except those for which `isKept` returns true. */
export async function emptyStoredDatabase(name: string, isKept: (chunk: string) => boolean): Promise<void> {
  try {
    await useDatabase(() => deleteChunks(name, isKept));
  } catch (error) {
    console.warn('Could not empty', name, error);
    await deleteStoredDatabase(name);
  }
}

async function deleteChunks(name: string, isKept: (chunk: string) => boolean): Promise<void> {
  const db = await openExistingDatabase(name);
  if (!db) return;

  try {
    const { store, done } = startTransaction(db, 'readwrite');
    const storedContents: unknown = await store.get(CONTENTS_KEY);
    const {
      born,
      before = [],
      versions,
    } = isValidContents(storedContents) ? storedContents : createContents();
    const chunks = (await store.getAllKeys()) as string[];
    for (const chunk of chunks.filter((chunkName) => !isKept(chunkName))) {
      store.delete(chunk).catch(ignoreError);
    }
    const keptVersions = Object.entries(versions).filter(([chunk]) => isKept(chunk));
    const contents: Contents = {
      ...createContents(),
      before: [...before, born],
      versions: Object.fromEntries(keptVersions),
    };
    store.put(contents, CONTENTS_KEY).catch(ignoreError);
    await done;
  } finally {
    db.close();
  }
}

/** Like `withDatabaseTimeout()`, but does the work again if `pauseDatabases()` has aborted it. */
async function useDatabase<T>(work: () => Promise<T>, timeout?: number): Promise<T> {
  await pauseEnd;
  const pauseCountBefore = pauseCount;
  try {
    return await withDatabaseTimeout(work(), timeout);
  } catch (error) {
    const wasAborted = pauseCount > pauseCountBefore;
    if (wasAborted) return useDatabase(work, timeout);
    throw error;
  }
}

/** Returns the result of `work`, or fails if the browser's database doesn't answer in time. */
function withDatabaseTimeout<T>(work: Promise<T>, timeout = DATABASE_TIMEOUT_MS): Promise<T> {
  let timer: ReturnType<typeof setTimeout>;
  const failure = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('The device does not answer')), timeout);
  });
  return Promise.race([work, failure]).finally(() => clearTimeout(timer));
}

function createContents(): Contents {
  return { born: crypto.randomUUID(), versions: {} };
}

function isValidContents(contents: unknown): contents is Contents {
  const { born, versions } = (contents ?? {}) as Partial<Contents>;
  return typeof born === 'string' && !!versions && typeof versions === 'object';
}

async function openOrCreateDatabase(name: string): Promise<IDBPDatabase> {
  // The error from `openDB()` only says that something failed, so the first error within it is thrown instead.
  let firstError: unknown;
  const rememberFirstError = (error: unknown) => {
    firstError ??= error;
  };
  try {
    return await openDB(name, 1, {
      upgrade: (db, _oldVersion, _newVersion, transaction) => {
        trackTransaction(transaction);
        db.createObjectStore(OBJECT_STORE).put(createContents(), CONTENTS_KEY).catch(rememberFirstError);
        transaction.done.catch(rememberFirstError);
      },
    });
  } catch (error) {
    throw firstError ?? error;
  }
}

/** Opens a database. Returns undefined if it doesn't exist. */
async function openExistingDatabase(name: string): Promise<IDBPDatabase | undefined> {
  let exists = true;
  try {
    return await openDB(name, 1, {
      // The browser only calls this for a new database. The transaction is aborted, so that none is created.
      upgrade: (_db, _oldVersion, _newVersion, transaction) => {
        exists = false;
        transaction.done.catch(ignoreError);
        transaction.abort();
      },
    });
  } catch (error) {
    if (!exists) return undefined;
    throw error;
  }
}
