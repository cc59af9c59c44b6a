import { inject, Injectable, Injector } from '@angular/core';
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
import type { ClubMedia } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject, combineLatest, distinctUntilChanged, map, type Observable, skip } from 'rxjs';
import { mediaUpload } from '../vimbly.screens';
import { findMediaProblem } from './media-item';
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
const UPLOAD_MODAL = 'media-upload-modal';

/**
 * Collects photos and videos for a single post in the newsfeed. They are uploaded as soon as they are picked. Each club
 * has its own collection, which pauses while the person is in another club. If the app is closed before publishing, it
 * offers to continue at the next start.
 */
@Injectable({ providedIn: 'root' })
export class MediaService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly media = inject(ClubMediaService);
  private readonly modalController = inject(ModalController);
  private readonly platform = inject(PlatformService);
  private readonly filePreviews = inject(PickedMediaService);
  private readonly modals = inject(ModalService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /** The collections by club. */
  private readonly collections = new BehaviorSubject<ReadonlyMap<string, PostUpload>>(new Map());
  private readonly uploadStatus = new BehaviorSubject('');
  /** Files whose upload hasn't been announced to the server yet, by the keys of their items. */
  private readonly files = new Map<string, File>();
  private readonly uploads = new Map<string, ClubMediaUpload>();
  private readonly itemKeys = new WeakMap<ClubMediaUpload, string>();
  /** Collections whose errors the person has already seen. */
  private readonly uploadFailed = new Set<string>();
  private readonly publishingCollections = new Set<string>();
  private readonly checkedClubs = new Set<string>();
  /** Collections that are stored on the device. */
  private readonly storedCollections = new Set<string>();

  /** The collection of the current club. Undefined until something is picked. */
  readonly currentNewsfeedPost: Observable<PostUpload | undefined> = combineLatest([
    this.collections,
    this.clubs.currentClub,
  ]).pipe(
    map(([batches, { club }]) => batches.get(club)),
    distinctUntilChanged(),
  );
  /** "show-banner" while a post waits for its files, then "completed" or "failed". */
  readonly mediaUploadProgress: Observable<string> = this.uploadStatus;

  /** The page of the upload that is open. */
  readonly whichPage = new BehaviorSubject<UploadScreen>('collection');

  constructor() {
    this.media.outcomes.subscribe(({ upload, clubMedia }) => this.handleUploadResult(upload, clubMedia));
    this.clubs.currentClubChanges.pipe(skip(1)).subscribe(({ club }) => void this.continueInClub(club));
    this.account.currentUser
      .pipe(
        map(({ userAccountId }) => userAccountId),
        distinctUntilChanged(),
        skip(1),
      )
      .subscribe(() => {
        this.collections.next(new Map());
        this.checkedClubs.clear();
      });
  }

  updatePage(page: UploadScreen): void {
    this.whichPage.next(page);
  }

  async createModal(): Promise<void> {
    const cssClass = [...(this.platform.isNative ? [] : ['modal-fullscreen-right']), UPLOAD_MODAL];
    await this.modals.open(mediaUpload, {}, { ...sidePanel, id: UPLOAD_MODAL, cssClass });
  }

  /** Adds picked files. If some can't be used, an alert names them, and the others are still uploaded. */
  async addMedia(files: readonly File[]): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const refused: string[] = [];
    const refuse = ({ name }: File, why: string) => refused.push(`${name}: ${this.language.text(why)}`);
    const taken = files.filter((file) => {
      const fault = findMediaProblem(file);
      if (fault) {
        refuse(file, fault);
      }
      return !fault;
    });
    const items = this.addItems(club, taken);
    // Process the files one after another, because a phone can't hold forty large photos in memory.
    for (const [key, file] of items) {
      if (!this.findItem(key)) continue;
      const found = await this.filePreviews.createPreview(file);
      if ('fault' in found) {
        refuse(file, found.fault);
        this.removeItem(key);
        continue;
      }
      this.changeItem(key, found);
      void this.start(key, file);
    }
    if (!refused.length) return;

    await this.modals.whenAllOpened();
    void this.alerts.showMessage('mediaLibrary.notAdded', refused.join('\n'));
  }

  theCaption(caption: string): void {
    this.changeCollection(this.clubs.getCurrentClub().club, () => ({ caption }));
  }

  setItemCaption(key: string, caption: string): void {
    this.changeItem(key, { caption });
    this.storeCollection(key);
  }

  /** Changes the tags of one item, or of the whole collection if there is no key. */
  updateCheckedList(displayTags: readonly PickedTag[], key?: string): void {
    if (!key) return this.changeCollection(this.clubs.getCurrentClub().club, () => ({ displayTags }));
    this.changeItem(key, { displayTags });
    this.storeCollection(key);
  }

  /** Removes an item. Its upload is cancelled, or its file is deleted from the library. */
  async remove(key: string): Promise<void> {
    const item = this.findItem(key);
    const [upload, file] = [this.uploads.get(key), this.files.get(key)];
    if (!item) return;

    this.removeItem(key);
    if (upload) return this.media.cancelUpload(upload);
    if (file) return this.media.cancelUploadOf(file);
    if (!item.clubMediaId) return;
    await this.media.rmClubMedia(item.clubMediaId).catch((error: unknown) => {
      if (!(error instanceof RequestError)) throw error;
    });
  }

  /** Removes the item of an upload that was cancelled elsewhere. */
  removeUpload(upload: ClubMediaUpload): void {
    // Without a connection, the upload has no id yet, so find the item by its file.
    const [known] = [...this.files].find(([, file]) => file === upload.file) ?? [];
    const key = this.itemKeys.get(upload) ?? known;
    if (key) {
      this.removeItem(key);
    }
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
      await this.media.reTryUpload(upload).catch((error: unknown) => upload.fail(error));
    } else if (file) {
      await this.start(key, file);
    }
  }

  /** Marks the collection as ready. The post appears as soon as all files are uploaded. */
  async checkHasFinishedUpload(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const batch = this.collections.value.get(club);
    if (!batch?.data.tempPostItems.length) return;

    this.uploadFailed.delete(batch.uuid);
    this.setCollection({ ...batch, publishing: true });
    this.storeCollection();
    this.uploadStatus.next('show-banner');
    for (const { key, error } of batch.data.tempPostItems) {
      if (error || this.uploads.get(key)?.status === 'FAILED') {
        void this.retry(key);
      }
    }
    await this.publishIfComplete(club);
  }

  /** Offers to continue with collections that weren't published before the app was closed. */
  async finishPendingPosts(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    if (!club || this.checkedClubs.has(club)) return;
    this.checkedClubs.add(club);
    try {
      await this.store.whenReady(POST_UPLOADS);
      const rows = (await this.store.getCollectionData(POST_UPLOADS)) as unknown as PostUpload[];
      const left: PostUpload[] = [];
      for (const row of rows) {
        if (await isUnlocked(row.uuid)) {
          left.push({ ...row, club });
        }
      }
      if (!left.length) return;
      const count = left.length;
      const question = this.language.text('mediaUpload.pendingPosts', { count });
      const answer = await this.alerts.ask('', question, { no: 'No', yes: 'Yes', cancel: '' });
      if (answer === 'yes') {
        await this.continueCollections(left);
      }
      // Delete the collections only if the person said no. If they just closed the question, ask again at the next
      // start.
      else if (answer === 'no') {
        const uuids = left.map(({ uuid }) => uuid);
        await this.store.removeRows(POST_UPLOADS, uuids);
      }
    } catch (error) {
      // The person has switched clubs. Ask again when they return.
      if (!(error instanceof RequestError)) throw error;
      this.checkedClubs.delete(club);
    }
  }

  /** Publishes collections that were ready and only waited for the server. For others, the upload page opens. */
  private async continueCollections(rows: readonly PostUpload[]): Promise<void> {
    for (const row of rows) {
      const { club } = row;
      // There can be only one collection at a time. Others are offered at the next start.
      if (this.collections.value.get(club)?.data.tempPostItems.length) continue;
      lockCollection(row.uuid);
      this.storedCollections.add(row.uuid);
      this.setCollection(row);
      await this.restoreItems(row);
      if (!this.collections.value.get(club)?.publishing) {
        void this.createModal();
        continue;
      }
      this.uploadStatus.next('show-banner');
      await this.publishIfComplete(club);
    }
  }

  /** Finds out what has happened to each file since the app was closed. */
  private async restoreItems({ club, data, uuid }: PostUpload): Promise<void> {
    const pending = [...(await this.media.loadUnfinishedUploads())];
    const unknown = data.tempPostItems.filter((item) => {
      const { key, clubMediaId = 0, size } = item;
      if (isUploaded(item)) return false;

      // The app may have been closed before the server knew the file, so compare the size.
      const at = pending.findIndex((one) =>
        clubMediaId > 0 ? one.clubMediaId === clubMediaId : one.batchUuid === uuid && one.file?.size === size,
      );
      const [upload] = at < 0 ? [] : pending.splice(at, 1);
      if (!upload) return true;

      this.trackUpload(key, upload);
      if (upload.file) {
        void this.restorePreview(key, upload.file);
      }
      return false;
    });
    if (!unknown.length) return this.storeCollection();

    const taken = new Set(data.tempPostItems.map(({ clubMediaId }) => clubMediaId));
    const arrived = (await this.loadOwnMedia()).filter(({ mediaDirectory }) => mediaDirectory);
    for (const item of unknown) {
      // A file that was picked without a connection has no id, and may have been uploaded later. Find it in the library
      // by its name and size.
      const stored =
        arrived.find(({ clubMediaId }) => clubMediaId === item.clubMediaId) ??
        arrived.find((one) => !taken.has(one.clubMediaId) && isSameAsStored(item, one));
      taken.add(stored?.clubMediaId);
      const lost = { clubMediaId: undefined, progress: 0, missing: true };
      this.changeItem(item.key, stored ? withLibraryData(item, stored) : lost);
    }
    const batch = this.collections.value.get(club);
    // Some photos are missing, so the person has to decide whether to publish the post.
    if (batch?.data.tempPostItems.some(({ missing }) => missing)) {
      this.setCollection({ ...batch, publishing: false });
    }
    this.storeCollection();
  }

  private async restorePreview(key: string, file: Blob): Promise<void> {
    const isPicture = file.type.startsWith('image/');
    // Read the picture now, because the device's copy is deleted as soon as the upload is complete.
    const bytes = isPicture && (await file.arrayBuffer().catch(() => undefined));
    if (isPicture && !bytes) return;
    const found = await this.filePreviews.createPreview(
      bytes ? new Blob([bytes], { type: file.type }) : file,
    );
    if ('imageSrc' in found) {
      this.changeItem(key, found);
    }
  }

  /** Continues with the collection when the person enters the club. */
  private async continueInClub(club: string): Promise<void> {
    const batch = this.collections.value.get(club);
    if (!batch) return this.finishPendingPosts();

    await this.store.whenReady(POST_UPLOADS);
    this.storeCollection();
    for (const { key, clubMediaId } of batch.data.tempPostItems) {
      const file = this.files.get(key);
      if (file && !clubMediaId) {
        void this.start(key, file);
      }
    }
    await this.publishIfComplete(club);
  }

  /** Creates an item for each file. If a missing file is picked again, it gets its previous item. */
  private addItems(club: string, files: readonly File[]): [string, File][] {
    const lost = (this.collections.value.get(club)?.data.tempPostItems ?? []).filter(
      ({ missing }) => missing,
    );
    const added: TempPostItem[] = [];
    const placed = files.map((file): [string, File] => {
      const at = lost.findIndex((item) => isSameFile(item, file));
      const [found] = at < 0 ? [] : lost.splice(at, 1);
      if (!found) {
        added.push(createItem(file));
      }
      const key = (found ?? (added.at(-1) as TempPostItem)).key;
      this.files.set(key, file);
      return [key, file];
    });
    const keys = new Set(placed.map(([key]) => key));
    this.changeCollection(club, ({ tempPostItems }) => ({
      tempPostItems: [
        ...tempPostItems.map((item) => (keys.has(item.key) ? { ...item, missing: false } : item)),
        ...added,
      ],
    }));
    return placed;
  }

  private async start(key: string, file: File): Promise<void> {
    const batch = this.findCollection(key);
    const item = this.findItem(key);
    // If the person has switched clubs, the upload waits until they return.
    if (!batch || !item || item.clubMediaId || !this.isInCurrentClub(batch)) return;
    try {
      const upload = isVideo(item)
        ? await this.media.uploadVideoSelected(file, undefined, batch.uuid)
        : await this.media.uploadImgSelected(file, batch.uuid);
      if (!upload) throw new RequestError(this.language.text('mediaLibrary.wrongType'));
      if (!this.findItem(key) || upload.club !== batch.club) return void this.media.cancelUpload(upload);
      this.files.delete(key);
      this.trackUpload(key, upload);
      this.storeCollection(key);
    } catch (error) {
      if (isUploadCancelled(error)) return this.removeItem(key);
      if (!this.isInCurrentClub(batch) || !this.findItem(key)) return;
      this.changeItem(key, { error: error instanceof Error ? error.message : '' });
      await this.showErrorMessage(batch);
    }
  }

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
      const isNew = item.clubMediaId !== upload.clubMediaId;
      if (isNew || item.progress !== progress) {
        this.changeItem(key, { progress, clubMediaId: upload.clubMediaId });
      }
      if (isNew) {
        this.storeCollection(key);
      }
    });
  }

  private handleUploadResult(upload: ClubMediaUpload, clubMedia: ClubMedia | undefined): void {
    const key = this.itemKeys.get(upload);
    const batch = key && this.findCollection(key);
    const item = key && this.findItem(key);
    if (!batch || !item) return;
    if (!clubMedia) {
      // After a lost connection, the upload continues by itself.
      if (!upload.interrupted) {
        void this.showErrorMessage(batch);
      }
      return;
    }

    this.uploads.delete(key);
    this.filePreviews.releasePreview(item);
    this.changeItem(key, { ...withLibraryData(item, clubMedia), imageSrc: undefined });
    this.storeCollection(key);
    void this.publishIfComplete(batch.club);
  }

  /** Publishes the post if all files are uploaded and the person is in the club. */
  private async publishIfComplete(club: string): Promise<void> {
    const batch = this.collections.value.get(club);
    const items = batch?.data.tempPostItems ?? [];
    if (!batch?.publishing || !items.every(isUploaded)) return;
    if (!items.length) {
      this.setCollection({ ...batch, publishing: false });
      return this.uploadStatus.next('');
    }
    if (
      !this.isInCurrentClub(batch) ||
      this.publishingCollections.has(batch.uuid) ||
      this.uploadFailed.has(batch.uuid)
    )
      return;

    this.publishingCollections.add(batch.uuid);
    let lost = 0;
    try {
      const post = await this.startNewsfeedPost(batch);
      await this.updateTags(batch, post);
      await this.updatePostItems(batch, post);
      await this.doPublish(batch, post);
    } catch (error) {
      if (!(error instanceof RequestError)) {
        console.error('An error occurred:', error);
      }
      if (!this.isInCurrentClub(batch)) return;
      const isRefused = error instanceof RequestError && error.reason === 'refused';
      if (isRefused) {
        lost = await this.removeDeletedItems(batch).catch(() => 0);
      }
      if (!lost) {
        await this.showErrorMessage(batch, isRefused ? error.message : undefined);
      }
    } finally {
      this.publishingCollections.delete(batch.uuid);
    }
    if (!lost) return;

    void this.toasts.presentToast(this.language.text('mediaUpload.deleted', { count: lost }));
    await this.publishIfComplete(club);
  }

  /** Removes items that were deleted from the library. Returns their number. */
  private async removeDeletedItems({ data }: PostUpload): Promise<number> {
    const known = new Set((await this.loadOwnMedia()).map(({ clubMediaId }) => clubMediaId));
    const gone = data.tempPostItems.filter(({ clubMediaId = 0 }) => !known.has(clubMediaId));
    for (const { key } of gone) {
      this.removeItem(key);
    }
    return gone.length;
  }

  private async loadOwnMedia(): Promise<ClubMedia[]> {
    const { userAccountId } = this.account.getCurrentUser();
    const answer = await this.wss.request('getUserClubMedia', { userAccountId, excludeCreatomate: true });
    return answer.userClubMedia;
  }

  /** Reuses the post of a previous attempt if its content is the same. Otherwise creates a new one. */
  private async startNewsfeedPost(batch: PostUpload): Promise<NewsfeedPost> {
    const { caption, tempPostItems } = batch.data;
    const ids = tempPostItems.flatMap(({ clubMediaId }) => clubMediaId ?? []);
    const made = batch.newsfeedPost;
    const isSame =
      made?.multiPostCaption === caption &&
      made.postItems.map(({ clubMediaId }) => clubMediaId).join() === ids.join();
    if (isSame) return made;

    const post = requireAnswer(await this.media.createNewsfeedPost(ids, caption));
    // The tags of the library's items are already saved.
    const known = (made?.resourceTags ?? []).filter(({ resourceType }) => resourceType === 'CLUB_MEDIA');
    const next = { ...post, resourceTags: [...(post.resourceTags ?? []), ...known] };
    this.storeNewsfeedPost(batch, next);
    return next;
  }

  private async updateTags(batch: PostUpload, post: NewsfeedPost): Promise<void> {
    const { tempPostItems, displayTags } = batch.data;
    const ofItems = tempPostItems.flatMap(({ clubMediaId, displayTags: own }) => [
      ...own.map((tag) => ({ ...tag, clubMediaId })),
      // Tag the library's item, too, so that it can be found by its tags even after the post is deleted.
      ...tagsForItem(own, displayTags).map((tag) => ({ ...tag, clubMediaId, fromVimbly: true })),
    ]);
    const wanted = getTagArray([...ofItems, ...displayTags], post);
    const name = ({ resourceId, resourceType, targetId, targetType }: PickedTag) =>
      [resourceType, resourceId, targetType, targetId].join();
    const saved = new Map((post.resourceTags ?? []).map((tag) => [name(tag), tag]));
    const missing = wanted.filter((tag) => !saved.has(name(tag)));
    const names = new Set(wanted.map(name));
    const gone = [...saved.values()].filter((tag) => !names.has(name(tag)));
    const tags = missing.length ? requireAnswer(await this.media.addMediaTags(missing)) : [];
    if (gone.length) {
      await this.media.removeResourceTags(gone.flatMap(({ resourceTagId }) => resourceTagId ?? []));
    }
    const kept = [...saved.values()].filter((tag) => !gone.includes(tag));
    if (tags.length || gone.length) {
      this.storeNewsfeedPost(batch, { ...post, resourceTags: [...kept, ...tags] });
    }
  }

  private async updatePostItems({ data, newsfeedPost }: PostUpload, post: NewsfeedPost): Promise<void> {
    // On a reused post, also save empty captions, because the previous attempt may have saved a text that the person
    // has deleted since.
    const isNew = newsfeedPost?.newsfeedPostId !== post.newsfeedPostId;
    await Promise.all(
      data.tempPostItems.map(async ({ clubMediaId = 0, caption }) => {
        if (isNew && !caption.trim()) return;
        const { postItemId } = post.postItems.find((item) => item.clubMediaId === clubMediaId) ?? {};
        requireAnswer(
          postItemId && (await this.media.updatePostItem(postItemId, caption.trim(), clubMediaId)),
        );
      }),
    );
  }

  private async doPublish(batch: PostUpload, { newsfeedPostId }: NewsfeedPost): Promise<void> {
    const post = requireAnswer(await this.media.publishNewsfeed(newsfeedPostId));
    // Files that were picked at the last moment start the next collection.
    const keys = new Set(batch.data.tempPostItems.map(({ key }) => key));
    const rest = (this.collections.value.get(batch.club)?.data.tempPostItems ?? []).filter(
      ({ key }) => !keys.has(key),
    );
    const next = createCollection(batch.club);
    this.setCollection({
      ...next,
      data: { ...next.data, tempPostItems: rest, progress: totalProgress(rest) },
    });
    this.uploadStatus.next('completed');
    await this.store.removeRows(POST_UPLOADS, [batch.uuid]);
    this.storeCollection();
    const { NewsfeedService } = await import('@app/newsfeed/data/newsfeed.service');
    const feed = this.injector.get(NewsfeedService);
    await feed.mergeNew([post], { older: true });
    const top = await this.modalController.getTop();
    if (top?.id === UPLOAD_MODAL && !rest.length) {
      await top.dismiss();
    }
    const [first] = batch.data.tempPostItems;
    const picture = `${Environment.mediaStorage}/${first?.thumbsDirectory}/d.png`;
    // Don't wait for the answer, so that the next collection can continue.
    void this.alerts
      .confirm(
        'mediaUpload.done',
        markup`<img src="${picture}" alt="">`,
        'mediaUpload.view',
        'mediaUpload.dismiss',
      )
      .then((looks) => (looks ? feed.openPost(newsfeedPostId) : undefined));
  }

  /** Shows once that publishing failed. `why` is the server's reason. */
  private async showErrorMessage(batch: PostUpload, why?: string): Promise<void> {
    if (this.uploadFailed.has(batch.uuid)) return;

    this.uploadFailed.add(batch.uuid);
    this.uploadStatus.next('failed');
    const current = this.collections.value.get(batch.club);
    if (current?.uuid === batch.uuid) {
      this.setCollection({ ...current, publishing: false });
    }
    const opens = await this.alerts.confirm(
      'Error Saving Post',
      'Please open the post to edit and try again',
      'mediaUpload.openPost',
      undefined,
      { subHeader: why },
    );
    // Don't wait for the modal, because the person may publish again from there.
    if (opens && (await this.modalController.getTop())?.id !== UPLOAD_MODAL) {
      void this.createModal();
    }
  }

  private storeNewsfeedPost(batch: PostUpload, newsfeedPost: NewsfeedPost): void {
    const current = this.collections.value.get(batch.club);
    if (current?.uuid !== batch.uuid) return;
    this.setCollection({ ...current, newsfeedPost });
    this.storeCollection();
  }

  private isInCurrentClub({ club }: PostUpload): boolean {
    return this.clubs.getCurrentClub().club === club;
  }

  private findCollection(key: string): PostUpload | undefined {
    return [...this.collections.value.values()].find(({ data }) =>
      data.tempPostItems.some((item) => item.key === key),
    );
  }

  private findItem(key: string): TempPostItem | undefined {
    return this.findCollection(key)?.data.tempPostItems.find((item) => item.key === key);
  }

  private setCollection(batch: PostUpload): void {
    this.collections.next(new Map(this.collections.value).set(batch.club, batch));
  }

  private changeCollection(club: string, edit: (data: CollectionData) => Partial<CollectionData>): void {
    const batch = this.collections.value.get(club) ?? createCollection(club);
    const data = { ...batch.data, ...edit(batch.data) };
    this.setCollection({ ...batch, data: { ...data, progress: totalProgress(data.tempPostItems) } });
    this.storeCollection();
  }

  /** Changes an item in memory. `save()` stores it on the device. */
  private changeItem(key: string, change: Partial<TempPostItem>): void {
    const batch = this.findCollection(key);
    if (!batch) return;
    const tempPostItems = batch.data.tempPostItems.map((item) =>
      item.key === key ? { ...item, ...change } : item,
    );
    this.setCollection({
      ...batch,
      data: { ...batch.data, tempPostItems, progress: totalProgress(tempPostItems) },
    });
  }

  private removeItem(key: string): void {
    const batch = this.findCollection(key);
    const item = this.findItem(key);
    if (!batch || !item) return;

    this.filePreviews.releasePreview(item);
    this.files.delete(key);
    this.uploads.delete(key);
    this.changeCollection(batch.club, ({ tempPostItems }) => ({
      tempPostItems: tempPostItems.filter((other) => other.key !== key),
    }));
    void this.publishIfComplete(batch.club);
  }

  /**
   * Stores the current club's collection on the device. Another club's collection is stored when the person returns to
   * it.
   */
  private storeCollection(key?: string): void {
    const { club } = this.clubs.getCurrentClub();
    const batch = this.collections.value.get(club);
    if (!batch || (key && this.findCollection(key) !== batch)) return;

    const { data, uuid } = batch;
    const isEmpty = !data.tempPostItems.length && !data.caption && !data.displayTags.length;
    if (isEmpty && !this.storedCollections.delete(uuid)) return;

    if (!isEmpty) {
      this.storedCollections.add(uuid);
    }
    const done = isEmpty
      ? this.store.removeRows(POST_UPLOADS, [uuid])
      : this.store.updateStore({ collectionName: POST_UPLOADS, row: { ...withoutTemporaryData(batch) } });
    done.catch((error: unknown) => {
      if (!(error instanceof RequestError)) {
        console.error('The collection was not stored', error);
      }
    });
  }
}

function createCollection(club: string): PostUpload {
  const uuid = crypto.randomUUID();
  lockCollection(uuid);
  return { uuid, club, data: emptyCollection };
}

/** Adds the library's data to an item, and keeps the person's caption and tags. */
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

function requireAnswer<T>(answer: T | undefined | 0): T {
  if (!answer) throw new RequestError('No answer');
  return answer;
}

const lockNameOf = (uuid: string) => `post-${uuid}`;

/** Locks a collection while this window is open, so that no other window offers to continue with it. */
function lockCollection(uuid: string): void {
  void navigator.locks?.request(lockNameOf(uuid), () => new Promise(() => undefined));
}

async function isUnlocked(uuid: string): Promise<boolean> {
  if (!navigator.locks) return true;
  return navigator.locks.request(lockNameOf(uuid), { ifAvailable: true }, (lock) => !!lock);
}
