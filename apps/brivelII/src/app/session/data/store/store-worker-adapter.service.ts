import { Injectable } from '@angular/core';
import { BehaviorSubject, distinctUntilChanged, type Observable, of, switchMap } from 'rxjs';
import { RequestError } from '../request-error';
import { LocalStoreService } from './local-store.service';
import {
  type Collection,
  collections,
  type Key,
  type Stored,
  type StoreRows,
  type StoreWrite,
  type SyncTimeName,
} from './schema';
import type { Answer, Needs, Operation, StoreReply, StoreRequest } from './store-messages';

interface Call {
  request: StoreRequest;
  resolve: (ret: unknown) => void;
}

/**
 * The door to the rows that the device keeps. The schema knows where each collection lives.
 *
 * What belongs to a club goes to the club that is current at the call. Like a request to the server, a call
 * that waits fails with a `RequestError` when the club, or the person, was changed meanwhile, so that nothing
 * after an `await` runs for a club that was left.
 */
@Injectable({ providedIn: 'root' })
export class StoreWorkerAdapterService {
  private readonly masterLoaded = new BehaviorSubject(false);
  private readonly clubLoaded = new BehaviorSubject(false);

  /** True once the person's own database is ready. */
  readonly isLoaded = this.masterLoaded.pipe(distinctUntilChanged());
  /** True once the current club's database is ready, false while another one opens. */
  readonly clubIsLoaded = this.clubLoaded.pipe(distinctUntilChanged());

  private readonly port = new LocalStoreService();
  private readonly waiting: Call[] = [];
  private running?: Call;
  private rememberUser = false;
  private club = '';
  /** Counts the sessions, so that a call knows that it belongs to an earlier one. */
  private session = 0;

  constructor() {
    this.port.onmessage = ({ data }) => this.answered(data);
  }

  setRememberUser(remember: boolean): void {
    this.rememberUser = remember;
  }

  /** Opens the person's own database: on the device for who is remembered, else in memory only. */
  async initMasterDB(rememberUser = this.rememberUser): Promise<string> {
    this.leave();
    const text = await this.genCall('initMasterDB', { rememberUser });
    this.masterLoaded.next(true);
    return text;
  }

  /** Makes a club the current one and opens its database. */
  async loadClubDataBase(club: string, reload = false): Promise<string> {
    this.clubLoaded.next(false);
    this.club = club;
    const text = await this.genCall('loadClubDataBase', { club, reload });
    if (this.club === club) this.clubLoaded.next(true);
    return text;
  }

  /** The rows of a collection each time its database is ready, and undefined while one opens. */
  rows<C extends Collection>(collectionName: C): Observable<Stored<StoreRows[C]>[] | undefined> {
    const ready = collections[collectionName].masterDb ? this.isLoaded : this.clubIsLoaded;
    return ready.pipe(
      switchMap((isReady) => (isReady ? this.getCollectionData(collectionName) : of(undefined))),
    );
  }

  getCollectionData<C extends Collection>(
    collectionName: C,
    stripNested = false,
  ): Promise<Stored<StoreRows[C]>[]> {
    return this.call(collectionName, 'getCollectionData', { stripNested }) as Promise<never>;
  }

  /** The row with that key. */
  getCollectionRowPk<C extends Collection>(
    collectionName: C,
    key: Key,
  ): Promise<Stored<StoreRows[C]> | undefined> {
    return this.call(collectionName, 'getCollectionRowPk', { key }) as Promise<never>;
  }

  /** Writes one row or many. Rows with other keys stay, unless `clean` empties the collection first. */
  updateStore<C extends Collection>({ collectionName, row }: StoreWrite<C>, clean = false): Promise<void> {
    return this.call(collectionName, 'updateStore', { row, doClean: clean }) as Promise<never>;
  }

  /** Writes one row and answers the one that it replaced. */
  upsertStore<C extends Collection>({
    collectionName,
    row,
  }: StoreWrite<C> & { row: StoreRows[C] }): Promise<Stored<StoreRows[C]> | undefined> {
    return this.call(collectionName, 'upsertStore', { row }) as Promise<never>;
  }

