import { StoredDatabase } from './disk';
import { type Key, StoreCollection } from './schema';

/** Why the device can't store data, or has lost some. */
export type StorageProblem = 'full' | 'unavailable' | 'unreadable';

/**
 * The first change is saved after a short delay, together with those that follow at once. Later changes wait for the
 * interval.
 */
const SAVE_DELAY_MS = 50;
const SAVE_INTERVAL_MS = 2000;
const RETRY_INTERVAL_MS = 30_000;
/** Collections with data that the server doesn't have yet. They are saved without a delay. */
const unsentCollections: string[] = [
  StoreCollection.PERSISTED_WEB_SOCKETS,
  StoreCollection.POST_UPLOADS,
  StoreCollection.CLUB_MEDIA_UPLOADS,
  StoreCollection.UNSENT_MESSAGES,
  StoreCollection.DRAFTS,
  StoreCollection.UNSAVED_PAGES,
  StoreCollection.HELD_PAGES,
];
const isUnsentChunk = (chunk: string) => unsentCollections.includes(collectionOfChunk(chunk));
/**
 * Whether data stays on the device when the app loads everything again: unsent data, and the person's record, which
 * says whose data it is.
 */
export const staysDuringRefresh = (chunk: string) =>
  isUnsentChunk(chunk) || collectionOfChunk(chunk) === StoreCollection.USER;
/** Each collection is stored in this many texts, and only those with changes are written. */
const CHUNKS_PER_COLLECTION = 32;

export interface StoredRow {
  key: Key;
  rowId: number;
  created: number;
  updated: number;
  /** The row as JSON. */
  text: string;
}
type Chunk = Map<Key, StoredRow>;
type RowMetadata = [Key, rowId: number, created: number, updated: number];

/** The changes of a chunk since it was last saved. */
interface ChunkChanges {
  /** When each row was written or removed. */
  changedAt: Map<Key, number>;
  /** When the whole chunk was emptied, or 0. */
  clearedAt: number;
}

/**
 * The rows of one database, in the order in which they were added. They are in memory, and also on the device if
 * `load()` was called.
 */
export class Database {
  /** The chunks by their name, which consists of the collection and a number. */
  private readonly chunks = new Map<string, Chunk>();
  private readonly lastRowIds = new Map<string, number>();
  private unsavedChanges = new Map<string, ChunkChanges>();
  /** The changes that are being saved at the moment. */
  private changesBeingSaved = new Map<string, ChunkChanges>();
  private storedDatabase?: StoredDatabase;
  private saveTimer?: ReturnType<typeof setTimeout>;
  /** When the next save is due. */
  private nextSaveAt = Infinity;
  private lastSaveAt = -Infinity;
  private currentSave?: Promise<void>;
  private hasSaveFailed = false;

  constructor(
    readonly name: string,
    private readonly reportProblem: (trouble: StorageProblem) => void,
  ) {}

  /** Loads the rows from the device. From now on, all changes are saved there. */
  async load(): Promise<void> {
    const disk = new StoredDatabase(this.name);
    let chunks: Map<string, unknown>;
    try {
      chunks = await disk.load();
    } catch (error) {
      this.reportError(error);
      return;
    }
    this.storedDatabase = disk;
    let isWhole = true;
    for (const [name, text] of chunks) {
      const chunk = parseChunk(text);
      if (chunk) {
        this.chunks.set(name, chunk);
        this.updateLastRowId(collectionOfChunk(name), chunk);
      } else {
        console.warn('Could not read', name, 'of', this.name);
        isWhole = false;
        this.getOrCreateChanges(name);
      }
    }
    if (isWhole) return;

    // Without the times of its last syncs, the app loads everything from the server again.
    this.clear(StoreCollection.SYNC_LOGS);
    this.reportProblem('unreadable');
  }

  get isOnDevice(): boolean {
    return !!this.storedDatabase;
  }

  get(collection: string, key: Key): StoredRow | undefined {
    return this.getOrCreateChunk(chunkNameOf(collection, key)).get(key);
  }

