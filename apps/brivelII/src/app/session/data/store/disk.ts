import { deleteDB, type IDBPDatabase, openDB } from 'idb';

const CHUNKS = 'chunks';
const CONTENTS = 'contents';
/**
 * The timeout for the browser's database in milliseconds. Some browsers never answer when it is broken, but a busy
 * phone may need several seconds.
 */
const PATIENCE = 15_000;
/**
 * The timeout for reading the changes of other tabs. It is short, because a person who signs out has to wait for it.
 */
const MOMENT = 2000;

/** Ignores further errors of a failed transaction, because one is enough. */
const ignore = () => undefined;

/** The id of a database, and how often each of its chunks has been written. */
interface Contents {
  born: string;
  /** The ids that the database had before `emptyDisk()` emptied it. */
  before?: string[];
  versions: Record<string, number>;
}

/**
 * Stores named texts in a database of the browser, which other tabs use as well. It is only open while it is needed.
 */
export class Disk {
  private born = '';
  private readonly versions = new Map<string, number>();

  constructor(private readonly name: string) {}

  /** Returns the texts of all chunks. A chunk that can't be read is undefined. */
  load(): Promise<Map<string, unknown>> {
    return inTime(this.read());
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
    return inTime(this.write(chunks, text, stay));
  }

  /** Returns those of the given chunks that other tabs have changed. */
  news(chunks: string[]): Promise<Map<string, unknown>> {
    return inTime(this.readNews(chunks), MOMENT);
  }

  private async read(): Promise<Map<string, unknown>> {
    const db = await open(this.name);
    try {
      const { store, done } = db.transaction(CHUNKS);
      done.catch(ignore);
      const names = store.getAllKeys() as Promise<string[]>;
      const values: unknown[] = await store
        .getAll()
        // `getAll()` fails if a single chunk can't be read, so they are read one by one.
        .catch(async () =>
          Promise.all((await names).map((name) => db.get(CHUNKS, name).catch(() => undefined))),
        );
      const chunks = new Map((await names).map((name, at) => [name, values[at]]));
      let contents = chunks.get(CONTENTS);
      if (!isWhole(contents)) {
        await db.put(CHUNKS, (contents = newContents()), CONTENTS);
      }
      chunks.delete(CONTENTS);

      const { born, versions } = contents as Contents;
      this.born = born;
      for (const [chunk, version] of Object.entries(versions)) {
        this.versions.set(chunk, version);
      }
      return chunks;
    } finally {
      db.close();
    }
  }

  private async readNews(chunks: string[]): Promise<Map<string, unknown>> {
    const news = new Map<string, unknown>();
    const db = await openExisting(this.name);
    if (!db) return news;
    try {
      const contents: unknown = await db.get(CHUNKS, CONTENTS);
      if (!isWhole(contents) || !this.isOf(contents)) return news;
      for (const chunk of chunks) {
        const version = contents.versions[chunk];
        if (version === this.versions.get(chunk)) continue;
        news.set(chunk, await db.get(CHUNKS, chunk));
      }
      return news;
    } finally {
      db.close();
    }
  }

  private isOf({ born, before = [] }: Contents): boolean {
    return born === this.born || before.includes(this.born);
  }

  private async write(
    chunks: string[],
    text: (chunk: string, others?: unknown) => string,
    stay: boolean,
  ): Promise<boolean> {
    const db = await openExisting(this.name);
    if (!db) return false;
    try {
      const { store, done } = db.transaction(CHUNKS, 'readwrite');
      done.catch(ignore);
      const stored: unknown = await store.get(CONTENTS);
      const contents = isWhole(stored) ? stored : { born: this.born, versions: {} };
      if (!this.isOf(contents)) return false;
      if (contents.born !== this.born && !stay) return true;

      const { versions } = contents;
      const put = (value: unknown, name: string) => void store.put(value, name).catch(ignore);
      for (const chunk of chunks) {
        const isOthers = versions[chunk] !== this.versions.get(chunk);
        put(text(chunk, isOthers ? await store.get(chunk) : undefined), chunk);
        versions[chunk] = (versions[chunk] ?? 0) + 1;
      }
      put(contents, CONTENTS);
      await done;
      for (const chunk of chunks) {
        this.versions.set(chunk, versions[chunk] as number);
      }
      return true;
    } finally {
      db.close();
    }
  }
}

/** The names of all databases, or undefined if the browser doesn't list them. */
export async function storedDisks(): Promise<string[] | undefined> {
  try {
    return (await inTime(indexedDB.databases())).map(({ name = '' }) => name);
  } catch {
    return undefined;
  }
}

/**
 * Deletes a database. If another tab still has it open, the browser deletes it a little later, so there is no need to
 * wait.
 */
export async function deleteDisk(name: string): Promise<void> {
  try {
    await new Promise<void>((done, fail) => {
      inTime(deleteDB(name, { blocked: () => done() })).then(done, fail);
    });
  } catch (error) {
    console.warn('Could not delete', name, error);
  }
}

/** Deletes all chunks of a database, in all tabs, except those for which `stays` returns true. */
export async function emptyDisk(name: string, stays: (chunk: string) => boolean): Promise<void> {
  try {
    await inTime(emptyExisting(name, stays));
  } catch (error) {
    console.warn('Could not empty', name, error);
    await deleteDisk(name);
  }
}

async function emptyExisting(name: string, stays: (chunk: string) => boolean): Promise<void> {
  const db = await openExisting(name);
  if (!db) return;
  try {
    const { store, done } = db.transaction(CHUNKS, 'readwrite');
    done.catch(ignore);
    const stored: unknown = await store.get(CONTENTS);
    const { born, before = [], versions } = isWhole(stored) ? stored : newContents();
    for (const chunk of (await store.getAllKeys()) as string[]) {
      if (!stays(chunk)) {
        void store.delete(chunk).catch(ignore);
      }
    }
    const left = Object.fromEntries(Object.entries(versions).filter(([chunk]) => stays(chunk)));
    const contents: Contents = { ...newContents(), before: [...before, born], versions: left };
    void store.put(contents, CONTENTS).catch(ignore);
    await done;
  } finally {
    db.close();
  }
}

function inTime<T>(work: Promise<T>, patience = PATIENCE): Promise<T> {
  let timer: ReturnType<typeof setTimeout>;
  const late = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(new Error('The device does not answer')), patience);
  });
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}

function newContents(): Contents {
  return { born: crypto.randomUUID(), versions: {} };
}

function isWhole(contents: unknown): contents is Contents {
  const { born, versions } = (contents ?? {}) as Partial<Contents>;
  return typeof born === 'string' && !!versions && typeof versions === 'object';
}

async function open(name: string): Promise<IDBPDatabase> {
  // The error from `openDB()` only says that something failed, so the first error within it is thrown instead.
  let cause: unknown;
  const fails = (error: unknown) => void (cause ??= error);
  try {
    return await openDB(name, 1, {
      upgrade: (db, _from, _to, { done }) => {
        db.createObjectStore(CHUNKS).put(newContents(), CONTENTS).catch(fails);
        done.catch(fails);
      },
    });
  } catch (error) {
    throw cause ?? error;
  }
}

async function openExisting(name: string): Promise<IDBPDatabase | undefined> {
  let exists = true;
  try {
    return await openDB(name, 1, {
      upgrade: (_db, _from, _to, transaction) => {
        exists = false;
        transaction.done.catch(ignore);
        transaction.abort();
      },
    });
  } catch (error) {
    if (!exists) return undefined;
    throw error;
  }
}
