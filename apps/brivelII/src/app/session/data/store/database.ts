import { Disk } from './disk';
import { type Key, StoreCollection } from './schema';

/** Why the device can't store data, or has lost some. */
export type StorageProblem = 'full' | 'unavailable' | 'unreadable';

/**
 * The first change is saved after a short delay, together with those that follow at once. Later changes wait for the
 * interval.
 */
const SAVE_DELAY = 50;
const SAVE_INTERVAL = 2000;
const RETRY_INTERVAL = 30_000;
/** Collections with data that the server doesn't have yet. They are saved without a delay. */
const onlyHere: string[] = [
  StoreCollection.PERSISTED_WEB_SOCKETS,
  StoreCollection.POST_UPLOADS,
  StoreCollection.CLUB_MEDIA_UPLOADS,
  StoreCollection.UNSENT_MESSAGES,
  StoreCollection.DRAFTS,
  StoreCollection.UNSAVED_PAGES,
  StoreCollection.HELD_PAGES,
];
const isOnlyHere = (chunk: string) => onlyHere.includes(collectionOf(chunk));
/**
 * Whether data stays on the device when the app loads everything again: unsent data, and the person's record, which
 * says whose data it is.
 */
export const outlivesRefresh = (chunk: string) =>
  isOnlyHere(chunk) || collectionOf(chunk) === StoreCollection.USER;
/** Each collection is stored in this many texts, and only those with changes are written. */
const CHUNKS = 32;

export interface StoredText {
  key: Key;
  rowId: number;
  created: number;
  updated: number;
  /** The row as JSON. */
  text: string;
}
type Chunk = Map<Key, StoredText>;
type StoredMarks = [Key, rowId: number, created: number, updated: number];

/** The changes of a chunk since it was last saved. */
interface Changes {
  /** When each row was written or removed. */
  rows: Map<Key, number>;
  /** When the whole chunk was emptied, or 0. */
  cleared: number;
}

/**
 * The rows of one database, in the order in which they were added. They are in memory, and also on the device if
 * `load()` was called.
 */
export class Database {
  /** The chunks by their name, which consists of the collection and a number. */
  private readonly chunks = new Map<string, Chunk>();
  private readonly lastIds = new Map<string, number>();
  private changes = new Map<string, Changes>();
  /** The changes that are being saved at the moment. */
  private leaving = new Map<string, Changes>();
  private disk?: Disk;
  private timer?: ReturnType<typeof setTimeout>;
  /** When the next save is due. */
  private due = Infinity;
  private lastSave = -Infinity;
  private saving?: Promise<void>;
  private isFailing = false;

  constructor(
    readonly name: string,
    private readonly report: (trouble: StorageProblem) => void,
  ) {}

  /** Loads the rows from the device. From now on, all changes are saved there. */
  async load(): Promise<void> {
    const disk = new Disk(this.name);
    let chunks: Map<string, unknown>;
    try {
      chunks = await disk.load();
    } catch (error) {
      this.tell(error);
      return;
    }
    this.disk = disk;
    let isWhole = true;
    for (const [name, text] of chunks) {
      const chunk = parseChunk(text);
      if (chunk) {
        this.chunks.set(name, chunk);
        this.countIds(collectionOf(name), chunk);
      } else {
        console.warn('Could not read', name, 'of', this.name);
        isWhole = false;
        this.changesOf(name);
      }
    }
    if (isWhole) return;

    // Without the times of its last syncs, the app loads everything from the server again.
    this.clear(StoreCollection.SYNC_LOGS);
    this.report('unreadable');
  }

  get isKept(): boolean {
    return !!this.disk;
  }

  get(collection: string, key: Key): StoredText | undefined {
    return this.chunk(nameOf(collection, key)).get(key);
  }

  all(collection: string): StoredText[] {
    const rows: StoredText[] = [];
    for (const name of namesOf(collection)) {
      for (const row of this.chunk(name).values()) {
        rows.push(row);
      }
    }
    return rows.sort((one, other) => one.rowId - other.rowId);
  }

