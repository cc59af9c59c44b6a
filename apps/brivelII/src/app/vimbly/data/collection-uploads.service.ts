import { inject, Service } from '@angular/core';
import { isUploadCancelled } from '@app/platform/data/background-uploader.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { ClubMediaUpload } from '@app/shared/data/media/club-media-upload';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import type { ClubMedia } from '@common/wire/media';
import { Subject } from 'rxjs';
import { PickedMediaService } from './picked-media.service';
import { PostCollectionsService } from './post-collections.service';
import {
  type CollectionData,
  isSameAsStored,
  isUploaded,
  isVideo,
  type PostUpload,
  type TempPostItem,
} from './post-upload';

/** Uploads the files of the user's collections, and shows the progress in their items. */
@Service()
export class CollectionUploadsService {
  private readonly collections = inject(PostCollectionsService);
  private readonly account = inject(UserAccountService);
  private readonly language = inject(LanguageService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly filePreviews = inject(PickedMediaService);
  private readonly socket = inject(WebsocketService);

  /** Picked files that the server doesn't know yet, by the keys of their items. */
  private readonly files = new Map<string, File>();
  /** The running uploads, by the keys of their items. */
  private readonly uploads = new Map<string, ClubMediaUpload>();
  /** For each upload, the key of its item. */
  private readonly itemKeys = new WeakMap<ClubMediaUpload, string>();

  /** Emits a club's code when an item was uploaded or removed, because the club's collection may be complete now. */
  readonly finishedItems = new Subject<string>();
  /** Emits a collection when the upload of one of its files has failed. */
  readonly failures = new Subject<PostUpload>();

  constructor() {
    this.clubMedia.outcomes.subscribe(({ upload, clubMedia }) => this.handleUploadResult(upload, clubMedia));
  }

  /** Remembers picked files until they are uploaded. The keys are those of their items. */
  addFiles(files: ReadonlyMap<string, File>): void {
    for (const [key, file] of files) {
      this.files.set(key, file);
    }
  }

  /**
   * Adds a preview to an item, and starts its upload. If the file can't be read, the item is removed, and the result is
   * the translation key of the reason.
   */
  async previewAndUpload(key: string, file: File): Promise<string | undefined> {
    const wasRemoved = !this.collections.findItem(key);
    if (wasRemoved) return undefined;

    const preview = await this.filePreviews.createPreview(file);
    if ('fault' in preview) {
      this.removeItem(key);
      return preview.fault;
    }
    this.collections.changeItem(key, preview);
    void this.startUpload(key, file);
    return undefined;
  }

  /**
   * Removes an item from the collection. A running upload is cancelled, and an uploaded file is deleted from the
   * library.
   */
  async remove(key: string): Promise<void> {
    const item = this.collections.findItem(key);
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
    const fileWithKey = [...this.files].find(([, file]) => file === upload.file);
    const key = this.itemKeys.get(upload) ?? fileWithKey?.[0];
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
    this.collections.changeItem(key, { error: undefined });
    if (upload) {
      await this.clubMedia.reTryUpload(upload).catch((error: unknown) => upload.fail(error));
    } else if (file) {
      await this.startUpload(key, file);
    }
  }

  retryFailedUploads({ data }: PostUpload): void {
    for (const { key, error } of data.tempPostItems) {
      const hasFailed = !!error || this.uploads.get(key)?.status === 'FAILED';
      if (hasFailed) {
        void this.retry(key);
      }
    }
  }

  /** Uploads the files that had to wait because the user was in another club. */
  startWaitingUploads({ data }: PostUpload): void {
    for (const { key, clubMediaId } of data.tempPostItems) {
      const file = this.files.get(key);
      if (file && !clubMediaId) {
        void this.startUpload(key, file);
      }
    }
  }

  /**
   * Continues uploads that were interrupted when the app was closed, and finds files that are already in the library.
   */
  async restoreItems({ club, data, uuid }: PostUpload): Promise<void> {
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
    this.collections.storeCollection();
  }

  private restoreUpload(itemKey: string, upload: ClubMediaUpload): void {
    this.trackUpload(itemKey, upload);
    if (upload.file) {
      void this.restorePreview(itemKey, upload.file);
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
        this.collections.changeItem(item.key, withLibraryData(item, media));
      } else {
        this.collections.changeItem(item.key, { clubMediaId: undefined, progress: 0, missing: true });
      }
    }
  }

