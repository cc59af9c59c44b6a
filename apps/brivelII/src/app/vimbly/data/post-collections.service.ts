import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { RequestError } from '@app/session/data/websocket.service';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { BehaviorSubject, combineLatest, distinctUntilChanged, map, type Observable } from 'rxjs';
import {
  type CollectionData,
  emptyCollection,
  type PostUpload,
  type TempPostItem,
  totalProgress,
  withoutTemporaryData,
} from './post-upload';

const { POST_UPLOADS } = StoreCollection;

/** The photos and videos that the user has picked for a post. Keeps them in memory and on the device. */
@Service()
export class PostCollectionsService {
  private readonly clubs = inject(ClubService);
  private readonly store = inject(StoreWorkerAdapterService);

  /** The collection of each club, by the club's code. */
  private readonly collections = new BehaviorSubject<ReadonlyMap<string, PostUpload>>(new Map());
  /** The ids of collections that are stored on the device. */
  private readonly storedCollections = new Set<string>();

  /** The collection of the current club. Undefined until the first file is picked. */
  readonly currentCollection: Observable<PostUpload | undefined> = combineLatest([
    this.collections,
    this.clubs.currentClub,
  ]).pipe(
    map(([collections, { club }]) => collections.get(club)),
    distinctUntilChanged(),
  );

  collectionOf(club: string): PostUpload | undefined {
    return this.collections.value.get(club);
  }

  getCurrentCollection(): PostUpload | undefined {
    return this.collectionOf(this.clubs.getCurrentClub().club);
  }

  /** Removes all collections from the memory, but not from the device. */
  clear(): void {
    this.collections.next(new Map());
  }

  /** Loads the stored collections, except for those that are open in another window. */
  async loadUnpublishedCollections(club: string): Promise<PostUpload[]> {
    await this.store.whenReady(POST_UPLOADS);
    const storedCollections = (await this.store.getCollectionData(POST_UPLOADS)) as unknown as PostUpload[];
    const unpublishedCollections: PostUpload[] = [];
    for (const collection of storedCollections) {
      const isOpenElsewhere = await isOpenInOtherWindow(collection.uuid);
      if (!isOpenElsewhere) {
        unpublishedCollections.push({ ...collection, club });
      }
    }
    return unpublishedCollections;
  }

  /** Continues with a collection that was stored on the device. */
  restoreCollection(storedCollection: PostUpload): void {
    lockCollection(storedCollection.uuid);
    this.storedCollections.add(storedCollection.uuid);
    this.setCollection(storedCollection);
  }

  async deleteFromDevice(collections: readonly PostUpload[]): Promise<void> {
    const uuids = collections.map(({ uuid }) => uuid);
    await this.store.removeRows(POST_UPLOADS, uuids);
  }

  /** Starts a new collection. It contains files that were picked while the previous one was being published. */
  startNextCollection(publishedCollection: PostUpload): readonly TempPostItem[] {
    const { club, data } = publishedCollection;
    const publishedKeys = new Set(data.tempPostItems.map(({ key }) => key));
    const currentItems = this.collectionOf(club)?.data.tempPostItems ?? [];
    const tempPostItems = currentItems.filter(({ key }) => !publishedKeys.has(key));
    const nextCollection = createCollection(club);
    const progress = totalProgress(tempPostItems);
    this.setCollection({ ...nextCollection, data: { ...nextCollection.data, tempPostItems, progress } });
    return tempPostItems;
  }

  stopPublishing({ club, uuid }: PostUpload): void {
    const currentCollection = this.collectionOf(club);
    if (currentCollection?.uuid === uuid) {
      this.setCollection({ ...currentCollection, publishing: false });
    }
  }

  storeNewsfeedPost(collection: PostUpload, newsfeedPost: NewsfeedPost): void {
    const currentCollection = this.collectionOf(collection.club);
    if (currentCollection?.uuid === collection.uuid) {
      this.setCollection({ ...currentCollection, newsfeedPost });
      this.storeCollection();
    }
  }

