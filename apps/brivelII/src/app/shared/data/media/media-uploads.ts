import { ElementRef, inject } from '@angular/core';
import { BackgroundUploader } from '@app/platform/data/background-uploader.service';
import type { Folder } from '@app/platform/data/device-files.service';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { toProxyUrl } from '@app/platform/data/urls';
import { VideoService } from '@app/platform/data/video.service';
import { ClubService } from '@app/session/data/club.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import { uploadProblem } from '@common/uploads';
import { wait } from '@common/wait';
import type { ClubMedia } from '@common/wire/media';
import { filter, first, firstValueFrom, map, merge, type Observable, Subject } from 'rxjs';
import { FileHandlingService } from '../files/file-handling.service';
import { ClubMediaUpload, placeFor } from './club-media-upload';
import { ClubMediaUploaderService } from './club-media-uploader.service';

/** A file, or the `change` event of the file input in which it was selected. */
export type Picked = File | Event;
/** Marks files that don't appear in the library, such as photos of products. */
type UploadTag = 'WALKON' | 'PRODUCT';
type Video = HTMLVideoElement | ElementRef<HTMLVideoElement>;

interface UploadOptions {
  startNow?: boolean;
  tags?: UploadTag;
  batchUuid?: string;
  originalClubMediaId?: number;
}

/** The time in milliseconds before the app asks for an upload address again. */
const ANNOUNCES_AGAIN = 20_000;

/** The result of an upload. `clubMedia` is missing if it has failed. In that case, people can try again. */
export interface UploadOutcome {
  upload: ClubMediaUpload;
  clubMedia?: ClubMedia;
}

/** The part of `ClubMediaService` that uploads photos and videos to the club's library. */
export abstract class MediaUploads {
  protected readonly wss = inject(WebsocketService);
  protected readonly clubs = inject(ClubService);
  protected readonly platform = inject(PlatformService);
  private readonly fileHandling = inject(FileHandlingService);
  private readonly language = inject(LanguageService);
  private readonly uploader = inject(ClubMediaUploaderService);
  private readonly videos = inject(VideoService);
  private readonly background = inject(BackgroundUploader);

  /** Emits all uploads that aren't in the library yet. */
  readonly pendingUploads: Observable<readonly ClubMediaUpload[]> =
    this.uploader.getBackgroundUploadsPending();
  /** Emits the result of each upload, in any club and also after a restart. */
  readonly outcomes = new Subject<UploadOutcome>();
  private readonly registering = new Set<ClubMediaUpload>();

  constructor() {
    this.uploader.restart.subscribe((upload) => void this.goOn(upload));
  }

  /** Tells the rest of the app about a new or changed item. */
  protected abstract publishUpdate(item: ClubMedia): void;

  getPendingUploads(): Observable<readonly ClubMediaUpload[]> {
    return this.pendingUploads;
  }

  /** Emits the item once the file is in the library, even if the connection is lost several times. */
  arrivalOf(upload: ClubMediaUpload): Observable<ClubMedia> {
    return this.outcomes.pipe(
      map((outcome) => (outcome.upload === upload ? outcome.clubMedia : undefined)),
      filter((clubMedia) => !!clubMedia),
      first(),
    );
  }

  /**
   * Like `arrivalOf`, but also resolves if the server refuses the file or the person cancels. The result is undefined
   * then.
   */
  untilArrived(upload: ClubMediaUpload): Promise<ClubMedia | undefined> {
    const refused = this.outcomes.pipe(
      filter((outcome) => outcome.upload === upload && !outcome.clubMedia && !upload.interrupted),
    );
    const givenUp = this.pendingUploads.pipe(filter((pending) => !pending.includes(upload)));
    const ended = merge(refused, givenUp).pipe(map(() => undefined));
    return firstValueFrom(merge(this.arrivalOf(upload), ended));
  }

  /** Uploads all photos and videos in a list of files. Resolves when all uploads have started. */
  async uploadMultiple(files: readonly File[]): Promise<void> {
    await Promise.all(
      files.map((file) => {
        if (file.type.includes('image')) return this.uploadImgSelected(file);
        return file.type.includes('video') ? this.uploadVideoSelected(file) : undefined;
      }),
    );
  }

  /** Uploads a photo. With the tag "PRODUCT", it doesn't appear in the library. */
  async uploadImgSelected(
    picked: Picked,
    batchUuid?: string,
    tags?: UploadTag,
  ): Promise<ClubMediaUpload | undefined> {
    const file = fileOf(picked);
    if (!file?.type.includes('image')) return nothing('File of image needed');
    this.insistOnSize(file);
    return this.uploadImageFile(file, await this.widthOf(file), undefined, batchUuid, tags);
  }

