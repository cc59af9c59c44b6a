import { StoredDatabase } from './disk';
import { type Key, StoreCollection } from './schema';

/** Why the device can't store data, or has lost some. */
export type StorageProblem = 'full' | 'unavailable' | 'unreadable';

/** After a change, the database waits for this time, so that it also saves the changes that follow at once. */
const SAVE_DELAY_MS = 50;
/** The shortest time between two saves. */
const SAVE_INTERVAL_MS = 2000;
/** The shortest time between two saves after one has failed. */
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
 * Whether a chunk stays on the device when the app loads all data again. This is so for unsent data, and for the
 * person's record, which shows whose data it is.
 */
export const staysDuringRefresh = (chunk: string) =>
  isUnsentChunk(chunk) || collectionOfChunk(chunk) === StoreCollection.USER;
/** Each collection is divided into this many chunks, so that a change doesn't rewrite all rows. */
const CHUNKS_PER_COLLECTION = 32;

export interface StoredRow {
  key: Key;
  /** Rows are returned in the order of this number. */
  rowId: number;
  created: number;
  updated: number;
  /** The row as JSON. */
  text: string;
}
type Chunk = Map<Key, StoredRow>;
/** The fields of a `StoredRow`, without its text. */
type RowMetadata = [Key, rowId: number, created: number, updated: number];

/** The changes of a chunk since it was last saved. */
interface ChunkChanges {
  /** The time at which each row was written or removed, by its key. */
  changedAt: Map<Key, number>;
  /** The time at which the whole chunk was emptied, or 0. */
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
  /** While a save is running, these are the changes that it writes. */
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
    const storedDatabase = new StoredDatabase(this.name);
    let chunks: Map<string, unknown>;
    try {
      chunks = await storedDatabase.load();
    } catch (error) {
      this.reportError(error);
      return;
    }

