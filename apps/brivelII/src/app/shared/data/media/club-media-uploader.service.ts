import { inject, Injectable } from '@angular/core';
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

const GOES_ON_AFTER = 20_000;

/** The data of an upload that is stored on the device, together with the file. */
interface KeptUpload {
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
@Injectable({ providedIn: 'root' })
export class ClubMediaUploaderService {
  private readonly files = inject(DeviceFilesService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly background = inject(BackgroundUploader);

  private readonly uploads = new BehaviorSubject<readonly ClubMediaUpload[]>([]);
  /** Releases the lock that keeps other windows from continuing an upload. */
  private readonly held = new Map<ClubMediaUpload, () => void>();
  /** The paths of files that another window is uploading. */
  private readonly withOthers = new Set<string>();
  private lastLook = Promise.resolve();

  /** Resolves when the unfinished uploads from before a restart are in the list again. */
  readonly broughtBack: Promise<void>;

  constructor() {
    inject(NetworkService)
      .connected.pipe(filter(Boolean))
      .subscribe(() => {
        for (const upload of this.uploads.value) {
          if (upload.interrupted) {
            this.restart.next(upload);
          }
        }
      });
    const account = inject(UserAccountService);
    account.currentUser
      .pipe(
        map(({ userAccountId }) => userAccountId),
        filter((id) => id > 0),
        distinctUntilChanged(),
        skip(1),
      )
      .subscribe(() => this.forgetOthers());
    const isKept = ({ filePath }: ClubMediaUpload) => !!filePath && this.files.isPermanent;
    guardUnsavedChanges(() => !this.uploads.value.every(isKept));
    this.broughtBack = new Promise((resolve) => {
      this.store.isLoaded.pipe(filter(Boolean)).subscribe(() => void this.look().finally(resolve));
    });
  }

  /** Emits uploads that can continue, after a restart or when the network is back. */
  readonly restart = new Subject<ClubMediaUpload>();

  /** Tries again after a while, because devices don't always notice a lost connection. */
  goOnLater(upload: ClubMediaUpload): void {
    setTimeout(() => {
      if (upload.interrupted && upload.status === 'FAILED' && this.pending.includes(upload)) {
        this.restart.next(upload);
      }
    }, GOES_ON_AFTER);
  }

  getBackgroundUploader(): BackgroundUploader {
    return this.background;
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
    if (!upload.filePath && upload.file) {
      const path = `uploads/${upload.clubMediaId}`;
      // Store the upload before its file. Otherwise the file could never be found again if the app is closed in
      // between.
      upload.filePath = path;
      this.hold(upload);
      await this.note(upload);
      try {
        await this.files.write('data', path, upload.file);
        // A small file can be uploaded before it is stored. Then the copy is no longer needed.
        if (!this.uploads.value.includes(upload)) {
          await this.files.remove('data', path);
        }
        return;
      } catch (error) {
        // If the device has no space left, the upload continues, but would be lost after a restart.
        console.warn('Failed write file', upload.clubMediaId, error);
        upload.filePath = '';
      }
    }
    await this.note(upload);
  }

  /** Stores the current state of an upload. */
  async note(upload: ClubMediaUpload): Promise<void> {
    if (!this.uploads.value.includes(upload)) return;
    const { clubMediaId, club, uploadUri, filePath, originalWidth, originalSize } = upload;
    const { originalClubMediaId, batchUuid } = upload;
    const row: KeptUpload = {
      clubMediaId,
      club,
      uploadUri,
      filePath,
      originalWidth,
      originalSize,
      originalClubMediaId,
      batchUuid,
      clubMedia: upload.getClubMedia(),
      size: upload.file?.size,
      hasArrived: upload.hasArrived,
    };
    await this.store.updateStore({ collectionName: CLUB_MEDIA_UPLOADS, row: { ...row } });
  }

  /** Stores an upload again after its id has changed. */
  async rename(upload: ClubMediaUpload, before: number): Promise<void> {
    if (!this.uploads.value.includes(upload)) return;
    // Store the new record before removing the old one. If the app is closed in between, nothing is lost.
    await this.note(upload);
    await this.store.removeRows(CLUB_MEDIA_UPLOADS, [before]);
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
    this.held.get(upload)?.();
    this.held.delete(upload);
  }

  /** Removes all uploads after somebody else has signed in. Their files were deleted from the device. */
  private forgetOthers(): void {
    for (const upload of this.uploads.value) {
      upload.dispose();
      this.held.get(upload)?.();
    }
    this.held.clear();
    this.uploads.next([]);
  }

  private look(): Promise<void> {
    return (this.lastLook = this.lastLook.catch(() => undefined).then(() => this.bringBack()));
  }

  /** Continues uploads from before a restart, or from another window that was closed. */
  private async bringBack(): Promise<void> {
    const rows = (await this.store.getCollectionData(CLUB_MEDIA_UPLOADS)) as unknown as KeptUpload[];
    const known = new Set(this.uploads.value.map(({ clubMediaId }) => clubMediaId));
    // Store the current uploads again, because the store is emptied when the session is reloaded.
    for (const upload of this.uploads.value) {
      void this.note(upload);
    }
    for (const row of rows) {
      if (known.has(row.clubMediaId)) continue;
      const { clubMedia, uploadUri, filePath, batchUuid } = row;
      if (!(await isFree(filePath))) {
        this.lookAfter(filePath);
        continue;
      }
      if (filePath && rows.some((other) => other.filePath === filePath && isLater(other, row))) {
        await this.store.removeRows(CLUB_MEDIA_UPLOADS, [row.clubMediaId]);
        continue;
      }
      const found = filePath ? await this.files.read('data', filePath).catch(() => undefined) : undefined;
      const kept = found?.size === (row.size ?? found?.size) ? found : undefined;
      if (!kept && !row.hasArrived) {
        await this.store.removeRows(CLUB_MEDIA_UPLOADS, [row.clubMediaId]);
        if (found) {
          await this.files.remove('data', filePath);
        }
        continue;
      }
      const file = kept?.slice(0, kept.size, clubMedia.mimeType);
      const upload = new ClubMediaUpload(clubMedia, this.background, uploadUri, file, filePath, batchUuid);
      const { club, originalWidth, originalSize, originalClubMediaId } = row;
      Object.assign(upload, { club, originalWidth, originalSize, originalClubMediaId });
      upload.hasArrived = !!row.hasArrived;
      this.uploads.next([...this.uploads.value, upload]);
      this.hold(upload);
      this.restart.next(upload);
    }
  }

  /** Locks an upload, so that no other window can continue it. */
  private hold(upload: ClubMediaUpload): void {
    this.held.get(upload)?.();
    const gone = new Promise<void>((letGo) => this.held.set(upload, letGo));
    void navigator.locks?.request(upload.filePath, () => gone);
  }

  /** Waits until another window releases an upload. After a reload, the previous page can still exist for a moment. */
  private lookAfter(filePath: string): void {
    if (this.withOthers.has(filePath)) return;
    this.withOthers.add(filePath);
    void navigator.locks
      .request(filePath, () => undefined)
      .then(() => {
        this.withOthers.delete(filePath);
        return this.look();
      });
  }
}

/** Whether the first record is a newer copy of the same upload. Each new id is higher. */
const isLater = (one: KeptUpload, other: KeptUpload) => one.clubMediaId > other.clubMediaId;

async function isFree(filePath: string): Promise<boolean> {
  if (!navigator.locks || !filePath) return true;
  return navigator.locks.request(filePath, { ifAvailable: true }, (lock) => !!lock);
}
