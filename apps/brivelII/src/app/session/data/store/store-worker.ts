import { CLUB_DB } from './club-database';
import { Database, outlivesRefresh, type StorageProblem, type StoredText } from './database';
import { deleteDisk, emptyDisk, storedDisks } from './disk';
import { mergeRow, type PackedRows, replacingRow, stripNested } from './rows';
import { type Collection, collections, type Key, StoreCollection } from './schema';

const MASTER_DB = 'managerMasterDB';
/** The code of the current club after a logout that keeps the login details. It has no database. */
const LOGOUT_CLUB = 'logoutClub';

/** A collection, and the club that was current at the time of the call. */
export interface Place {
  collectionName: Collection;
  club: string;
}

/** The data on the device: one database for the signed-in person, and one for each club. Here, rows are JSON texts. */
export class StoreWorker {
  private rememberUser = false;
  private db?: Promise<Database>;
  private readonly clubDatabases = new Map<string, Promise<Database>>();
  /** Databases that were read before the app opened them, by their name. */
  private readonly early = new Map<string, Promise<Database>>();

  constructor(private readonly tell: (trouble: StorageProblem) => void) {}

  /** Reads the databases that the app is about to open, while its code is still being downloaded. */
  async readAhead({ club }: { club: string }): Promise<void> {
    if (this.db) return;
    for (const name of [MASTER_DB, CLUB_DB + club]) {
      this.early.set(name, this.read(name));
    }
  }

  async initMasterDB({ rememberUser }: { rememberUser: boolean }): Promise<string> {
    await this.closeDatabases();
    this.rememberUser = rememberUser;
    this.db = this.open(MASTER_DB);
    const { isKept } = await this.db;
    return isKept ? 'Master Database loaded with true' : 'Master Database SHORTCUT with false';
  }

  async loadClubDataBase({ club, reload }: { club: string; reload: boolean }): Promise<string> {
    const opened = await this.clubDatabases.get(club);
    const isStale = opened?.isKept && reload;
    if (isStale) {
      await opened.save();
      await opened.stopSaving();
    }
    if (club !== LOGOUT_CLUB && (!opened || isStale)) {
      const opening = this.open(CLUB_DB + club);
      // If another club's database was read early, its data would be out of date when the person goes there.
      this.early.clear();
      this.clubDatabases.set(club, opening);
      await opening;
    }
    return `Club ${club} database loaded${this.rememberUser ? '' : ' auto save false'}`;
  }

  async getCollectionData(needs: Place & { stripNested: boolean }): Promise<StoredText[]> {
    const rows = await this.all(needs);
    if (!needs.stripNested) return rows;
    return rows.map((row) => ({ ...row, text: JSON.stringify(stripNested(JSON.parse(row.text))) }));
  }

  /** Like `getCollectionData()`, but with the rows that other tabs have stored in the meantime. */
  async getRowsOfAllTabs(place: Place): Promise<StoredText[]> {
    return (await (await this.database(place))?.allOfAllTabs(place.collectionName)) ?? [];
  }

  /**
   * Returns the rows whose time in `field` lies between `from` and `until`. The time is searched in the JSON text,
   * which is much faster than parsing the rows. It only finds the first field with this name, which hardly ever belongs
   * to a nested record.
   */
  async getRowsBetween(needs: Place & { field: string; from: number; until: number }): Promise<StoredText[]> {
    const { field, from, until } = needs;
    const mark = `"${field}":`;
    return (await this.all(needs)).filter(({ text }) => {
      const at = text.indexOf(mark) + mark.length;
      const time = at < mark.length ? NaN : parseInt(text.slice(at, at + 15));
      return time >= from && time < until;
    });
  }

  async getCollectionRowPk(needs: Place & { key: Key }): Promise<StoredText[]> {
    const row = (await this.database(needs))?.get(needs.collectionName, needs.key);
    return row ? [row] : [];
  }

  /**
   * Writes rows. A single row keeps its position if it has the `rowId` of the stored one. Otherwise it moves to the
   * end.
   */
  async updateStore(
    needs: Place & { rows: PackedRows; isList: boolean; rowId?: number; doClean: boolean },
  ): Promise<void> {
    const { collectionName, rows, isList, rowId, doClean } = needs;
    const db = await this.database(needs);
    if (!db) return;

    if (doClean) {
      db.clear(collectionName);
    }
    // Without the credential, a stored person couldn't be signed in again.
    if (collectionName === StoreCollection.USER && (isList || !hasCredential(rows))) return;
    if (isList) return putAll(db, collectionName, rows);
    for (const [key, text] of entries(rows)) {
      const twin = db.get(collectionName, key);
      db.put(collectionName, key, text, twin?.rowId === rowId ? twin : undefined);
    }
  }

  /** Sets one field of an existing row, and leaves all others unchanged. */
  async setField(needs: Place & { key: Key; field: string; value: unknown }): Promise<void> {
    const { collectionName, key, field, value } = needs;
    const db = await this.database(needs);
    const row = db?.get(collectionName, key);
    if (row) {
      db?.put(collectionName, key, JSON.stringify({ ...JSON.parse(row.text), [field]: value }), row);
    }
  }

  /** Writes a row, and returns the one that it replaces. */
  async upsertStore(needs: Place & { rows: PackedRows }): Promise<StoredText[]> {
    const db = await this.database(needs);
    const replaced: StoredText[] = [];
    for (const [key, text] of entries(needs.rows)) {
      const twin = db?.get(needs.collectionName, key);
      if (twin) {
        replaced.push(twin);
      }
      db?.put(needs.collectionName, key, text, twin);
    }
    return replaced;
  }

