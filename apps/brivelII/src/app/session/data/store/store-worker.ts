import { CLUB_DB } from './club-database';
import { Database, staysDuringRefresh, type StorageProblem, type StoredRow } from './database';
import { deleteStoredDatabase, emptyStoredDatabase, listStoredDatabases } from './disk';
import { mergeRow, type PackedRows, removeLongInviteeList, stripNested } from './rows';
import { type Collection, collections, type Key, StoreCollection } from './schema';

const MASTER_DB = 'managerMasterDB';
/** A time in milliseconds has fewer digits than this. */
const MAX_DIGITS = 15;
/** The code of the current club after a logout that keeps the login details. It has no database. */
const LOGOUT_CLUB = 'logoutClub';

/**
 * A collection, and the club that was current at the time of the call. For collections that don't belong to a club, the
 * club doesn't matter.
 */
export interface CollectionOfClub {
  collectionName: Collection;
  club: string;
}

/** The data on the device: one database for the signed-in person, and one for each club. Here, rows are JSON texts. */
export class StoreWorker {
  private rememberUser = false;
  private masterDatabase?: Promise<Database>;
  private readonly clubDatabases = new Map<string, Promise<Database>>();
  /** Databases that were read before the app opened them, by their name. */
  private readonly earlyDatabases = new Map<string, Promise<Database>>();

  constructor(private readonly reportProblem: (trouble: StorageProblem) => void) {}

  /** Reads the databases that the app is about to open, while its code is still being downloaded. */
  async readAhead({ club }: { club: string }): Promise<void> {
    if (this.masterDatabase) return;
    for (const name of [MASTER_DB, CLUB_DB + club]) {
      this.earlyDatabases.set(name, this.readDatabase(name));
    }
  }

  async initMasterDB({ rememberUser }: { rememberUser: boolean }): Promise<string> {
    await this.closeDatabases();
    this.rememberUser = rememberUser;
    this.masterDatabase = this.openDatabase(MASTER_DB);
    const { isOnDevice } = await this.masterDatabase;
    return isOnDevice ? 'Master Database loaded with true' : 'Master Database SHORTCUT with false';
  }

  /** Opens the database of a club, unless it is open already. With `reload`, it is read from the device again. */
  async loadClubDataBase({ club, reload }: { club: string; reload: boolean }): Promise<string> {
    const openedDatabase = await this.clubDatabases.get(club);
    const mustReload = !!openedDatabase?.isOnDevice && reload;
    if (mustReload) {
      await openedDatabase.save();
      await openedDatabase.stopSaving();
    }
    const mustOpen = !openedDatabase || mustReload;
    if (mustOpen && club !== LOGOUT_CLUB) {
      const newDatabase = this.openDatabase(CLUB_DB + club);
      // Databases that were read early are only used for the first club. When the person opens another one, this data
      // may be out of date.
      this.earlyDatabases.clear();
      this.clubDatabases.set(club, newDatabase);
      await newDatabase;
    }
    return `Club ${club} database loaded${this.rememberUser ? '' : ' auto save false'}`;
  }

  async getCollectionData(parameters: CollectionOfClub & { stripNested: boolean }): Promise<StoredRow[]> {
    const rows = await this.getAllRows(parameters);
    if (!parameters.stripNested) return rows;

    return rows.map((row) => ({ ...row, text: JSON.stringify(stripNested(JSON.parse(row.text))) }));
  }

  /** Like `getCollectionData()`, but with the rows that other tabs have stored in the meantime. */
  async getRowsOfAllTabs(collection: CollectionOfClub): Promise<StoredRow[]> {
    const db = await this.findDatabase(collection);
    const rows = await db?.getAllFromAllTabs(collection.collectionName);
    return rows ?? [];
  }

