import { inject, Injector, Service, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS } from '@app/area-slots';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { DAY_MS } from '@common/time';
import { wait } from '@common/wait';
import type { ClubMedia, RemovedMedia, ResourceTag } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import type { CurrentUser } from '@common/wire/session';
import type { Request } from '@common/wire/wire';
import {
  BehaviorSubject,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  map,
  merge,
  type Observable,
  Subject,
} from 'rxjs';
import { isFileInMediaStorage, MediaUploads } from './media-uploads';

const DELETE_MISSING_AFTER_MS = 7 * DAY_MS;
const REPAIR_INTERVAL_MS = 1000;
const PROCESSING_CHECK_INTERVAL_MS = 15_000;
const REPAIR_LOADER_TIMEOUT_MS = 5000;

/** The club's media library with its photos and videos. */
@Service()
export class ClubMediaService extends MediaUploads {
  private readonly rights = inject(RightsService).rights;
  private readonly http = inject(HttpService);
  private readonly injector = inject(Injector);
  private readonly loader = inject(LoaderService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly account = inject(UserAccountService);
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });

  private readonly currentList = this.clubs.createClubState<ClubMedia[]>();
  /** The whole library, as the server sent it last. It is kept because a large library has several megabytes. */
  private readonly cachedLibrary = this.clubs.createClubState<{ name: string; clubMedia: ClubMedia[] }>();
  private readonly changedItem = new BehaviorSubject<ClubMedia | undefined>(undefined);
  private readonly selectedList = signal('club');
  /** Emits the ids of items that the person has deleted. */
  readonly deletedIds = new Subject<readonly number[]>();
  private fixedMedia = false;
  /** Counts the requests for the list, so that only the answer to the latest one is shown. */
  private lastRequestNumber = 0;
  /** The ids of items that the server is still processing, and for which a page waits. */
  private readonly awaitedIds = new Set<number>();

  constructor() {
    super();
    this.clubMediaSubs();
  }

  /**
   * The list that `refreshMedia` loads: "club" for the whole library, "vimbly" for posts made with Vimbly, or anything
   * else for the person's own items.
   */
  get mediaSearch(): string {
    return this.selectedList();
  }
  set mediaSearch(list: string) {
    this.selectedList.set(list);
  }

  /**
   * Whether the person may see the whole library, like administrators and the people who manage the club's social
   * media.
   */
  get hasClubMediaOption(): boolean {
    return this.rights().canManageMedia;
  }

  /** Whether the app knows what the person may do in this club. Until then, pages can't know which lists to offer. */
  get areRightsLoaded(): boolean {
    return this.isMemberOfCurrentClub(this.user());
  }

  private isMemberOfCurrentClub({ addressBookId }: CurrentUser): boolean {
    return addressBookId === this.clubs.getCurrentClub().addressBookId;
  }

  /** Emits the current list, or undefined while it is loading. Photos of products are left out. */
  allMediaSub(): Observable<ClubMedia[] | undefined> {
    return this.currentList;
  }

  /** Emits each item that has changed. */
  getMediaUpdater(): Observable<ClubMedia | undefined> {
    return this.changedItem;
  }

  /** Loads the list again. With `quietly`, the old one stays visible until then. */
  async refreshMedia(quietly = false): Promise<{ clubMedia: ClubMedia[] }> {
    this.lastRequestNumber++;
    const requestNumber = this.lastRequestNumber;
    if (!quietly) {
      this.currentList.next(undefined);
    }
    // After a switch to another club, it takes a moment until the person's rights there are known.
    await firstValueFrom(this.account.currentUser.pipe(filter((user) => this.isMemberOfCurrentClub(user))));
    const showsOnlyOwnItems = !this.hasClubMediaOption || !['club', 'vimbly'].includes(this.mediaSearch);
    if (showsOnlyOwnItems) return this.getUserClubMedia(this.user().userAccountId);
    if (this.mediaSearch === 'club') return this.getClubMedia();

    const clubMedia = await this.loadGeneratedMedia();
    if (requestNumber === this.lastRequestNumber) {
      this.showList(clubMedia);
    }
    return { clubMedia };
  }

  /** Loads the photos and videos that members have made with Vimbly. */
  private async loadGeneratedMedia(): Promise<ClubMedia[]> {
    const posts = await Promise.all(
      this.slots.map(({ generatedMedia }) => generatedMedia?.(this.injector) ?? []),
    );
    return posts.flat().flatMap(({ generatedClubMedia, directory, thumbnailFileName }) => {
      if (!generatedClubMedia) return [];
      const thumb = `${Environment.mediaStorage}/${directory}/${thumbnailFileName}`;
      return { ...this.sortPreviewFiles(generatedClubMedia), thumb };
    });
  }

  async getClubMedia(): Promise<{ clubMedia: ClubMedia[] }> {
    const requestNumber = this.lastRequestNumber;
    const clubMedia = await this.loadLibrary();
    if (requestNumber === this.lastRequestNumber) {
      this.showAndRepairList(clubMedia);
    }
    return { clubMedia };
  }

  /** Loads the whole library. The server sends the items only if they have changed since the last request. */
  private async loadLibrary(): Promise<ClubMedia[]> {
    const cached = this.cachedLibrary.value;
    const request: Request<'getClubMedia'> = { excludeCreatomate: true };
    if (cached) {
      request.known = cached.name;
    }
    const answer = await this.socket.request('getClubMedia', request);
    const clubMedia = answer.clubMedia ?? cached?.clubMedia ?? [];
    this.cachedLibrary.next({ name: answer.name, clubMedia });
    return clubMedia;
  }

  async getUserClubMedia(userAccountId: number): Promise<{ clubMedia: ClubMedia[] }> {
    const requestNumber = this.lastRequestNumber;
    const userClubMedia = await this.loadItemsOf(userAccountId);
    if (requestNumber === this.lastRequestNumber) {
      this.showAndRepairList(userClubMedia);
    }
    return { clubMedia: [...userClubMedia] };
  }

  private async loadItemsOf(userAccountId: number): Promise<ClubMedia[]> {
    const request = { userAccountId, excludeCreatomate: true } as const;
    const { userClubMedia } = await this.socket.request('getUserClubMedia', request);
    return userClubMedia;
  }

  /** Saves changes of an item. Empty texts clear a field, except for the file name. */
  async saveChangesClubMedia(item: Partial<ClubMedia> & Pick<ClubMedia, 'clubMediaId'>): Promise<ClubMedia> {
    const { clubMediaId, caption, originalFileName, tags } = item;
    const changes: Request<'editClubMedia'> = { clubMediaId };
    if (tags !== undefined) {
      changes.tags = tags ?? '';
    }
    if (originalFileName) {
      changes.originalFileName = originalFileName;
    }
    if (caption !== undefined) {
      changes.caption = caption;
    }
    const { clubMedia } = await this.socket.request('editClubMedia', changes);
    this.publishUpdate(clubMedia);
    return clubMedia;
  }

  rmClubMedia(clubMediaId: number): Promise<RemovedMedia> {
    return this.rmClubMedias([clubMediaId]);
  }

  /** Deletes items. Those that a product still uses are kept, and their ids are returned in `sold`. */
  async rmClubMedias(clubMediaIds: number[]): Promise<RemovedMedia> {
    const answer = await this.socket.request('deleteClubMedia', { clubMediaIds });
    if (!answer.removedAssets) return answer;

    const deletedIds = clubMediaIds.filter((id) => !answer.sold?.includes(id));
    this.without(...deletedIds);
    this.deletedIds.next(deletedIds);
    await this.stopUploads(deletedIds);
    return answer;
  }

  /** Removes items from the current list, but not from the server. */
  without(...clubMediaIds: number[]): void {
    const removedIds = new Set(clubMediaIds);
    this.currentList.next(this.currentList.value?.filter((item) => !removedIds.has(item.clubMediaId)));
  }

  async addMediaTags(tags: ResourceTag[]): Promise<ResourceTag[]> {
    const { tags: savedTags } = await this.socket.request('addResourceTags', { tags });
    const mediaTags = savedTags.filter(({ resourceType }) => resourceType === 'CLUB_MEDIA');
    this.updateTags(({ clubMediaId, resourceTags }) => {
      const newTags = mediaTags.filter(({ resourceId }) => resourceId === clubMediaId);
      return [...resourceTags, ...newTags];
    });
    return savedTags;
  }

  /** Copies the tags of an item to the one that replaces it. Tags say which people, teams and events an item shows. */
  async copyMediaTags(tags: readonly ResourceTag[], clubMediaId: number): Promise<ResourceTag[]> {
    const copies = tags.map(({ targetId, targetType }) => ({
      resourceId: clubMediaId,
      resourceType: 'CLUB_MEDIA',
      targetId,
      targetType,
    }));
    return copies.length ? this.addMediaTags(copies) : [];
  }

  /** Removes tags. Those that somebody else has already removed disappear from the list, too. */
  async removeResourceTags(resourceTagIds: number[]): Promise<void> {
    await this.socket.request('removeResourceTags', { resourceTagIds });
    this.updateTags(({ resourceTags }) =>
      resourceTags.filter(({ resourceTagId = 0 }) => !resourceTagIds.includes(resourceTagId)),
    );
  }

  /** Updates the tags in the current list. */
  private updateTags(tagsOf: (item: ClubMedia) => ResourceTag[]): void {
    this.currentList.next(this.currentList.value?.map((item) => ({ ...item, resourceTags: tagsOf(item) })));
  }

  /** Creates a post with these items. Nobody else can see it before it is published. */
  async createNewsfeedPost(clubMediaIds: number[], caption: string): Promise<NewsfeedPost> {
    const { newsfeedPost } = await this.socket.request('createNewsfeedPost', { clubMediaIds, caption });
    return newsfeedPost;
  }

  async updatePostItem(postItemId: number, caption: string, clubMediaId: number): Promise<NewsfeedPost> {
    const postItem = { postItemId, caption, customPracticeId: -1, link: '', clubMediaId };
    const { newsfeedPost } = await this.socket.request('savePostItem', postItem);
    return newsfeedPost;
  }

  async publishNewsfeed(newsfeedPostId: number): Promise<NewsfeedPost> {
    const { newsfeedPost } = await this.socket.request('publishNewsfeedPost', { newsfeedPostId });
    return newsfeedPost;
  }

  /** Asks the server to check again whether the file of an item has arrived. */
  async fixUploadSuccess(item: ClubMedia): Promise<ClubMedia> {
    const { clubMedia } = await this.socket.request('uploadSuccess', {
      clubMediaId: item.clubMediaId,
      width: item.originalWidth,
      fileSize: item.originalSize,
    });
    return clubMedia;
  }

  /** Returns the item with the best file for this browser at the start of its list. */
  sortPreviewFiles(item: ClubMedia): ClubMedia {
    const bestExtension = this.bestVideoExtension(item);
    const files = item.previewFileLocations ?? [];
    const previewFileLocations = [
      ...files.filter(({ ext }) => ext === bestExtension),
      ...files.filter(({ ext }) => ext !== bestExtension),
    ];
    return { ...item, previewFileLocations };
  }

  /** Safari can't play transparent videos in the format WebM. */
  private bestVideoExtension({ bgRemoved }: ClubMedia): 'webm' | 'mp4' {
    return bgRemoved && !this.platform.isSafari ? 'webm' : 'mp4';
  }

  /** Returns the path of the file to play in the media storage. */
  isSafariSwapper(preview: boolean, item: ClubMedia): string {
    const { previewFileLocations = [], originalFileLocation = '' } = item;
    if (!preview) return originalFileLocation;

    const bestExtension = this.bestVideoExtension(item);
    const bestFile = previewFileLocations.find(({ ext }) => ext === bestExtension);
    if (bestFile?.path) return bestFile.path;
    return this.platform.isSafari ? originalFileLocation.replace('.webm', '.mp4') : originalFileLocation;
  }

  /** Whether the browser can show the original file. */
  isCompatible({ mimeType }: ClubMedia): boolean {
    if (mimeType.includes('video')) {
      return document.createElement('video').canPlayType(mimeType) !== '';
    }
    return !/heic|heif|tiff/.test(mimeType);
  }

  async transcodeClubMedia({ clubMediaId }: ClubMedia): Promise<ClubMedia> {
    const { clubMedia } = await this.socket.request('transcodeClubMedia', { clubMediaId });
    return clubMedia;
  }

  async stabilizeVideo(clubMediaId: number): Promise<ClubMedia> {
    const { clubMedia } = await this.socket.request('stabilizeClubMedia', { clubMediaId });
    // Update the item first. Otherwise `stabilizeVideoSub` would see its old state and return immediately.
    this.publishUpdate(clubMedia);
    return clubMedia;
  }

  /** Resolves when the server has stabilised the video. */
  stabilizeVideoSub(clubMediaId: number): Promise<ClubMedia> {
    return this.waitUntilProcessed(clubMediaId);
  }

  /** Asks the server to create a copy without a background. The copy is in the field `destClubMedia` of the result. */
  async removeImgBackground(clubMediaId: number): Promise<ClubMedia & { destClubMedia: ClubMedia }> {
    const { clubMedia } = await this.socket.request('removeMediaBackground', { clubMediaId });
    return clubMedia;
  }

  removeVidBackground(clubMediaId: number): Promise<ClubMedia & { destClubMedia: ClubMedia }> {
    return this.removeImgBackground(clubMediaId);
  }

  /** Resolves when the copy without a background is ready. */
  removedBackgroundSub(clubMediaId: number): Promise<ClubMedia> {
    return this.waitUntilProcessed(clubMediaId);
  }

  /**
   * Uploads a mask, which says which parts of a picture are visible. It replaces an earlier file. Returns JSON with its
   * `fullUrl`.
   */
  uploadMaskFile(
    userAccountId: number,
    addressBookId: number,
    vimblyPostId: number,
    fileName: string,
    dataUrl: string,
    replaces: string,
  ): Promise<string> {
    const { userHash } = this.account.getCurrentUser();
    const imageData = dataUrl.replace(/^data:image\/png;base64,/, '');
    const request = this.http.brivelPostEscape('/brivel/Vimbly/UploadMask.do', {
      userAccountId,
      addressBookId,
      vimblyPostId,
      fileName,
      replaces,
      imageData,
      userHash,
    });
    return firstValueFrom(request);
  }

  protected publishUpdate(item: ClubMedia): void {
    this.changedItem.next(item);
    const list = this.currentList.value;
    if (!list || isProductPhoto(item)) return;

    const isChangedItem = ({ clubMediaId }: ClubMedia) => clubMediaId === item.clubMediaId;
    if (list.some(isChangedItem)) {
      this.currentList.next(list.map((listedItem) => (isChangedItem(listedItem) ? item : listedItem)));
    } else if (this.belongsInCurrentList(item)) {
      this.currentList.next([item, ...list]);
    }
  }

  /** Whether a new item belongs in the current list. */
  private belongsInCurrentList({ userAccountId }: ClubMedia): boolean {
    const isOwnItem = userAccountId === Number(this.user().userAccountId);
    if (!this.hasClubMediaOption) return isOwnItem;
    if (this.mediaSearch === 'club') return true;
    return this.mediaSearch !== 'vimbly' && isOwnItem;
  }

  /** Updates items while the server processes them. */
  private clubMediaSubs(): void {
    this.socket.pushes('sendLastFrame').subscribe(({ destClubMedia }) => {
      this.showProcessing(destClubMedia, 'original.png');
    });
    this.socket.pushes('sendLastFrameDone').subscribe(({ destClubMedia }) => {
      this.showProcessing(destClubMedia, 'b.png');
    });
    const safariFileReady = this.socket.pushes('hvecDone').pipe(filter(() => this.platform.isSafari));
    const allFilesReady = this.socket.pushes('webmHvecDone');
    merge(safariFileReady, allFilesReady).subscribe(({ destClubMedia }) => {
      this.publishUpdate(this.sortPreviewFiles(destClubMedia));
    });
    // Without a connection, the app may have missed messages of the server.
    this.socket.socketConnected
      .pipe(
        map((state) => state === 'isOpenWs'),
        distinctUntilChanged(),
        filter(Boolean),
      )
      .subscribe(() => this.checkProcessedItems());
  }

  private showProcessing(item: ClubMedia, previewFileName: string): void {
    this.publishUpdate({
      ...this.sortPreviewFiles(item),
      previewImage: `${item.thumbsDirectory}/${previewFileName}`,
      thumbnailStatus: 'processing',
    });
  }

  private checkProcessedItems(): void {
    // Ignore errors, because the next check follows soon.
    this.publishProcessedItems().catch(() => undefined);
  }

  /** Asks the server which items it has processed in the meantime, and updates them in the list. */
  private async publishProcessedItems(): Promise<void> {
    const processingItems = (this.currentList.value ?? []).filter(isBeingProcessed);
    const idsToCheck = new Set([
      ...this.awaitedIds,
      ...processingItems.map(({ clubMediaId }) => clubMediaId),
    ]);
    if (!idsToCheck.size) return;

    const allItems = await this.loadAllItems();
    for (const item of allItems) {
      if (idsToCheck.has(item.clubMediaId) && !isBeingProcessed(item)) {
        this.publishUpdate(this.sortPreviewFiles(item));
      }
    }
  }

  /** Loads all items that the person may see, independently of the selected list. */
  async loadAllItems(): Promise<readonly ClubMedia[]> {
    return this.hasClubMediaOption ? this.loadLibrary() : this.loadItemsOf(this.user().userAccountId);
  }

  private async waitUntilProcessed(clubMediaId: number): Promise<ClubMedia> {
    const isProcessed = (item?: ClubMedia): item is ClubMedia =>
      item?.clubMediaId === clubMediaId && item.thumbnailStatus === 'success';
    this.awaitedIds.add(clubMediaId);
    // Check regularly, because the server's message may have been missed or may have arrived too early.
    const checkTimer = setInterval(() => this.checkProcessedItems(), PROCESSING_CHECK_INTERVAL_MS);
    try {
      return await firstValueFrom(this.changedItem.pipe(filter(isProcessed)));
    } finally {
      clearInterval(checkTimer);
      this.awaitedIds.delete(clubMediaId);
    }
  }

  private showAndRepairList(list: ClubMedia[]): void {
    this.showList(list);
    const incompleteItems = list.filter(
      (item) => !item.mediaDirectory && item.thumbnailStatus !== 'processing',
    );
    if (this.fixedMedia || !incompleteItems.length) return;

    this.fixedMedia = true;
    const loaderOptions = { message: 'Fixing media uploads', backdropDismiss: true };
    this.loader
      .withLoader(() => this.repairItems(incompleteItems), REPAIR_LOADER_TIMEOUT_MS, loaderOptions)
      .catch(() => undefined);
  }

  private showList(list: ClubMedia[]): void {
    this.currentList.next(list.filter((item) => !isProductPhoto(item)));
  }

  /**
   * Adds files to the library whose upload was never confirmed. If a file is still missing after a week, its record is
   * deleted.
   */
  private async repairItems(items: ClubMedia[]): Promise<void> {
    for (const item of items) {
      await wait(REPAIR_INTERVAL_MS);
      await this.repairItem(item);
    }
  }

  private async repairItem(item: ClubMedia): Promise<void> {
    const hasFile = await isFileInMediaStorage(item);
    const isOld = Date.now() - item.created >= DELETE_MISSING_AFTER_MS;
    if (hasFile) {
      const repairedItem = await this.fixUploadSuccess(item).catch(() => undefined);
      if (repairedItem) {
        this.publishUpdate(repairedItem);
      }
    } else if (hasFile === false && isOld) {
      await this.rmClubMedia(item.clubMediaId).catch(() => undefined);
    }
  }
}

const isBeingProcessed = ({ thumbnailStatus }: ClubMedia) =>
  thumbnailStatus === 'processing' || thumbnailStatus === 'stabilizingVideo';

const isProductPhoto = ({ tags }: ClubMedia) => !!tags?.includes('PRODUCT');