  /** Uploads a video and shows it in the given element. */
  async uploadVideoSelected(
    picked: Picked,
    video?: Video,
    batchUuid?: string,
  ): Promise<ClubMediaUpload | undefined> {
    const element = video instanceof ElementRef ? video.nativeElement : video;
    const file = fileOf(picked);
    if (file) {
      this.insistOnSize(file);
    }
    if (!this.platform.isNative) return this.uploadVideoSelectedWeb(picked, element, batchUuid);
    if (!file?.type.includes('video')) return nothing('File of video needed');

    const { extension, base } = partsOf(file);
    // Start the upload later, because a phone needs some time to read a long video.
    const upload = await this.upload(file, `${base}.${extension}`, -1, { startNow: false, batchUuid });
    if (element) {
      element.poster = upload.preview;
    }
    const { width } = await this.videos.getInfo(file, element).catch(() => ({ width: -1 }));
    Object.assign(upload, { originalWidth: width, originalSize: file.size });
    this.start(upload);
    void this.showStored(upload, element);
    return upload;
  }

  /** Uploads a video that the browser can play. Throws an error if it can't. */
  async uploadVideoSelectedWeb(
    picked: Picked,
    video?: Video,
    batchUuid?: string,
  ): Promise<ClubMediaUpload | undefined> {
    const file = fileOf(picked);
    if (!file?.type.includes('video')) return nothing('File of video needed');

    const element = video instanceof ElementRef ? video.nativeElement : video;
    const { width } = await this.videos.getInfo(file, element).catch((error: unknown) => {
      console.warn('No size of the video', error);
      return { width: 0 };
    });
    // Some browsers play only the sound of a video, which then has no width.
    if (!width) throw new Error(this.language.text('upload.unplayable'));

    if (element) {
      element.playbackRate = 0.5;
      void element.play().catch(() => undefined);
    }
    const upload = await this.uploadImageFile(file, width, undefined, batchUuid);
    if (upload) {
      void this.showStored(upload, element);
    }
    return upload;
  }

  /** Refuses files that are too large, before a phone spends minutes on reading them. */
  private insistOnSize(file: File): void {
    const fault = uploadProblem(file.type, file.size);
    if (fault && fault !== 'type') throw this.background.errorForProblem(fault, file);
  }

  async uploadImageFile(
    file: File,
    width: number,
    originalClubMediaId?: number,
    batchUuid?: string,
    tags?: UploadTag,
  ): Promise<ClubMediaUpload | undefined> {
    if (!width) return nothing('need width');
    if (!file) return nothing('need imgSelected');
    const { extension, base } = partsOf(file);
    const name = file.type.includes('video') ? base : base.replaceAll('.', '-');
    return this.upload(file, `${name}.${extension}`, width, { tags, batchUuid, originalClubMediaId });
  }

  /** Uploads a recording that is stored on the device. */
  async uploadWalkOnVideo(
    path: string,
    mimeType: string,
    width?: number,
    isWalkOn = true,
    folder: Folder = 'cache',
  ): Promise<ClubMediaUpload | undefined> {
    const file = await this.fileHandling.getLocalFile(path, mimeType, folder);
    const known = width || (await this.videos.getInfo(file).catch(() => ({ width: 0 }))).width;
    if (!known) return nothing('need width');

    const { extension, base } = nameParts(path);
    if (!extension) return nothing('fileExtension');

    const name = base.replaceAll('.', '-');
    return this.upload(file, `${name}.${extension}`, known, { tags: isWalkOn ? 'WALKON' : undefined });
  }

  /** Asks the server for a record and an upload address. Throws a `RequestError` if this kind of file isn't allowed. */
  initUpload(
    fileExtension: string,
    contentType: string,
    width: number,
    fileSize: number,
    originalFileName: string,
    tags?: UploadTag,
    club?: string,
  ): Promise<{ clubMedia: ClubMedia; uploadUri: string }> {
    const file = { fileExtension, contentType, fileSize, width, originalFileName };
    return this.wss.request('initUpload', tags ? { ...file, tags } : file, { club });
  }

  /**
   * Stores the file on the device and asks the server for an upload address. This waits for a connection. It throws an
   * error if the server refuses the file or the person cancels.
   */
  private async upload(
    file: Blob,
    originalFileName: string,
    originalWidth: number,
    { startNow = true, tags, batchUuid, originalClubMediaId }: UploadOptions = {},
  ): Promise<ClubMediaUpload> {
    const record = placeFor(originalFileName, file.type, originalWidth, tags);
    const upload = new ClubMediaUpload(record, this.background, '', file, '', batchUuid);
    upload.originalClubMediaId = originalClubMediaId;
    upload.club = this.clubs.getCurrentClub().club;
    if (originalWidth < 0) {
      upload.originalSize = -1;
    }
    void this.writeToNative(upload);
    const preview = this.makeImagePreview(upload);
    try {
      await this.announce(upload);
    } catch (error) {
      await this.uploader.remove(upload);
      throw error;
    }
    await preview;
    if (startNow) {
      this.start(upload);
    }
    return upload;
  }