  /** Like `all()`, but with the rows that other tabs have stored, even if these are closed by now. */
  async allOfAllTabs(collection: string): Promise<StoredText[]> {
    const news = await this.disk?.news(namesOf(collection)).catch(() => undefined);
    for (const [name, text] of news ?? []) {
      this.takeOver(name, text);
    }
    return this.all(collection);
  }

  /** Writes a row. It takes the place of `twin`, or is added at the end. */
  put(collection: string, key: Key, text: string, twin?: StoredText): void {
    const updated = Date.now();
    const name = nameOf(collection, key);
    const chunk = this.chunk(name);
    let rowId = twin?.rowId;
    if (rowId === undefined) {
      const last = this.lastIds.get(collection) ?? 0;
      rowId = chunk.get(key)?.rowId === last ? last : last + 1;
      this.lastIds.set(collection, rowId);
    }
    chunk.set(key, { key, rowId, created: twin?.created ?? updated, updated, text });
    this.changed(collection, name, key, updated);
  }

  remove(collection: string, key: Key): boolean {
    const name = nameOf(collection, key);
    const isRemoved = this.chunk(name).delete(key);
    if (isRemoved) {
      this.changed(collection, name, key, Date.now());
    }
    return isRemoved;
  }

  clear(collection: string): void {
    this.lastIds.delete(collection);
    for (const name of namesOf(collection)) {
      this.chunk(name).clear();
      if (this.disk) {
        this.changesOf(name).cleared = Date.now();
      }
    }
    this.saveLater();
  }

  nuke(): void {
    for (const collection of new Set([...this.chunks.keys()].map(collectionOf))) {
      this.clear(collection);
    }
  }

  /** Saves all changes now. */
  async save(): Promise<void> {
    clearTimeout(this.timer);
    this.due = Infinity;
    await this.saving;
    this.lastSave = performance.now();
    if (this.disk && this.changes.size) {
      this.saving = this.write(this.disk);
    }
    await this.saving;
  }

  /** Stops saving. Once this has resolved, nothing is written to the device any more. */
  async stopSaving(): Promise<void> {
    clearTimeout(this.timer);
    this.disk = undefined;
    await this.saving;
  }

  private chunk(name: string): Chunk {
    let chunk = this.chunks.get(name);
    if (!chunk) {
      this.chunks.set(name, (chunk = new Map()));
    }
    return chunk;
  }

  private countIds(collection: string, chunk: Chunk): void {
    let last = this.lastIds.get(collection) ?? 0;
    for (const { rowId } of chunk.values()) {
      last = Math.max(last, rowId);
    }
    this.lastIds.set(collection, last);
  }

  private changesOf(name: string): Changes {
    let changes = this.changes.get(name);
    if (!changes) {
      this.changes.set(name, (changes = { rows: new Map(), cleared: 0 }));
    }
    return changes;
  }

  private changed(collection: string, name: string, key: Key, time: number): void {
    if (!this.disk) return;
    this.changesOf(name).rows.set(key, time);
    this.saveLater(onlyHere.includes(collection));
  }

  private saveLater(isUrgent = false): void {
    if (!this.disk) return;

    const interval = this.isFailing ? RETRY_INTERVAL : isUrgent ? 0 : SAVE_INTERVAL;
    const now = performance.now();
    const due = Math.max(now + (isUrgent ? 0 : SAVE_DELAY), this.lastSave + interval);
    if (due >= this.due) return;

    clearTimeout(this.timer);
    this.due = due;
    this.timer = setTimeout(() => void this.save(), due - now);
  }