  /**
   * Returns the rows whose time in `field` lies between `from` and `until`. The time is searched in the JSON text,
   * which is much faster than parsing the rows. Only the first field with this name is found, but it hardly ever
   * belongs to a nested record.
   */
  async getRowsBetween(
    parameters: CollectionOfClub & { field: string; from: number; until: number },
  ): Promise<StoredRow[]> {
    const { field, from, until } = parameters;
    const rows = await this.getAllRows(parameters);
    return rows.filter(({ text }) => {
      const time = findNumberInJson(text, field);
      return time >= from && time < until;
    });
  }

  /** Returns the row with this key, in a list. The list is empty if there is none. */
  async getCollectionRowPk(parameters: CollectionOfClub & { key: Key }): Promise<StoredRow[]> {
    const db = await this.findDatabase(parameters);
    const row = db?.get(parameters.collectionName, parameters.key);
    return row ? [row] : [];
  }

  /**
   * Writes rows. A single row keeps its position if it has the `rowId` of the stored one. Otherwise it moves to the
   * end.
   */
  async updateStore(
    parameters: CollectionOfClub & { rows: PackedRows; isList: boolean; rowId?: number; doClean: boolean },
  ): Promise<void> {
    const { collectionName, rows, isList, rowId, doClean } = parameters;
    const db = await this.findDatabase(parameters);
    if (!db) return;

    if (doClean) {
      db.clear(collectionName);
    }
    // The record of the signed-in person is useless without their credential, because the app couldn't sign them in.
    const isSignedInPerson = collectionName === StoreCollection.USER;
    const canSignIn = () => !isList && hasCredential(rows);
    if (isSignedInPerson && !canSignIn()) return;

    if (isList) {
      putRows(db, collectionName, rows);
      return;
    }
    for (const [key, text] of rowEntries(rows)) {
      const storedRow = db.get(collectionName, key);
      const keepsPosition = storedRow?.rowId === rowId;
      db.put(collectionName, key, text, keepsPosition ? storedRow : undefined);
    }
  }

  /** Sets one field of an existing row, and leaves all others unchanged. */
  async setField(parameters: CollectionOfClub & { key: Key; field: string; value: unknown }): Promise<void> {
    const { collectionName, key, field, value } = parameters;
    const db = await this.findDatabase(parameters);
    const storedRow = db?.get(collectionName, key);
    if (db && storedRow) {
      const changedRow = { ...JSON.parse(storedRow.text), [field]: value };
      db.put(collectionName, key, JSON.stringify(changedRow), storedRow);
    }
  }

  /** Writes rows, and returns the previous versions of those that existed already. */
  async upsertStore(parameters: CollectionOfClub & { rows: PackedRows }): Promise<StoredRow[]> {
    const { collectionName, rows } = parameters;
    const db = await this.findDatabase(parameters);
    const replacedRows: StoredRow[] = [];
    for (const [key, text] of rowEntries(rows)) {
      const storedRow = db?.get(collectionName, key);
      if (storedRow) {
        replacedRows.push(storedRow);
      }
      db?.put(collectionName, key, text, storedRow);
    }
    return replacedRows;
  }

  /** Writes a list of rows, or merges a single one into the stored row. Returns all rows of the collection. */
  async upsert(parameters: CollectionOfClub & { rows: PackedRows; isList: boolean }): Promise<StoredRow[]> {
    if (!parameters.isList) return this.mergeCollection(parameters);

    const db = await this.findDatabase(parameters);
    if (db) {
      putRows(db, parameters.collectionName, parameters.rows);
    }
    return this.getAllRows(parameters);
  }

  /** Overwrites the fields of the stored rows with those of the new ones. */
  async mergeCollection(parameters: CollectionOfClub & { rows: PackedRows }): Promise<StoredRow[]> {
    const { collectionName, rows } = parameters;
    const db = await this.findDatabase(parameters);
    for (const [key, text] of rowEntries(rows)) {
      const storedRow = db?.get(collectionName, key);
      const mergedText = storedRow ? mergeTexts(storedRow.text, text) : text;
      db?.put(collectionName, key, mergedText, storedRow);
    }
    return this.getAllRows(parameters);
  }

