import { signal, type WritableSignal } from '@angular/core';
import {
  type BackgroundUpload,
  type BackgroundUploader,
  UploadError,
} from '@app/platform/data/background-uploader.service';
import { Environment } from '@common/environment';
import { cleanFileName } from '@common/uploads';
import type { ClubMedia } from '@common/wire/media';
import { BehaviorSubject, type Observable } from 'rxjs';
import { toBlob } from '../files/file-handling.service';

/** "init" means that the upload hasn't started, and "loadend" that the file is in the media storage. */
export type UploadStatus = 'init' | 'uploading' | 'FAILED' | 'loadend';

/** The upload of one file to a club's media library. */
export class ClubMediaUpload {
  readonly mediaStub = `${Environment.mediaStorage}/`;
  /** The club to whose library the file belongs, even if the person opens another club in the meantime. */
  club = '';
  /** The path of the copy on the device, which allows the upload to continue after a restart. */
  filePath = '';
  thumbPath = '';
  /** The id of the item that this file replaces, or from which it was made. */
  originalClubMediaId?: number;
  originalWidth: number;
  originalSize: number;
  /** While this is true, the file isn't added to the library. */
  waiting = false;

  /** Whether the file is in the media storage, but not yet in the library. */
  hasArrived = false;
  /** Whether the upload can't continue. The file then needs a new record to be sent again. */
  expired = false;

  private readonly clubMedia: WritableSignal<ClubMedia>;
  private readonly state = signal<UploadStatus>('init');
  private readonly picture = signal('');
  /** Whether the upload failed because the connection was lost. It then continues automatically. */
  interrupted = false;
  /** The error message if the upload has failed. */
  readonly error = signal('');
  private readonly progress = new BehaviorSubject(0);
  private transfer?: BackgroundUpload;
  private transferred = later<boolean>();
  private registered = later<boolean>();
  private poster?: Blob;

  constructor(
    clubMedia: ClubMedia,
    private readonly uploader: BackgroundUploader,
    public uploadUri: string,
    public file: Blob | undefined,
    filePath = '',
    readonly batchUuid?: string,
  ) {
    this.clubMedia = signal(clubMedia);
    this.filePath = filePath;
    this.originalWidth = clubMedia.originalWidth;
    this.originalSize = file?.size ?? clubMedia.originalSize;
  }

  get clubMediaId(): number {
    return this.clubMedia().clubMediaId;
  }
  get originalFileName(): string {
    return this.clubMedia().originalFileName;
  }
  get mimeType(): string {
    return this.clubMedia().mimeType;
  }
  get originalFileLocation(): string {
    return this.clubMedia().originalFileLocation;
  }
  get thumbsDirectory(): string {
    return this.clubMedia().thumbsDirectory;
  }
  /** Whether the server has created a record and an address for the upload. */
  get isAnnounced(): boolean {
    return !!this.uploadUri;
  }
  get status(): UploadStatus {
    return this.state();
  }
  /** The address of a preview image. */
  get preview(): string {
    return this.picture();
  }
  get isVideo(): boolean {
    return this.mimeType.includes('video');
  }

  getClubMedia(): ClubMedia {
    return this.clubMedia();
  }

  /** Starts or continues the upload. */
  upload(): void {
    if (!this.file || !this.isAnnounced || this.status === 'uploading') return;

    this.state.set('uploading');
    this.error.set('');
    this.transferred.open();
    this.registered.open();
    const transfer = this.uploader.send(this.file, this.uploadUri, { poster: this.poster });
    this.transfer = transfer;
    transfer.progress.subscribe((fraction) => this.progress.next(fraction));
    transfer.done.then(
      () => this.transfer === transfer && this.arrived(),
      (error: unknown) => {
        if (this.transfer !== transfer) return;
        // The upload's address is no longer valid. Maybe the file has arrived, and only the answer was lost.
        if (error instanceof UploadError && error.reason === 'ended') {
          this.arrived();
        } else {
          this.fail(error);
        }
      },
    );
  }

  /** Marks the upload as complete, for a file that arrived before a restart. */
  arrived(): void {
    this.state.set('loadend');
    this.progress.next(1);
    this.transferred.settle(true);
  }

  fail(error: unknown): void {
    this.error.set(error instanceof Error ? error.message : '');
    this.interrupted = error instanceof UploadError && error.reason === 'interrupted';
    this.state.set('FAILED');
    this.transferred.settle(false);
    this.registered.settle(false);
  }

  /**
   * Resolves with true when the file has arrived, or with false if the upload fails. After a new attempt, call it
   * again.
   */
  uploadSuccess(): Promise<boolean> {
    return this.transferred.promise;
  }

  /** Resolves with true when the server has added the file to the library. */
  gotWsUploadSuccess(): Promise<boolean> {
    return this.registered.promise;
  }

  wsUploadSuccessDone(isRegistered: boolean): void {
    this.registered.settle(isRegistered);
  }

  /** Emits the progress from 0 to 1. */
  getUploadProgress(): Observable<number> {
    return this.progress;
  }

  /** Returns the file name without its extension and special characters, to name other files after it. */
  getOriginalSafeName(): string {
    return cleanFileName(this.originalFileName)
      .replace(/\.[^.]*$/, '')
      .replace(/[^\w-]+/g, '-');
  }

  setImagePreview(data: string): void {
    this.setPreview(toBlob(data, 'image/jpeg'));
  }

  /** Sets the preview image. For a video, it is also uploaded, because the server needs some time to create its own. */
  setPreview(picture: Blob): void {
    this.showPicture(URL.createObjectURL(picture));
    if (this.isVideo) {
      this.poster = picture;
    }
  }

  /** Waits before it removes the previous preview image, because pages may still show it. */
  private showPicture(address: string): void {
    const before = this.picture();
    this.picture.set(address);
    if (before) {
      setTimeout(() => URL.revokeObjectURL(before), 1000);
    }
  }

  /** Prepares a new upload after the server has created a new record and address for the file. */
  startAnew(clubMedia: ClubMedia, uploadUri: string): void {
    this.clubMedia.set(clubMedia);
    this.uploadUri = uploadUri;
    this.expired = false;
    this.hasArrived = false;
    this.state.set('init');
  }

  dispose(): void {
    const { transfer } = this;
    this.transfer = undefined;
    transfer?.cancel();
    this.showPicture('');
    this.transferred.settle(false);
    this.registered.settle(false);
  }
}

/** Creates a promise that is resolved from outside and can be replaced by a new one. */
function later<T>() {
  let resolve: (value: T) => void = () => undefined;
  let isOpen = false;
  const self = {
    promise: undefined as unknown as Promise<T>,
    open() {
      if (isOpen) return;
      isOpen = true;
      self.promise = new Promise((kept) => (resolve = kept));
    },
    settle(value: T) {
      self.open();
      isOpen = false;
      resolve(value);
    },
  };
  self.open();
  return self;
}

let places = 0;

/** Creates a temporary record for a file that the server doesn't know yet. Its id is unique, even after a restart. */
export function placeFor(
  originalFileName: string,
  mimeType: string,
  originalWidth: number,
  tags?: string,
): ClubMedia {
  const known = { originalFileName, mimeType, originalWidth, tags: tags ?? null };
  const unknown = { originalFileLocation: '', thumbsDirectory: '', mediaDirectory: '', resourceTags: [] };
  return {
    ...known,
    ...unknown,
    clubMediaId: -(Date.now() * 100 + (places++ % 100)),
  } as unknown as ClubMedia;
}
