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
import { ClubMediaUpload, createPlaceholderRecord } from './club-media-upload';
import { ClubMediaUploaderService } from './club-media-uploader.service';
import { MediaListService } from './media-list.service';

/** A file, or the `change` event of the file input in which it was selected. */
export type FileOrChangeEvent = File | Event;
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
const ADDRESS_RETRY_DELAY_MS = 20_000;
const PREVIEW_HEIGHT = 400;

/** The result of an upload. `clubMedia` is missing if it has failed. In that case, people can try again. */
export interface UploadOutcome {
  upload: ClubMediaUpload;
  clubMedia?: ClubMedia;
}

/** The part of `ClubMediaService` that uploads photos and videos to the club's library. */
export abstract class MediaUploads {
  protected readonly socket = inject(WebsocketService);
  protected readonly clubs = inject(ClubService);
  protected readonly platform = inject(PlatformService);
  protected readonly mediaList = inject(MediaListService);
  private readonly fileHandling = inject(FileHandlingService);
  private readonly language = inject(LanguageService);
  private readonly mediaUploader = inject(ClubMediaUploaderService);
  private readonly videos = inject(VideoService);
  private readonly backgroundUploader = inject(BackgroundUploader);

  /** Emits all uploads that aren't in the library yet. */
  readonly pendingUploads: Observable<readonly ClubMediaUpload[]> =
    this.mediaUploader.getBackgroundUploadsPending();
  /** Emits the result of each upload, in any club and also after a restart. */
  readonly outcomes = new Subject<UploadOutcome>();
  private readonly uploadsBeingAdded = new Set<ClubMediaUpload>();

  constructor() {
    this.mediaUploader.resumableUploads.subscribe((upload) => void this.resumeUpload(upload));
  }

  getPendingUploads(): Observable<readonly ClubMediaUpload[]> {
    return this.pendingUploads;
  }

  /** Emits the item once the file is in the library, even if the connection is lost several times. */
  whenAddedToLibrary(upload: ClubMediaUpload): Observable<ClubMedia> {
    return this.outcomes.pipe(
      map((outcome) => (outcome.upload === upload ? outcome.clubMedia : undefined)),
      filter((clubMedia) => !!clubMedia),
      first(),
    );
  }

  /**
   * Like `whenAddedToLibrary()`, but also resolves if the server refuses the file or the person cancels. The result is
   * undefined then.
   */
  whenAddedOrCancelled(upload: ClubMediaUpload): Promise<ClubMedia | undefined> {
    const refused = this.outcomes.pipe(
      filter((outcome) => outcome.upload === upload && !outcome.clubMedia && !upload.interrupted),
    );
    const cancelled = this.pendingUploads.pipe(filter((uploads) => !uploads.includes(upload)));
    const endedWithoutItem = merge(refused, cancelled).pipe(map(() => undefined));
    return firstValueFrom(merge(this.whenAddedToLibrary(upload), endedWithoutItem));
  }

  /** Uploads all photos and videos in a list of files. Resolves when all uploads have started. */
  async uploadMultiple(files: readonly File[]): Promise<void> {
    const uploads = files.map((file): Promise<unknown> | undefined => {
      if (file.type.includes('image')) return this.uploadImgSelected(file);
      if (file.type.includes('video')) return this.uploadVideoSelected(file);
      return undefined;
    });
    await Promise.all(uploads);
  }

  /** Uploads a photo. With the tag "PRODUCT", it doesn't appear in the library. */
  async uploadImgSelected(
    picked: FileOrChangeEvent,
    batchUuid?: string,
    tags?: UploadTag,
  ): Promise<ClubMediaUpload | undefined> {
    const file = selectedFile(picked);
    if (!file?.type.includes('image')) return warnAndReturnUndefined('File of image needed');

    this.requireAllowedSize(file);
    const width = await this.readImageWidth(file);
    return this.uploadImageFile(file, width, undefined, batchUuid, tags);
  }