  isInCurrentClub({ club }: PostUpload): boolean {
    return this.clubs.getCurrentClub().club === club;
  }

  findCollectionOfItem(itemKey: string): PostUpload | undefined {
    const collections = [...this.collections.value.values()];
    return collections.find(({ data }) => data.tempPostItems.some(({ key }) => key === itemKey));
  }

  findItem(itemKey: string): TempPostItem | undefined {
    return this.findCollectionOfItem(itemKey)?.data.tempPostItems.find(({ key }) => key === itemKey);
  }

  setCollection(collection: PostUpload): void {
    const collections = new Map(this.collections.value);
    collections.set(collection.club, collection);
    this.collections.next(collections);
  }

  changeCollection(club: string, getChanges: (data: CollectionData) => Partial<CollectionData>): void {
    const collection = this.collectionOf(club) ?? createCollection(club);
    const data = { ...collection.data, ...getChanges(collection.data) };
    const progress = totalProgress(data.tempPostItems);
    this.setCollection({ ...collection, data: { ...data, progress } });
    this.storeCollection();
  }

  /** Changes an item in memory. `storeCollection()` stores it on the device. */
  changeItem(key: string, changes: Partial<TempPostItem>): void {
    const collection = this.findCollectionOfItem(key);
    if (!collection) return;

    const tempPostItems = collection.data.tempPostItems.map((item) =>
      item.key === key ? { ...item, ...changes } : item,
    );
    const progress = totalProgress(tempPostItems);
    this.setCollection({ ...collection, data: { ...collection.data, tempPostItems, progress } });
  }

  /** Stores the changes that were made while the user was in another club. */
  async storeAfterClubChange(): Promise<void> {
    await this.store.whenReady(POST_UPLOADS);
    this.storeCollection();
  }

  /**
   * Stores the current club's collection on the device, or deletes the stored one if the collection is empty. Changes
   * of another club's collection are stored when the user returns to that club.
   */
  storeCollection(changedItemKey?: string): void {
    const collection = this.getCurrentCollection();
    if (!collection) return;
    const isOfOtherClub = !!changedItemKey && this.findCollectionOfItem(changedItemKey) !== collection;
    if (isOfOtherClub) return;

    const storing = isEmptyCollection(collection)
      ? this.deleteStoredCollection(collection)
      : this.writeCollection(collection);
    storing.catch((error: unknown) => {
      if (!(error instanceof RequestError)) {
        console.error('The collection was not stored', error);
      }
    });
  }

  private writeCollection(collection: PostUpload): Promise<unknown> {
    this.storedCollections.add(collection.uuid);
    const row = { ...withoutTemporaryData(collection) };
    return this.store.updateStore({ collectionName: POST_UPLOADS, row });
  }

  private async deleteStoredCollection({ uuid }: PostUpload): Promise<void> {
    const wasStored = this.storedCollections.delete(uuid);
    if (wasStored) {
      await this.store.removeRows(POST_UPLOADS, [uuid]);
    }
  }
}

function createCollection(club: string): PostUpload {
  const uuid = crypto.randomUUID();
  lockCollection(uuid);
  return { uuid, club, data: emptyCollection };
}

function isEmptyCollection({ data }: PostUpload): boolean {
  return !data.tempPostItems.length && !data.caption && !data.displayTags.length;
}

const lockNameOf = (uuid: string) => `post-${uuid}`;

/** Locks a collection as long as this window is open, so that no other window offers to continue with it. */
function lockCollection(uuid: string): void {
  const keepLockForever = () => new Promise(() => undefined);
  void navigator.locks?.request(lockNameOf(uuid), keepLockForever);
}

async function isOpenInOtherWindow(uuid: string): Promise<boolean> {
  if (!navigator.locks) return false;
  return navigator.locks.request(lockNameOf(uuid), { ifAvailable: true }, (lock) => !lock);
}