  /** Removes the rows with these keys, and returns the remaining ones. */
  async removeRows(parameters: CollectionOfClub & { rmIds: Key[] }): Promise<StoredRow[]> {
    const { collectionName, rmIds } = parameters;
    const keys = new Set(rmIds.filter(Boolean));
    const db = await this.findDatabase(parameters);
    const removedKeys = [...keys].filter((key) => db?.remove(collectionName, key));
    if (removedKeys.length < keys.size) {
      console.warn('Removed', removedKeys.length, 'of', keys.size, 'rows of', collectionName);
    }
    return this.getAllRows(parameters);
  }

  /** Like `removeRows()`, but returns nothing, because reading the remaining rows of a large collection takes long. */
  async dropRows(parameters: CollectionOfClub & { keys: Key[] }): Promise<void> {
    const db = await this.findDatabase(parameters);
    for (const key of parameters.keys) {
      db?.remove(parameters.collectionName, key);
    }
  }

  async rmColl(collection: CollectionOfClub): Promise<void> {
    const db = await this.findDatabase(collection);
    db?.clear(collection.collectionName);
  }

  async nukeCollections(): Promise<void> {
    for (const db of await this.getOpenDatabases()) {
      db.clearAll();
    }
  }

  async save(): Promise<void> {
    for (const db of await this.getOpenDatabases()) {
      await db.save();
    }
  }

  async closeDatabases(): Promise<void> {
    await this.save();
    await this.stopSaving();
  }

  /** Deletes all databases of the app. They may also contain data of another person. */
  async remove({ clubs }: { clubs: string[] }): Promise<void> {
    this.earlyDatabases.clear();
    await this.stopSaving();
    const names = await databaseNamesOf(clubs);
    await deleteStoredDatabases(names);
  }

  /** Deletes all data that the app can load from the server again. Unsent data stays, also that of other tabs. */
  async deleteSyncedData({ clubs }: { clubs: string[] }): Promise<void> {
    this.earlyDatabases.clear();
    await this.closeDatabases();
    const names = await databaseNamesOf(clubs);
    await Promise.all(names.map((name) => emptyStoredDatabase(name, staysDuringRefresh)));
  }

  /** Deletes the data of clubs that the person has left. Unsent data stays, in case they come back. */
  async deleteFormerClubs({ clubs }: { clubs: string[] }): Promise<void> {
    // Without a stored login, the databases on the device may belong to somebody else.
    if (!this.rememberUser) return;
    await Promise.all(clubs.map((club) => emptyStoredDatabase(CLUB_DB + club, staysDuringRefresh)));
  }

  async destroyDataBases({ clubs }: { clubs: string[] }): Promise<void> {
    this.earlyDatabases.clear();
    await this.stopSaving();
    await deleteStoredDatabases([MASTER_DB, ...clubs.map((club) => CLUB_DB + club)]);
  }

  /** When data was last synced for a club, or for the person if no club is given. */
  async getSyncTime({ name, club }: { name: string; club?: string }): Promise<number | undefined> {
    const db = await this.findDatabaseOfClub(club);
    const syncLog = db?.get(StoreCollection.SYNC_LOGS, name);
    return syncLog ? JSON.parse(syncLog.text).timeStamp : undefined;
  }

  async setSyncTime({ name, club, time }: { name: string; club?: string; time?: number }): Promise<void> {
    const db = await this.findDatabaseOfClub(club);
    if (time === undefined) {
      db?.remove(StoreCollection.SYNC_LOGS, name);
    } else {
      db?.put(StoreCollection.SYNC_LOGS, name, JSON.stringify({ name, timeStamp: time }));
    }
  }

  private async openDatabase(name: string): Promise<Database> {
    const earlyDatabase = this.earlyDatabases.get(name);
    this.earlyDatabases.delete(name);
    if (!this.rememberUser) return new Database(name, this.reportProblem);

    return earlyDatabase ?? this.readDatabase(name);
  }

