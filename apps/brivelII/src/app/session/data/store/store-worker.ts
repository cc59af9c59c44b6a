import { CLUB_DB } from './club-database';
import { Database, staysDuringRefresh, type StorageProblem, type StoredRow } from './database';
import { deleteStoredDatabase, emptyStoredDatabase, listStoredDatabases } from './disk';
import { mergeRow, type PackedRows, stripNested, withoutLongInviteeList } from './rows';
import { type Collection, collections, type Key, StoreCollection } from './schema';

const MASTER_DB = 'managerMasterDB';
/** The code of the current club after a logout that keeps the login details. It has no database. */
const LOGOUT_CLUB = 'logoutClub';

/** A collection, and the club that was current at the time of the call. */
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

  async loadClubDataBase({ club, reload }: { club: string; reload: boolean }): Promise<string> {
    const opened = await this.clubDatabases.get(club);
    const isStale = opened?.isOnDevice && reload;
    if (isStale) {
      await opened.save();
      await opened.stopSaving();
    }
    if (club !== LOGOUT_CLUB && (!opened || isStale)) {
      const opening = this.openDatabase(CLUB_DB + club);
      // If another club's database was read early, its data would be out of date when the person goes there.
      this.earlyDatabases.clear();
      this.clubDatabases.set(club, opening);
      await opening;
    }
    return `Club ${club} database loaded${this.rememberUser ? '' : ' auto save false'}`;
  }

  async getCollectionData(needs: CollectionOfClub & { stripNested: boolean }): Promise<StoredRow[]> {
    const rows = await this.getAllRows(needs);
    if (!needs.stripNested) return rows;
    return rows.map((row) => ({ ...row, text: JSON.stringify(stripNested(JSON.parse(row.text))) }));
  }

  /** Like `getCollectionData()`, but with the rows that other tabs have stored in the meantime. */
  async getRowsOfAllTabs(place: CollectionOfClub): Promise<StoredRow[]> {
    return (await (await this.findDatabase(place))?.getAllOfAllTabs(place.collectionName)) ?? [];
  }

  /**
   * Returns the rows whose time in `field` lies between `from` and `until`. The time is searched in the JSON text,
   * which is much faster than parsing the rows. It only finds the first field with this name, which hardly ever belongs
   * to a nested record.
   */
  async getRowsBetween(
    needs: CollectionOfClub & { field: string; from: number; until: number },
  ): Promise<StoredRow[]> {
    const { field, from, until } = needs;
    const mark = `"${field}":`;
    return (await this.getAllRows(needs)).filter(({ text }) => {
      const at = text.indexOf(mark) + mark.length;
      const time = at < mark.length ? NaN : parseInt(text.slice(at, at + 15));
      return time >= from && time < until;
    });
  }

  async getCollectionRowPk(needs: CollectionOfClub & { key: Key }): Promise<StoredRow[]> {
    const row = (await this.findDatabase(needs))?.get(needs.collectionName, needs.key);
    return row ? [row] : [];
  }

  /**
   * Writes rows. A single row keeps its position if it has the `rowId` of the stored one. Otherwise it moves to the
   * end.
   */
  async updateStore(
    needs: CollectionOfClub & { rows: PackedRows; isList: boolean; rowId?: number; doClean: boolean },
  ): Promise<void> {
    const { collectionName, rows, isList, rowId, doClean } = needs;
    const db = await this.findDatabase(needs);
    if (!db) return;

    if (doClean) {
      db.clear(collectionName);
    }
    // Without the credential, a stored person couldn't be signed in again.
    if (collectionName === StoreCollection.USER && (isList || !hasCredential(rows))) return;
    if (isList) return putRows(db, collectionName, rows);
    for (const [key, text] of rowEntries(rows)) {
      const twin = db.get(collectionName, key);
      db.put(collectionName, key, text, twin?.rowId === rowId ? twin : undefined);
    }
  }

  /** Sets one field of an existing row, and leaves all others unchanged. */
  async setField(needs: CollectionOfClub & { key: Key; field: string; value: unknown }): Promise<void> {
    const { collectionName, key, field, value } = needs;
    const db = await this.findDatabase(needs);
    const row = db?.get(collectionName, key);
    if (row) {
      db?.put(collectionName, key, JSON.stringify({ ...JSON.parse(row.text), [field]: value }), row);
    }
  }

  /** Writes a row, and returns the one that it replaces. */
  async upsertStore(needs: CollectionOfClub & { rows: PackedRows }): Promise<StoredRow[]> {
    const db = await this.findDatabase(needs);
    const replaced: StoredRow[] = [];
    for (const [key, text] of rowEntries(needs.rows)) {
      const twin = db?.get(needs.collectionName, key);
      if (twin) {
        replaced.push(twin);
      }
      db?.put(needs.collectionName, key, text, twin);
    }
    return replaced;
  }

  async upsert(needs: CollectionOfClub & { rows: PackedRows; isList: boolean }): Promise<StoredRow[]> {
    if (!needs.isList) return this.mergeCollection(needs);
    const db = await this.findDatabase(needs);
    if (db) {
      putRows(db, needs.collectionName, needs.rows);
    }
    return this.getAllRows(needs);
  }

  /** Overwrites the fields of the stored rows with those of the new ones. */
  async mergeCollection(needs: CollectionOfClub & { rows: PackedRows }): Promise<StoredRow[]> {
    const db = await this.findDatabase(needs);
    for (const [key, text] of rowEntries(needs.rows)) {
      const twin = db?.get(needs.collectionName, key);
      const merged = twin ? JSON.stringify(mergeRow(JSON.parse(twin.text), JSON.parse(text))) : text;
      db?.put(needs.collectionName, key, merged, twin);
    }
    return this.getAllRows(needs);
  }

  async removeRows(needs: CollectionOfClub & { rmIds: Key[] }): Promise<StoredRow[]> {
    const { collectionName, rmIds } = needs;
    const asked = new Set(rmIds.filter(Boolean));
    const db = await this.findDatabase(needs);
    const removed = [...asked].filter((key) => db?.remove(collectionName, key));
    if (removed.length < asked.size) {
      console.warn('Removed', removed.length, 'of', asked.size, 'rows of', collectionName);
    }
    return this.getAllRows(needs);
  }

  /** Like `removeRows()`, but returns nothing, because the remaining rows of a large collection would take long. */
  async dropRows({ keys, ...place }: CollectionOfClub & { keys: Key[] }): Promise<void> {
    const db = await this.findDatabase(place);
    for (const key of keys) {
      db?.remove(place.collectionName, key);
    }
  }

  async rmColl(place: CollectionOfClub): Promise<void> {
    (await this.findDatabase(place))?.clear(place.collectionName);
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

  /** Deletes all databases of the app, whoever they belong to. */
  async remove({ clubs }: { clubs: string[] }): Promise<void> {
    this.earlyDatabases.clear();
    await this.stopSaving();
    await deleteStoredDatabases(await databaseNamesOf(clubs));
  }

  /** Deletes all data that the app can load from the server again. Unsent data stays, also that of other tabs. */
  async deleteSyncedData({ clubs }: { clubs: string[] }): Promise<void> {
    this.earlyDatabases.clear();
    await this.closeDatabases();
    await Promise.all(
      (await databaseNamesOf(clubs)).map((name) => emptyStoredDatabase(name, staysDuringRefresh)),
    );
  }

  async destroyDataBases({ clubs }: { clubs: string[] }): Promise<void> {
    this.earlyDatabases.clear();
    await this.stopSaving();
    await deleteStoredDatabases([MASTER_DB, ...clubs.map((club) => CLUB_DB + club)]);
  }

  /** When data was last synced for a club, or for the person if no club is given. */
  async getSyncTime({ name, club }: { name: string; club?: string }): Promise<number | undefined> {
    const stored = (await this.findDatabaseOfClub(club))?.get(StoreCollection.SYNC_LOGS, name);
    return stored && JSON.parse(stored.text).timeStamp;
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
    const early = this.earlyDatabases.get(name);
    this.earlyDatabases.delete(name);
    if (!this.rememberUser) return new Database(name, this.reportProblem);
    return early ?? this.readDatabase(name);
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
    return (await Promise.all([this.masterDatabase, ...this.clubDatabases.values()])).filter((db) => !!db);
  }

  private findDatabase({ collectionName, club }: CollectionOfClub): Promise<Database> | undefined {
    return this.findDatabaseOfClub(collections[collectionName].masterDb ? undefined : club);
  }

  private findDatabaseOfClub(club: string | undefined): Promise<Database> | undefined {
    return club === undefined ? this.masterDatabase : this.clubDatabases.get(club);
  }

  private async getAllRows(place: CollectionOfClub): Promise<StoredRow[]> {
    return (await this.findDatabase(place))?.getAll(place.collectionName) ?? [];
  }
}

