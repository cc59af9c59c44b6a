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

/** A file, or the change of the file field in which it was picked. */
export type Picked = File | Event;
/** What a file is for, when it doesn't simply belong to the library. */
type UploadTag = 'WALKON' | 'PRODUCT';
type Video = HTMLVideoElement | ElementRef<HTMLVideoElement>;

interface UploadOptions {
  startNow?: boolean;
  tags?: UploadTag;
  batchUuid?: string;
  originalClubMediaId?: number;
}

/** The server gave no answer. */
const ANNOUNCES_AGAIN = 20_000;

/** What became of a file: the item of the library, or nothing when it didn't arrive. It may be tried again. */
export interface UploadOutcome {
  upload: ClubMediaUpload;
  clubMedia?: ClubMedia;
}

/** How pictures and videos get into a club's library. `ClubMediaService` has all of this. */
export abstract class MediaUploads {
  protected readonly wss = inject(WebsocketService);
  protected readonly clubs = inject(ClubService);
  protected readonly platform = inject(PlatformService);
  private readonly fileHandling = inject(FileHandlingService);
  private readonly language = inject(LanguageService);
  private readonly uploader = inject(ClubMediaUploaderService);
  private readonly videos = inject(VideoService);
  private readonly background = inject(BackgroundUploader);

  /** What no library has yet. */
  readonly pendingUploads: Observable<readonly ClubMediaUpload[]> =
    this.uploader.getBackgroundUploadsPending();
  /** Of every club, also of uploads from before a restart. */
  readonly outcomes = new Subject<UploadOutcome>();
  private readonly registering = new Set<ClubMediaUpload>();

  constructor() {
    this.uploader.restart.subscribe((upload) => void this.goOn(upload));
  }

  /** Says that an item is new in the library, or other than before. */
  protected abstract publishUpdate(item: ClubMedia): void;

  getPendingUploads(): Observable<readonly ClubMediaUpload[]> {
    return this.pendingUploads;
  }

  /** The item once its file is in the library, however often the connection breaks until then. */
  arrivalOf(upload: ClubMediaUpload): Observable<ClubMedia> {
    return this.outcomes.pipe(
      map((outcome) => (outcome.upload === upload ? outcome.clubMedia : undefined)),
      filter((clubMedia) => !!clubMedia),
      first(),
    );
  }

  /** The same for who waits for it; nothing once it won't come, since it was refused or given up. */
  untilArrived(upload: ClubMediaUpload): Promise<ClubMedia | undefined> {
    const refused = this.outcomes.pipe(
      filter((outcome) => outcome.upload === upload && !outcome.clubMedia && !upload.interrupted),
    );
    const givenUp = this.pendingUploads.pipe(filter((pending) => !pending.includes(upload)));
    const ended = merge(refused, givenUp).pipe(map(() => undefined));
    return firstValueFrom(merge(this.arrivalOf(upload), ended));
  }

  /** Starts all pictures and videos among the files, and answers when they are on their way. */
  async uploadMultiple(files: readonly File[]): Promise<void> {
    await Promise.all(
      files.map((file) => {
        if (file.type.includes('image')) return this.uploadImgSelected(file);
        return file.type.includes('video') ? this.uploadVideoSelected(file) : undefined;
      }),
    );
  }

  /** With the tag of products a picture stays out of the library's lists. */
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

  /** A given element shows the video from then on. */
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
    // A phone takes its time to look into a long video.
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

  /** Fails when the browser can't play the video. */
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
    // Some browsers play only its sound.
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

  /** A phone would look into a large file for minutes, only to have it refused. */
  private insistOnSize(file: File): void {
    const fault = uploadProblem(file.type, file.size);
    if (fault && fault !== 'type') throw this.background.refusal(fault, file);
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

  /** Of a recording that the device keeps. */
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

  /** Fails with a `RequestError` when the server doesn't take such a file. */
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
   * Keeps the file on the device and asks the server for its place in the library, which takes until there is a
   * connection. Fails when the server doesn't want it, or when the person gave it up meanwhile.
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

  /** However long it takes: only a refusal ends it. */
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
      throw this.background.error('cancelled');
    }
  }

  /** Keeps the file on the device, so that the upload survives a restart. */
  async writeToNative(upload: ClubMediaUpload): Promise<ClubMediaUpload> {
    await this.uploader.storeBackgroundUpload(upload);
    return upload;
  }

  /** A picture of the file, as far as the device can read it. */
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
    // Without a connection it takes until there is one.
    if (upload.isAnnounced) {
      void this.discard(upload.clubMediaId, upload.club);
    }
  }

  /** The same with the file itself, of which the server may not have heard yet. */
  async cancelUploadOf(file: Blob): Promise<void> {
    const upload = this.uploader.pending.find((one) => one.file === file);
    if (upload) {
      await this.cancelUpload(upload);
    }
  }

  /** Their items are gone, so the files have nowhere to go. */
  protected async stopUploads(clubMediaIds: readonly number[]): Promise<void> {
    const stopped = this.uploader.pending.filter(({ clubMediaId }) => clubMediaIds.includes(clubMediaId));
    await Promise.all(stopped.map((upload) => this.uploader.remove(upload)));
  }

  /** Those that an earlier start of the app left, once they are known. */
  async untilBroughtBack(): Promise<readonly ClubMediaUpload[]> {
    await this.uploader.broughtBack;
    return this.uploader.pending;
  }

  clearPending(): void {
    for (const upload of this.uploader.pending) {
      void this.cancelUpload(upload);
    }
  }

  /** Puts those into the library whose file has arrived. The others stay pending. */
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
      // If the file is gone, it takes another record to send it again.
      upload.hasArrived = (await isStored(upload.getClubMedia())) === true;
      upload.expired = upload.status === 'FAILED' && !upload.hasArrived && !upload.interrupted;
      this.outcomes.next({ upload });
    } finally {
      this.registering.delete(upload);
    }
  }

  /** Nobody waits for a record without its file. */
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

  /** Once the file is in the library, the element shows it from there. */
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

/** "photos/final.2.jpg" has the base "final.2" and the extension "jpg". */
function nameParts(path: string): { base: string; extension: string } {
  const [, base = '', extension = ''] = /([^/]*)\.([^./]*)$/.exec(path) ?? [];
  return { base, extension };
}

/** Some apps hand files over without an extension. Their type says what they are. */
function partsOf({ name, type }: File): { base: string; extension: string } {
  const parts = nameParts(name);
  // "Match 24.12" has none.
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

/** Whether the media storage has the file of an item; undefined when the storage can't be asked. */
export async function isStored({ originalFileLocation }: ClubMedia): Promise<boolean | undefined> {
  const address = `${Environment.mediaStorage}/${originalFileLocation}`;
  const response =
    (await fetch(address, { mode: 'cors' }).catch(() => undefined)) ??
    (await fetch(toProxyUrl(address)).catch(() => undefined));
  if (!response || response.status >= 500) return undefined;

  const size = Number(response.headers.get('content-length'));
  const type = response.headers.get('content-type') ?? '';
  // Only its head is of interest.
  await response.body?.cancel();
  return response.status === 200 && size > 200 && !(type === 'image/png' && size > 20_000_000);
}