  private async readImageWidth(file: File): Promise<number> {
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

  /** Uploads a video and shows it in the given element. */
  async uploadVideoSelected(
    picked: FileOrChangeEvent,
    video?: Video,
    batchUuid?: string,
  ): Promise<ClubMediaUpload | undefined> {
    const element = video instanceof ElementRef ? video.nativeElement : video;
    const file = selectedFile(picked);
    if (file) {
      this.requireAllowedSize(file);
    }
    if (!this.platform.isNative) return this.uploadVideoSelectedWeb(picked, element, batchUuid);
    if (!file?.type.includes('video')) return warnAndReturnUndefined('File of video needed');

    const { extension, base } = fileNameParts(file);
    const unknownWidth = -1;
    // Start the upload later, because a phone needs some time to read a long video.
    const options = { startNow: false, batchUuid };
    const upload = await this.upload(file, `${base}.${extension}`, unknownWidth, options);
    if (element) {
      element.poster = upload.preview;
    }
    const { width } = await this.videos.getInfo(file, element).catch(() => ({ width: unknownWidth }));
    upload.originalWidth = width;
    upload.originalSize = file.size;
    this.startUpload(upload);
    void this.playFromLibrary(upload, element);
    return upload;
  }

  /** Uploads a video that the browser can play. Throws an error if it can't. */
  async uploadVideoSelectedWeb(
    picked: FileOrChangeEvent,
    video?: Video,
    batchUuid?: string,
  ): Promise<ClubMediaUpload | undefined> {
    const file = selectedFile(picked);
    if (!file?.type.includes('video')) return warnAndReturnUndefined('File of video needed');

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
      void this.playFromLibrary(upload, element);
    }
    return upload;
  }

  /** Refuses files that are too large, before a phone spends minutes on reading them. */
  private requireAllowedSize(file: File): void {
    const problem = uploadProblem(file.type, file.size);
    if (problem && problem !== 'type') throw this.backgroundUploader.errorForProblem(problem, file);
  }

  async uploadImageFile(
    file: File,
    width: number,
    originalClubMediaId?: number,
    batchUuid?: string,
    tags?: UploadTag,
  ): Promise<ClubMediaUpload | undefined> {
    if (!width) return warnAndReturnUndefined('need width');
    if (!file) return warnAndReturnUndefined('need imgSelected');

    const { extension, base } = fileNameParts(file);
    const isVideo = file.type.includes('video');
    const name = isVideo ? base : base.replaceAll('.', '-');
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
    const videoWidth = width || (await this.readVideoWidth(file));
    if (!videoWidth) return warnAndReturnUndefined('need width');

    const { extension, base } = splitPath(path);
    if (!extension) return warnAndReturnUndefined('fileExtension');

    const name = base.replaceAll('.', '-');
    const tags = isWalkOn ? 'WALKON' : undefined;
    return this.upload(file, `${name}.${extension}`, videoWidth, { tags });
  }

  /** Returns 0 if the device can't read the video. */
  private async readVideoWidth(video: Blob): Promise<number> {
    const { width } = await this.videos.getInfo(video).catch(() => ({ width: 0 }));
    return width;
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
    return this.socket.request('initUpload', tags ? { ...file, tags } : file, { club });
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
    const record = createPlaceholderRecord(originalFileName, file.type, originalWidth, tags);
    const upload = new ClubMediaUpload(record, this.backgroundUploader, '', file, '', batchUuid);
    upload.originalClubMediaId = originalClubMediaId;
    upload.club = this.clubs.getCurrentClub().club;
    if (originalWidth < 0) {
      upload.originalSize = -1;
    }
    void this.writeToNative(upload);
    const preview = this.makeImagePreview(upload);
    try {
      await this.requestUploadAddress(upload);
    } catch (error) {
      await this.mediaUploader.remove(upload);
      throw error;
    }
    await preview;
    if (startNow) {
      this.startUpload(upload);
    }
    return upload;
  }

  /** Asks the server for an upload address, and tries again until the server answers. Only a refusal ends this. */
  private async requestUploadAddress(upload: ClubMediaUpload): Promise<void> {
    while (!upload.hasUploadAddress) {
      try {
        await this.createNewRecord(upload);
      } catch (error) {
        const canRetry = error instanceof RequestError && error.reason !== 'refused';
        if (!canRetry) throw error;
        await wait(ADDRESS_RETRY_DELAY_MS);
      }
      const isCancelled = !this.mediaUploader.pending.includes(upload);
      if (isCancelled) {
        if (upload.hasUploadAddress) {
          void this.deleteRecord(upload.clubMediaId, upload.club);
        }
        throw this.backgroundUploader.errorForReason('cancelled');
      }
    }
  }

  /** Stores the file on the device, so that the upload continues after a restart. */
  async writeToNative(upload: ClubMediaUpload): Promise<ClubMediaUpload> {
    await this.mediaUploader.storeBackgroundUpload(upload);
    return upload;
  }