function putRows(db: Database, collection: Collection, rows: PackedRows): void {
  const unique = new Map<Key, string>();
  for (const [key, text] of rowEntries(rows)) {
    if (!unique.has(key)) {
      unique.set(key, text);
    }
  }
  const repeats = rows.keys.length - unique.size;
  if (repeats) {
    console.warn(collection, 'Not unique by', collections[collection].key, repeats, [...unique.keys()]);
  }
  for (const [key, text] of unique) {
    const twin = db.get(collection, key);
    const mayShrink = twin && collection === StoreCollection.EVENT_FIXTURES;
    db.put(
      collection,
      key,
      mayShrink ? JSON.stringify(withoutLongInviteeList(JSON.parse(text))) : text,
      twin,
    );
  }
}

function rowEntries({ keys, lines }: PackedRows): [Key, string][] {
  const texts = lines.split('\n');
  return keys.map((key, at) => [key, texts[at] as string]);
}

function hasCredential(rows: PackedRows): boolean {
  return rowEntries(rows).every(([, text]) => JSON.parse(text).userHash);
}

async function databaseNamesOf(clubs: string[]): Promise<string[]> {
  const names = (await listStoredDatabases()) ?? [MASTER_DB, ...clubs.map((club) => CLUB_DB + club)];
  return names.filter((name) => name === MASTER_DB || name.startsWith(CLUB_DB));
}

async function deleteStoredDatabases(names: string[]): Promise<void> {
  await Promise.all(names.map(deleteStoredDatabase));
}
