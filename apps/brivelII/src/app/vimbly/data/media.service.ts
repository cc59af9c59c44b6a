import { inject, Injector, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { isUploadCancelled } from '@app/platform/data/background-uploader.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { ClubMediaUpload } from '@app/shared/data/media/club-media-upload';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject, combineLatest, distinctUntilChanged, map, type Observable, skip } from 'rxjs';
import { mediaUpload } from '../vimbly.screens';
import { separateRefusedFiles } from './media-item';
import { PickedMediaService } from './picked-media.service';
import {
  type CollectionData,
  createItem,
  emptyCollection,
  isSameAsStored,
  isSameFile,
  isUploaded,
  isVideo,
  type PostUpload,
  type TempPostItem,
  totalProgress,
  withoutTemporaryData,
} from './post-upload';
import { getTagArray, type PickedTag, tagsForItem } from './resource-tags';

export type UploadScreen = 'collection' | 'collection-info' | 'media-tags';

const { POST_UPLOADS } = StoreCollection;
/** The id of the modal for uploads, which is also its CSS class. */
const UPLOAD_MODAL = 'media-upload-modal';

/**
 * Collects photos and videos for a post in the newsfeed, and uploads them as soon as they are picked. Each club has its
 * own collection, which is only uploaded while the user is in that club.
 */
@Service()
export class MediaService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly modalController = inject(ModalController);
  private readonly platform = inject(PlatformService);
  private readonly filePreviews = inject(PickedMediaService);
  private readonly modals = inject(ModalService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  /** The collection of each club, by the club's code. */
  private readonly collections = new BehaviorSubject<ReadonlyMap<string, PostUpload>>(new Map());
  private readonly uploadStatus = new BehaviorSubject('');
  /** Picked files that the server doesn't know yet, by the keys of their items. */
  private readonly files = new Map<string, File>();
  /** The running uploads, by the keys of their items. */
  private readonly uploads = new Map<string, ClubMediaUpload>();
  /** For each upload, the key of its item. */
  private readonly itemKeys = new WeakMap<ClubMediaUpload, string>();
  /** The ids of collections whose error message the user has already seen. */
  private readonly uploadFailed = new Set<string>();
  private readonly publishingCollections = new Set<string>();
  /** The clubs in which the user was already asked whether to continue with unpublished collections. */
  private readonly clubsWithOfferedPosts = new Set<string>();
  /** The ids of collections that are stored on the device. */
  private readonly storedCollections = new Set<string>();

  /** The photos and videos for a new post in the current club's newsfeed. Undefined until the first file is picked. */
  readonly currentNewsfeedPost: Observable<PostUpload | undefined> = combineLatest([
    this.collections,
    this.clubs.currentClub,
  ]).pipe(
    map(([collections, { club }]) => collections.get(club)),
    distinctUntilChanged(),
  );
  /** "show-banner" while the files of a post are uploaded before it is published, then "completed" or "failed". */
  readonly mediaUploadProgress: Observable<string> = this.uploadStatus;

  /** The visible page of the modal for uploads. */
  readonly whichPage = new BehaviorSubject<UploadScreen>('collection');

  constructor() {
    this.clubMedia.outcomes.subscribe(({ upload, clubMedia }) => this.handleUploadResult(upload, clubMedia));
    this.clubs.currentClubChanges.pipe(skip(1)).subscribe(({ club }) => void this.continueInClub(club));
    const signedInUserChanges = this.account.currentUser.pipe(
      map(({ userAccountId }) => userAccountId),
      distinctUntilChanged(),
      skip(1),
    );
    signedInUserChanges.subscribe(() => {
      this.collections.next(new Map());
      this.clubsWithOfferedPosts.clear();
    });
  }

  updatePage(page: UploadScreen): void {
    this.whichPage.next(page);
  }

  async createModal(): Promise<void> {
    const cssClass = this.platform.isNative ? [UPLOAD_MODAL] : ['modal-fullscreen-right', UPLOAD_MODAL];
    await this.modals.open(mediaUpload, {}, { ...sidePanel, id: UPLOAD_MODAL, cssClass });
  }

  /** Adds picked files and uploads them. An alert names the files that can't be used. */
  async addMedia(files: readonly File[]): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const translate = (key: string) => this.language.text(key);
    const { acceptedFiles, refusals } = separateRefusedFiles(files, translate);
    const newItems = this.addItems(club, acceptedFiles);
    // Process the files one after another, because a phone can't hold forty large photos in memory.
    for (const [key, file] of newItems) {
      const problem = await this.previewAndUpload(key, file);
      if (problem) {
        refusals.push(`${file.name}: ${translate(problem)}`);
      }
    }
    if (!refusals.length) return;

    await this.modals.whenAllOpened();
    void this.alerts.showMessage('mediaLibrary.notAdded', refusals.join('\n'));
  }

  /**
   * Creates an item for each file, and returns the files with the keys of their items. A missing file that the user
   * picks again keeps its previous item.
   */
  private addItems(club: string, files: readonly File[]): [key: string, file: File][] {
    const previousItems = this.collections.value.get(club)?.data.tempPostItems ?? [];
    const missingItems = new Set(previousItems.filter(({ missing }) => missing));
    const newItems: TempPostItem[] = [];
    const fileByKey = new Map<string, File>();
    for (const file of files) {
      const missingItem = [...missingItems].find((item) => isSameFile(item, file));
      if (missingItem) {
        missingItems.delete(missingItem);
        fileByKey.set(missingItem.key, file);
      } else {
        const newItem = createItem(file);
        newItems.push(newItem);
        fileByKey.set(newItem.key, file);
      }
    }
    this.addItemsToCollection(club, newItems, fileByKey);
    return [...fileByKey];
  }

  private addItemsToCollection(
    club: string,
    newItems: readonly TempPostItem[],
    fileByKey: ReadonlyMap<string, File>,
  ): void {
    for (const [key, file] of fileByKey) {
      this.files.set(key, file);
    }
    const markAsPicked = (item: TempPostItem) =>
      fileByKey.has(item.key) ? { ...item, missing: false } : item;
    this.changeCollection(club, ({ tempPostItems }) => ({
      tempPostItems: [...tempPostItems.map(markAsPicked), ...newItems],
    }));
  }

  /**
   * Adds a preview to an item, and starts its upload. If the file can't be read, the item is removed, and the result is
   * the translation key of the reason.
   */
  private async previewAndUpload(key: string, file: File): Promise<string | undefined> {
    const wasRemoved = !this.findItem(key);
    if (wasRemoved) return undefined;

    const preview = await this.filePreviews.createPreview(file);
    if ('fault' in preview) {
      this.removeItem(key);
      return preview.fault;
    }
    this.changeItem(key, preview);
    void this.startUpload(key, file);
    return undefined;
  }

  theCaption(caption: string): void {
    this.changeCollection(this.clubs.getCurrentClub().club, () => ({ caption }));
  }

  setItemCaption(key: string, caption: string): void {
    this.changeItem(key, { caption });
    this.storeCollection(key);
  }

  /** Changes the tags of one item, or of the whole collection if there is no key. */
  updateCheckedList(displayTags: readonly PickedTag[], itemKey?: string): void {
    if (itemKey) {
      this.setItemTags(itemKey, displayTags);
    } else {
      this.setCollectionTags(displayTags);
    }
  }

  private setItemTags(key: string, displayTags: readonly PickedTag[]): void {
    this.changeItem(key, { displayTags });
    this.storeCollection(key);
  }

  private setCollectionTags(displayTags: readonly PickedTag[]): void {
    const { club } = this.clubs.getCurrentClub();
    this.changeCollection(club, () => ({ displayTags }));
  }

  /**
   * Removes an item from the collection. A running upload is cancelled, and an uploaded file is deleted from the
   * library.
   */
  async remove(key: string): Promise<void> {
    const item = this.findItem(key);
    const upload = this.uploads.get(key);
    const file = this.files.get(key);
    if (!item) return;

    this.removeItem(key);
    if (upload) {
      await this.clubMedia.cancelUpload(upload);
    } else if (file) {
      await this.clubMedia.cancelUploadOf(file);
    } else if (item.clubMediaId) {
      await this.clubMedia.rmClubMedia(item.clubMediaId).catch((error: unknown) => {
        if (!(error instanceof RequestError)) throw error;
      });
    }
  }

  /** Removes the item of an upload that was cancelled on another page, such as the list of uploads. */
  removeUpload(upload: ClubMediaUpload): void {
    // Uploads that the server doesn't know yet are missing in `itemKeys`, so find the item by its file.
    const key = this.itemKeys.get(upload) ?? this.findKeyOfFile(upload.file);
    if (key) {
      this.removeItem(key);
    }
  }

  private findKeyOfFile(searchedFile: Blob | undefined): string | undefined {
    for (const [key, file] of this.files) {
      if (file === searchedFile) return key;
    }
    return undefined;
  }

  uploadOf(key: string): ClubMediaUpload | undefined {
    return this.uploads.get(key);
  }

  /** Uploads a failed file again. */
  async retry(key: string): Promise<void> {
    const upload = this.uploads.get(key);
    const file = this.files.get(key);
    this.changeItem(key, { error: undefined });
    if (upload) {
      await this.clubMedia.reTryUpload(upload).catch((error: unknown) => upload.fail(error));
    } else if (file) {
      await this.startUpload(key, file);
    }
  }

  /** Marks the collection as ready. The post appears as soon as all files are uploaded. */
  async checkHasFinishedUpload(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const collection = this.collections.value.get(club);
    if (!collection?.data.tempPostItems.length) return;

    this.markAsReadyToPublish(collection);
    this.retryFailedUploads(collection);
    await this.publishIfComplete(club);
  }

  private markAsReadyToPublish(collection: PostUpload): void {
    this.uploadFailed.delete(collection.uuid);
    this.setCollection({ ...collection, publishing: true });
    this.storeCollection();
    this.uploadStatus.next('show-banner');
  }

  private retryFailedUploads({ data }: PostUpload): void {
    for (const { key, error } of data.tempPostItems) {
      const hasFailed = !!error || this.uploads.get(key)?.status === 'FAILED';
      if (hasFailed) {
        void this.retry(key);
      }
    }
  }

  /** Offers to continue with collections that weren't published before the app was closed. */
  async finishPendingPosts(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    if (!club || this.clubsWithOfferedPosts.has(club)) return;

    this.clubsWithOfferedPosts.add(club);
    try {
      const collections = await this.loadUnpublishedCollections(club);
      if (collections.length) {
        await this.offerToContinue(collections);
      }
    } catch (error) {
      // The user has switched clubs. Ask again when they return.
      if (!(error instanceof RequestError)) throw error;
      this.clubsWithOfferedPosts.delete(club);
    }
  }

  /** Loads the stored collections, except for those that are open in another window. */
  private async loadUnpublishedCollections(club: string): Promise<PostUpload[]> {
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

  private async offerToContinue(collections: readonly PostUpload[]): Promise<void> {
    const question = this.language.text('mediaUpload.pendingPosts', { count: collections.length });
    const answer = await this.alerts.ask('', question, { no: 'No', yes: 'Yes', cancel: '' });
    if (answer === 'yes') {
      await this.continueCollections(collections);
    }
    // Without an answer, the collections stay on the device, and the user is asked again at the next start.
    if (answer === 'no') {
      const uuids = collections.map(({ uuid }) => uuid);
      await this.store.removeRows(POST_UPLOADS, uuids);
    }
  }

  /** Publishes collections for which the user had already tapped "Publish". For all others, the upload page opens. */
  private async continueCollections(storedCollections: readonly PostUpload[]): Promise<void> {
    for (const storedCollection of storedCollections) {
      const { club, uuid } = storedCollection;
      // A club can have only one collection at a time. The user is asked about the next one when the app starts again.
      const hasCollection = !!this.collections.value.get(club)?.data.tempPostItems.length;
      if (hasCollection) continue;

      lockCollection(uuid);
      this.storedCollections.add(uuid);
      this.setCollection(storedCollection);
      await this.restoreItems(storedCollection);
      if (this.collections.value.get(club)?.publishing) {
        this.uploadStatus.next('show-banner');
        await this.publishIfComplete(club);
      } else {
        void this.createModal();
      }
    }
  }

  /**
   * Continues uploads that were interrupted when the app was closed, and finds files that are already in the library.
   */
  private async restoreItems({ club, data, uuid }: PostUpload): Promise<void> {
    const unfinishedUploads = [...(await this.clubMedia.loadUnfinishedUploads())];
    const itemsWithoutUpload: TempPostItem[] = [];
    for (const item of data.tempPostItems) {
      if (isUploaded(item)) continue;

      const upload = takeUploadOf(item, uuid, unfinishedUploads);
      if (upload) {
        this.restoreUpload(item.key, upload);
      } else {
        itemsWithoutUpload.push(item);
      }
    }
    if (itemsWithoutUpload.length) {
      await this.restoreFromLibrary(itemsWithoutUpload, data);
      this.stopPublishingWithMissingFiles(club);
    }
    this.storeCollection();
  }

  private restoreUpload(itemKey: string, upload: ClubMediaUpload): void {
    this.trackUpload(itemKey, upload);
    if (upload.file) {
      void this.restorePreview(itemKey, upload.file);
    }
  }

  /** If files are missing, the post isn't published automatically. The user has to decide what to do. */
  private stopPublishingWithMissingFiles(club: string): void {
    const collection = this.collections.value.get(club);
    if (collection?.data.tempPostItems.some(({ missing }) => missing)) {
      this.setCollection({ ...collection, publishing: false });
    }
  }

  /** Looks for the files of these items in the library, and marks items as missing if their file isn't there. */
  private async restoreFromLibrary(items: readonly TempPostItem[], data: CollectionData): Promise<void> {
    const usedIds = new Set(data.tempPostItems.map(({ clubMediaId }) => clubMediaId));
    const ownMedia = await this.loadOwnMedia();
    const uploadedMedia = ownMedia.filter(({ mediaDirectory }) => mediaDirectory);
    for (const item of items) {
      const mediaWithSameId = uploadedMedia.find(({ clubMediaId }) => clubMediaId === item.clubMediaId);
      const unusedMedia = uploadedMedia.filter(({ clubMediaId }) => !usedIds.has(clubMediaId));
      // A file that was picked without a connection has no id on this device, so recognise it by its name and size.
      const media = mediaWithSameId ?? unusedMedia.find((candidate) => isSameAsStored(item, candidate));
      if (media) {
        usedIds.add(media.clubMediaId);
        this.changeItem(item.key, withLibraryData(item, media));
      } else {
        this.changeItem(item.key, { clubMediaId: undefined, progress: 0, missing: true });
      }
    }
  }

  private async restorePreview(key: string, file: Blob): Promise<void> {
    let previewSource = file;
    if (file.type.startsWith('image/')) {
      // Read the picture now, because the device's copy is deleted as soon as the upload is complete.
      const bytes = await file.arrayBuffer().catch(() => undefined);
      if (!bytes) return;
      previewSource = new Blob([bytes], { type: file.type });
    }
    const preview = await this.filePreviews.createPreview(previewSource);
    if ('imageSrc' in preview) {
      this.changeItem(key, preview);
    }
  }

  /**
   * Continues with the club's collection when the user switches to the club. If there is none, offers stored
   * collections.
   */
  private async continueInClub(club: string): Promise<void> {
    const collection = this.collections.value.get(club);
    if (!collection) return this.finishPendingPosts();

    await this.store.whenReady(POST_UPLOADS);
    this.storeCollection();
    for (const { key, clubMediaId } of collection.data.tempPostItems) {
      const file = this.files.get(key);
      if (file && !clubMediaId) {
        void this.startUpload(key, file);
      }
    }
    await this.publishIfComplete(club);
  }

  private async startUpload(key: string, file: File): Promise<void> {
    const collection = this.findCollection(key);
    const item = this.findItem(key);
    // If the user has switched clubs, the upload waits until they return.
    if (!collection || !item || item.clubMediaId || !this.isInCurrentClub(collection)) return;

    try {
      const upload = isVideo(item)
        ? await this.clubMedia.uploadVideoSelected(file, undefined, collection.uuid)
        : await this.clubMedia.uploadImgSelected(file, collection.uuid);
      if (!upload) throw new RequestError(this.language.text('mediaLibrary.wrongType'));

      const isStillNeeded = !!this.findItem(key) && upload.club === collection.club;
      if (!isStillNeeded) {
        void this.clubMedia.cancelUpload(upload);
        return;
      }
      this.files.delete(key);
      this.trackUpload(key, upload);
      this.storeCollection(key);
    } catch (error) {
      if (isUploadCancelled(error)) {
        this.removeItem(key);
      } else if (this.isInCurrentClub(collection) && this.findItem(key)) {
        this.changeItem(key, { error: error instanceof Error ? error.message : '' });
        await this.showErrorMessage(collection);
      }
    }
  }

  /** Shows the progress of an upload in its item. */
  private trackUpload(key: string, upload: ClubMediaUpload): void {
    this.uploads.set(key, upload);
    this.itemKeys.set(upload, key);
    const { clubMediaId, originalFileName } = upload;
    this.changeItem(key, { clubMediaId, originalFileName });
    upload.getUploadProgress().subscribe((fraction) => {
      const progress = Math.floor(fraction * 100);
      const item = this.findItem(key);
      if (!item || isUploaded(item)) return;

      // A repeated upload can have a new id.
      const hasNewId = item.clubMediaId !== upload.clubMediaId;
      if (hasNewId || item.progress !== progress) {
        this.changeItem(key, { progress, clubMediaId: upload.clubMediaId });
      }
      if (hasNewId) {
        this.storeCollection(key);
      }
    });
  }

  private handleUploadResult(upload: ClubMediaUpload, clubMedia: ClubMedia | undefined): void {
    const key = this.itemKeys.get(upload) ?? '';
    const collection = this.findCollection(key);
    const item = this.findItem(key);
    if (!collection || !item) return;

    if (clubMedia) {
      this.uploads.delete(key);
      this.filePreviews.releasePreview(item);
      this.changeItem(key, { ...withLibraryData(item, clubMedia), imageSrc: undefined });
      this.storeCollection(key);
      void this.publishIfComplete(collection.club);
    }
    // An upload continues by itself after a lost connection, so only show other errors.
    else if (!upload.interrupted) {
      void this.showErrorMessage(collection);
    }
  }

  /** Publishes the post if all files are uploaded and the user is in the club. */
  private async publishIfComplete(club: string): Promise<void> {
    const collection = this.collections.value.get(club);
    const items = collection?.data.tempPostItems ?? [];
    const isComplete = items.every(isUploaded);
    if (!collection?.publishing || !isComplete) return;
    if (!items.length) {
      this.setCollection({ ...collection, publishing: false });
      this.uploadStatus.next('');
      return;
    }
    const { uuid } = collection;
    const isAlreadyHandled = this.publishingCollections.has(uuid) || this.uploadFailed.has(uuid);
    if (!this.isInCurrentClub(collection) || isAlreadyHandled) return;

    const deletedCount = await this.publishCollection(collection);
    if (deletedCount) {
      void this.toasts.presentToast(this.language.text('mediaUpload.deleted', { count: deletedCount }));
      await this.publishIfComplete(club);
    }
  }

  /**
   * Publishes the post and returns 0. If the server refuses the post because photos were deleted from the library,
   * returns the number of these photos. The caller can then try again without them.
   */
  private async publishCollection(collection: PostUpload): Promise<number> {
    this.publishingCollections.add(collection.uuid);
    try {
      const post = await this.startNewsfeedPost(collection);
      await this.updateTags(collection, post);
      await this.updatePostItems(collection, post);
      await this.doPublish(collection, post);
      return 0;
    } catch (error) {
      return await this.removeDeletedItemsOrShowError(collection, error);
    } finally {
      this.publishingCollections.delete(collection.uuid);
    }
  }

  /**
   * Handles an error while publishing. If photos were deleted from the library, removes them from the collection, and
   * returns their number. Shows any other error, and returns 0.
   */
  private async removeDeletedItemsOrShowError(collection: PostUpload, error: unknown): Promise<number> {
    if (!(error instanceof RequestError)) {
      console.error('An error occurred:', error);
    }
    if (!this.isInCurrentClub(collection)) return 0;

    const isRefused = error instanceof RequestError && error.reason === 'refused';
    if (!isRefused) {
      await this.showErrorMessage(collection);
      return 0;
    }
    const deletedCount = await this.removeDeletedItems(collection).catch(() => 0);
    if (!deletedCount) {
      await this.showErrorMessage(collection, error.message);
    }
    return deletedCount;
  }

  /** Removes items that were deleted from the library. Returns their number. */
  private async removeDeletedItems({ data }: PostUpload): Promise<number> {
    const ownMedia = await this.loadOwnMedia();
    const existingIds = new Set(ownMedia.map(({ clubMediaId }) => clubMediaId));
    const deletedItems = data.tempPostItems.filter(({ clubMediaId = 0 }) => !existingIds.has(clubMediaId));
    for (const { key } of deletedItems) {
      this.removeItem(key);
    }
    return deletedItems.length;
  }

  private async loadOwnMedia(): Promise<ClubMedia[]> {
    const { userAccountId } = this.account.getCurrentUser();
    const answer = await this.socket.request('getUserClubMedia', { userAccountId, excludeCreatomate: true });
    return answer.userClubMedia;
  }

  /** Reuses the post of a previous attempt if its content is the same. Otherwise creates a new one. */
  private async startNewsfeedPost(collection: PostUpload): Promise<NewsfeedPost> {
    const { caption, tempPostItems } = collection.data;
    const mediaIds = tempPostItems.flatMap(({ clubMediaId }) => clubMediaId ?? []);
    const previousPost = collection.newsfeedPost;
    const isUnchanged =
      previousPost?.multiPostCaption === caption &&
      previousPost.postItems.map(({ clubMediaId }) => clubMediaId).join() === mediaIds.join();
    if (isUnchanged) return previousPost;

    const newPost = requireAnswer(await this.clubMedia.createNewsfeedPost(mediaIds, caption));
    // The previous attempt has already saved the tags of the library's items.
    const savedTags = (previousPost?.resourceTags ?? []).filter(
      ({ resourceType }) => resourceType === 'CLUB_MEDIA',
    );
    const post = { ...newPost, resourceTags: [...(newPost.resourceTags ?? []), ...savedTags] };
    this.storeNewsfeedPost(collection, post);
    return post;
  }

  /** Saves the tags that the server doesn't have yet, and deletes those that the user has removed. */
  private async updateTags(collection: PostUpload, post: NewsfeedPost): Promise<void> {
    const tags = getTagsToSave(collection.data, post);
    const savedTagsByKey = new Map((post.resourceTags ?? []).map((tag) => [tagKeyOf(tag), tag]));
    const savedTags = [...savedTagsByKey.values()];
    const keysToSave = new Set(tags.map(tagKeyOf));
    const newTags = tags.filter((tag) => !savedTagsByKey.has(tagKeyOf(tag)));
    const removedTags = savedTags.filter((tag) => !keysToSave.has(tagKeyOf(tag)));

    const newSavedTags = newTags.length ? requireAnswer(await this.clubMedia.addMediaTags(newTags)) : [];
    if (removedTags.length) {
      await this.clubMedia.removeResourceTags(
        removedTags.flatMap(({ resourceTagId }) => resourceTagId ?? []),
      );
    }
    if (newSavedTags.length || removedTags.length) {
      const keptTags = savedTags.filter((tag) => !removedTags.includes(tag));
      this.storeNewsfeedPost(collection, { ...post, resourceTags: [...keptTags, ...newSavedTags] });
    }
  }

  /** Saves the captions of the photos. */
  private async updatePostItems({ data, newsfeedPost }: PostUpload, post: NewsfeedPost): Promise<void> {
    // On a reused post, also save empty captions, because the previous attempt may have saved a text that the user
    // has deleted since.
    const mayHaveOldCaptions = newsfeedPost?.newsfeedPostId === post.newsfeedPostId;
    const itemsToSave = data.tempPostItems.filter(({ caption }) => caption.trim() || mayHaveOldCaptions);
    await Promise.all(
      itemsToSave.map(async ({ clubMediaId = 0, caption }) => {
        const postItem = post.postItems.find((item) => item.clubMediaId === clubMediaId);
        const postItemId = requireAnswer(postItem?.postItemId);
        requireAnswer(await this.clubMedia.updatePostItem(postItemId, caption.trim(), clubMediaId));
      }),
    );
  }

  private async doPublish(collection: PostUpload, { newsfeedPostId }: NewsfeedPost): Promise<void> {
    const post = requireAnswer(await this.clubMedia.publishNewsfeed(newsfeedPostId));
    const remainingItems = this.startNextCollection(collection);
    this.uploadStatus.next('completed');
    await this.store.removeRows(POST_UPLOADS, [collection.uuid]);
    this.storeCollection();

    const { NewsfeedService } = await import('@app/newsfeed/data/newsfeed.service');
    const newsfeed = this.injector.get(NewsfeedService);
    await newsfeed.mergeNew([post], { keepOldPosts: true });
    const topModal = await this.modalController.getTop();
    if (topModal?.id === UPLOAD_MODAL && !remainingItems.length) {
      await topModal.dismiss();
    }
    // Don't wait for the answer, so that the next collection can continue.
    void this.offerToViewPost(collection, () => newsfeed.openPost(newsfeedPostId));
  }

  /** Starts a new collection. It contains files that were picked while the previous one was being published. */
  private startNextCollection(publishedCollection: PostUpload): readonly TempPostItem[] {
    const { club, data } = publishedCollection;
    const publishedKeys = new Set(data.tempPostItems.map(({ key }) => key));
    const currentItems = this.collections.value.get(club)?.data.tempPostItems ?? [];
    const tempPostItems = currentItems.filter(({ key }) => !publishedKeys.has(key));
    const nextCollection = createCollection(club);
    const progress = totalProgress(tempPostItems);
    this.setCollection({ ...nextCollection, data: { ...nextCollection.data, tempPostItems, progress } });
    return tempPostItems;
  }

  private async offerToViewPost({ data }: PostUpload, openPost: () => Promise<unknown>): Promise<void> {
    const pictureUrl = `${Environment.mediaStorage}/${data.tempPostItems[0]?.thumbsDirectory}/d.png`;
    const wantsToView = await this.alerts.confirm(
      'mediaUpload.done',
      markup`<img src="${pictureUrl}" alt="">`,
      'mediaUpload.view',
      'mediaUpload.dismiss',
    );
    if (wantsToView) {
      await openPost();
    }
  }

  /** Tells the user once that publishing failed. `reason` is the server's explanation. */
  private async showErrorMessage(collection: PostUpload, reason?: string): Promise<void> {
    if (this.uploadFailed.has(collection.uuid)) return;

    this.uploadFailed.add(collection.uuid);
    this.uploadStatus.next('failed');
    this.stopPublishing(collection);
    const wantsToOpen = await this.alerts.confirm(
      'Error Saving Post',
      'Please open the post to edit and try again',
      'mediaUpload.openPost',
      undefined,
      { subHeader: reason },
    );
    if (!wantsToOpen) return;

    const topModal = await this.modalController.getTop();
    if (topModal?.id !== UPLOAD_MODAL) {
      // Don't wait until the modal is closed, because the user may publish again from there.
      void this.createModal();
    }
  }

  private stopPublishing({ club, uuid }: PostUpload): void {
    const currentCollection = this.collections.value.get(club);
    if (currentCollection?.uuid === uuid) {
      this.setCollection({ ...currentCollection, publishing: false });
    }
  }

  private storeNewsfeedPost(collection: PostUpload, newsfeedPost: NewsfeedPost): void {
    const currentCollection = this.collections.value.get(collection.club);
    if (currentCollection?.uuid === collection.uuid) {
      this.setCollection({ ...currentCollection, newsfeedPost });
      this.storeCollection();
    }
  }

  private isInCurrentClub({ club }: PostUpload): boolean {
    return this.clubs.getCurrentClub().club === club;
  }

  private findCollection(itemKey: string): PostUpload | undefined {
    const collections = [...this.collections.value.values()];
    return collections.find(({ data }) => data.tempPostItems.some(({ key }) => key === itemKey));
  }

  private findItem(itemKey: string): TempPostItem | undefined {
    return this.findCollection(itemKey)?.data.tempPostItems.find(({ key }) => key === itemKey);
  }

  private setCollection(collection: PostUpload): void {
    const collections = new Map(this.collections.value);
    collections.set(collection.club, collection);
    this.collections.next(collections);
  }

  private changeCollection(
    club: string,
    getChanges: (data: CollectionData) => Partial<CollectionData>,
  ): void {
    const collection = this.collections.value.get(club) ?? createCollection(club);
    const data = { ...collection.data, ...getChanges(collection.data) };
    const progress = totalProgress(data.tempPostItems);
    this.setCollection({ ...collection, data: { ...data, progress } });
    this.storeCollection();
  }

  /** Changes an item in memory. `storeCollection()` stores it on the device. */
  private changeItem(key: string, changes: Partial<TempPostItem>): void {
    const collection = this.findCollection(key);
    if (!collection) return;

    const tempPostItems = collection.data.tempPostItems.map((item) =>
      item.key === key ? { ...item, ...changes } : item,
    );
    const progress = totalProgress(tempPostItems);
    this.setCollection({ ...collection, data: { ...collection.data, tempPostItems, progress } });
  }

  private removeItem(key: string): void {
    const collection = this.findCollection(key);
    const item = this.findItem(key);
    if (!collection || !item) return;

    this.filePreviews.releasePreview(item);
    this.files.delete(key);
    this.uploads.delete(key);
    this.changeCollection(collection.club, ({ tempPostItems }) => ({
      tempPostItems: tempPostItems.filter((otherItem) => otherItem.key !== key),
    }));
    void this.publishIfComplete(collection.club);
  }

  /**
   * Stores the current club's collection on the device, or deletes the stored one if the collection is empty. Changes
   * of another club's collection are stored when the user returns to that club.
   */
  private storeCollection(changedItemKey?: string): void {
    const { club } = this.clubs.getCurrentClub();
    const collection = this.collections.value.get(club);
    if (!collection) return;
    const isOfOtherClub = !!changedItemKey && this.findCollection(changedItemKey) !== collection;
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

/** Adds the library's data to an item, and keeps the user's caption and tags. */
const withLibraryData = (item: TempPostItem, clubMedia: ClubMedia): TempPostItem => ({
  ...clubMedia,
  ...item,
  clubMediaId: clubMedia.clubMediaId,
  mediaDirectory: clubMedia.mediaDirectory,
  thumbsDirectory: clubMedia.thumbsDirectory,
  totalStorageSize: clubMedia.totalStorageSize,
  progress: 100,
  error: undefined,
  missing: false,
});

function isEmptyCollection({ data }: PostUpload): boolean {
  return !data.tempPostItems.length && !data.caption && !data.displayTags.length;
}

/** Finds the unfinished upload of an item, and removes it from `uploads`. */
function takeUploadOf(
  { clubMediaId = 0, size }: TempPostItem,
  collectionUuid: string,
  uploads: ClubMediaUpload[],
): ClubMediaUpload | undefined {
  const index = uploads.findIndex((upload) => {
    if (clubMediaId > 0) return upload.clubMediaId === clubMediaId;
    // The app may have been closed before the server knew the file, so compare the size.
    return upload.batchUuid === collectionUuid && upload.file?.size === size;
  });
  return index < 0 ? undefined : uploads.splice(index, 1)[0];
}

/** All tags of a post and its photos. */
function getTagsToSave({ tempPostItems, displayTags }: CollectionData, post: NewsfeedPost): ResourceTag[] {
  const tagsOfItems = tempPostItems.flatMap(({ clubMediaId, displayTags: itemTags }) => {
    const tagsInPost = itemTags.map((tag) => ({ ...tag, clubMediaId }));
    // Tag the library's item, too, so that it can be found by its tags even after the post is deleted.
    const tagsInLibrary = tagsForItem(itemTags, displayTags).map((tag) => ({
      ...tag,
      clubMediaId,
      fromVimbly: true,
    }));
    return [...tagsInPost, ...tagsInLibrary];
  });
  return getTagArray([...tagsOfItems, ...displayTags], post);
}

/** A key that is the same for a new tag and for its saved version. */
const tagKeyOf = ({ resourceId, resourceType, targetId, targetType }: PickedTag) =>
  [resourceType, resourceId, targetType, targetId].join();

/** Returns the server's answer, or fails if there is none. */
function requireAnswer<T>(answer: T | undefined): T {
  if (!answer) throw new RequestError('No answer');
  return answer;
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