  /** Creates a preview image, unless the device can't read the file. */
  async makeImagePreview(upload: ClubMediaUpload): Promise<ClubMediaUpload> {
    const { file } = upload;
    if (!file || upload.preview) return upload;

    const picture = upload.isVideo
      ? await this.videos.makeThumbnail(file, PREVIEW_HEIGHT).catch(() => undefined)
      : file;
    if (picture) {
      upload.setPreview(picture);
    }
    return upload;
  }

  async reTryUpload(upload: ClubMediaUpload): Promise<ClubMediaUpload | undefined> {
    if (!upload.originalFileLocation) return warnAndReturnUndefined('need originalFileLocation');

    if (upload.expired) {
      await this.createNewRecord(upload);
    }
    await this.writeToNative(upload);
    await this.makeImagePreview(upload);
    this.startUpload(upload);
    return upload;
  }

  async cancelUpload(upload: ClubMediaUpload): Promise<void> {
    await this.mediaUploader.remove(upload);
    // Don't wait for the answer, because there may be no connection.
    if (upload.hasUploadAddress) {
      void this.deleteRecord(upload.clubMediaId, upload.club);
    }
  }

  /** Cancels the upload of this file, even if the server doesn't know it yet. */
  async cancelUploadOf(file: Blob): Promise<void> {
    const upload = this.mediaUploader.pending.find((pendingUpload) => pendingUpload.file === file);
    if (upload) {
      await this.cancelUpload(upload);
    }
  }

  /** Stops the uploads of items that were deleted. */
  protected async stopUploads(clubMediaIds: readonly number[]): Promise<void> {
    const uploads = this.mediaUploader.pending.filter(({ clubMediaId }) =>
      clubMediaIds.includes(clubMediaId),
    );
    await Promise.all(uploads.map((upload) => this.mediaUploader.remove(upload)));
  }

  /** Returns all unfinished uploads, including those from before a restart. */
  async loadUnfinishedUploads(): Promise<readonly ClubMediaUpload[]> {
    await this.mediaUploader.whenRestored;
    return this.mediaUploader.pending;
  }

  clearPending(): void {
    for (const upload of this.mediaUploader.pending) {
      void this.cancelUpload(upload);
    }
  }

  /** Adds files to the library when they are completely sent. All others stay in the list of pending uploads. */
  async processPending(uploads: readonly ClubMediaUpload[]): Promise<void> {
    const readyUploads = uploads.filter((upload) => !upload.waiting && !this.uploadsBeingAdded.has(upload));
    await Promise.all(readyUploads.map((upload) => this.addToLibrary(upload)));
  }

  private startUpload(upload: ClubMediaUpload): void {
    if (upload.isInMediaStorage) {
      upload.completeTransfer();
    } else {
      upload.upload();
    }
    void this.processPending([upload]);
  }

  private async resumeUpload(upload: ClubMediaUpload): Promise<void> {
    await this.makeImagePreview(upload);
    try {
      await this.requestUploadAddress(upload);
    } catch (error) {
      upload.fail(error);
      this.outcomes.next({ upload });
      return;
    }
    this.startUpload(upload);
  }

  /** Waits until the file is completely sent, and adds it to the library. */
  private async addToLibrary(upload: ClubMediaUpload): Promise<void> {
    this.uploadsBeingAdded.add(upload);
    try {
      const isSent = await upload.uploadSuccess();
      if (isSent) {
        await this.registerFile(upload);
        return;
      }
      if (upload.interrupted) {
        this.mediaUploader.retryLater(upload);
      }
      this.outcomes.next({ upload });
    } catch (error) {
      upload.fail(error);
      // If the file isn't in the media storage, it needs a new record to be sent again.
      const hasFile = await isFileInMediaStorage(upload.getClubMedia());
      upload.isInMediaStorage = hasFile === true;
      upload.expired = upload.status === 'FAILED' && !upload.isInMediaStorage && !upload.interrupted;
      this.outcomes.next({ upload });
    } finally {
      this.uploadsBeingAdded.delete(upload);
    }
  }

  /** Tells the server that the file is complete, so that it appears in the library. */
  private async registerFile(upload: ClubMediaUpload): Promise<void> {
    upload.isInMediaStorage = true;
    await this.mediaUploader.saveState(upload);
    const { clubMediaId, originalClubMediaId, originalWidth: width, originalSize: fileSize, club } = upload;
    const { clubMedia } = await this.socket.request(
      'uploadSuccess',
      { clubMediaId, originalClubMediaId, width, fileSize },
      { club },
    );
    if (!clubMedia.mediaDirectory) throw new Error(this.language.text('upload.refused'));

    upload.wsUploadSuccessDone(true);
    const isCurrentClub = club === this.clubs.getCurrentClub().club;
    if (isCurrentClub) {
      this.mediaList.updateItem(clubMedia);
    }
    this.outcomes.next({ upload, clubMedia });
    await this.mediaUploader.remove(upload);
  }