  private async readDatabase(name: string): Promise<Database> {
    const db = new Database(name, this.reportProblem);
    await db.load();
    return db;
  }

  /** Closes the databases without saving. A later save would restore a database that was deleted. */
  private async stopSaving(): Promise<void> {
    const databases = await this.getOpenDatabases();
    this.masterDatabase = undefined;
    this.clubDatabases.clear();
    await Promise.all(databases.map((db) => db.stopSaving()));
  }

  private async getOpenDatabases(): Promise<Database[]> {
    const databases = await Promise.all([this.masterDatabase, ...this.clubDatabases.values()]);
    return databases.filter((db) => !!db);
  }

  /** Returns the open database with this collection: the person's own one, or that of the club. */
  private findDatabase({ collectionName, club }: CollectionOfClub): Promise<Database> | undefined {
    const isPersonal = collections[collectionName].masterDb;
    return this.findDatabaseOfClub(isPersonal ? undefined : club);
  }

  /** Returns the open database of a club, or the person's own one if no club is given. */
  private findDatabaseOfClub(club: string | undefined): Promise<Database> | undefined {
    return club === undefined ? this.masterDatabase : this.clubDatabases.get(club);
  }

  private async getAllRows(collection: CollectionOfClub): Promise<StoredRow[]> {
    const db = await this.findDatabase(collection);
    return db?.getAll(collection.collectionName) ?? [];
  }
}

/** Returns the JSON text of each row by its key. If several rows have the same key, only the first is included. */
function uniqueTextsByKey(collection: Collection, rows: PackedRows): Map<Key, string> {
  const textsByKey = new Map<Key, string>();
  for (const [key, text] of rowEntries(rows)) {
    if (!textsByKey.has(key)) {
      textsByKey.set(key, text);
    }
  }
  const duplicateCount = rows.keys.length - textsByKey.size;
  if (duplicateCount) {
    const keyField = collections[collection].key;
    console.warn(collection, 'Not unique by', keyField, duplicateCount, [...textsByKey.keys()]);
  }
  return textsByKey;
}

/** Writes a list of rows. If several have the same key, only the first is written. */
function putRows(db: Database, collection: Collection, rows: PackedRows): void {
  for (const [key, text] of uniqueTextsByKey(collection, rows)) {
    const storedRow = db.get(collection, key);
    const isKnownEvent = !!storedRow && collection === StoreCollection.EVENT_FIXTURES;
    const storedText = isKnownEvent ? JSON.stringify(removeLongInviteeList(JSON.parse(text))) : text;
    db.put(collection, key, storedText, storedRow);
  }
}

function mergeTexts(storedText: string, newText: string): string {
  return JSON.stringify(mergeRow(JSON.parse(storedText), JSON.parse(newText)));
}

/** Returns the number behind the first field with this name in a JSON text, or NaN if there is none. */
function findNumberInJson(json: string, field: string): number {
  const label = `"${field}":`;
  const index = json.indexOf(label);
  if (index === -1) return NaN;

  const start = index + label.length;
  return parseInt(json.slice(start, start + MAX_DIGITS));
}

/** Returns the key and the JSON text of each row. */
function rowEntries({ keys, lines }: PackedRows): [Key, string][] {
  const texts = lines.split('\n');
  return keys.map((key, index) => [key, texts[index] as string]);
}

function hasCredential(people: PackedRows): boolean {
  return rowEntries(people).every(([, text]) => JSON.parse(text).userHash);
}

/**
 * Returns the names of all stored databases. If the browser doesn't list them, these are the ones of the given clubs.
 */
async function databaseNamesOf(clubs: string[]): Promise<string[]> {
  const storedNames = await listStoredDatabases();
  const names = storedNames ?? [MASTER_DB, ...clubs.map((club) => CLUB_DB + club)];
  return names.filter((name) => name === MASTER_DB || name.startsWith(CLUB_DB));
}

async function deleteStoredDatabases(names: string[]): Promise<void> {
  await Promise.all(names.map(deleteStoredDatabase));
}
