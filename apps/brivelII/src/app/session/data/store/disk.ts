import { deleteDB, type IDBPDatabase, openDB } from 'idb';

const OBJECT_STORE = 'chunks';
const CONTENTS_KEY = 'contents';
/**
 * The timeout for the browser's database in milliseconds. Some browsers never answer when it is broken, but a busy
 * phone may need several seconds.
 */
const DATABASE_TIMEOUT_MS = 15_000;
/**
 * The timeout for reading the changes of other tabs. It is short, because a person who signs out has to wait for it.
 */
const OTHER_TABS_TIMEOUT_MS = 2000;

/** Ignores further errors of a failed transaction, because one is enough. */
const ignoreError = () => undefined;

/** The id of a database, and how often each of its chunks has been written. */
interface Contents {
  born: string;
  /** The ids that the database had before `emptyStoredDatabase()` emptied it. */
  before?: string[];
  versions: Record<string, number>;
}

/**
 * Stores named texts in a database of the browser, which other tabs use as well. It is only open while it is needed.
 */
export class StoredDatabase {
  private databaseId = '';
  private readonly chunkVersions = new Map<string, number>();

  constructor(private readonly name: string) {}

  /** Returns the texts of all chunks. A chunk that can't be read is undefined. */
  load(): Promise<Map<string, unknown>> {
    return withDatabaseTimeout(this.readChunks());
  }

  /**
   * Writes chunks. `text` returns the text of a chunk, and receives what another tab has written there in the meantime.
   * Returns false if the database was deleted, for example by a sign-out in another tab. It isn't created again. If
   * another tab has emptied the database, it also loads the server's data again, so this tab only writes chunks that
   * `stay`.
   */
  save(
    chunks: string[],
    text: (chunk: string, others?: unknown) => string,
    { stay = false } = {},
  ): Promise<boolean> {
    return withDatabaseTimeout(this.writeChunks(chunks, text, stay));
  }

  /** Returns those of the given chunks that other tabs have changed. */
  loadChangesOfOtherTabs(chunks: string[]): Promise<Map<string, unknown>> {
    return withDatabaseTimeout(this.readChangesOfOtherTabs(chunks), OTHER_TABS_TIMEOUT_MS);
  }

  private async readChunks(): Promise<Map<string, unknown>> {
    const db = await openOrCreateDatabase(this.name);
    try {
      const { store, done } = db.transaction(OBJECT_STORE);
      done.catch(ignoreError);
      const names = store.getAllKeys() as Promise<string[]>;
      const values: unknown[] = await store
        .getAll()
        // `getAll()` fails if a single chunk can't be read, so they are read one by one.
        .catch(async () =>
          Promise.all((await names).map((name) => db.get(OBJECT_STORE, name).catch(() => undefined))),
        );
      const chunks = new Map((await names).map((name, at) => [name, values[at]]));
      let contents = chunks.get(CONTENTS_KEY);
      if (!isValidContents(contents)) {
        await db.put(OBJECT_STORE, (contents = createContents()), CONTENTS_KEY);
      }
      chunks.delete(CONTENTS_KEY);

      const { born, versions } = contents as Contents;
      this.databaseId = born;
      for (const [chunk, version] of Object.entries(versions)) {
        this.chunkVersions.set(chunk, version);
      }
      return chunks;
    } finally {
      db.close();
    }
  }

  private async readChangesOfOtherTabs(chunks: string[]): Promise<Map<string, unknown>> {
    const news = new Map<string, unknown>();
    const db = await openExistingDatabase(this.name);
    if (!db) return news;
    try {
      const contents: unknown = await db.get(OBJECT_STORE, CONTENTS_KEY);
      if (!isValidContents(contents) || !this.isSameDatabase(contents)) return news;
      for (const chunk of chunks) {
        const version = contents.versions[chunk];
        if (version === this.chunkVersions.get(chunk)) continue;
        news.set(chunk, await db.get(OBJECT_STORE, chunk));
      }
      return news;
    } finally {
      db.close();
    }
  }