  /** Asks the server for an upload address until it answers. Only a refusal ends this. */
  private async announce(upload: ClubMediaUpload): Promise<void> {
    while (!upload.isAnnounced) {
      try {
        await this.startAnew(upload);
      } catch (error) {
        if (!(error instanceof RequestError) || error.reason === 'refused') throw error;
        await wait(ANNOUNCES_AGAIN);
      }
      if (this.uploader.pending.includes(upload)) continue;
      if (upload.isAnnounced) {
        void this.discard(upload.clubMediaId, upload.club);
      }
      throw this.background.errorForReason('cancelled');
    }
  }

  /** Stores the file on the device, so that the upload continues after a restart. */
  async writeToNative(upload: ClubMediaUpload): Promise<ClubMediaUpload> {
    await this.uploader.storeBackgroundUpload(upload);
    return upload;
  }

  /** Creates a preview image if the device can read the file. */
  async makeImagePreview(upload: ClubMediaUpload): Promise<ClubMediaUpload> {
    const { file } = upload;
    if (!file || upload.preview) return upload;
    const picture = upload.isVideo ? await this.videos.makeThumbnail(file, 400).catch(() => undefined) : file;
    if (picture) {
      upload.setPreview(picture);
    }
    return upload;
  }

  async reTryUpload(upload: ClubMediaUpload): Promise<ClubMediaUpload | undefined> {
    if (!upload.originalFileLocation) return nothing('need originalFileLocation');

    if (upload.expired) {
      await this.startAnew(upload);
    }
    await this.writeToNative(upload);
    await this.makeImagePreview(upload);
    this.start(upload);
    return upload;
  }

  async cancelUpload(upload: ClubMediaUpload): Promise<void> {
    await this.uploader.remove(upload);
    // Don't wait for the answer, because there may be no connection.
    if (upload.isAnnounced) {
      void this.discard(upload.clubMediaId, upload.club);
    }
  }

  /** Cancels the upload of this file, even if the server doesn't know it yet. */
  async cancelUploadOf(file: Blob): Promise<void> {
    const upload = this.uploader.pending.find((one) => one.file === file);
    if (upload) {
      await this.cancelUpload(upload);
    }
  }

  /** Stops the uploads of items that were deleted. */
  protected async stopUploads(clubMediaIds: readonly number[]): Promise<void> {
    const stopped = this.uploader.pending.filter(({ clubMediaId }) => clubMediaIds.includes(clubMediaId));
    await Promise.all(stopped.map((upload) => this.uploader.remove(upload)));
  }

  /** Returns all unfinished uploads, including those from before a restart. */
  async untilBroughtBack(): Promise<readonly ClubMediaUpload[]> {
    await this.uploader.broughtBack;
    return this.uploader.pending;
  }

  clearPending(): void {
    for (const upload of this.uploader.pending) {
      void this.cancelUpload(upload);
    }
  }

  /** Adds files that have arrived to the library. All others stay in the list of pending uploads. */
  async processPending(uploads: readonly ClubMediaUpload[]): Promise<void> {
    await Promise.all(
      uploads
        .filter((upload) => !upload.waiting && !this.registering.has(upload))
        .map((upload) => this.register(upload)),
    );
  }

  private start(upload: ClubMediaUpload): void {
    if (upload.hasArrived) {
      upload.arrived();
    } else {
      upload.upload();
    }
    void this.processPending([upload]);
  }

  private async goOn(upload: ClubMediaUpload): Promise<void> {
    await this.makeImagePreview(upload);
    try {
      await this.announce(upload);
    } catch (error) {
      upload.fail(error);
      return this.outcomes.next({ upload });
    }
    this.start(upload);
  }

