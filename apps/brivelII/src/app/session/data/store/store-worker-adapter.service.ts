import { inject, Injector, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import {
  BehaviorSubject,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  type Observable,
  of,
  switchMap,
} from 'rxjs';
import { RequestError } from '../request-error';
import { packRows } from './rows';
import {
  type Collection,
  collections,
  type Key,
  LocalImageField,
  StoreCollection,
  type Stored,
  type StoreRows,
  type StoreWrite,
  type SyncTimeName,
} from './schema';
import { StoreCalls } from './store-calls';
import type { Operation } from './store-messages';

/** Where data is stored: in the person's own database ("master"), or in the database of the current club. */
type Scope = 'master' | 'club';

/**
 * Reads and writes the databases on the device.
 *
 * A call for a club's data belongs to the club that is current at that moment. If the person changes to another club or
 * signs out before the answer, the call fails with a `RequestError`. So the code after an `await` never runs for the
 * wrong club.
 */
@Service()
export class StoreWorkerAdapterService {
  private readonly injector = inject(Injector);
  private readonly calls = new StoreCalls();

  private readonly masterLoaded = new BehaviorSubject(false);
  private readonly clubLoaded = new BehaviorSubject(false);

  /** True while the person's own database is open. */
  readonly isLoaded = this.masterLoaded.pipe(distinctUntilChanged());
  /** True while the current club's database is open. */
  readonly clubIsLoaded = this.clubLoaded.pipe(distinctUntilChanged());

  private rememberUser = false;
  private club = '';
  /** Increases with each session, so that a call can tell whether its session has ended. */
  private sessionNumber = 0;

  setRememberUser(remember: boolean): void {
    this.rememberUser = remember;
  }

  /** Opens the person's own database. It is only stored on the device if the person chose to be remembered. */
  async initMasterDB(rememberUser = this.rememberUser): Promise<string> {
    this.startNewSession();
    this.calls.forgetReportedProblems();
    const { sessionNumber } = this;
    const result = await this.calls.call('initMasterDB', { rememberUser });
    if (sessionNumber === this.sessionNumber) {
      this.masterLoaded.next(true);
    }
    return result;
  }

  /** Makes a club the current one and opens its database. */
  async loadClubDataBase(club: string, reload = false): Promise<string> {
    this.club = club;
    this.clubLoaded.next(false);
    const { sessionNumber } = this;
    const result = await this.calls.call('loadClubDataBase', { club, reload });
    const isStillCurrent = sessionNumber === this.sessionNumber && club === this.club;
    if (isStillCurrent) {
      this.clubLoaded.next(true);
    }
    return result;
  }

  /** Waits until the database of a collection is open. */
  whenReady(collectionName: Collection): Promise<boolean> {
    const scope = scopeOf(collectionName);
    const isOpen = scope === 'master' ? this.isLoaded : this.clubIsLoaded;
    return this.rejectIfOutdated(scope, firstValueFrom(isOpen.pipe(filter(Boolean))));
  }

  /** Emits the rows of a collection each time its database opens, and undefined while it is closed. */
  observeRows<C extends Collection>(collectionName: C): Observable<Stored<StoreRows[C]>[] | undefined> {
    const isOpen = scopeOf(collectionName) === 'master' ? this.isLoaded : this.clubIsLoaded;
    return isOpen.pipe(
      switchMap((isReady) => (isReady ? this.getCollectionData(collectionName) : of(undefined))),
    );
  }

  getCollectionData<C extends Collection>(
    collectionName: C,
    stripNested = false,
  ): Promise<Stored<StoreRows[C]>[]> {
    return this.callForCollection(collectionName, 'getCollectionData', { stripNested });
  }

  /**
   * Like `getCollectionData()`, but with the rows that other tabs have stored, even if these tabs are closed by now.
   */
  getRowsOfAllTabs<C extends Collection>(collectionName: C): Promise<Stored<StoreRows[C]>[]> {
    return this.callForCollection(collectionName, 'getRowsOfAllTabs', {});
  }

  /**
   * Returns the rows whose time in `field` lies between `from` and `until`. So a page can show a part of a long list
   * before the rest is read.
   */
  getRowsBetween<C extends Collection>(
    collectionName: C,
    field: keyof StoreRows[C] & string,
    from: number,
    until: number,
  ): Promise<Stored<StoreRows[C]>[]> {
    return this.callForCollection(collectionName, 'getRowsBetween', { field, from, until });
  }

  /** Returns the row with this key. */
  getCollectionRowPk<C extends Collection>(
    collectionName: C,
    key: Key,
  ): Promise<Stored<StoreRows[C]> | undefined> {
    const rows = this.callForCollection(collectionName, 'getCollectionRowPk', { key });
    return firstRow(rows);
  }

  /** Writes one or several rows. Rows with other keys stay, unless `clean` empties the collection first. */
  updateStore<C extends Collection>(write: StoreWrite<C>, clean = false): Promise<unknown> {
    const { rowId } = write.row as Stored<object>;
    return this.writeRows('updateStore', write, { rowId, doClean: clean });
  }

  /** Sets one field of a row, if the row exists. */
  setField(collectionName: Collection, key: Key, field: string, value: unknown): Promise<unknown> {
    return this.callForCollection(collectionName, 'setField', { key, field, value });
  }

  /** Writes one row, and returns the one that it replaces. */
  upsertStore<C extends Collection>(
    write: StoreWrite<C> & { row: StoreRows[C] },
  ): Promise<Stored<StoreRows[C]> | undefined> {
    const replacedRows = this.writeRows('upsertStore', write);
    return firstRow(replacedRows);
  }

  /** Merges one row into the stored one, or writes a list like `updateStore()`. Returns all rows of the collection. */
  upsert<C extends Collection>(write: StoreWrite<C>): Promise<Stored<StoreRows[C]>[]> {
    return this.writeRows('upsert', write);
  }

  /** Merges several rows into the stored ones. Returns all rows of the collection. */
  mergeCollection<C extends Collection>(
    row: StoreRows[C][],
    collectionName: C,
  ): Promise<Stored<StoreRows[C]>[]> {
    return this.writeRows('mergeCollection', { collectionName, row });
  }

  /** Removes rows, and returns the remaining ones. */
  removeRows<C extends Collection>(collectionName: C, keys: Key[]): Promise<Stored<StoreRows[C]>[]> {
    return this.callForCollection(collectionName, 'removeRows', { rmIds: keys });
  }

  /** Removes rows without returning the remaining ones, for large collections. */
  dropRows(collectionName: Collection, keys: Key[]): Promise<unknown> {
    return this.callForCollection(collectionName, 'dropRows', { keys });
  }

  /** Removes all rows of a collection. */
  rmColl(collectionName: Collection): Promise<unknown> {
    return this.callForCollection(collectionName, 'rmColl', {});
  }

  /** When the data was last synced for the current club, in milliseconds since 1970. */
  getClubSyncTime(name: SyncTimeName): Promise<number | undefined> {
    const time = this.calls.call('getSyncTime', { name, club: this.club });
    return this.rejectIfOutdated('club', time);
  }

  setClubSyncTime(name: SyncTimeName, reset = false, time = Date.now()): Promise<void> {
    return this.storeClubSyncTime(name, reset ? undefined : time);
  }

  /**
   * Stores the time of a sync. Pass the time at which the request was sent, so that the next sync includes changes made
   * since then. Without a time, the next sync loads everything.
   */
  storeClubSyncTime(name: SyncTimeName, time: number | undefined): Promise<void> {
    const result = this.calls.call('setSyncTime', { name, club: this.club, time });
    return this.rejectIfOutdated('club', result);
  }

  getGlobalSyncTime(name: SyncTimeName): Promise<number | undefined> {
    const time = this.calls.call('getSyncTime', { name });
    return this.rejectIfOutdated('master', time);
  }

  setGlobalSyncTime(name: SyncTimeName, reset = false, time = Date.now()): Promise<void> {
    return this.storeGlobalSyncTime(name, reset ? undefined : time);
  }

  storeGlobalSyncTime(name: SyncTimeName, time: number | undefined): Promise<void> {
    const result = this.calls.call('setSyncTime', { name, time });
    return this.rejectIfOutdated('master', result);
  }

  /** Removes all rows, but keeps the databases open. */
  nukeCollections(): Promise<void> {
    return this.calls.call('nukeCollections', undefined);
  }

  /** Saves all changes now. Otherwise, this happens every two seconds. */
  save(): Promise<void> {
    return this.calls.call('save', undefined);
  }

  closeDatabases(): Promise<void> {
    this.startNewSession();
    return this.calls.call('closeDatabases', undefined);
  }

  /** Deletes everything that the device stores about the person. */
  remove(clubs: { club: string }[]): Promise<void> {
    this.startNewSession();
    return this.calls.call('remove', { clubs: clubs.map(({ club }) => club) });
  }

  /** Deletes all data that the app can load from the server again. Unsent data stays. */
  deleteSyncedData(clubs: { club: string }[]): Promise<void> {
    this.startNewSession();
    return this.calls.call('deleteSyncedData', { clubs: clubs.map(({ club }) => club) });
  }

  /** Deletes the data of clubs that the person has left. Unsent data stays. */
  deleteFormerClubs(clubs: string[]): Promise<void> {
    return this.calls.call('deleteFormerClubs', { clubs });
  }

  destroyDataBases(clubs: string[]): Promise<void> {
    this.startNewSession();
    return this.calls.call('destroyDataBases', { clubs });
  }

  private startNewSession(): void {
    this.sessionNumber++;
    this.club = '';
    this.masterLoaded.next(false);
    this.clubLoaded.next(false);
  }

  private writeRows<C extends Collection>(
    method: Operation,
    { collectionName, row, updateField }: StoreWrite<C>,
    parameters = {},
  ): Promise<Stored<StoreRows[C]>[]> {
    const isList = Array.isArray(row);
    try {
      const rows = packRows(collectionName, isList ? row : [row]);
      return this.callForCollection(collectionName, method, { rows, isList, ...parameters });
    } catch (error) {
      console.error('Could not write', collectionName, error);
      // The app can't work without the club's members, so the caller gets an error if they can't be stored. All other
      // data, such as portraits, can be loaded again.
      const isPortrait = updateField === LocalImageField.localPortraitSource;
      const isEssential = collectionName === StoreCollection.CONTACTS && !isPortrait;
      if (!isEssential) return Promise.resolve([]);

      const failure = Promise.reject(new Error(`Could not write ${collectionName}`));
      return withoutUnhandledError(failure);
    }
  }

  /** Calls an operation that returns rows. If it fails in the store, the result is an empty list. */
  private callForCollection<C extends Collection>(
    collectionName: C,
    method: Operation,
    parameters: object,
  ): Promise<Stored<StoreRows[C]>[]> {
    const allParameters = { collectionName, club: this.club, ...parameters };
    const answer: Promise<unknown> = this.calls.call(method, allParameters as never);
    const rows = answer.then((result) => result ?? []) as Promise<Stored<StoreRows[C]>[]>;
    return this.rejectIfOutdated(scopeOf(collectionName), rows);
  }

  /** Returns the answer, or throws a `RequestError` if the session or the club has changed in the meantime. */
  private rejectIfOutdated<T>(scope: Scope, answer: Promise<T>): Promise<T> {
    const { sessionNumber, club } = this;
    const checkedAnswer = answer.then((value) => {
      const isSameSession = sessionNumber === this.sessionNumber;
      const isSameClub = scope === 'master' || club === this.club;
      if (isSameSession && isSameClub) return value;

      throw new RequestError(this.injector.get(LanguageService).text('socketErrors.club'), 'club');
    });
    return withoutUnhandledError(checkedAnswer);
  }
}

function scopeOf(collectionName: Collection): Scope {
  return collections[collectionName].masterDb ? 'master' : 'club';
}

function firstRow<Row>(rows: Promise<Row[]>): Promise<Row | undefined> {
  return withoutUnhandledError(rows.then(([row]) => row));
}

/** Returns the same promise. If it fails and the caller doesn't wait for it, the browser reports no error. */
function withoutUnhandledError<T>(answer: Promise<T>): Promise<T> {
  answer.catch(() => undefined);
  return answer;
}