  async upsert(needs: Place & { rows: PackedRows; isList: boolean }): Promise<StoredText[]> {
    if (!needs.isList) return this.mergeCollection(needs);
    const db = await this.database(needs);
    if (db) {
      putAll(db, needs.collectionName, needs.rows);
    }
    return this.all(needs);
  }

  /** Overwrites the fields of the stored rows with those of the new ones. */
  async mergeCollection(needs: Place & { rows: PackedRows }): Promise<StoredText[]> {
    const db = await this.database(needs);
    for (const [key, text] of entries(needs.rows)) {
      const twin = db?.get(needs.collectionName, key);
      const merged = twin ? JSON.stringify(mergeRow(JSON.parse(twin.text), JSON.parse(text))) : text;
      db?.put(needs.collectionName, key, merged, twin);
    }
    return this.all(needs);
  }

  async removeRows(needs: Place & { rmIds: Key[] }): Promise<StoredText[]> {
    const { collectionName, rmIds } = needs;
    const asked = new Set(rmIds.filter(Boolean));
    const db = await this.database(needs);
    const removed = [...asked].filter((key) => db?.remove(collectionName, key));
    if (removed.length < asked.size) {
      console.warn('Removed', removed.length, 'of', asked.size, 'rows of', collectionName);
    }
    return this.all(needs);
  }

  /** Like `removeRows()`, but returns nothing, because the remaining rows of a large collection would take long. */
  async dropRows({ keys, ...place }: Place & { keys: Key[] }): Promise<void> {
    const db = await this.database(place);
    for (const key of keys) {
      db?.remove(place.collectionName, key);
    }
  }

  async rmColl(place: Place): Promise<void> {
    (await this.database(place))?.clear(place.collectionName);
  }

  async nukeCollections(): Promise<void> {
    for (const db of await this.databases()) {
      db.nuke();
    }
  }

  async save(): Promise<void> {
    for (const db of await this.databases()) {
      await db.save();
    }
  }

  async closeDatabases(): Promise<void> {
    await this.save();
    await this.stopSaving();
  }

  /** Deletes all databases of the app, whoever they belong to. */
  async remove({ clubs }: { clubs: string[] }): Promise<void> {
    this.early.clear();
    await this.stopSaving();
    await deleteAll(await disksOf(clubs));
  }

  /** Deletes all data that the app can load from the server again. Unsent data stays, also that of other tabs. */
  async empty({ clubs }: { clubs: string[] }): Promise<void> {
    this.early.clear();
    await this.closeDatabases();
    await Promise.all((await disksOf(clubs)).map((name) => emptyDisk(name, outlivesRefresh)));
  }

  async destroyDataBases({ clubs }: { clubs: string[] }): Promise<void> {
    this.early.clear();
    await this.stopSaving();
    await deleteAll([MASTER_DB, ...clubs.map((club) => CLUB_DB + club)]);
  }

  /** When data was last synced for a club, or for the person if no club is given. */
  async getSyncTime({ name, club }: { name: string; club?: string }): Promise<number | undefined> {
    const stored = (await this.databaseOf(club))?.get(StoreCollection.SYNC_LOGS, name);
    return stored && JSON.parse(stored.text).timeStamp;
  }

  async setSyncTime({ name, club, time }: { name: string; club?: string; time?: number }): Promise<void> {
    const db = await this.databaseOf(club);
    if (time === undefined) {
      db?.remove(StoreCollection.SYNC_LOGS, name);
    } else {
      db?.put(StoreCollection.SYNC_LOGS, name, JSON.stringify({ name, timeStamp: time }));
    }
  }

  private async open(name: string): Promise<Database> {
    const early = this.early.get(name);
    this.early.delete(name);
    if (!this.rememberUser) return new Database(name, this.tell);
    return early ?? this.read(name);
  }

  private async read(name: string): Promise<Database> {
    const db = new Database(name, this.tell);
    await db.load();
    return db;
  }

  /** Closes the databases without saving. A later save would restore a database that was deleted. */
  private async stopSaving(): Promise<void> {
    const databases = await this.databases();
    this.db = undefined;
    this.clubDatabases.clear();
    await Promise.all(databases.map((db) => db.stopSaving()));
  }

  private async databases(): Promise<Database[]> {
    return (await Promise.all([this.db, ...this.clubDatabases.values()])).filter((db) => !!db);
  }

  private database({ collectionName, club }: Place): Promise<Database> | undefined {
    return this.databaseOf(collections[collectionName].masterDb ? undefined : club);
  }

  private databaseOf(club: string | undefined): Promise<Database> | undefined {
    return club === undefined ? this.db : this.clubDatabases.get(club);
  }

  private async all(place: Place): Promise<StoredText[]> {
    return (await this.database(place))?.all(place.collectionName) ?? [];
  }
}

function putAll(db: Database, collection: Collection, rows: PackedRows): void {
  const unique = new Map<Key, string>();
  for (const [key, text] of entries(rows)) {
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
    db.put(collection, key, mayShrink ? JSON.stringify(replacingRow(JSON.parse(text))) : text, twin);
  }
}

function entries({ keys, lines }: PackedRows): [Key, string][] {
  const texts = lines.split('\n');
  return keys.map((key, at) => [key, texts[at] as string]);
}

function hasCredential(rows: PackedRows): boolean {
  return entries(rows).every(([, text]) => JSON.parse(text).userHash);
}

async function disksOf(clubs: string[]): Promise<string[]> {
  const names = (await storedDisks()) ?? [MASTER_DB, ...clubs.map((club) => CLUB_DB + club)];
  return names.filter((name) => name === MASTER_DB || name.startsWith(CLUB_DB));
}

async function deleteAll(names: string[]): Promise<void> {
  await Promise.all(names.map(deleteDisk));
}