  /** Writes the fields of one row over the stored ones, or a list like `updateStore`. Answers all rows. */
  upsert<C extends Collection>({ collectionName, row }: StoreWrite<C>): Promise<Stored<StoreRows[C]>[]> {
    return this.call(collectionName, 'upsert', { row }) as Promise<never>;
  }

  /** Writes the fields of each row over the stored ones. Answers all rows. */
  mergeCollection<C extends Collection>(
    data: StoreRows[C][],
    collectionName: C,
  ): Promise<Stored<StoreRows[C]>[]> {
    return this.call(collectionName, 'mergeCollection', { data }) as Promise<never>;
  }

  /** Answers the rows that are left. */
  removeRows<C extends Collection>(collectionName: C, keys: Key[]): Promise<Stored<StoreRows[C]>[]> {
    return this.call(collectionName, 'removeRows', { rmIds: keys }) as Promise<never>;
  }

  /** Empties a collection. */
  rmColl(collectionName: Collection): Promise<void> {
    return this.call(collectionName, 'rmColl', {}) as Promise<never>;
  }

  /** When the current club's data was last synced, in milliseconds since the epoch. */
  getClubSyncTime(name: SyncTimeName): Promise<number | undefined> {
    return this.current('club', this.genCall('getSyncTime', { name, club: this.club }));
  }

  /** Pass the time at which the server was asked: what changed while it answered comes with the next sync. */
  setClubSyncTime(name: SyncTimeName, reset = false, time = Date.now()): Promise<void> {
    const needs = { name, club: this.club, time: reset ? undefined : time };
    return this.current('club', this.genCall('setSyncTime', needs));
  }

  getGlobalSyncTime(name: SyncTimeName): Promise<number | undefined> {
    return this.current('master', this.genCall('getSyncTime', { name }));
  }

  setGlobalSyncTime(name: SyncTimeName, reset = false, time = Date.now()): Promise<void> {
    return this.current('master', this.genCall('setSyncTime', { name, time: reset ? undefined : time }));
  }

  /** Drops every row; the databases stay open. */
  nukeCollections(): Promise<void> {
    return this.genCall('nukeCollections', undefined);
  }

  closeDatabases(): Promise<void> {
    this.leave();
    return this.genCall('closeDatabases', undefined);
  }

  /** Deletes all that the device keeps of the person. */
  remove(clubs: { club: string }[]): Promise<void> {
    this.leave();
    return this.genCall('remove', { clubs: clubs.map(({ club }) => club) });
  }

  destroyDataBases(clubs: string[]): Promise<void> {
    this.leave();
    return this.genCall('destroyDataBases', { clubs });
  }

  private leave(): void {
    this.session++;
    this.club = '';
    this.masterLoaded.next(false);
    this.clubLoaded.next(false);
  }

  private call(collectionName: Collection, method: Operation, needs: object): Promise<unknown> {
    const place = { collectionName, club: this.club };
    const scope = collections[collectionName].masterDb ? 'master' : 'club';
    return this.current(scope, this.genCall(method, { ...place, ...needs } as never));
  }

  /** The answer, unless what it belongs to was left meanwhile. */
  private current<T>(scope: 'master' | 'club', answer: Promise<T>): Promise<T> {
    const { session, club } = this;
    const checked = answer.then((value) => {
      if (session === this.session && (scope === 'master' || club === this.club)) return value;
      throw new RequestError('The club was changed meanwhile, please try again');
    });
    // Who doesn't wait for a write needn't hear of it.
    checked.catch(() => undefined);
    return checked;
  }

  /** The store works on one call at a time, in their order. */
  private genCall<M extends Operation>(method: M, needs: Needs<M>): Promise<Answer<M>> {
    return new Promise((resolve) => {
      const request = { method, uuid: crypto.randomUUID(), needs };
      this.waiting.push({ request, resolve: resolve as Call['resolve'] });
      this.next();
    });
  }

  private next(): void {
    if (this.running || !this.waiting.length) return;
    this.running = this.waiting.shift() as Call;
    this.port.postMessage(this.running.request);
  }

  private answered({ uuid, ret }: StoreReply): void {
    if (this.running?.request.uuid !== uuid) return;
    const { resolve } = this.running;
    this.running = undefined;
    this.next();
    resolve(ret);
  }
}
