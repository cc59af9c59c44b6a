import { inject, Injectable, Injector, signal } from '@angular/core';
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
import { isStored, MediaUploads } from './media-uploads';

const week = 7 * DAY_MS;
const betweenRepairs = 1000;
const betweenLooks = 15_000;

/** The club's media library with its photos and videos. */
@Injectable({ providedIn: 'root' })
export class ClubMediaService extends MediaUploads {
  private readonly rights = inject(RightsService).rights;
  private readonly http = inject(HttpService);
  private readonly injector = inject(Injector);
  private readonly loader = inject(LoaderService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly account = inject(UserAccountService);
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });

  private readonly media = this.clubs.createClubState<ClubMedia[]>();
  /** The last answer of the server. It is kept because the library of a large club has several megabytes. */
  private readonly library = this.clubs.createClubState<{ name: string; clubMedia: ClubMedia[] }>();
  private readonly updates = new BehaviorSubject<ClubMedia | undefined>(undefined);
  private readonly search = signal('club');
  /** Emits the ids of items that the person has deleted. */
  readonly deleted = new Subject<readonly number[]>();
  private fixedMedia = false;
  /** The number of requests for the list. Only the latest answer is shown. */
  private round = 0;
  /** The ids of items for which a caller waits until the server has processed them. */
  private readonly awaited = new Set<number>();

  constructor() {
    super();
    this.clubMediaSubs();
  }

  /**
   * The list that `refreshMedia` loads: "club" for the whole library, "vimbly" for posts made with Vimbly, or anything
   * else for the person's own items.
   */
  get mediaSearch(): string {
    return this.search();
  }
  set mediaSearch(list: string) {
    this.search.set(list);
  }

  /**
   * Whether the person may see the whole library, like administrators and the people who manage the club's social
   * media.
   */
  get hasClubMediaOption(): boolean {
    return this.rights().canManageMedia;
  }

  /** Whether the person's rights in this club are known. Until then, pages can't know which lists to offer. */
  get isKnown(): boolean {
    return this.isHere(this.user());
  }

  private isHere({ addressBookId }: CurrentUser): boolean {
    return addressBookId === this.clubs.getCurrentClub().addressBookId;
  }

  /** Emits the current list, or undefined while it is loading. Photos of products are left out. */
  allMediaSub(): Observable<ClubMedia[] | undefined> {
    return this.media;
  }

  /** Emits each item that has changed. */
  getMediaUpdater(): Observable<ClubMedia | undefined> {
    return this.updates;
  }

  /** Loads the list again. With `quietly`, the old one stays visible until then. */
  async refreshMedia(quietly = false): Promise<{ clubMedia: ClubMedia[] }> {
    const round = ++this.round;
    if (!quietly) {
      this.media.next(undefined);
    }
    // After a switch to another club, it takes a moment until the person's rights there are known.
    await firstValueFrom(this.account.currentUser.pipe(filter((user) => this.isHere(user))));
    if (!this.hasClubMediaOption) return this.getUserClubMedia(this.user().userAccountId);
    if (this.mediaSearch === 'club') return this.getClubMedia();
    if (this.mediaSearch !== 'vimbly') return this.getUserClubMedia(this.user().userAccountId);

    const posts = await Promise.all(
      this.slots.map(({ generatedMedia }) => generatedMedia?.(this.injector) ?? []),
    );
    const clubMedia = posts.flat().flatMap(({ generatedClubMedia, directory, thumbnailFileName }) => {
      const thumb = `${Environment.mediaStorage}/${directory}/${thumbnailFileName}`;
      return generatedClubMedia ? [{ ...this.sortPreviewFiles(generatedClubMedia), thumb }] : [];
    });
    if (round === this.round) {
      this.publish(clubMedia);
    }
    return { clubMedia };
  }

  async getClubMedia(): Promise<{ clubMedia: ClubMedia[] }> {
    const { round } = this;
    const clubMedia = await this.wholeLibrary();
    if (round === this.round) {
      this.loaded(clubMedia);
    }
    return { clubMedia };
  }

  private async wholeLibrary(): Promise<ClubMedia[]> {
    const before = this.library.value;
    const asked = { excludeCreatomate: true, ...(before && { known: before.name }) } as const;
    const { name, clubMedia = before?.clubMedia ?? [] } = await this.wss.request('getClubMedia', asked);
    this.library.next({ name, clubMedia });
    return clubMedia;
  }

  async getUserClubMedia(userAccountId: number): Promise<{ clubMedia: ClubMedia[] }> {
    const { round } = this;
    const asked = { userAccountId, excludeCreatomate: true } as const;
    const { userClubMedia } = await this.wss.request('getUserClubMedia', asked);
    if (round === this.round) {
      this.loaded(userClubMedia);
    }
    return { clubMedia: [...userClubMedia] };
  }

  /** Saves changes of an item. Empty texts clear a field, except for the file name. */
  async saveChangesClubMedia(item: Partial<ClubMedia> & Pick<ClubMedia, 'clubMediaId'>): Promise<ClubMedia> {
    const { clubMediaId, caption, originalFileName, tags } = item;
    const { clubMedia } = await this.wss.request('editClubMedia', {
      clubMediaId,
      ...(tags !== undefined && { tags: tags ?? '' }),
      ...(originalFileName && { originalFileName }),
      ...(caption !== undefined && { caption }),
    });
    this.publishUpdate(clubMedia);
    return clubMedia;
  }

  rmClubMedia(clubMediaId: number): Promise<RemovedMedia> {
    return this.rmClubMedias([clubMediaId]);
  }

  /** Deletes items. Those that a product still uses are kept, and their ids are returned in `sold`. */
  async rmClubMedias(clubMediaIds: number[]): Promise<RemovedMedia> {
    const answer = await this.wss.request('deleteClubMedia', { clubMediaIds });
    if (!answer.removedAssets) return answer;

    const gone = clubMediaIds.filter((id) => !answer.sold?.includes(id));
    this.without(...gone);
    this.deleted.next(gone);
    await this.stopUploads(gone);
    return answer;
  }

  /** Removes items from the current list, but not from the server. */
  without(...clubMediaIds: number[]): void {
    const gone = new Set(clubMediaIds);
    this.media.next(this.media.value?.filter((item) => !gone.has(item.clubMediaId)));
  }

  async addMediaTags(tags: ResourceTag[]): Promise<ResourceTag[]> {
    const { tags: added } = await this.wss.request('addResourceTags', { tags });
    this.retag((item) => [
      ...item.resourceTags,
      ...added.filter((tag) => tag.resourceType === 'CLUB_MEDIA' && tag.resourceId === item.clubMediaId),
    ]);
    return added;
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
    await this.wss.request('removeResourceTags', { resourceTagIds });
    this.retag(({ resourceTags }) =>
      resourceTags.filter(({ resourceTagId = 0 }) => !resourceTagIds.includes(resourceTagId)),
    );
  }

  /** Updates the tags in the current list. */
  private retag(tagsOf: (item: ClubMedia) => ResourceTag[]): void {
    this.media.next(this.media.value?.map((item) => ({ ...item, resourceTags: tagsOf(item) })));
  }

  /** Creates a post with these items. Nobody else can see it before it is published. */
  async createNewsfeedPost(clubMediaIds: number[], caption: string): Promise<NewsfeedPost> {
    return (await this.wss.request('createNewsfeedPost', { clubMediaIds, caption })).newsfeedPost;
  }

  async updatePostItem(postItemId: number, caption: string, clubMediaId: number): Promise<NewsfeedPost> {
    const item = { postItemId, caption, customPracticeId: -1, link: '', clubMediaId };
    return (await this.wss.request('savePostItem', item)).newsfeedPost;
  }

  async publishNewsfeed(newsfeedPostId: number): Promise<NewsfeedPost> {
    return (await this.wss.request('publishNewsfeedPost', { newsfeedPostId })).newsfeedPost;
  }

  /** Asks the server to check again whether the file of an item has arrived. */
  async fixUploadSuccess(item: ClubMedia): Promise<ClubMedia> {
    const { clubMediaId, originalWidth: width, originalSize: fileSize } = item;
    return (await this.wss.request('uploadSuccess', { clubMediaId, width, fileSize })).clubMedia;
  }

  /** Returns the item with the best file for this browser at the start of its list. */
  sortPreviewFiles(item: ClubMedia): ClubMedia {
    const first = item.bgRemoved && !this.platform.isSafari ? 'webm' : 'mp4';
    const previewFileLocations = [...(item.previewFileLocations ?? [])].sort(
      (one, other) => Number(other.ext === first) - Number(one.ext === first),
    );
    return { ...item, previewFileLocations };
  }

  /** Returns the path of the file to play in the media storage. */
  isSafariSwapper(preview: boolean, item: ClubMedia): string {
    const { previewFileLocations = [], bgRemoved, originalFileLocation = '' } = item;
    if (!preview) return originalFileLocation;

    const ext = bgRemoved && !this.platform.isSafari ? 'webm' : 'mp4';
    const path = previewFileLocations.find((file) => file.ext === ext)?.path;
    if (path) return path;
    return this.platform.isSafari ? originalFileLocation.replace('.webm', '.mp4') : originalFileLocation;
  }

  /** Whether the browser can show the original file. */
  isCompatible({ mimeType }: ClubMedia): boolean {
    if (!mimeType.includes('video')) return !/heic|heif|tiff/.test(mimeType);
    return document.createElement('video').canPlayType(mimeType) !== '';
  }

  async transcodeClubMedia({ clubMediaId }: ClubMedia): Promise<ClubMedia> {
    return (await this.wss.request('transcodeClubMedia', { clubMediaId })).clubMedia;
  }

  async stabilizeVideo(clubMediaId: number): Promise<ClubMedia> {
    const { clubMedia } = await this.wss.request('stabilizeClubMedia', { clubMediaId });
    // Update the item first. Otherwise `stabilizeVideoSub` would see its old state and return immediately.
    this.publishUpdate(clubMedia);
    return clubMedia;
  }

  /** Resolves when the server has stabilised the video. */
  stabilizeVideoSub(clubMediaId: number): Promise<ClubMedia> {
    return this.done(clubMediaId);
  }

  /** Asks the server to create a copy without a background. The copy is in the field `destClubMedia` of the result. */
  async removeImgBackground(clubMediaId: number): Promise<ClubMedia & { destClubMedia: ClubMedia }> {
    return (await this.wss.request('removeMediaBackground', { clubMediaId })).clubMedia;
  }

  removeVidBackground(clubMediaId: number): Promise<ClubMedia & { destClubMedia: ClubMedia }> {
    return this.removeImgBackground(clubMediaId);
  }

  /** Resolves when the copy without a background is ready. */
  removedBackgroundSub(clubMediaId: number): Promise<ClubMedia> {
    return this.done(clubMediaId);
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
    const fields = { userAccountId, addressBookId, vimblyPostId, fileName, replaces };
    const { userHash } = this.account.getCurrentUser();
    const imageData = dataUrl.replace(/^data:image\/png;base64,/, '');
    return firstValueFrom(
      this.http.brivelPostEscape('/brivel/Vimbly/UploadMask.do', { ...fields, imageData, userHash }),
    );
  }

  protected publishUpdate(item: ClubMedia): void {
    this.updates.next(item);
    const list = this.media.value;
    if (!list || isProduct(item)) return;
    const isKnown = list.some(({ clubMediaId }) => clubMediaId === item.clubMediaId);
    if (isKnown) {
      this.media.next(list.map((other) => (other.clubMediaId === item.clubMediaId ? item : other)));
    } else if (this.isListed(item)) {
      this.media.next([item, ...list]);
    }
  }

  /** Whether a new item belongs in the current list. */
  private isListed({ userAccountId }: ClubMedia): boolean {
    const list = this.hasClubMediaOption ? this.mediaSearch : 'personal';
    return list === 'club' || (list !== 'vimbly' && userAccountId === Number(this.user().userAccountId));
  }

  /** Updates items while the server processes them. */
  private clubMediaSubs(): void {
    const processing = (item: ClubMedia, picture: string) =>
      this.publishUpdate({
        ...this.sortPreviewFiles(item),
        previewImage: `${item.thumbsDirectory}/${picture}.png`,
        thumbnailStatus: 'processing',
      });
    this.wss.pushes('sendLastFrame').subscribe(({ destClubMedia }) => processing(destClubMedia, 'original'));
    this.wss.pushes('sendLastFrameDone').subscribe(({ destClubMedia }) => processing(destClubMedia, 'b'));
    const forSafari = this.wss.pushes('hvecDone').pipe(filter(() => this.platform.isSafari));
    merge(forSafari, this.wss.pushes('webmHvecDone')).subscribe(({ destClubMedia }) =>
      this.publishUpdate(this.sortPreviewFiles(destClubMedia)),
    );
    // Without a connection, the app may have missed messages of the server.
    this.wss.socketConnected
      .pipe(
        map((state) => state === 'isOpenWs'),
        distinctUntilChanged(),
        filter(Boolean),
      )
      .subscribe(() => void this.catchUp().catch(() => undefined));
  }

  /** Checks whether the server has processed items in the meantime. */
  private async catchUp(): Promise<void> {
    const worked = (this.media.value ?? []).filter(isWorkedOn).map(({ clubMediaId }) => clubMediaId);
    const ids = new Set([...this.awaited, ...worked]);
    if (!ids.size) return;
    const list = await this.latest();
    for (const item of list) {
      if (ids.has(item.clubMediaId) && !isWorkedOn(item)) {
        this.publishUpdate(this.sortPreviewFiles(item));
      }
    }
  }

  /** Loads all items that the person may see, independently of the selected list. */
  async latest(): Promise<readonly ClubMedia[]> {
    if (this.hasClubMediaOption) return this.wholeLibrary();
    const asked = { userAccountId: this.user().userAccountId, excludeCreatomate: true } as const;
    return (await this.wss.request('getUserClubMedia', asked)).userClubMedia;
  }

  private async done(clubMediaId: number): Promise<ClubMedia> {
    const isDone = (item?: ClubMedia): item is ClubMedia =>
      item?.clubMediaId === clubMediaId && item.thumbnailStatus === 'success';
    this.awaited.add(clubMediaId);
    // Check regularly, because the server's message may have been missed or may have arrived too early.
    const looking = setInterval(() => void this.catchUp().catch(() => undefined), betweenLooks);
    try {
      return await firstValueFrom(this.updates.pipe(filter(isDone)));
    } finally {
      clearInterval(looking);
      this.awaited.delete(clubMediaId);
    }
  }

  private loaded(list: ClubMedia[]): void {
    this.publish(list);
    const lost = list.filter((item) => !item.mediaDirectory && item.thumbnailStatus !== 'processing');
    if (this.fixedMedia || !lost.length) return;

    this.fixedMedia = true;
    const look = { message: 'Fixing media uploads', backdropDismiss: true };
    this.loader.withLoader(() => this.repair(lost), 5000, look).catch(() => undefined);
  }

  private publish(list: ClubMedia[]): void {
    this.media.next(list.filter((item) => !isProduct(item)));
  }

  /**
   * Adds files to the library whose upload was never confirmed. If a file is still missing after a week, its record is
   * deleted.
   */
  private async repair(items: ClubMedia[]): Promise<void> {
    for (const item of items) {
      await wait(betweenRepairs);
      const hasCome = await isStored(item);
      if (hasCome) {
        const fixed = await this.fixUploadSuccess(item).catch(() => undefined);
        if (fixed) {
          this.publishUpdate(fixed);
        }
      } else if (hasCome === false && Date.now() - item.created >= week) {
        await this.rmClubMedia(item.clubMediaId).catch(() => undefined);
      }
    }
  }
}

const isWorkedOn = ({ thumbnailStatus }: ClubMedia) =>
  thumbnailStatus === 'processing' || thumbnailStatus === 'stabilizingVideo';

const isProduct = ({ tags }: ClubMedia) => !!tags?.includes('PRODUCT');