    this.storedDatabase = storedDatabase;
    let isEverythingReadable = true;
    for (const [name, text] of chunks) {
      const isReadable = this.addStoredChunk(name, text);
      if (!isReadable) {
        isEverythingReadable = false;
      }
    }
    if (!isEverythingReadable) {
      // Without the times of the last syncs, the app loads everything from the server again.
      this.clear(StoreCollection.SYNC_LOGS);
      this.reportProblem('unreadable');
    }
  }

  /** Returns false if the chunk can't be read. It is then overwritten by the next save. */
  private addStoredChunk(name: string, text: unknown): boolean {
    const chunk = parseChunk(text);
    if (chunk) {
      this.chunks.set(name, chunk);
      this.updateLastRowId(collectionOfChunk(name), chunk);
    } else {
      console.warn('Could not read', name, 'of', this.name);
      this.markAsChanged(name);
    }
    return !!chunk;
  }

  /** The next save writes this chunk, although none of its rows has changed. */
  private markAsChanged(chunkName: string): void {
    this.getOrCreateChanges(chunkName);
  }

  get isOnDevice(): boolean {
    return !!this.storedDatabase;
  }

  get(collection: string, key: Key): StoredRow | undefined {
    const chunk = this.getOrCreateChunk(chunkNameOf(collection, key));
    return chunk.get(key);
  }

  getAll(collection: string): StoredRow[] {
    const rows: StoredRow[] = [];
    for (const name of chunkNamesOf(collection)) {
      for (const row of this.getOrCreateChunk(name).values()) {
        rows.push(row);
      }
    }
    return rows.sort((row, otherRow) => row.rowId - otherRow.rowId);
  }

  /** Like `getAll()`, but with the rows that other tabs have stored, even if these tabs are closed by now. */
  async getAllFromAllTabs(collection: string): Promise<StoredRow[]> {
    const changedChunks = await this.storedDatabase
      ?.loadChangesOfOtherTabs(chunkNamesOf(collection))
      .catch(() => undefined);
    for (const [name, text] of changedChunks ?? []) {
      this.mergeChunkOfOtherTab(name, text);
    }
    return this.getAll(collection);
  }

  /** Writes a row. It takes the position of `replacedRow`, or is added at the end. */
  put(collection: string, key: Key, text: string, replacedRow?: StoredRow): void {
    const now = Date.now();
    const chunkName = chunkNameOf(collection, key);
    const chunk = this.getOrCreateChunk(chunkName);
    const rowId = replacedRow?.rowId ?? this.nextRowId(collection, chunk.get(key));
    const created = replacedRow?.created ?? now;
    chunk.set(key, { key, rowId, created, updated: now, text });
    this.recordChange(collection, chunkName, key, now);
  }

  /** Returns the `rowId` for a row at the end. If the row is already the last one, it keeps its number. */
  private nextRowId(collection: string, storedRow?: StoredRow): number {
    const lastRowId = this.lastRowIds.get(collection) ?? 0;
    const isAlreadyLast = storedRow?.rowId === lastRowId;
    const rowId = isAlreadyLast ? lastRowId : lastRowId + 1;
    this.lastRowIds.set(collection, rowId);
    return rowId;
  }

  /** Removes a row. Returns false if there is none with this key. */
  remove(collection: string, key: Key): boolean {
    const chunkName = chunkNameOf(collection, key);
    const isRemoved = this.getOrCreateChunk(chunkName).delete(key);
    if (isRemoved) {
      this.recordChange(collection, chunkName, key, Date.now());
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
    const collections = new Set([...this.chunks.keys()].map(collectionOfChunk));
    for (const collection of collections) {
      this.clear(collection);
    }
  }

  /** Saves all changes now. */
  async save(): Promise<void> {
    clearTimeout(this.saveTimer);
    this.nextSaveAt = Infinity;
    const previousSave = this.currentSave;
    await previousSave;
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
    const chunk = this.chunks.get(name);
    if (chunk) return chunk;

    const newChunk: Chunk = new Map();
    this.chunks.set(name, newChunk);
    return newChunk;
  }

  private updateLastRowId(collection: string, chunk: Chunk): void {
    let lastRowId = this.lastRowIds.get(collection) ?? 0;
    for (const { rowId } of chunk.values()) {
      lastRowId = Math.max(lastRowId, rowId);
    }
    this.lastRowIds.set(collection, lastRowId);
  }

  private getOrCreateChanges(chunkName: string): ChunkChanges {
    const changes = this.unsavedChanges.get(chunkName);
    if (changes) return changes;

    const newChanges: ChunkChanges = { changedAt: new Map(), clearedAt: 0 };
    this.unsavedChanges.set(chunkName, newChanges);
    return newChanges;
  }

  private recordChange(collection: string, chunkName: string, key: Key, time: number): void {
    if (!this.storedDatabase) return;

    this.getOrCreateChanges(chunkName).changedAt.set(key, time);
    const isUrgent = unsentCollections.includes(collection);
    this.scheduleSave(isUrgent);
  }

  private scheduleSave(isUrgent = false): void {
    if (!this.storedDatabase) return;

    const now = performance.now();
    const delay = isUrgent ? 0 : SAVE_DELAY_MS;
    const saveAt = Math.max(now + delay, this.lastSaveAt + this.saveInterval(isUrgent));
    const isSavedEarlier = this.nextSaveAt <= saveAt;
    if (isSavedEarlier) return;

    clearTimeout(this.saveTimer);
    this.nextSaveAt = saveAt;
    this.saveTimer = setTimeout(() => void this.save(), saveAt - now);
  }

  /** How long to wait between two saves. Urgent changes are saved at once, unless the last save has failed. */
  private saveInterval(isUrgent: boolean): number {
    if (this.hasSaveFailed) return RETRY_INTERVAL_MS;
    return isUrgent ? 0 : SAVE_INTERVAL_MS;
  }

  private async writeChanges(storedDatabase: StoredDatabase): Promise<void> {
    const changes = this.unsavedChanges;
    this.changesBeingSaved = changes;
    this.unsavedChanges = new Map();
    const chunkNames = [...changes.keys()];
    try {
      // Unsent data is written first, because the app may be closed before a slow device has written the rest.
      const unsentChunks = chunkNames.filter(isUnsentChunk);
      const otherChunks = chunkNames.filter((name) => !isUnsentChunk(name));
      if (unsentChunks.length) {
        await this.writeChunks(storedDatabase, unsentChunks, changes);
      }
      if (otherChunks.length) {
        await this.writeChunks(storedDatabase, otherChunks, changes);
      }
      this.hasSaveFailed = false;
    } catch (error) {
      this.restoreUnsavedChanges(changes);
      if (!this.hasSaveFailed) {
        this.reportError(error);
      }
      this.hasSaveFailed = true;
      this.scheduleSave();
    } finally {
      this.changesBeingSaved = new Map();
    }
  }

  /** Writes these chunks to the device, and removes them from `changes`. */
  private async writeChunks(
    storedDatabase: StoredDatabase,
    chunkNames: string[],
    changes: Map<string, ChunkChanges>,
  ): Promise<void> {
    const mergeAndStringify = (name: string, textOfOtherTab?: unknown) => {
      if (textOfOtherTab) {
        this.mergeChunkOfOtherTab(name, textOfOtherTab);
      }
      return stringifyChunk(this.getOrCreateChunk(name));
    };
    const isUnsentData = chunkNames.every(isUnsentChunk);
    const doesDatabaseExist = await storedDatabase.save(chunkNames, mergeAndStringify, { isUnsentData });
    if (!doesDatabaseExist) {
      this.storedDatabase = undefined;
    }
    for (const name of chunkNames) {
      changes.delete(name);
    }
  }

  /** After a failed save, its changes count as unsaved again. */
  private restoreUnsavedChanges(failedChanges: Map<string, ChunkChanges>): void {
    for (const [chunkName, { changedAt, clearedAt }] of failedChanges) {
      const newerChanges = this.getOrCreateChanges(chunkName);
      newerChanges.changedAt = new Map([...changedAt, ...newerChanges.changedAt]);
      newerChanges.clearedAt = Math.max(newerChanges.clearedAt, clearedAt);
    }
  }

  private reportError(error: unknown): void {
    console.warn('Could not keep', this.name, error);
    const isDeviceFull = (error as Error | null)?.name === 'QuotaExceededError';
    this.reportProblem(isDeviceFull ? 'full' : 'unavailable');
  }

  /** Merges a chunk that another tab has written. The latest version of each row stays. */
  private mergeChunkOfOtherTab(name: string, text: unknown): void {
    const collection = collectionOfChunk(name);
    // The sync times of another tab say nothing about the rows in this one.
    if (collection === StoreCollection.SYNC_LOGS) return;

    const ownChunk = this.getOrCreateChunk(name);
    const otherChunk: Chunk = parseChunk(text) ?? new Map();
    const ownChanges = this.changesOfChunk(name);
    for (const [key, row] of otherChunk) {
      if (row.updated > lastChangeTimeOfRow(key, ownChanges)) {
        ownChunk.set(key, row);
      }
    }
    // If a row is missing in the other tab, it was removed there, unless this tab has just added it.
    for (const key of ownChunk.keys()) {
      const isChangedHere = ownChanges.some(({ changedAt }) => changedAt.has(key));
      const isRemovedThere = !otherChunk.has(key) && !isChangedHere;
      if (isRemovedThere) {
        ownChunk.delete(key);
      }
    }
    this.updateLastRowId(collection, ownChunk);
  }

  /** The changes of a chunk that aren't on the device yet, including those that are being saved. */
  private changesOfChunk(name: string): ChunkChanges[] {
    return [this.changesBeingSaved.get(name), this.unsavedChanges.get(name)].filter((changes) => !!changes);
  }
}

