import { DestroyRef, inject, Injectable, Injector } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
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
import type { StorageProblem } from './database';
import { EarlyCalls } from './early-calls';
import { pack, unpackAnswer } from './rows';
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
import type { Answer, Needs, Operation, StoreReply, StoreReport, StoreRequest } from './store-messages';

/** Milliseconds before a store whose script didn't come is started again. */
const betweenStarts = 2000;

/** Where the store runs: in a worker, or in its stand-in. */
interface Store {
  postMessage(request: StoreRequest): void;
  onmessage: ((event: MessageEvent<StoreReply | StoreReport>) => void) | null;
}

interface Call {
  request: StoreRequest;
  /** What has come of a long list. */
  rows: object[];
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

  private store?: Store;
  private readonly waiting: Call[] = [];
  private readonly underWay = new Map<string, Call>();
  private early?: EarlyCalls;
  private hasStarted = false;
  private hasAnswered = false;

  private rememberUser = false;
  private club = '';
  /** Counts the sessions, so that a call knows that it belongs to an earlier one. */
  private session = 0;
  private readonly app = inject(DestroyRef);
  private readonly injector = inject(Injector);
  private readonly told = new Set<StorageProblem>();

  constructor() {
    this.startWorker();
    // A page that is hidden may never be seen again.
    inject(AppStateService)
      .paused.pipe(filter(Boolean))
      .subscribe(() => this.leavePage());
    addEventListener('pagehide', () => this.leavePage());
  }

  setRememberUser(remember: boolean): void {
    this.rememberUser = remember;
  }

  /** Opens the person's own database: on the device for who is remembered, else in memory only. */
  async initMasterDB(rememberUser = this.rememberUser): Promise<string> {
    this.leave();
    this.told.clear();
    const { session } = this;
    const text = await this.genCall('initMasterDB', { rememberUser });
    if (session === this.session) {
      this.masterLoaded.next(true);
    }
    return text;
  }

  /** Makes a club the current one and opens its database. */
  async loadClubDataBase(club: string, reload = false): Promise<string> {
    this.club = club;
    this.clubLoaded.next(false);
    const { session } = this;
    const text = await this.genCall('loadClubDataBase', { club, reload });
    if (session === this.session && club === this.club) {
      this.clubLoaded.next(true);
    }
    return text;
  }

  /** Waits for the database of a collection. */
  whenReady(collectionName: Collection): Promise<boolean> {
    const isMaster = collections[collectionName].masterDb;
    const ready = firstValueFrom((isMaster ? this.isLoaded : this.clubIsLoaded).pipe(filter(Boolean)));
    return this.current(isMaster ? 'master' : 'club', ready);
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
    return this.call(collectionName, 'getCollectionData', { stripNested });
  }

  /** The same with what other tabs wrote since, such as one that is closed by now. */
  getRowsOfAllTabs<C extends Collection>(collectionName: C): Promise<Stored<StoreRows[C]>[]> {
    return this.call(collectionName, 'getRowsOfAllTabs', {});
  }

  /** The rows with a time within these, for a first look at a long list. */
  getRowsBetween<C extends Collection>(
    collectionName: C,
    field: keyof StoreRows[C] & string,
    from: number,
    until: number,
  ): Promise<Stored<StoreRows[C]>[]> {
    return this.call(collectionName, 'getRowsBetween', { field, from, until });
  }

  /** The row with that key. */
  getCollectionRowPk<C extends Collection>(
    collectionName: C,
    key: Key,
  ): Promise<Stored<StoreRows[C]> | undefined> {
    return first(this.call(collectionName, 'getCollectionRowPk', { key }));
  }

  /** Writes one row or many. Rows with other keys stay, unless `clean` empties the collection first. */
  updateStore<C extends Collection>(write: StoreWrite<C>, clean = false): Promise<unknown> {
    const { rowId } = write.row as Stored<object>;
    return this.write('updateStore', write, { rowId, doClean: clean });
  }