  /** Deletes a record that will never get its file. Errors don't matter, because nobody sees the record. */
  private async deleteRecord(clubMediaId: number, club: string): Promise<void> {
    await this.socket
      .request('deleteClubMedia', { clubMediaIds: [clubMediaId] }, { club })
      .catch(() => undefined);
  }

  /** Asks the server for a new record and upload address. An earlier record of the same upload is deleted. */
  private async createNewRecord(upload: ClubMediaUpload): Promise<void> {
    const { mimeType, originalWidth, originalSize, clubMediaId: previousId, club } = upload;
    const { extension, base } = splitPath(upload.originalFileName);
    const { tags } = upload.getClubMedia();
    const tag = tags === 'WALKON' || tags === 'PRODUCT' ? tags : undefined;
    const { clubMedia, uploadUri } = await this.initUpload(
      extension,
      mimeType,
      originalWidth,
      originalSize,
      base,
      tag,
      club,
    );
    upload.resetForNewRecord(clubMedia, uploadUri);
    await this.mediaUploader.saveWithNewId(upload, previousId);
    const isOnServer = previousId > 0;
    if (isOnServer) {
      await this.deleteRecord(previousId, club);
    }
  }

  /** Shows the video from the library as soon as it has been added there. */
  private async playFromLibrary(upload: ClubMediaUpload, element?: HTMLVideoElement): Promise<void> {
    if (!element) return;

    const isInLibrary = await upload.gotWsUploadSuccess();
    if (!isInLibrary) return;

    const { mediaStub, originalFileLocation, thumbsDirectory } = upload;
    if (element.src.startsWith('blob:')) {
      URL.revokeObjectURL(element.src);
    }
    element.src = mediaStub + originalFileLocation;
    element.poster = `${mediaStub}${thumbsDirectory}/b.png`;
  }
}

function selectedFile(picked: FileOrChangeEvent): File | undefined {
  if (picked instanceof File) return picked;
  const input = picked.target as HTMLInputElement | null;
  return input?.files?.[0];
}

/**
 * Splits a path into name and extension. For example, "photos/final.2.jpg" has the base "final.2" and the extension
 * "jpg".
 */
function splitPath(path: string): { base: string; extension: string } {
  const [, base = '', extension = ''] = /([^/]*)\.([^./]*)$/.exec(path) ?? [];
  return { base, extension };
}

/** Returns the name and the extension of a file. Some apps leave out the extension, so it is derived from the type. */
function fileNameParts({ name, type }: File): { base: string; extension: string } {
  const parts = splitPath(name);
  // A name such as "Match 24.12" has no extension.
  const hasExtension = /^(?=.*[a-z])\w{2,10}$/i.test(parts.extension);
  if (hasExtension) return parts;

  const extension = extensionByType[type] ?? type.replace(/^.*\/(x-)?|\W.*$/g, '');
  return { base: name.replace(/^.*\/|\.$/g, ''), extension };
}

const extensionByType: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/svg+xml': 'svg',
  'video/quicktime': 'mov',
};

function warnAndReturnUndefined(warning: string): undefined {
  console.warn(warning);
}

/** Whether the file of an item is in the media storage. Returns undefined if this can't be checked. */
export async function isFileInMediaStorage({
  originalFileLocation,
}: ClubMedia): Promise<boolean | undefined> {
  const response = await fetchWithFallback(`${Environment.mediaStorage}/${originalFileLocation}`);
  if (!response || response.status >= 500) return undefined;

  const size = Number(response.headers.get('content-length'));
  const type = response.headers.get('content-type') ?? '';
  // Stop the download, because only the headers are needed.
  await response.body?.cancel();
  const hasContent = size > 200;
  const isTooLarge = type === 'image/png' && size > 20_000_000;
  return response.status === 200 && hasContent && !isTooLarge;
}

/** Loads a file through the server if the browser can't load it directly. */
async function fetchWithFallback(address: string): Promise<Response | undefined> {
  try {
    return await fetch(address, { mode: 'cors' });
  } catch {
    return fetch(toProxyUrl(address)).catch(() => undefined);
  }
}
