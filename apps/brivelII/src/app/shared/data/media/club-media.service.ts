import { inject, Injector, Service } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS } from '@app/area-slots';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { DAY_MS } from '@common/time';
import { wait } from '@common/wait';
import type { ClubMedia, RemovedMedia, ResourceTag } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import type { CurrentUser } from '@common/wire/session';
import type { Request } from '@common/wire/wire';
import { filter, firstValueFrom, type Observable, Subject } from 'rxjs';
import { MediaProcessingService } from './media-processing.service';
import { isFileInMediaStorage, MediaUploads } from './media-uploads';
import { bestVideoExtension, sortPreviewFiles } from './preview-files';

const DELETE_MISSING_AFTER_MS = 7 * DAY_MS;
const REPAIR_INTERVAL_MS = 1000;
const REPAIR_LOADER_TIMEOUT_MS = 5000;

/** The club's media library with its photos and videos. */
@Service()
export class ClubMediaService extends MediaUploads {
  private readonly processing = inject(MediaProcessingService);
  private readonly http = inject(HttpService);
  private readonly injector = inject(Injector);
  private readonly loader = inject(LoaderService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly account = inject(UserAccountService);
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  /** Emits the ids of items that the person has deleted. */
  readonly deletedIds = new Subject<readonly number[]>();
  private fixedMedia = false;
  /** Counts the requests for the list, so that only the answer to the latest one is shown. */
  private lastRequestNumber = 0;

  /**
   * The list that `refreshMedia` loads: "club" for the whole library, "vimbly" for posts made with Vimbly, or anything
   * else for the person's own items.
   */
  get mediaSearch(): string {
    return this.mediaList.selectedList();
  }
  set mediaSearch(list: string) {
    this.mediaList.selectedList.set(list);
  }

  /**
   * Whether the person may see the whole library, like administrators and the people who manage the club's social
   * media.
   */
  get hasClubMediaOption(): boolean {
    return this.mediaList.hasClubMediaOption;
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
    return this.mediaList.currentList;
  }

  /** Emits each item that has changed. */
  getMediaUpdater(): Observable<ClubMedia | undefined> {
    return this.mediaList.changedItem;
  }

  /** Loads the list again. With `quietly`, the old one stays visible until then. */
  async refreshMedia(quietly = false): Promise<{ clubMedia: ClubMedia[] }> {
    this.lastRequestNumber++;
    const requestNumber = this.lastRequestNumber;
    if (!quietly) {
      this.mediaList.currentList.next(undefined);
    }
    // After a switch to another club, it takes a moment until the person's rights there are known.
    await firstValueFrom(this.account.currentUser.pipe(filter((user) => this.isMemberOfCurrentClub(user))));
    const showsOnlyOwnItems = !this.hasClubMediaOption || !['club', 'vimbly'].includes(this.mediaSearch);
    if (showsOnlyOwnItems) return this.getUserClubMedia(this.user().userAccountId);
    if (this.mediaSearch === 'club') return this.getClubMedia();

    const clubMedia = await this.loadGeneratedMedia();
    if (requestNumber === this.lastRequestNumber) {
      this.mediaList.showList(clubMedia);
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
    const clubMedia = await this.mediaList.loadLibrary();
    if (requestNumber === this.lastRequestNumber) {
      this.showAndRepairList(clubMedia);
    }
    return { clubMedia };
  }

  async getUserClubMedia(userAccountId: number): Promise<{ clubMedia: ClubMedia[] }> {
    const requestNumber = this.lastRequestNumber;
    const userClubMedia = await this.mediaList.loadItemsOf(userAccountId);
    if (requestNumber === this.lastRequestNumber) {
      this.showAndRepairList(userClubMedia);
    }
    return { clubMedia: [...userClubMedia] };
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
    this.mediaList.updateItem(clubMedia);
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
    this.mediaList.removeItems(...deletedIds);
    this.deletedIds.next(deletedIds);
    await this.stopUploads(deletedIds);
    return answer;
  }

  async addMediaTags(tags: ResourceTag[]): Promise<ResourceTag[]> {
    const { tags: savedTags } = await this.socket.request('addResourceTags', { tags });
    const mediaTags = savedTags.filter(({ resourceType }) => resourceType === 'CLUB_MEDIA');
    this.mediaList.updateTags(({ clubMediaId, resourceTags }) => {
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
    this.mediaList.updateTags(({ resourceTags }) =>
      resourceTags.filter(({ resourceTagId = 0 }) => !resourceTagIds.includes(resourceTagId)),
    );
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
    return sortPreviewFiles(item, this.platform.isSafari);
  }

  /** Returns the path of the file to show in a list or on a page. It is smaller than the original. */
  getPreviewPath(item: ClubMedia): string {
    return this.isSafariSwapper(true, item);
  }

  /** Returns the path of the file to play in the media storage. */
  isSafariSwapper(preview: boolean, item: ClubMedia): string {
    const { previewFileLocations = [], originalFileLocation = '' } = item;
    if (!preview) return originalFileLocation;

    const bestExtension = bestVideoExtension(item, this.platform.isSafari);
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
    this.mediaList.updateItem(clubMedia);
    return clubMedia;
  }

  /** Resolves when the server has stabilised the video. */
  stabilizeVideoSub(clubMediaId: number): Promise<ClubMedia> {
    return this.processing.waitUntilProcessed(clubMediaId);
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
    return this.processing.waitUntilProcessed(clubMediaId);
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

  private showAndRepairList(list: ClubMedia[]): void {
    this.mediaList.showList(list);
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
        this.mediaList.updateItem(repairedItem);
      }
    } else if (hasFile === false && isOld) {
      await this.rmClubMedia(item.clubMediaId).catch(() => undefined);
    }
  }
}