  getAll(collection: string): StoredRow[] {
    const rows: StoredRow[] = [];
    for (const name of chunkNamesOf(collection)) {
      for (const row of this.getOrCreateChunk(name).values()) {
        rows.push(row);
      }
    }
    return rows.sort((one, other) => one.rowId - other.rowId);
  }

  /** Like `all()`, but with the rows that other tabs have stored, even if these are closed by now. */
  async getAllOfAllTabs(collection: string): Promise<StoredRow[]> {
    const news = await this.storedDatabase
      ?.loadChangesOfOtherTabs(chunkNamesOf(collection))
      .catch(() => undefined);
    for (const [name, text] of news ?? []) {
      this.mergeChunkOfOtherTab(name, text);
    }
    return this.getAll(collection);
  }

  /** Writes a row. It takes the place of `twin`, or is added at the end. */
  put(collection: string, key: Key, text: string, twin?: StoredRow): void {
    const updated = Date.now();
    const name = chunkNameOf(collection, key);
    const chunk = this.getOrCreateChunk(name);
    let rowId = twin?.rowId;
    if (rowId === undefined) {
      const last = this.lastRowIds.get(collection) ?? 0;
      rowId = chunk.get(key)?.rowId === last ? last : last + 1;
      this.lastRowIds.set(collection, rowId);
    }
    chunk.set(key, { key, rowId, created: twin?.created ?? updated, updated, text });
    this.recordChange(collection, name, key, updated);
  }

  remove(collection: string, key: Key): boolean {
    const name = chunkNameOf(collection, key);
    const isRemoved = this.getOrCreateChunk(name).delete(key);
    if (isRemoved) {
      this.recordChange(collection, name, key, Date.now());
    }
    return isRemoved;
  }

  clear(collection: string): void {
    this.lastRowIds.delete(collection);
    for (const name of chunkNamesOf(collection)) {
      this.getOrCreateChunk(name).clear();
      if (this.storedDatabase) {
        this.getOrCreateChanges(name).clearedAt = Date.now();
      }
    }
    this.scheduleSave();
  }

  clearAll(): void {
    for (const collection of new Set([...this.chunks.keys()].map(collectionOfChunk))) {
      this.clear(collection);
    }
  }

  /** Saves all changes now. */
  async save(): Promise<void> {
    clearTimeout(this.saveTimer);
    this.nextSaveAt = Infinity;
    await this.currentSave;
    this.lastSaveAt = performance.now();
    if (this.storedDatabase && this.unsavedChanges.size) {
      this.currentSave = this.writeChanges(this.storedDatabase);
    }
    await this.currentSave;
  }

  /** Stops saving. Once this has resolved, nothing is written to the device any more. */
  async stopSaving(): Promise<void> {
    clearTimeout(this.saveTimer);
    this.storedDatabase = undefined;
    await this.currentSave;
  }

  private getOrCreateChunk(name: string): Chunk {
    let chunk = this.chunks.get(name);
    if (!chunk) {
      this.chunks.set(name, (chunk = new Map()));
    }
    return chunk;
  }

  private updateLastRowId(collection: string, chunk: Chunk): void {
    let last = this.lastRowIds.get(collection) ?? 0;
    for (const { rowId } of chunk.values()) {
      last = Math.max(last, rowId);
    }
    this.lastRowIds.set(collection, last);
  }

  private getOrCreateChanges(name: string): ChunkChanges {
    let changes = this.unsavedChanges.get(name);
    if (!changes) {
      this.unsavedChanges.set(name, (changes = { changedAt: new Map(), clearedAt: 0 }));
    }
    return changes;
  }

  private recordChange(collection: string, name: string, key: Key, time: number): void {
    if (!this.storedDatabase) return;
    this.getOrCreateChanges(name).changedAt.set(key, time);
    this.scheduleSave(unsentCollections.includes(collection));
  }

  private scheduleSave(isUrgent = false): void {
    if (!this.storedDatabase) return;

    const interval = this.hasSaveFailed ? RETRY_INTERVAL_MS : isUrgent ? 0 : SAVE_INTERVAL_MS;
    const now = performance.now();
    const due = Math.max(now + (isUrgent ? 0 : SAVE_DELAY_MS), this.lastSaveAt + interval);
    if (due >= this.nextSaveAt) return;

    clearTimeout(this.saveTimer);
    this.nextSaveAt = due;
    this.saveTimer = setTimeout(() => void this.save(), due - now);
  }