  /** If files are missing, the post isn't published automatically. The user has to decide what to do. */
  private stopPublishingWithMissingFiles(club: string): void {
    const collection = this.collections.collectionOf(club);
    if (collection?.data.tempPostItems.some(({ missing }) => missing)) {
      this.collections.stopPublishing(collection);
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
      this.collections.changeItem(key, preview);
    }
  }

  private async startUpload(key: string, file: File): Promise<void> {
    const collection = this.collections.findCollectionOfItem(key);
    const item = this.collections.findItem(key);
    // If the user has switched clubs, the upload waits until they return.
    if (!collection || !item || item.clubMediaId || !this.collections.isInCurrentClub(collection)) return;

    try {
      const upload = isVideo(item)
        ? await this.clubMedia.uploadVideoSelected(file, undefined, collection.uuid)
        : await this.clubMedia.uploadImgSelected(file, collection.uuid);
      if (!upload) throw new RequestError(this.language.text('mediaLibrary.wrongType'));

      const isStillNeeded = !!this.collections.findItem(key) && upload.club === collection.club;
      if (!isStillNeeded) {
        void this.clubMedia.cancelUpload(upload);
        return;
      }
      this.files.delete(key);
      this.trackUpload(key, upload);
      this.collections.storeCollection(key);
    } catch (error) {
      if (isUploadCancelled(error)) {
        this.removeItem(key);
      } else if (this.collections.isInCurrentClub(collection) && this.collections.findItem(key)) {
        this.collections.changeItem(key, { error: error instanceof Error ? error.message : '' });
        this.failures.next(collection);
      }
    }
  }

  /** Shows the progress of an upload in its item. */
  private trackUpload(key: string, upload: ClubMediaUpload): void {
    this.uploads.set(key, upload);
    this.itemKeys.set(upload, key);
    const { clubMediaId, originalFileName } = upload;
    this.collections.changeItem(key, { clubMediaId, originalFileName });
    upload.getUploadProgress().subscribe((fraction) => {
      const progress = Math.floor(fraction * 100);
      const item = this.collections.findItem(key);
      if (!item || isUploaded(item)) return;

      // A repeated upload can have a new id.
      const hasNewId = item.clubMediaId !== upload.clubMediaId;
      if (hasNewId || item.progress !== progress) {
        this.collections.changeItem(key, { progress, clubMediaId: upload.clubMediaId });
      }
      if (hasNewId) {
        this.collections.storeCollection(key);
      }
    });
  }

  private handleUploadResult(upload: ClubMediaUpload, clubMedia: ClubMedia | undefined): void {
    const key = this.itemKeys.get(upload) ?? '';
    const collection = this.collections.findCollectionOfItem(key);
    const item = this.collections.findItem(key);
    if (!collection || !item) return;

    if (clubMedia) {
      this.uploads.delete(key);
      this.filePreviews.releasePreview(item);
      this.collections.changeItem(key, { ...withLibraryData(item, clubMedia), imageSrc: undefined });
      this.collections.storeCollection(key);
      this.finishedItems.next(collection.club);
    }
    // An upload continues by itself after a lost connection, so only show other errors.
    else if (!upload.interrupted) {
      this.failures.next(collection);
    }
  }

  /** Removes items that were deleted from the library. Returns their number. */
  async removeDeletedItems({ data }: PostUpload): Promise<number> {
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

  private removeItem(key: string): void {
    const collection = this.collections.findCollectionOfItem(key);
    const item = this.collections.findItem(key);
    if (!collection || !item) return;

    this.filePreviews.releasePreview(item);
    this.files.delete(key);
    this.uploads.delete(key);
    this.collections.changeCollection(collection.club, ({ tempPostItems }) => ({
      tempPostItems: tempPostItems.filter((otherItem) => otherItem.key !== key),
    }));
    this.finishedItems.next(collection.club);
  }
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