  /** Writes one field of the row with that key, if it is there. */
  setField(collectionName: Collection, key: Key, field: string, value: unknown): Promise<unknown> {
    return this.call(collectionName, 'setField', { key, field, value });
  }

  /** Writes one row and answers the one that it replaced. */
  upsertStore<C extends Collection>(
    write: StoreWrite<C> & { row: StoreRows[C] },
  ): Promise<Stored<StoreRows[C]> | undefined> {
    return first(this.write('upsertStore', write));
  }

  /** Writes the fields of one row over the stored ones, or a list as `updateStore` does. Answers all rows. */
  upsert<C extends Collection>(write: StoreWrite<C>): Promise<Stored<StoreRows[C]>[]> {
    return this.write('upsert', write);
  }

  /** Writes the fields of each row over the stored ones. Answers all rows. */
  mergeCollection<C extends Collection>(
    row: StoreRows[C][],
    collectionName: C,
  ): Promise<Stored<StoreRows[C]>[]> {
    return this.write('mergeCollection', { collectionName, row });
  }

  /** Answers the rows that are left. */
  removeRows<C extends Collection>(collectionName: C, keys: Key[]): Promise<Stored<StoreRows[C]>[]> {
    return this.call(collectionName, 'removeRows', { rmIds: keys });
  }

  /** Removes rows of a collection that is too large to be answered. */
  dropRows(collectionName: Collection, keys: Key[]): Promise<unknown> {
    return this.call(collectionName, 'dropRows', { keys });
  }

