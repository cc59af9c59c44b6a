import { inject, Service } from '@angular/core';
import { BackgroundUploader } from '@app/platform/data/background-uploader.service';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { NetworkService } from '@app/platform/data/network.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubMedia } from '@common/wire/media';
import { BehaviorSubject, distinctUntilChanged, filter, map, type Observable, skip, Subject } from 'rxjs';
import { ClubMediaUpload } from './club-media-upload';

const { CLUB_MEDIA_UPLOADS } = StoreCollection;

const RETRY_DELAY_MS = 20_000;

/** The data of an upload that is stored on the device, together with the file. */
interface StoredUpload {
  clubMediaId: number;
  club: string;
  clubMedia: ClubMedia;
  uploadUri: string;
  filePath: string;
  /** The size of the complete file. The stored file may be smaller if the app was closed while it was written. */
  size?: number;
  originalWidth: number;
  originalSize: number;
  originalClubMediaId?: number;
  batchUuid?: string;
  hasArrived?: boolean;
}

/**
 * Stores uploads and their files on the device until they are in the library. So they can continue after a restart or
 * when the network is back.
 */
@Service()
export class ClubMediaUploaderService {
  private readonly files = inject(DeviceFilesService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly backgroundUploader = inject(BackgroundUploader);

  private readonly uploads = new BehaviorSubject<readonly ClubMediaUpload[]>([]);
  /** Functions that unlock an upload. While it is locked, no other window can continue it. */
  private readonly lockReleases = new Map<ClubMediaUpload, () => void>();
  /** The paths of files that another window is uploading. */
  private readonly pathsInOtherWindows = new Set<string>();
  private lastRestore = Promise.resolve();

  /** Resolves when the unfinished uploads from before a restart are in the list again. */
  readonly whenRestored: Promise<void>;

  constructor() {
    inject(NetworkService)
      .connected.pipe(filter(Boolean))
      .subscribe(() => this.resumeInterruptedUploads());
    inject(UserAccountService)
      .currentUser.pipe(
        map(({ userAccountId }) => userAccountId),
        filter((id) => id > 0),
        distinctUntilChanged(),
        skip(1),
      )
      .subscribe(() => this.forgetAllUploads());
    guardUnsavedChanges(() => !this.areAllUploadsStored());
    this.whenRestored = new Promise((resolve) => {
      this.store.isLoaded
        .pipe(filter(Boolean))
        .subscribe(() => void this.restoreAfterPreviousRestore().finally(resolve));
    });
  }

  private resumeInterruptedUploads(): void {
    for (const upload of this.uploads.value) {
      if (upload.interrupted) {
        this.resumableUploads.next(upload);
      }
    }
  }

  private areAllUploadsStored(): boolean {
    return this.uploads.value.every(({ filePath }) => filePath && this.files.isPermanent);
  }

  /** Emits uploads that can continue, after a restart or when the network is back. */
  readonly resumableUploads = new Subject<ClubMediaUpload>();

  /** Tries again after a while, because devices don't always notice a lost connection. */
  retryLater(upload: ClubMediaUpload): void {
    setTimeout(() => {
      const isInterrupted = upload.interrupted && upload.status === 'FAILED';
      if (isInterrupted && this.pending.includes(upload)) {
        this.resumableUploads.next(upload);
      }
    }, RETRY_DELAY_MS);
  }

  getBackgroundUploader(): BackgroundUploader {
    return this.backgroundUploader;
  }

  getBackgroundUploadsPending(): Observable<readonly ClubMediaUpload[]> {
    return this.uploads;
  }

  get pending(): readonly ClubMediaUpload[] {
    return this.uploads.value;
  }

  /** Stores an upload and its file on the device. */
  async storeBackgroundUpload(upload: ClubMediaUpload): Promise<void> {
    if (!this.uploads.value.includes(upload)) {
      this.uploads.next([...this.uploads.value, upload]);
    }
    if (upload.filePath || !upload.file) {
      await this.saveState(upload);
    } else {
      await this.storeWithFile(upload, upload.file);
    }
  }

  private async storeWithFile(upload: ClubMediaUpload, file: Blob): Promise<void> {
    const path = `uploads/${upload.clubMediaId}`;
    // Store the upload before its file. Otherwise the file could never be found again if the app is closed in between.
    upload.filePath = path;
    this.lockUpload(upload);
    await this.saveState(upload);
    try {
      await this.files.write('data', path, file);
      // A small file can be uploaded before it is stored. Then the copy is no longer needed.
      const isFinished = !this.uploads.value.includes(upload);
      if (isFinished) {
        await this.files.remove('data', path);
      }
    } catch (error) {
      // If the device has no space left, the upload continues, but would be lost after a restart.
      console.warn('Failed write file', upload.clubMediaId, error);
      upload.filePath = '';
      await this.saveState(upload);
    }
  }

  /** Stores the current state of an upload. */
  async saveState(upload: ClubMediaUpload): Promise<void> {
    if (!this.uploads.value.includes(upload)) return;

    const row: StoredUpload = {
      clubMediaId: upload.clubMediaId,
      club: upload.club,
      uploadUri: upload.uploadUri,
      filePath: upload.filePath,
      originalWidth: upload.originalWidth,
      originalSize: upload.originalSize,
      originalClubMediaId: upload.originalClubMediaId,
      batchUuid: upload.batchUuid,
      clubMedia: upload.getClubMedia(),
      size: upload.file?.size,
      hasArrived: upload.isInMediaStorage,
    };
    await this.store.updateStore({ collectionName: CLUB_MEDIA_UPLOADS, row: { ...row } });
  }

  /** Stores an upload again after its id has changed. */
  async saveWithNewId(upload: ClubMediaUpload, previousId: number): Promise<void> {
    if (!this.uploads.value.includes(upload)) return;
    // Store the new record before removing the old one. If the app is closed in between, nothing is lost.
    await this.saveState(upload);
    await this.store.removeRows(CLUB_MEDIA_UPLOADS, [previousId]);
  }

  /** Removes an upload that is complete or that the person has cancelled. */
  async remove(upload: ClubMediaUpload): Promise<void> {
    this.uploads.next(this.uploads.value.filter((other) => other !== upload));
    upload.dispose();
    await this.store.removeRows(CLUB_MEDIA_UPLOADS, [upload.clubMediaId]);
    // This fails while the file is still being written. Then `storeBackgroundUpload` removes it afterwards.
    if (upload.filePath) {
      await this.files.remove('data', upload.filePath).catch(() => undefined);
    }
    this.unlockUpload(upload);
    this.lockReleases.delete(upload);
  }

  /** Forgets all uploads after somebody else has signed in. Their files are already deleted from the device. */
  private forgetAllUploads(): void {
    for (const upload of this.uploads.value) {
      upload.dispose();
      this.unlockUpload(upload);
    }
    this.lockReleases.clear();
    this.uploads.next([]);
  }

  private restoreAfterPreviousRestore(): Promise<void> {
    const previousRestore = this.lastRestore.catch(() => undefined);
    this.lastRestore = previousRestore.then(() => this.restoreUploads());
    return this.lastRestore;
  }

  /** Continues uploads from before a restart, or from another window that was closed. */
  private async restoreUploads(): Promise<void> {
    const rows = (await this.store.getCollectionData(CLUB_MEDIA_UPLOADS)) as unknown as StoredUpload[];
    const knownIds = new Set(this.uploads.value.map(({ clubMediaId }) => clubMediaId));
    // Store the current uploads again, because the store is emptied when the session is reloaded.
    for (const upload of this.uploads.value) {
      void this.saveState(upload);
    }
    for (const row of rows) {
      if (!knownIds.has(row.clubMediaId)) {
        await this.restoreUpload(row, rows);
      }
    }
  }

  private async restoreUpload(row: StoredUpload, allRows: StoredUpload[]): Promise<void> {
    const { clubMediaId, filePath } = row;
    if (!(await isUnlocked(filePath))) {
      this.restoreWhenReleased(filePath);
      return;
    }
    const isReplaced = allRows.some((other) => other.filePath === filePath && isNewerCopy(other, row));
    if (filePath && isReplaced) {
      await this.store.removeRows(CLUB_MEDIA_UPLOADS, [clubMediaId]);
      return;
    }
    const storedFile = filePath ? await this.files.read('data', filePath).catch(() => undefined) : undefined;
    const isComplete = storedFile?.size === (row.size ?? storedFile?.size);
    const file = isComplete ? storedFile : undefined;
    if (file || row.hasArrived) {
      this.resumeStoredUpload(row, file);
      return;
    }
    await this.store.removeRows(CLUB_MEDIA_UPLOADS, [clubMediaId]);
    if (storedFile) {
      await this.files.remove('data', filePath);
    }
  }

  private resumeStoredUpload(row: StoredUpload, storedFile: Blob | undefined): void {
    const { clubMedia, uploadUri, filePath, batchUuid } = row;
    const file = storedFile?.slice(0, storedFile.size, clubMedia.mimeType);
    const upload = new ClubMediaUpload(
      clubMedia,
      this.backgroundUploader,
      uploadUri,
      file,
      filePath,
      batchUuid,
    );
    upload.club = row.club;
    upload.originalWidth = row.originalWidth;
    upload.originalSize = row.originalSize;
    upload.originalClubMediaId = row.originalClubMediaId;
    upload.isInMediaStorage = !!row.hasArrived;
    this.uploads.next([...this.uploads.value, upload]);
    this.lockUpload(upload);
    this.resumableUploads.next(upload);
  }

  /** Locks an upload, so that no other window can continue it. */
  private lockUpload(upload: ClubMediaUpload): void {
    this.unlockUpload(upload);
    const released = new Promise<void>((release) => {
      this.lockReleases.set(upload, release);
    });
    void navigator.locks?.request(upload.filePath, () => released);
  }

  private unlockUpload(upload: ClubMediaUpload): void {
    const release = this.lockReleases.get(upload);
    release?.();
  }

  /**
   * Continues an upload when another window releases it. After a reload, the previous page can still exist for a
   * moment.
   */
  private restoreWhenReleased(filePath: string): void {
    if (this.pathsInOtherWindows.has(filePath)) return;
    this.pathsInOtherWindows.add(filePath);
    void navigator.locks
      .request(filePath, () => undefined)
      .then(() => {
        this.pathsInOtherWindows.delete(filePath);
        return this.restoreAfterPreviousRestore();
      });
  }
}

/** Whether the first record is the newer one. An upload that is stored again gets a higher id. */
const isNewerCopy = (one: StoredUpload, other: StoredUpload) => one.clubMediaId > other.clubMediaId;

async function isUnlocked(filePath: string): Promise<boolean> {
  if (!navigator.locks || !filePath) return true;
  return navigator.locks.request(filePath, { ifAvailable: true }, (lock) => !!lock);
}