  private async write(disk: Disk): Promise<void> {
    const changes = (this.leaving = this.changes);
    this.changes = new Map();
    const names = [...changes.keys()];
    try {
      // Unsent data is written first, because the app may be closed before a slow device has written the rest.
      for (const some of [names.filter(isOnlyHere), names.filter((name) => !isOnlyHere(name))]) {
        const text = (name: string, others?: unknown) => {
          if (others) {
            this.takeOver(name, others);
          }
          return toText(this.chunk(name));
        };
        const isThere = !some.length || (await disk.save(some, text, { stay: some.every(isOnlyHere) }));
        if (!isThere) {
          this.disk = undefined;
        }
        for (const name of some) {
          changes.delete(name);
        }
      }
      this.isFailing = false;
    } catch (error) {
      for (const [name, { rows, cleared }] of changes) {
        const newer = this.changesOf(name);
        newer.rows = new Map([...rows, ...newer.rows]);
        newer.cleared = Math.max(newer.cleared, cleared);
      }
      if (!this.isFailing) {
        this.tell(error);
      }
      this.isFailing = true;
      this.saveLater();
    } finally {
      this.leaving = new Map();
    }
  }

  private tell(error: unknown): void {
    console.warn('Could not keep', this.name, error);
    this.report((error as Error | null)?.name === 'QuotaExceededError' ? 'full' : 'unavailable');
  }

  /** Merges a chunk that another tab has written. The latest version of each row stays. */
  private takeOver(name: string, text: unknown): void {
    // The sync times of another tab say nothing about the rows in this one.
    if (collectionOf(name) === StoreCollection.SYNC_LOGS) return;

    const mine = this.chunk(name);
    const theirs: Chunk = parseChunk(text) ?? new Map();
    // Changes that were made since a save began count, too.
    const all = [this.leaving.get(name), this.changes.get(name)].filter((changes) => !!changes);
    const changedAt = (key: Key) =>
      Math.max(0, ...all.flatMap(({ rows, cleared }) => [rows.get(key) ?? 0, cleared]));
    for (const [key, row] of theirs) {
      if (row.updated > changedAt(key)) {
        mine.set(key, row);
      }
    }
    for (const key of mine.keys()) {
      if (!theirs.has(key) && !all.some(({ rows }) => rows.has(key))) {
        mine.delete(key);
      }
    }
    this.countIds(collectionOf(name), mine);
  }
}

/**
 * Writes the ids and times of all rows in the first line, and then one row per line. JSON has no line breaks of its
 * own.
 */
function toText(chunk: Chunk): string {
  const marks: StoredMarks[] = [];
  // Appending to a string is ten times faster than joining an array.
  let lines = '';
  for (const { key, rowId, created, updated, text } of chunk.values()) {
    marks.push([key, rowId, created, updated]);
    lines += `\n${text}`;
  }
  return JSON.stringify(marks) + lines;
}

function parseChunk(chunk: unknown): Chunk | undefined {
  try {
    const [marks = '', ...texts] = (chunk as string).split('\n');
    const rows = (JSON.parse(marks) as StoredMarks[]).map(
      ([key, rowId, created, updated], at): [Key, StoredText] => {
        const text = texts[at];
        if (!text?.endsWith('}')) throw new Error('Rows are missing');
        return [key, { key, rowId, created, updated, text }];
      },
    );
    return new Map(rows);
  } catch {
    return undefined;
  }
}

function nameOf(collection: string, key: Key): string {
  const number =
    typeof key === 'number'
      ? Math.trunc(Math.abs(key))
      : [...String(key)].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  return namesOf(collection)[number % CHUNKS] as string;
}

/** A cache of the names, because thousands of rows are written at a time. */
const chunkNames = new Map<string, string[]>();

function namesOf(collection: string): string[] {
  let names = chunkNames.get(collection);
  if (!names) {
    names = Array.from({ length: CHUNKS }, (_, at) => `${collection}:${at}`);
    chunkNames.set(collection, names);
  }
  return names;
}

function collectionOf(name: string): string {
  return name.slice(0, name.indexOf(':'));
}
