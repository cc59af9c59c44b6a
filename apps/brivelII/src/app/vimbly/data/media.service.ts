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
import { mediaFault } from './media-item';
import { PickedMediaService } from './picked-media.service';
import {
  emptyData,
  hasArrived,
  isFileOf,
  isSameFile,
  isVideo,
  itemOf,
  type PostData,
  type PostUpload,
  progressOf,
  type TempPostItem,
  withoutAddresses,
} from './post-upload';
import { getTagArray, type PickedTag, tagsOfOne } from './resource-tags';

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
  private readonly picked = inject(PickedMediaService);
  private readonly screens = inject(ModalService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /** The collections by club. */
  private readonly batches = new BehaviorSubject<ReadonlyMap<string, PostUpload>>(new Map());
  private readonly banner = new BehaviorSubject('');
  /** Files whose upload hasn't been announced to the server yet, by the keys of their items. */
  private readonly files = new Map<string, File>();
  private readonly uploads = new Map<string, ClubMediaUpload>();
  private readonly following = new WeakMap<ClubMediaUpload, string>();
  /** Collections whose errors the person has already seen. */
  private readonly uploadFailed = new Set<string>();
  private readonly chains = new Set<string>();
  private readonly lookedUp = new Set<string>();
  /** Collections that are stored on the device. */
  private readonly written = new Set<string>();

  /** The collection of the current club. Undefined until something is picked. */
  readonly currentNewsfeedPost: Observable<PostUpload | undefined> = combineLatest([
    this.batches,
    this.clubs.currentClub,
  ]).pipe(
    map(([batches, { club }]) => batches.get(club)),
    distinctUntilChanged(),
  );
  /** "show-banner" while a post waits for its files, then "completed" or "failed". */
  readonly mediaUploadProgress: Observable<string> = this.banner;

  /** The page of the upload that is open. */
  readonly whichPage = new BehaviorSubject<UploadScreen>('collection');

  constructor() {
    this.media.outcomes.subscribe(({ upload, clubMedia }) => this.settled(upload, clubMedia));
    this.clubs.currentClubChanges.pipe(skip(1)).subscribe(({ club }) => void this.enter(club));
    this.account.currentUser
      .pipe(
        map(({ userAccountId }) => userAccountId),
        distinctUntilChanged(),
        skip(1),
      )
      .subscribe(() => {
        this.batches.next(new Map());
        this.lookedUp.clear();
      });
  }

  updatePage(page: UploadScreen): void {
    this.whichPage.next(page);
  }

  async createModal(): Promise<void> {
    const cssClass = [...(this.platform.isNative ? [] : ['modal-fullscreen-right']), UPLOAD_MODAL];
    await this.screens.open(mediaUpload, {}, { ...sidePanel, id: UPLOAD_MODAL, cssClass });
  }

  /** Adds picked files. If some can't be used, an alert names them, and the others are still uploaded. */
  async addMedia(files: readonly File[]): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const refused: string[] = [];
    const refuse = ({ name }: File, why: string) => refused.push(`${name}: ${this.language.text(why)}`);
    const taken = files.filter((file) => {
      const fault = mediaFault(file);
      if (fault) {
        refuse(file, fault);
      }
      return !fault;
    });
    const items = this.place(club, taken);
    // Process the files one after another, because a phone can't hold forty large photos in memory.
    for (const [key, file] of items) {
      if (!this.find(key)) continue;
      const found = await this.picked.look(file);
      if ('fault' in found) {
        refuse(file, found.fault);
        this.drop(key);
        continue;
      }
      this.changeItem(key, found);
      void this.start(key, file);
    }
    if (!refused.length) return;

    await this.screens.whenAllOpened();
    void this.alerts.showMessage('mediaLibrary.notAdded', refused.join('\n'));
  }

  theCaption(caption: string): void {
    this.change(this.clubs.getCurrentClub().club, () => ({ caption }));
  }

  captionOf(key: string, caption: string): void {
    this.changeItem(key, { caption });
    this.save(key);
  }

  /** Changes the tags of one item, or of the whole collection if there is no key. */
  updateCheckedList(displayTags: readonly PickedTag[], key?: string): void {
    if (!key) return this.change(this.clubs.getCurrentClub().club, () => ({ displayTags }));
    this.changeItem(key, { displayTags });
    this.save(key);
  }

  /** Removes an item. Its upload is cancelled, or its file is deleted from the library. */
  async remove(key: string): Promise<void> {
    const item = this.find(key);
    const [upload, file] = [this.uploads.get(key), this.files.get(key)];
    if (!item) return;

    this.drop(key);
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
    const key = this.following.get(upload) ?? known;
    if (key) {
      this.drop(key);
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
    const batch = this.batches.value.get(club);
    if (!batch?.data.tempPostItems.length) return;

    this.uploadFailed.delete(batch.uuid);
    this.put({ ...batch, publishing: true });
    this.save();
    this.banner.next('show-banner');
    for (const { key, error } of batch.data.tempPostItems) {
      if (error || this.uploads.get(key)?.status === 'FAILED') {
        void this.retry(key);
      }
    }
    await this.finish(club);
  }

  /** Offers to continue with collections that weren't published before the app was closed. */
  async finishPendingPosts(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    if (!club || this.lookedUp.has(club)) return;
    this.lookedUp.add(club);
    try {
      await this.store.whenReady(POST_UPLOADS);
      const rows = (await this.store.getCollectionData(POST_UPLOADS)) as unknown as PostUpload[];
      const left: PostUpload[] = [];
      for (const row of rows) {
        if (await isFree(row.uuid)) {
          left.push({ ...row, club });
        }
      }
      if (!left.length) return;
      const count = left.length;
      const question = this.language.text('mediaUpload.pendingPosts', { count });
      const answer = await this.alerts.ask('', question, { no: 'No', yes: 'Yes', cancel: '' });
      if (answer === 'yes') {
        await this.takeUp(left);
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
      this.lookedUp.delete(club);
    }
  }

  /** Publishes collections that were ready and only waited for the server. For others, the upload page opens. */
  private async takeUp(rows: readonly PostUpload[]): Promise<void> {
    for (const row of rows) {
      const { club } = row;
      // There can be only one collection at a time. Others are offered at the next start.
      if (this.batches.value.get(club)?.data.tempPostItems.length) continue;
      hold(row.uuid);
      this.written.add(row.uuid);
      this.put(row);
      await this.recall(row);
      if (!this.batches.value.get(club)?.publishing) {
        void this.createModal();
        continue;
      }
      this.banner.next('show-banner');
      await this.finish(club);
    }
  }

  /** Finds out what has happened to each file since the app was closed. */
  private async recall({ club, data, uuid }: PostUpload): Promise<void> {
    const pending = [...(await this.media.loadUnfinishedUploads())];
    const unknown = data.tempPostItems.filter((item) => {
      const { key, clubMediaId = 0, size } = item;
      if (hasArrived(item)) return false;

      // The app may have been closed before the server knew the file, so compare the size.
      const at = pending.findIndex((one) =>
        clubMediaId > 0 ? one.clubMediaId === clubMediaId : one.batchUuid === uuid && one.file?.size === size,
      );
      const [upload] = at < 0 ? [] : pending.splice(at, 1);
      if (!upload) return true;

      this.follow(key, upload);
      if (upload.file) {
        void this.showAgain(key, upload.file);
      }
      return false;
    });
    if (!unknown.length) return this.save();

    const taken = new Set(data.tempPostItems.map(({ clubMediaId }) => clubMediaId));
    const arrived = (await this.ownMedia()).filter(({ mediaDirectory }) => mediaDirectory);
    for (const item of unknown) {
      // A file that was picked without a connection has no id, and may have been uploaded later. Find it in the library
      // by its name and size.
      const stored =
        arrived.find(({ clubMediaId }) => clubMediaId === item.clubMediaId) ??
        arrived.find((one) => !taken.has(one.clubMediaId) && isFileOf(item, one));
      taken.add(stored?.clubMediaId);
      const lost = { clubMediaId: undefined, progress: 0, missing: true };
      this.changeItem(item.key, stored ? withRecord(item, stored) : lost);
    }
    const batch = this.batches.value.get(club);
    // Some photos are missing, so the person has to decide whether to publish the post.
    if (batch?.data.tempPostItems.some(({ missing }) => missing)) {
      this.put({ ...batch, publishing: false });
    }
    this.save();
  }

  private async showAgain(key: string, file: Blob): Promise<void> {
    const isPicture = file.type.startsWith('image/');
    // Read the picture now, because the device's copy is deleted as soon as the upload is complete.
    const bytes = isPicture && (await file.arrayBuffer().catch(() => undefined));
    if (isPicture && !bytes) return;
    const found = await this.picked.look(bytes ? new Blob([bytes], { type: file.type }) : file);
    if ('imageSrc' in found) {
      this.changeItem(key, found);
    }
  }

  /** Continues with the collection when the person enters the club. */
  private async enter(club: string): Promise<void> {
    const batch = this.batches.value.get(club);
    if (!batch) return this.finishPendingPosts();

    await this.store.whenReady(POST_UPLOADS);
    this.save();
    for (const { key, clubMediaId } of batch.data.tempPostItems) {
      const file = this.files.get(key);
      if (file && !clubMediaId) {
        void this.start(key, file);
      }
    }
    await this.finish(club);
  }

  /** Creates an item for each file. If a missing file is picked again, it gets its previous item. */
  private place(club: string, files: readonly File[]): [string, File][] {
    const lost = (this.batches.value.get(club)?.data.tempPostItems ?? []).filter(({ missing }) => missing);
    const added: TempPostItem[] = [];
    const placed = files.map((file): [string, File] => {
      const at = lost.findIndex((item) => isSameFile(item, file));
      const [found] = at < 0 ? [] : lost.splice(at, 1);
      if (!found) {
        added.push(itemOf(file));
      }
      const key = (found ?? (added.at(-1) as TempPostItem)).key;
      this.files.set(key, file);
      return [key, file];
    });
    const keys = new Set(placed.map(([key]) => key));
    this.change(club, ({ tempPostItems }) => ({
      tempPostItems: [
        ...tempPostItems.map((item) => (keys.has(item.key) ? { ...item, missing: false } : item)),
        ...added,
      ],
    }));
    return placed;
  }

  private async start(key: string, file: File): Promise<void> {
    const batch = this.batchOf(key);
    const item = this.find(key);
    // If the person has switched clubs, the upload waits until they return.
    if (!batch || !item || item.clubMediaId || !this.isHere(batch)) return;
    try {
      const upload = isVideo(item)
        ? await this.media.uploadVideoSelected(file, undefined, batch.uuid)
        : await this.media.uploadImgSelected(file, batch.uuid);
      if (!upload) throw new RequestError(this.language.text('mediaLibrary.wrongType'));
      if (!this.find(key) || upload.club !== batch.club) return void this.media.cancelUpload(upload);
      this.files.delete(key);
      this.follow(key, upload);
      this.save(key);
    } catch (error) {
      if (isUploadCancelled(error)) return this.drop(key);
      if (!this.isHere(batch) || !this.find(key)) return;
      this.changeItem(key, { error: error instanceof Error ? error.message : '' });
      await this.showErrorMessage(batch);
    }
  }

  private follow(key: string, upload: ClubMediaUpload): void {
    this.uploads.set(key, upload);
    this.following.set(upload, key);
    const { clubMediaId, originalFileName } = upload;
    this.changeItem(key, { clubMediaId, originalFileName });
    upload.getUploadProgress().subscribe((fraction) => {
      const progress = Math.floor(fraction * 100);
      const item = this.find(key);
      if (!item || hasArrived(item)) return;

      // A repeated upload can have a new id.
      const isNew = item.clubMediaId !== upload.clubMediaId;
      if (isNew || item.progress !== progress) {
        this.changeItem(key, { progress, clubMediaId: upload.clubMediaId });
      }
      if (isNew) {
        this.save(key);
      }
    });
  }

  private settled(upload: ClubMediaUpload, clubMedia: ClubMedia | undefined): void {
    const key = this.following.get(upload);
    const batch = key && this.batchOf(key);
    const item = key && this.find(key);
    if (!batch || !item) return;
    if (!clubMedia) {
      // After a lost connection, the upload continues by itself.
      if (!upload.interrupted) {
        void this.showErrorMessage(batch);
      }
      return;
    }

    this.uploads.delete(key);
    this.picked.forget(item);
    this.changeItem(key, { ...withRecord(item, clubMedia), imageSrc: undefined });
    this.save(key);
    void this.finish(batch.club);
  }

  /** Publishes the post if all files are uploaded and the person is in the club. */
  private async finish(club: string): Promise<void> {
    const batch = this.batches.value.get(club);
    const items = batch?.data.tempPostItems ?? [];
    if (!batch?.publishing || !items.every(hasArrived)) return;
    if (!items.length) {
      this.put({ ...batch, publishing: false });
      return this.banner.next('');
    }
    if (!this.isHere(batch) || this.chains.has(batch.uuid) || this.uploadFailed.has(batch.uuid)) return;

    this.chains.add(batch.uuid);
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
      if (!this.isHere(batch)) return;
      const isRefused = error instanceof RequestError && error.reason === 'refused';
      if (isRefused) {
        lost = await this.dropDeleted(batch).catch(() => 0);
      }
      if (!lost) {
        await this.showErrorMessage(batch, isRefused ? error.message : undefined);
      }
    } finally {
      this.chains.delete(batch.uuid);
    }
    if (!lost) return;

    void this.toasts.presentToast(this.language.text('mediaUpload.deleted', { count: lost }));
    await this.finish(club);
  }

  /** Removes items that were deleted from the library. Returns their number. */
  private async dropDeleted({ data }: PostUpload): Promise<number> {
    const known = new Set((await this.ownMedia()).map(({ clubMediaId }) => clubMediaId));
    const gone = data.tempPostItems.filter(({ clubMediaId = 0 }) => !known.has(clubMediaId));
    for (const { key } of gone) {
      this.drop(key);
    }
    return gone.length;
  }

  private async ownMedia(): Promise<ClubMedia[]> {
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

    const post = answered(await this.media.createNewsfeedPost(ids, caption));
    // The tags of the library's items are already saved.
    const known = (made?.resourceTags ?? []).filter(({ resourceType }) => resourceType === 'CLUB_MEDIA');
    const next = { ...post, resourceTags: [...(post.resourceTags ?? []), ...known] };
    this.made(batch, next);
    return next;
  }

  private async updateTags(batch: PostUpload, post: NewsfeedPost): Promise<void> {
    const { tempPostItems, displayTags } = batch.data;
    const ofItems = tempPostItems.flatMap(({ clubMediaId, displayTags: own }) => [
      ...own.map((tag) => ({ ...tag, clubMediaId })),
      // Tag the library's item, too, so that it can be found by its tags even after the post is deleted.
      ...tagsOfOne(own, displayTags).map((tag) => ({ ...tag, clubMediaId, fromVimbly: true })),
    ]);
    const wanted = getTagArray([...ofItems, ...displayTags], post);
    const name = ({ resourceId, resourceType, targetId, targetType }: PickedTag) =>
      [resourceType, resourceId, targetType, targetId].join();
    const saved = new Map((post.resourceTags ?? []).map((tag) => [name(tag), tag]));
    const missing = wanted.filter((tag) => !saved.has(name(tag)));
    const names = new Set(wanted.map(name));
    const gone = [...saved.values()].filter((tag) => !names.has(name(tag)));
    const tags = missing.length ? answered(await this.media.addMediaTags(missing)) : [];
    if (gone.length) {
      await this.media.removeResourceTags(gone.flatMap(({ resourceTagId }) => resourceTagId ?? []));
    }
    const kept = [...saved.values()].filter((tag) => !gone.includes(tag));
    if (tags.length || gone.length) {
      this.made(batch, { ...post, resourceTags: [...kept, ...tags] });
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
        answered(postItemId && (await this.media.updatePostItem(postItemId, caption.trim(), clubMediaId)));
      }),
    );
  }

  private async doPublish(batch: PostUpload, { newsfeedPostId }: NewsfeedPost): Promise<void> {
    const post = answered(await this.media.publishNewsfeed(newsfeedPostId));
    // Files that were picked at the last moment start the next collection.
    const keys = new Set(batch.data.tempPostItems.map(({ key }) => key));
    const rest = (this.batches.value.get(batch.club)?.data.tempPostItems ?? []).filter(
      ({ key }) => !keys.has(key),
    );
    const next = newBatch(batch.club);
    this.put({ ...next, data: { ...next.data, tempPostItems: rest, progress: progressOf(rest) } });
    this.banner.next('completed');
    await this.store.removeRows(POST_UPLOADS, [batch.uuid]);
    this.save();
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
    this.banner.next('failed');
    const current = this.batches.value.get(batch.club);
    if (current?.uuid === batch.uuid) {
      this.put({ ...current, publishing: false });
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

  private made(batch: PostUpload, newsfeedPost: NewsfeedPost): void {
    const current = this.batches.value.get(batch.club);
    if (current?.uuid !== batch.uuid) return;
    this.put({ ...current, newsfeedPost });
    this.save();
  }

  private isHere({ club }: PostUpload): boolean {
    return this.clubs.getCurrentClub().club === club;
  }

  private batchOf(key: string): PostUpload | undefined {
    return [...this.batches.value.values()].find(({ data }) =>
      data.tempPostItems.some((item) => item.key === key),
    );
  }

  private find(key: string): TempPostItem | undefined {
    return this.batchOf(key)?.data.tempPostItems.find((item) => item.key === key);
  }

  private put(batch: PostUpload): void {
    this.batches.next(new Map(this.batches.value).set(batch.club, batch));
  }

  private change(club: string, edit: (data: PostData) => Partial<PostData>): void {
    const batch = this.batches.value.get(club) ?? newBatch(club);
    const data = { ...batch.data, ...edit(batch.data) };
    this.put({ ...batch, data: { ...data, progress: progressOf(data.tempPostItems) } });
    this.save();
  }

  /** Changes an item in memory. `save()` stores it on the device. */
  private changeItem(key: string, change: Partial<TempPostItem>): void {
    const batch = this.batchOf(key);
    if (!batch) return;
    const tempPostItems = batch.data.tempPostItems.map((item) =>
      item.key === key ? { ...item, ...change } : item,
    );
    this.put({ ...batch, data: { ...batch.data, tempPostItems, progress: progressOf(tempPostItems) } });
  }

  private drop(key: string): void {
    const batch = this.batchOf(key);
    const item = this.find(key);
    if (!batch || !item) return;

    this.picked.forget(item);
    this.files.delete(key);
    this.uploads.delete(key);
    this.change(batch.club, ({ tempPostItems }) => ({
      tempPostItems: tempPostItems.filter((other) => other.key !== key),
    }));
    void this.finish(batch.club);
  }

  /**
   * Stores the current club's collection on the device. Another club's collection is stored when the person returns to
   * it.
   */
  private save(key?: string): void {
    const { club } = this.clubs.getCurrentClub();
    const batch = this.batches.value.get(club);
    if (!batch || (key && this.batchOf(key) !== batch)) return;

    const { data, uuid } = batch;
    const isEmpty = !data.tempPostItems.length && !data.caption && !data.displayTags.length;
    if (isEmpty && !this.written.delete(uuid)) return;

    if (!isEmpty) {
      this.written.add(uuid);
    }
    const done = isEmpty
      ? this.store.removeRows(POST_UPLOADS, [uuid])
      : this.store.updateStore({ collectionName: POST_UPLOADS, row: { ...withoutAddresses(batch) } });
    done.catch((error: unknown) => {
      if (!(error instanceof RequestError)) {
        console.error('The collection was not stored', error);
      }
    });
  }
}

function newBatch(club: string): PostUpload {
  const uuid = crypto.randomUUID();
  hold(uuid);
  return { uuid, club, data: emptyData };
}

/** Adds the library's data to an item, and keeps the person's caption and tags. */
const withRecord = (item: TempPostItem, clubMedia: ClubMedia): TempPostItem => ({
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

function answered<T>(answer: T | undefined | 0): T {
  if (!answer) throw new RequestError('No answer');
  return answer;
}

const lockOf = (uuid: string) => `post-${uuid}`;

/** Locks a collection while this window is open, so that no other window offers to continue with it. */
function hold(uuid: string): void {
  void navigator.locks?.request(lockOf(uuid), () => new Promise(() => undefined));
}

async function isFree(uuid: string): Promise<boolean> {
  if (!navigator.locks) return true;
  return navigator.locks.request(lockOf(uuid), { ifAvailable: true }, (lock) => !!lock);
}
