import { Database } from './database';
import { mergeRow, removeUnwantedFields, replacingRow, type StoredRow, stripNested } from './rows';
import { type Collection, collections, type Key, StoreCollection, UniqueKey } from './schema';

const MASTER_DB = 'managerMasterDB';
const CLUB_DB = 'managerDB-';
/** After a logout that keeps the login details; it has no data. */
const LOGOUT_CLUB = 'logoutClub';

/** A collection, and for one of a club's the club that was current when it was asked for. */
export interface Place {
  collectionName: Collection;
  club: string;
}
interface Rows {
  row: StoredRow | StoredRow[];
}

/** The rows that the device keeps: a database for the person and one for each club. */
export class StoreWorker {
  private db?: Database;
  private readonly clubDatabases = new Map<string, Database>();
  private rememberUser = false;

  async initMasterDB({ rememberUser }: { rememberUser: boolean }): Promise<string> {
    this.rememberUser = rememberUser;
    this.db = new Database(MASTER_DB);
    return rememberUser ? 'Master Database loaded with true' : 'Master Database SHORTCUT with false';
  }

  async loadClubDataBase({ club, reload }: { club: string; reload: boolean }): Promise<string> {
    if (club !== LOGOUT_CLUB && (reload || !this.clubDatabases.has(club))) {
      this.clubDatabases.set(club, new Database(CLUB_DB + club));
    }
    return `Club ${club} database loaded`;
  }

  getCollectionData({ stripNested: flat, ...place }: Place & { stripNested: boolean }): StoredRow[] {
    const rows = this.all(place);
    return flat ? rows.map(stripNested) : rows;
  }

  getCollectionRowPk({ key, ...place }: Place & { key: Key }): StoredRow | undefined {
    return this.database(place)?.rows(place.collectionName).get(key);
  }

  updateStore({ row, doClean, ...place }: Place & Rows & { doClean: boolean }): void {
    const db = this.database(place);
    if (!db) return;
    if (doClean) db.clear(place.collectionName);
    // The signed-in person without the credential would be no session.
    if (place.collectionName === StoreCollection.USER && !('userHash' in row && row.userHash)) return;
    if (Array.isArray(row)) return this.putAll(db, place.collectionName, row);
    const key = keyOf(place.collectionName, row);
    const twin = db.rows(place.collectionName).get(key);
    db.put(place.collectionName, key, row, twin?.rowId === row.rowId ? twin : undefined);
  }

  upsertStore({ row, ...place }: Place & { row: StoredRow }): StoredRow | undefined {
    const key = keyOf(place.collectionName, row);
    const twin = this.getCollectionRowPk({ ...place, key });
    this.database(place)?.put(place.collectionName, key, row, twin);
    return twin;
  }

  upsert({ row, ...place }: Place & Rows): StoredRow[] {
    const db = this.database(place);
    if (db && Array.isArray(row)) this.putAll(db, place.collectionName, row);
    else if (db && !Array.isArray(row)) this.merge(db, place.collectionName, row);
    return this.all(place);
  }

  mergeCollection({ data, ...place }: Place & { data: StoredRow[] }): StoredRow[] {
    const db = this.database(place);
    if (db) for (const row of data) this.merge(db, place.collectionName, row);
    return this.all(place);
  }

  removeRows({ rmIds, ...place }: Place & { rmIds: Key[] }): StoredRow[] {
    const asked = new Set(rmIds.filter(Boolean));
    const db = this.database(place);
    const removed = [...asked].filter((key) => db?.remove(place.collectionName, key));
    if (removed.length < asked.size) {
      console.warn(`Removed ${removed.length} of ${asked.size} rows of ${place.collectionName}`);
    }
    return this.all(place);
  }

  rmColl(place: Place): void {
    this.database(place)?.clear(place.collectionName);
  }

  nukeCollections(): void {
    for (const db of [this.db, ...this.clubDatabases.values()]) db?.nuke();
  }

  async closeDatabases(): Promise<void> {
    this.db = undefined;
    this.clubDatabases.clear();
  }

  async remove({ clubs }: { clubs: string[] }): Promise<void> {
    await this.destroyDataBases({ clubs });
  }

  async destroyDataBases({ clubs }: { clubs: string[] }): Promise<void> {
    this.db = undefined;
    for (const club of clubs) this.clubDatabases.delete(club);
  }

  getSyncTime({ name, club }: { name: string; club?: string }): number | undefined {
    const times = this.databaseOf(club)?.rows(StoreCollection.SYNC_LOGS);
    return times?.get(name)?.[UniqueKey.timeStamp] as number | undefined;
  }

  setSyncTime({ name, club, time }: { name: string; club?: string; time: number | undefined }): void {
    const db = this.databaseOf(club);
    if (time === undefined) db?.remove(StoreCollection.SYNC_LOGS, name);
    else db?.put(StoreCollection.SYNC_LOGS, name, { name, timeStamp: time });
  }

  private database({ collectionName, club }: Place): Database | undefined {
    return this.databaseOf(collections[collectionName].masterDb ? undefined : club);
  }

  private databaseOf(club: string | undefined): Database | undefined {
    return club === undefined ? this.db : this.clubDatabases.get(club);
  }

  private all(place: Place): StoredRow[] {
    return [...(this.database(place)?.rows(place.collectionName).values() ?? [])];
  }

  private putAll(db: Database, collection: Collection, rows: StoredRow[]): void {
    const unique = new Map<Key, StoredRow>();
    for (const row of rows) {
      const key = keyOf(collection, row);
      if (!unique.has(key)) unique.set(key, row);
    }
    if (unique.size < rows.length) {
      const { key } = collections[collection];
      console.warn(collection, 'Not unique by', key, rows.length - unique.size, [...unique.keys()]);
    }
    for (const [key, row] of unique) {
      const twin = db.rows(collection).get(key);
      db.put(collection, key, twin ? replacingRow(row) : row, twin);
    }
  }

  private merge(db: Database, collection: Collection, row: StoredRow): void {
    const key = keyOf(collection, row);
    const twin = db.rows(collection).get(key);
    db.put(collection, key, twin ? mergeRow(twin, removeUnwantedFields(row)) : row, twin);
  }
}

function keyOf(collection: Collection, row: StoredRow): Key {
  return row[collections[collection].key] as Key;
}