  /** Empties a collection. */
  rmColl(collectionName: Collection): Promise<unknown> {
    return this.call(collectionName, 'rmColl', {});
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

  /** Saves what has changed, which otherwise happens every two seconds. */
  save(): Promise<void> {
    return this.genCall('save', undefined);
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

  /** Deletes all that comes from the server again, and leaves what only the device has. */
  empty(clubs: { club: string }[]): Promise<void> {
    this.leave();
    return this.genCall('empty', { clubs: clubs.map(({ club }) => club) });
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

  private write<C extends Collection>(
    method: Operation,
    { collectionName, row, updateField }: StoreWrite<C>,
    needs = {},
  ): Promise<Stored<StoreRows[C]>[]> {
    const isList = Array.isArray(row);
    try {
      const rows = pack(collectionName, isList ? row : [row]);
      return this.call(collectionName, method, { rows, isList, ...needs });
    } catch (error) {
      console.error('Could not write', collectionName, error);
      // The address book can't go on without its rows. A portrait is only fetched again.
      const matters =
        collectionName === StoreCollection.CONTACTS && updateField !== LocalImageField.localPortraitSource;
      return matters
        ? quiet(Promise.reject(new Error(`Could not write ${collectionName}`)))
        : Promise.resolve([]);
    }
  }

  private call<C extends Collection>(
    collectionName: C,
    method: Operation,
    needs: object,
  ): Promise<Stored<StoreRows[C]>[]> {
    const place = { collectionName, club: this.club };
    const scope = collections[collectionName].masterDb ? 'master' : 'club';
    const answer: Promise<unknown> = this.genCall(method, { ...place, ...needs } as never);
    // After a failure there is no list, and who asked goes on without rows.
    return this.current(scope, answer.then((rows) => rows ?? []) as Promise<Stored<StoreRows[C]>[]>);
  }

  /** The answer, unless what it belongs to was left meanwhile. */
  private current<T>(scope: 'master' | 'club', answer: Promise<T>): Promise<T> {
    const { session, club } = this;
    const checked = answer.then((value) => {
      if (session === this.session && (scope === 'master' || club === this.club)) return value;
      throw new RequestError(this.injector.get(LanguageService).text('socketErrors.club'), 'club');
    });
    return quiet(checked);
  }

  /** The store works on one call at a time, in their order. */
  private genCall<M extends Operation>(method: M, needs: Needs<M>): Promise<Answer<M>> {
    return new Promise((resolve) => {
      const request: StoreRequest = { method, uuid: crypto.randomUUID(), needs };
      const call: Call = { request, rows: [], resolve: resolve as Call['resolve'] };
      const early = this.early?.take(request);
      if (early) {
        request.uuid = early.uuid;
        this.underWay.set(early.uuid, call);
        for (const reply of early.replies) {
          this.answered(reply);
        }
        return;
      }

      this.waiting.push(call);
      this.next();
    });
  }

  private next(): void {
    if (!this.underWay.size) {
      this.post();
    }
  }

  private post(): void {
    const call = this.store && this.waiting.shift();
    if (!call) return;
    this.underWay.set(call.request.uuid, call);
    if (location.port === '9999') {
      setTimeout(() => this.logSlow(call), 5000);
    }
    this.store?.postMessage(call.request);
  }

  private logSlow({ request: { method, uuid } }: Call): void {
    if (this.underWay.has(uuid)) {
      console.info('The store still works on', method, uuid);
    }
  }

  /** Leaves nothing waiting in a page that may end. */
  private leavePage(): void {
    void this.save();
    while (this.store && this.waiting.length) {
      this.post();
    }
  }

  private startWorker(): void {
    try {
      const begun = this.hasStarted ? undefined : globalThis.ahead?.store;
      this.hasStarted = true;
      const worker =
        begun?.worker ??
        new Worker(new URL('./store.worker', import.meta.url), { type: 'module', name: 'store-worker' });
      worker.onerror = (event) => this.failed(event);
      if (begun) {
        this.early = new EarlyCalls(begun.calls);
      }
      this.use(worker);
      for (const data of begun?.said ?? []) {
        this.hear(data);
      }
    } catch {
      void this.startWithoutWorker();
    }
  }

  private async startWithoutWorker(): Promise<void> {
    console.info('Worker not supported');
    this.store = undefined;
    this.early = undefined;
    this.waiting.unshift(...this.underWay.values());
    this.underWay.clear();
    try {
      const { LocalStoreService } = await import('./local-store.service');
      this.use(new LocalStoreService());
    } catch {
      // On a poor connection both scripts may stay away.
      setTimeout(() => this.startWorker(), betweenStarts);
    }
  }

  private use(store: Store): void {
    this.store = store;
    store.onmessage = ({ data }) => this.hear(data);
    this.next();
  }

  private hear(data: StoreReply | StoreReport): void {
    if ('trouble' in data) {
      this.tell(data.trouble);
    } else if (this.underWay.has(data.uuid)) {
      this.answered(data);
    } else {
      this.early?.keep(data);
    }
  }

  private failed({ message }: ErrorEvent): void {
    if (!this.hasAnswered) return void this.startWithoutWorker();
    console.error('The store failed', message);
    for (const { request } of this.underWay.values()) {
      this.answered({ ...request, ret: undefined });
    }
  }

  private answered({ uuid, ret, rows, isPart }: StoreReply): void {
    this.hasAnswered = true;
    const call = this.underWay.get(uuid);
    if (!call) return;

    if (rows) {
      call.rows.push(...unpackAnswer(rows));
    }
    if (isPart) return;

    this.underWay.delete(uuid);
    this.next();
    call.resolve(rows ? call.rows : ret);
  }

  private tell(trouble: StorageProblem): void {
    // The last save may end after the app has.
    if (this.told.has(trouble) || this.app.destroyed) return;
    this.told.add(trouble);
    void this.injector.get(ToastService).presentToastWithOptions(`store.${trouble}`);
  }
}

function first<Row>(rows: Promise<Row[]>): Promise<Row | undefined> {
  return quiet(rows.then(([row]) => row));
}

/** Who doesn't wait for an answer needn't hear that it failed. */
function quiet<T>(answer: Promise<T>): Promise<T> {
  answer.catch(() => undefined);
  return answer;
}