  private async register(upload: ClubMediaUpload): Promise<void> {
    this.registering.add(upload);
    try {
      if (!(await upload.uploadSuccess())) {
        if (upload.interrupted) {
          this.uploader.goOnLater(upload);
        }
        return this.outcomes.next({ upload });
      }
      upload.hasArrived = true;
      await this.uploader.note(upload);
      const { clubMediaId, originalClubMediaId, originalWidth: width, originalSize: fileSize, club } = upload;
      const { clubMedia } = await this.wss.request(
        'uploadSuccess',
        { clubMediaId, originalClubMediaId, width, fileSize },
        { club },
      );
      if (!clubMedia.mediaDirectory) throw new Error(this.language.text('upload.refused'));
      upload.wsUploadSuccessDone(true);
      if (club === this.clubs.getCurrentClub().club) {
        this.publishUpdate(clubMedia);
      }
      this.outcomes.next({ upload, clubMedia });
      await this.uploader.remove(upload);
    } catch (error) {
      upload.fail(error);
      // If the file isn't in the media storage, it needs a new record to be sent again.
      upload.hasArrived = (await isStored(upload.getClubMedia())) === true;
      upload.expired = upload.status === 'FAILED' && !upload.hasArrived && !upload.interrupted;
      this.outcomes.next({ upload });
    } finally {
      this.registering.delete(upload);
    }
  }

  /** Deletes a record that will never get its file. Errors don't matter, because nobody sees the record. */
  private async discard(clubMediaId: number, club: string): Promise<void> {
    await this.wss
      .request('deleteClubMedia', { clubMediaIds: [clubMediaId] }, { club })
      .catch(() => undefined);
  }

  private async startAnew(upload: ClubMediaUpload): Promise<void> {
    const { extension, base } = nameParts(upload.originalFileName);
    const { mimeType, originalWidth, originalSize, clubMediaId, club } = upload;
    const { tags } = upload.getClubMedia();
    const tag = tags === 'WALKON' || tags === 'PRODUCT' ? tags : undefined;
    const { clubMedia, uploadUri } = await this.initUpload(
      ...([extension, mimeType, originalWidth, originalSize, base, tag, club] as const),
    );
    upload.startAnew(clubMedia, uploadUri);
    await this.uploader.rename(upload, clubMediaId);
    if (clubMediaId > 0) {
      await this.discard(clubMediaId, club);
    }
  }

  /** Plays the video from the library once it is there. */
  private async showStored(upload: ClubMediaUpload, element?: HTMLVideoElement): Promise<void> {
    if (!element || !(await upload.gotWsUploadSuccess())) return;
    const { mediaStub, originalFileLocation, thumbsDirectory } = upload;
    if (element.src.startsWith('blob:')) {
      URL.revokeObjectURL(element.src);
    }
    element.src = mediaStub + originalFileLocation;
    element.poster = `${mediaStub}${thumbsDirectory}/b.png`;
  }

  private async widthOf(file: File): Promise<number> {
    const image = new Image();
    image.src = URL.createObjectURL(file);
    try {
      await new Promise((resolve, reject) => {
        image.onload = resolve;
        image.onerror = () => reject(new Error(this.language.text('crop.unreadable')));
      });
      return image.naturalWidth;
    } finally {
      URL.revokeObjectURL(image.src);
    }
  }
}

function fileOf(picked: Picked): File | undefined {
  return picked instanceof File
    ? picked
    : ((picked.target as HTMLInputElement | null)?.files?.[0] ?? undefined);
}

/**
 * Splits a path into name and extension. For example, "photos/final.2.jpg" has the base "final.2" and the extension
 * "jpg".
 */
function nameParts(path: string): { base: string; extension: string } {
  const [, base = '', extension = ''] = /([^/]*)\.([^./]*)$/.exec(path) ?? [];
  return { base, extension };
}

/** Returns the name and the extension of a file. Some apps leave out the extension, so it is derived from the type. */
function partsOf({ name, type }: File): { base: string; extension: string } {
  const parts = nameParts(name);
  // A name such as "Match 24.12" has no extension.
  if (/^(?=.*[a-z])\w{2,10}$/i.test(parts.extension)) return parts;
  const extension = extensions[type] ?? type.replace(/^.*\/(x-)?|\W.*$/g, '');
  return { base: name.replace(/^.*\/|\.$/g, ''), extension };
}

const extensions: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/svg+xml': 'svg',
  'video/quicktime': 'mov',
};

function nothing(why: string): undefined {
  console.warn(why);
}

/** Whether the file of an item is in the media storage. Returns undefined if this can't be checked. */
export async function isStored({ originalFileLocation }: ClubMedia): Promise<boolean | undefined> {
  const address = `${Environment.mediaStorage}/${originalFileLocation}`;
  const response =
    (await fetch(address, { mode: 'cors' }).catch(() => undefined)) ??
    (await fetch(toProxyUrl(address)).catch(() => undefined));
  if (!response || response.status >= 500) return undefined;

  const size = Number(response.headers.get('content-length'));
  const type = response.headers.get('content-type') ?? '';
  // Stop the download, because only the headers are needed.
  await response.body?.cancel();
  return response.status === 200 && size > 200 && !(type === 'image/png' && size > 20_000_000);
}
