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
import { base64ToBlob } from '../files/file-handling.service';

/** "init" means that the upload hasn't started, and "loadend" that the file is in the media storage. */
export type UploadStatus = 'init' | 'uploading' | 'FAILED' | 'loadend';

/** A promise that is resolved from outside, and that can start again afterwards. */
class RepeatablePromise<Value> {
  promise!: Promise<Value>;
  private resolveCurrent: (value: Value) => void = () => undefined;
  private isPending = false;

  constructor() {
    this.restart();
  }

  /** Replaces the promise by a new one, unless it is still pending. */
  restart(): void {
    if (this.isPending) return;

    this.isPending = true;
    this.promise = new Promise((resolve) => {
      this.resolveCurrent = resolve;
    });
  }

  resolve(value: Value): void {
    this.restart();
    this.isPending = false;
    this.resolveCurrent(value);
  }
}

/** The upload of one file to a club's media library. */
export class ClubMediaUpload {
  readonly mediaStub = `${Environment.mediaStorage}/`;
  /** The club to whose library the file belongs, even if the person opens another club in the meantime. */
  club = '';
  /** The path of the copy on the device, which allows the upload to continue after a restart. */
  filePath = '';
  thumbPath = '';
  /** The id of the library's item that this file replaces, or from which it was made. */
  originalClubMediaId?: number;
  originalWidth: number;
  originalSize: number;
  /** While this is true, the file isn't added to the library. */
  waiting = false;

  /** Whether the file is in the media storage, but not yet in the library. */
  isInMediaStorage = false;
  /** Whether the upload's address is no longer valid. To send the file again, the server has to create a new record. */
  expired = false;

  private readonly clubMedia: WritableSignal<ClubMedia>;
  private readonly currentStatus = signal<UploadStatus>('init');
  private readonly previewUrl = signal('');
  /** Whether the upload failed because the connection was lost. It then continues automatically. */
  interrupted = false;
  /** The error message if the upload has failed. */
  readonly error = signal('');
  private readonly progress = new BehaviorSubject(0);
  private transfer?: BackgroundUpload;
  private readonly transferResult = new RepeatablePromise<boolean>();
  private readonly registrationResult = new RepeatablePromise<boolean>();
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
  get hasUploadAddress(): boolean {
    return !!this.uploadUri;
  }
  get status(): UploadStatus {
    return this.currentStatus();
  }
  /** The address of a preview image. */
  get preview(): string {
    return this.previewUrl();
  }
  get isVideo(): boolean {
    return this.mimeType.includes('video');
  }

  getClubMedia(): ClubMedia {
    return this.clubMedia();
  }

  /** Starts or continues the upload. */
  upload(): void {
    if (!this.file || !this.hasUploadAddress || this.status === 'uploading') return;

    this.currentStatus.set('uploading');
    this.error.set('');
    this.transferResult.restart();
    this.registrationResult.restart();
    const transfer = this.uploader.send(this.file, this.uploadUri, { poster: this.poster });
    this.transfer = transfer;
    const isCurrent = () => this.transfer === transfer;
    transfer.progress.subscribe((fraction) => this.progress.next(fraction));
    transfer.done.then(
      () => isCurrent() && this.completeTransfer(),
      (error: unknown) => isCurrent() && this.handleTransferError(error),
    );
  }

  private handleTransferError(error: unknown): void {
    // The upload's address is no longer valid. Maybe the file has arrived, and only the answer was lost.
    const mayHaveArrived = error instanceof UploadError && error.reason === 'ended';
    if (mayHaveArrived) {
      this.completeTransfer();
    } else {
      this.fail(error);
    }
  }

  /** Marks the file as completely sent, even if this happened before a restart. */
  completeTransfer(): void {
    this.currentStatus.set('loadend');
    this.progress.next(1);
    this.transferResult.resolve(true);
  }

  fail(error: unknown): void {
    this.error.set(error instanceof Error ? error.message : '');
    this.interrupted = error instanceof UploadError && error.reason === 'interrupted';
    this.currentStatus.set('FAILED');
    this.transferResult.resolve(false);
    this.registrationResult.resolve(false);
  }

  /**
   * Resolves with true when the file has arrived, or with false if the upload fails. After a new attempt, call it
   * again.
   */
  uploadSuccess(): Promise<boolean> {
    return this.transferResult.promise;
  }

  /** Resolves with true when the server has added the file to the library, or with false if the upload fails. */
  gotWsUploadSuccess(): Promise<boolean> {
    return this.registrationResult.promise;
  }

  wsUploadSuccessDone(isRegistered: boolean): void {
    this.registrationResult.resolve(isRegistered);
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
    this.setPreview(base64ToBlob(data, 'image/jpeg'));
  }

  /** Sets the preview image. For a video, it is also uploaded, because the server needs some time to create its own. */
  setPreview(picture: Blob): void {
    this.replacePreviewUrl(URL.createObjectURL(picture));
    if (this.isVideo) {
      this.poster = picture;
    }
  }

  /** Shows another preview image. The previous one is deleted a moment later, because pages may still show it. */
  private replacePreviewUrl(newUrl: string): void {
    const previousUrl = this.previewUrl();
    this.previewUrl.set(newUrl);
    if (previousUrl) {
      setTimeout(() => URL.revokeObjectURL(previousUrl), 1000);
    }
  }

  /** Prepares a new upload after the server has created a new record and address for the file. */
  resetForNewRecord(clubMedia: ClubMedia, uploadUri: string): void {
    this.clubMedia.set(clubMedia);
    this.uploadUri = uploadUri;
    this.expired = false;
    this.isInMediaStorage = false;
    this.currentStatus.set('init');
  }

  /** Cancels the upload. */
  dispose(): void {
    const { transfer } = this;
    // Forget the transfer first, so that its cancellation isn't treated as a failure.
    this.transfer = undefined;
    transfer?.cancel();
    this.replacePreviewUrl('');
    this.transferResult.resolve(false);
    this.registrationResult.resolve(false);
  }
}

let placeholderCount = 0;

/** Creates a temporary record for a file that the server doesn't know yet. Its id is unique, even after a restart. */
export function createPlaceholderRecord(
  originalFileName: string,
  mimeType: string,
  originalWidth: number,
  tags?: string,
): ClubMedia {
  placeholderCount++;
  const placeholder = {
    clubMediaId: -(Date.now() * 100 + (placeholderCount % 100)),
    originalFileName,
    mimeType,
    originalWidth,
    tags: tags ?? null,
    originalFileLocation: '',
    thumbsDirectory: '',
    mediaDirectory: '',
    resourceTags: [],
  };
  return placeholder as unknown as ClubMedia;
}