  private async writeChanges(disk: StoredDatabase): Promise<void> {
    const changes = (this.changesBeingSaved = this.unsavedChanges);
    this.unsavedChanges = new Map();
    const names = [...changes.keys()];
    try {
      // Unsent data is written first, because the app may be closed before a slow device has written the rest.
      for (const some of [names.filter(isUnsentChunk), names.filter((name) => !isUnsentChunk(name))]) {
        const text = (name: string, others?: unknown) => {
          if (others) {
            this.mergeChunkOfOtherTab(name, others);
          }
          return stringifyChunk(this.getOrCreateChunk(name));
        };
        const isThere = !some.length || (await disk.save(some, text, { stay: some.every(isUnsentChunk) }));
        if (!isThere) {
          this.storedDatabase = undefined;
        }
        for (const name of some) {
          changes.delete(name);
        }
      }
      this.hasSaveFailed = false;
    } catch (error) {
      for (const [name, { changedAt, clearedAt }] of changes) {
        const newer = this.getOrCreateChanges(name);
        newer.changedAt = new Map([...changedAt, ...newer.changedAt]);
        newer.clearedAt = Math.max(newer.clearedAt, clearedAt);
      }
      if (!this.hasSaveFailed) {
        this.reportError(error);
      }
      this.hasSaveFailed = true;
      this.scheduleSave();
    } finally {
      this.changesBeingSaved = new Map();
    }
  }

  private reportError(error: unknown): void {
    console.warn('Could not keep', this.name, error);
    this.reportProblem((error as Error | null)?.name === 'QuotaExceededError' ? 'full' : 'unavailable');
  }

  /** Merges a chunk that another tab has written. The latest version of each row stays. */
  private mergeChunkOfOtherTab(name: string, text: unknown): void {
    // The sync times of another tab say nothing about the rows in this one.
    if (collectionOfChunk(name) === StoreCollection.SYNC_LOGS) return;

    const mine = this.getOrCreateChunk(name);
    const theirs: Chunk = parseChunk(text) ?? new Map();
    // Changes that were made since a save began count, too.
    const all = [this.changesBeingSaved.get(name), this.unsavedChanges.get(name)].filter(
      (changes) => !!changes,
    );
    const changedAt = (key: Key) =>
      Math.max(0, ...all.flatMap(({ changedAt, clearedAt }) => [changedAt.get(key) ?? 0, clearedAt]));
    for (const [key, row] of theirs) {
      if (row.updated > changedAt(key)) {
        mine.set(key, row);
      }
    }
    for (const key of mine.keys()) {
      if (!theirs.has(key) && !all.some(({ changedAt }) => changedAt.has(key))) {
        mine.delete(key);
      }
    }
    this.updateLastRowId(collectionOfChunk(name), mine);
  }
}

/**
 * Writes the ids and times of all rows in the first line, and then one row per line. JSON has no line breaks of its
 * own.
 */
function stringifyChunk(chunk: Chunk): string {
  const marks: RowMetadata[] = [];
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
    const rows = (JSON.parse(marks) as RowMetadata[]).map(
      ([key, rowId, created, updated], at): [Key, StoredRow] => {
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

function chunkNameOf(collection: string, key: Key): string {
  const number =
    typeof key === 'number'
      ? Math.trunc(Math.abs(key))
      : [...String(key)].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  return chunkNamesOf(collection)[number % CHUNKS_PER_COLLECTION] as string;
}

/** A cache of the names, because thousands of rows are written at a time. */
const chunkNames = new Map<string, string[]>();

function chunkNamesOf(collection: string): string[] {
  let names = chunkNames.get(collection);
  if (!names) {
    names = Array.from({ length: CHUNKS_PER_COLLECTION }, (_, at) => `${collection}:${at}`);
    chunkNames.set(collection, names);
  }
  return names;
}

function collectionOfChunk(name: string): string {
  return name.slice(0, name.indexOf(':'));
}
