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

/** What the device keeps of an upload. The file lies beside it. */
interface KeptUpload {
  clubMediaId: number;
  club: string;
  clubMedia: ClubMedia;
  uploadUri: string;
  filePath: string;
  /** Of the whole file: a phone may have stopped in the middle of writing it. */
  size?: number;
  originalWidth: number;
  originalSize: number;
  originalClubMediaId?: number;
  batchUuid?: string;
  hasArrived?: boolean;
}

/**
 * Holds the uploads that no library has yet, with their files, until they are there. They go on after a restart and
 * when the network is back.
 */
@Injectable({ providedIn: 'root' })
export class ClubMediaUploaderService {
  private readonly files = inject(DeviceFilesService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly background = inject(BackgroundUploader);

  private readonly uploads = new BehaviorSubject<readonly ClubMediaUpload[]>([]);
  /** Ends the hold of this window on an upload. */
  private readonly held = new Map<ClubMediaUpload, () => void>();
  /** Files that another window was sending when this one looked. */
  private readonly withOthers = new Set<string>();
  private lastLook = Promise.resolve();

  /** Kept once what an earlier start left is pending again. */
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
    const isKept = ({ filePath }: ClubMediaUpload) => !!filePath && this.files.keeps;
    guardUnsavedChanges(() => !this.uploads.value.every(isKept));
    this.broughtBack = new Promise((resolve) => {
      this.store.isLoaded.pipe(filter(Boolean)).subscribe(() => void this.look().finally(resolve));
    });
  }

  /** Uploads that may go on now, from before a restart or since the network is back. */
  readonly restart = new Subject<ClubMediaUpload>();

  /** The connection broke, which the device may not notice: tries by itself. */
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

  /** Keeps an upload and its file on the device. */
  async storeBackgroundUpload(upload: ClubMediaUpload): Promise<void> {
    if (!this.uploads.value.includes(upload)) {
      this.uploads.next([...this.uploads.value, upload]);
    }
    if (!upload.filePath && upload.file) {
      const path = `uploads/${upload.clubMediaId}`;
      // Noted before it is there: nobody would find a file that no row names.
      upload.filePath = path;
      this.hold(upload);
      await this.note(upload);
      try {
        await this.files.write('data', path, upload.file);
        // A small one can arrive before the device has it.
        if (!this.uploads.value.includes(upload)) {
          await this.files.remove('data', path);
        }
        return;
      } catch (error) {
        // A full device: the upload goes on, but not over a restart.
        console.warn('Failed write file', upload.clubMediaId, error);
        upload.filePath = '';
      }
    }
    await this.note(upload);
  }

  /** Writes down how far an upload is. */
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

  /** It goes on under another number. */
  async rename(upload: ClubMediaUpload, before: number): Promise<void> {
    if (!this.uploads.value.includes(upload)) return;
    // In this order: what the app leaves when it ends in between is found again.
    await this.note(upload);
    await this.store.removeRows(CLUB_MEDIA_UPLOADS, [before]);
  }

  /** It is in the library, or the person gave it up. */
  async remove(upload: ClubMediaUpload): Promise<void> {
    this.uploads.next(this.uploads.value.filter((other) => other !== upload));
    upload.dispose();
    await this.store.removeRows(CLUB_MEDIA_UPLOADS, [upload.clubMediaId]);
    // While the device still writes it, nobody can: `storeBackgroundUpload` does it then.
    if (upload.filePath) {
      await this.files.remove('data', upload.filePath).catch(() => undefined);
    }
    this.held.get(upload)?.();
    this.held.delete(upload);
  }

  /** Another person has signed in, and what the device kept is gone. */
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

  /** Takes up what an earlier start of the app didn't finish, or another window once that is closed. */
  private async bringBack(): Promise<void> {
    const rows = (await this.store.getCollectionData(CLUB_MEDIA_UPLOADS)) as unknown as KeptUpload[];
    const known = new Set(this.uploads.value.map(({ clubMediaId }) => clubMediaId));
    // A reload of the session has emptied the store.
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

  /** As long as this window is open, no other takes the upload. */
  private hold(upload: ClubMediaUpload): void {
    this.held.get(upload)?.();
    const gone = new Promise<void>((letGo) => this.held.set(upload, letGo));
    void navigator.locks?.request(upload.filePath, () => gone);
  }

  /** Of a page that is loaded again, the one before may still be there for a moment. */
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

/** The same upload, since it got another number. */
const isLater = (one: KeptUpload, other: KeptUpload) => one.clubMediaId > other.clubMediaId;

async function isFree(filePath: string): Promise<boolean> {
  if (!navigator.locks || !filePath) return true;
  return navigator.locks.request(filePath, { ifAvailable: true }, (lock) => !!lock);
}
