import { signal, type WritableSignal } from '@angular/core';
import {
  type BackgroundUploader,
  type Transfer,
  UploadError,
} from '@app/platform/data/background-uploader.service';
import { Environment } from '@common/environment';
import { cleanFileName } from '@common/uploads';
import type { ClubMedia } from '@common/wire/media';
import { BehaviorSubject, type Observable } from 'rxjs';
import { toBlob } from '../files/file-handling.service';

/** "init" before the transfer, "loadend" when the file is there. */
export type UploadStatus = 'init' | 'uploading' | 'FAILED' | 'loadend';

/** One file on its way into a club's media library. */
export class ClubMediaUpload {
  readonly mediaStub = `${Environment.mediaStorage}/`;
  /** The club whose library it goes to, whatever club the person turns to meanwhile. */
  club = '';
  /** The device's copy, from which the upload goes on after a restart. */
  filePath = '';
  thumbPath = '';
  /** The item that it replaces or was made from. */
  originalClubMediaId?: number;
  originalWidth: number;
  originalSize: number;
  /** It isn't registered before this is taken away. */
  waiting = false;

  /** The media storage has the file; what is missing is its place in the library. */
  hasArrived = false;
  /** It can only be sent again as a new one. */
  expired = false;

  private readonly clubMedia: WritableSignal<ClubMedia>;
  private readonly state = signal<UploadStatus>('init');
  private readonly picture = signal('');
  /** The connection broke, so it may go on by itself. */
  interrupted = false;
  /** Why it failed, in words for the person. */
  readonly error = signal('');
  private readonly progress = new BehaviorSubject(0);
  private transfer?: Transfer;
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
  /** The server knows of it and gave it an address. Until then it waits for a connection. */
  get isAnnounced(): boolean {
    return !!this.uploadUri;
  }
  get status(): UploadStatus {
    return this.state();
  }
  /** A picture of the file that a page can load. */
  get preview(): string {
    return this.picture();
  }
  get isVideo(): boolean {
    return this.mimeType.includes('video');
  }

  getClubMedia(): ClubMedia {
    return this.clubMedia();
  }

  /** Sends the file, or what is missing of it. */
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
        // The address was used up: perhaps the file is there and only the answer got lost.
        if (error instanceof UploadError && error.reason === 'ended') {
          this.arrived();
        } else {
          this.fail(error);
        }
      },
    );
  }

  /** The file is there already, from before a restart. */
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

  /** True when the file has arrived; false when it failed. A new try asks anew. */
  uploadSuccess(): Promise<boolean> {
    return this.transferred.promise;
  }

  /** True once the server has taken the file into the library. */
  gotWsUploadSuccess(): Promise<boolean> {
    return this.registered.promise;
  }

  wsUploadSuccessDone(isRegistered: boolean): void {
    this.registered.settle(isRegistered);
  }

  /** From 0 to 1. */
  getUploadProgress(): Observable<number> {
    return this.progress;
  }

  /** For the name of a file beside it. */
  getOriginalSafeName(): string {
    return cleanFileName(this.originalFileName)
      .replace(/\.[^.]*$/, '')
      .replace(/[^\w-]+/g, '-');
  }

  setImagePreview(data: string): void {
    this.setPreview(toBlob(data, 'image/jpeg'));
  }

  /** For a video it also goes to the server, which shows it until it has a picture of its own. */
  setPreview(picture: Blob): void {
    this.showPicture(URL.createObjectURL(picture));
    if (this.isVideo) {
      this.poster = picture;
    }
  }

  /** Pages let go of the last one before it is gone. */
  private showPicture(address: string): void {
    const before = this.picture();
    this.picture.set(address);
    if (before) {
      setTimeout(() => URL.revokeObjectURL(before), 1000);
    }
  }

  /** The server made a new record and address for the file. */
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

/** A promise that is kept from outside, and can be made anew. */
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

/** The record of a file of which no server has heard yet. Its number is nobody else's, also after a restart. */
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