/** Returns the time of the last of these changes that affects a row, or 0. */
function lastChangeTimeOfRow(key: Key, changes: ChunkChanges[]): number {
  const times = changes.flatMap(({ changedAt, clearedAt }) => [changedAt.get(key) ?? 0, clearedAt]);
  return Math.max(0, ...times);
}

/** Writes the metadata of all rows in the first line, and then one row per line. JSON text contains no line breaks. */
function stringifyChunk(chunk: Chunk): string {
  const metadata: RowMetadata[] = [];
  // Appending to a string is ten times faster than joining an array.
  let lines = '';
  for (const { key, rowId, created, updated, text } of chunk.values()) {
    metadata.push([key, rowId, created, updated]);
    lines += `\n${text}`;
  }
  return JSON.stringify(metadata) + lines;
}

/** Reads a text from `stringifyChunk()`. Returns undefined if it is damaged. */
function parseChunk(text: unknown): Chunk | undefined {
  try {
    const [firstLine = '', ...rowTexts] = (text as string).split('\n');
    const metadata = JSON.parse(firstLine) as RowMetadata[];
    const chunk: Chunk = new Map();
    metadata.forEach(([key, rowId, created, updated], index) => {
      const rowText = rowTexts[index];
      const isComplete = !!rowText && rowText.endsWith('}');
      if (!isComplete) throw new Error('Rows are missing');
      chunk.set(key, { key, rowId, created, updated, text: rowText });
    });
    return chunk;
  } catch {
    return undefined;
  }
}

/** Returns the name of the chunk to which a row belongs. */
function chunkNameOf(collection: string, key: Key): string {
  const hash = typeof key === 'number' ? Math.trunc(Math.abs(key)) : sumOfCharCodes(String(key));
  const chunkIndex = hash % CHUNKS_PER_COLLECTION;
  return chunkNamesOf(collection)[chunkIndex] as string;
}

function sumOfCharCodes(text: string): number {
  return [...text].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
}

/** A cache of the names, because thousands of rows are written at a time. */
const chunkNames = new Map<string, string[]>();

function chunkNamesOf(collection: string): string[] {
  const cachedNames = chunkNames.get(collection);
  if (cachedNames) return cachedNames;

  const names = Array.from({ length: CHUNKS_PER_COLLECTION }, (_, index) => `${collection}:${index}`);
  chunkNames.set(collection, names);
  return names;
}

function collectionOfChunk(chunkName: string): string {
  return chunkName.slice(0, chunkName.indexOf(':'));
}