  private isSameDatabase({ born, before = [] }: Contents): boolean {
    return born === this.databaseId || before.includes(this.databaseId);
  }

  private async writeChunks(
    chunks: string[],
    text: (chunk: string, others?: unknown) => string,
    stay: boolean,
  ): Promise<boolean> {
    const db = await openExistingDatabase(this.name);
    if (!db) return false;
    try {
      const { store, done } = db.transaction(OBJECT_STORE, 'readwrite');
      done.catch(ignoreError);
      const stored: unknown = await store.get(CONTENTS_KEY);
      const contents = isValidContents(stored) ? stored : { born: this.databaseId, versions: {} };
      if (!this.isSameDatabase(contents)) return false;
      if (contents.born !== this.databaseId && !stay) return true;

      const { versions } = contents;
      const put = (value: unknown, name: string) => void store.put(value, name).catch(ignoreError);
      for (const chunk of chunks) {
        const isOthers = versions[chunk] !== this.chunkVersions.get(chunk);
        put(text(chunk, isOthers ? await store.get(chunk) : undefined), chunk);
        versions[chunk] = (versions[chunk] ?? 0) + 1;
      }
      put(contents, CONTENTS_KEY);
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

/** The names of all databases, or undefined if the browser doesn't list them. */
export async function listStoredDatabases(): Promise<string[] | undefined> {
  try {
    return (await withDatabaseTimeout(indexedDB.databases())).map(({ name = '' }) => name);
  } catch {
    return undefined;
  }
}

/**
 * Deletes a database. If another tab still has it open, the browser deletes it a little later, so there is no need to
 * wait.
 */
export async function deleteStoredDatabase(name: string): Promise<void> {
  try {
    await new Promise<void>((done, fail) => {
      withDatabaseTimeout(deleteDB(name, { blocked: () => done() })).then(done, fail);
    });
  } catch (error) {
    console.warn('Could not delete', name, error);
  }
}

/** Deletes all chunks of a database, in all tabs, except those for which `stays` returns true. */
export async function emptyStoredDatabase(name: string, stays: (chunk: string) => boolean): Promise<void> {
  try {
    await withDatabaseTimeout(deleteChunks(name, stays));
  } catch (error) {
    console.warn('Could not empty', name, error);
    await deleteStoredDatabase(name);
  }
}

async function deleteChunks(name: string, stays: (chunk: string) => boolean): Promise<void> {
  const db = await openExistingDatabase(name);
  if (!db) return;
  try {
    const { store, done } = db.transaction(OBJECT_STORE, 'readwrite');
    done.catch(ignoreError);
    const stored: unknown = await store.get(CONTENTS_KEY);
    const { born, before = [], versions } = isValidContents(stored) ? stored : createContents();
    for (const chunk of (await store.getAllKeys()) as string[]) {
      if (!stays(chunk)) {
        void store.delete(chunk).catch(ignoreError);
      }
    }
    const left = Object.fromEntries(Object.entries(versions).filter(([chunk]) => stays(chunk)));
    const contents: Contents = { ...createContents(), before: [...before, born], versions: left };
    void store.put(contents, CONTENTS_KEY).catch(ignoreError);
    await done;
  } finally {
    db.close();
  }
}

function withDatabaseTimeout<T>(work: Promise<T>, patience = DATABASE_TIMEOUT_MS): Promise<T> {
  let timer: ReturnType<typeof setTimeout>;
  const late = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(new Error('The device does not answer')), patience);
  });
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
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
  let cause: unknown;
  const fails = (error: unknown) => void (cause ??= error);
  try {
    return await openDB(name, 1, {
      upgrade: (db, _from, _to, { done }) => {
        db.createObjectStore(OBJECT_STORE).put(createContents(), CONTENTS_KEY).catch(fails);
        done.catch(fails);
      },
    });
  } catch (error) {
    throw cause ?? error;
  }
}

async function openExistingDatabase(name: string): Promise<IDBPDatabase | undefined> {
  let exists = true;
  try {
    return await openDB(name, 1, {
      upgrade: (_db, _from, _to, transaction) => {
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
