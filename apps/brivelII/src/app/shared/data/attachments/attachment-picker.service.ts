import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import {
  type BackgroundUpload,
  BackgroundUploader,
  UploadError,
} from '@app/platform/data/background-uploader.service';
import { HttpService } from '@app/platform/data/http.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { VideoService } from '@app/platform/data/video.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import { uploadKind, type UploadProblem, uploadProblem, uploadProblemKey } from '@common/uploads';
import { type Attachment, BROADCAST_CHAT_ID, type PendingAttachment } from '@common/wire/chats';
import type { CustomPractice } from '@common/wire/club-folders';
import {
  BehaviorSubject,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  map,
  type Observable,
  skip,
  Subject,
} from 'rxjs';
import { ImageCompressionService } from '../images/image-compression.service';
import { type PickedFile, UploaderService } from './uploader.service';

/** The settings for compressed photos. They are large enough to fill a phone's screen. */
const small = { type: 'image/jpeg', quality: 0.8, longest: 1600, target: 400_000 } as const;

/** The chat, post or folder to which a file will be added. */
export interface TargetIds {
  currentChatId?: number;
  currentClubName?: string;
  /** The id of a folder in the club's documents. */
  sessionFolderId?: number;
}

/** A file that somebody has selected, until its upload is complete. */
export interface PendingFile extends PickedFile, PendingAttachment {
  name: string;
  type: string;
  ids: TargetIds;
  /** The id of the upload to which the file belongs. It is missing while the file waits, also after a failed upload. */
  sendIdent?: number;
  /** True if the file is in the media storage. The server may not have saved its record yet. */
  stored?: boolean;
  /** The error message if the upload failed. */
  error?: string;
}

/** Manages all files that people attach to messages, posts and folders, and uploads them. */
@Injectable({ providedIn: 'root' })
export class AttachmentPickerService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly background = inject(BackgroundUploader);
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);
  private readonly images = inject(ImageCompressionService);
  private readonly language = inject(LanguageService);
  private readonly uploader = inject(UploaderService);
  private readonly videos = inject(VideoService);

  /** True while somebody chooses files from their cloud drive. */
  googleDOpen = false;
  readonly pendingFiles = new BehaviorSubject<readonly PendingFile[]>([]);
  /** Emits each photo and video that was saved in a post, a broadcast message or a folder. */
  readonly saved = new Subject<CustomPractice>();
  /** Emits the id of a folder after files were uploaded to it. */
  readonly filled = new Subject<number>();
  private readonly transfers = new Map<string, BackgroundUpload>();

  constructor() {
    this.account.currentUser
      .pipe(
        map(({ userAccountId }) => userAccountId),
        filter((id) => id > 0),
        distinctUntilChanged(),
        skip(1),
      )
      .subscribe(() => {
        // Remove the files of the person who was signed in before.
        for (const { id } of this.pendingFiles.value) {
          this.removeFile(id);
        }
      });
    guardUnsavedChanges(() => this.pendingFiles.value.some(isOnlyHere));
  }

  /** Adds files that were selected in a file input or dropped on the page. An alert lists those that aren't allowed. */
  fileSelected(ids: TargetIds, picked: Event | Iterable<File>): PendingFile[] {
    const input = picked instanceof Event ? (picked.target as HTMLInputElement) : undefined;
    const files = [...(input?.files ?? (picked as Iterable<File>))];
    // Empty the input, so that people can select the same file again.
    if (input) {
      input.value = '';
    }
    const faultOf = ({ type, size }: File) => uploadProblem(type, size, !!ids.sessionFolderId);
    const refused = files.filter(faultOf);
    if (refused.length) {
      void this.tellRefused(refused, faultOf);
    }
    const added = files.filter((file) => !refused.includes(file)).map((data) => this.pendingFile(ids, data));
    this.pendingFiles.next([...this.pendingFiles.value, ...added]);
    return added;
  }

  /** Removes a file and stops its upload. */
  removeFile(id: string): void {
    const file = this.find(id);
    if (file?.brivelPreview) {
      URL.revokeObjectURL(file.brivelPreview);
    }
    this.transfers.get(id)?.cancel();
    this.transfers.delete(id);
    this.pendingFiles.next(this.pendingFiles.value.filter((other) => other.id !== id));
  }

  getClubFolderFiles(sessionFolderId: number): Observable<PendingFile[]> {
    return this.filesFor({ sessionFolderId });
  }

  getChatFiles(currentChatId: number): Observable<PendingFile[]> {
    return this.filesFor({ currentChatId });
  }

  getPostFiles(currentClubName: string): Observable<PendingFile[]> {
    return this.filesFor({ currentClubName });
  }

  /** Removes all files for this target, for example when somebody closes the page without sending them. */
  removeFilesFor(ids: TargetIds): void {
    for (const file of this.pendingFiles.value) {
      if (isFor(file, ids)) {
        this.removeFile(file.id);
      }
    }
  }

  /**
   * Adds all waiting files for a target to one upload. Files of an earlier, failed upload stay in that one. The files
   * go to the given club, or to the one in which they were selected.
   */
  take(ids: TargetIds, sendIdent: number, club?: string): PendingFile[] {
    for (const file of this.pendingFiles.value) {
      if (isFor(file, ids) && !file.sendIdent) {
        this.change(file.id, { sendIdent, club: club ?? file.club });
      }
    }
    return this.taken(sendIdent);
  }

  taken(sendIdent: number): PendingFile[] {
    return this.pendingFiles.value.filter((file) => file.sendIdent === sendIdent);
  }

  /**
   * Uploads all files of one upload and returns them, except for those that the person has removed in the meantime. If
   * one of them fails, it throws an `UploadError` or a `RequestError`. The files are kept, so that the same call can
   * try again.
   */
  async uploadAttachments(
    sendIdent: number,
    { folderId, isPost }: { folderId?: number; isPost?: boolean } = {},
  ): Promise<Attachment[]> {
    const ids = this.taken(sendIdent).map(({ id }) => id);
    for (const id of ids) {
      this.change(id, { error: undefined, isPost });
    }
    await this.each(ids, (id) => this.setUp(id, folderId));
    await this.each(ids, (id) => this.send(id));
    // The server processes the files of a chat when it receives their message.
    if (isPost || folderId) {
      await this.each(ids, (id) => this.process(id));
    }
    const arrived = ids.flatMap((id) => this.find(id)?.brivelAttachment ?? []);
    for (const id of ids) {
      this.removeFile(id);
    }
    return arrived as Attachment[];
  }

  /** Uploads the files of a broadcast message. */
  broadcastMessageAttachmentChecker(sendIdent = Date.now()): Promise<Attachment[]> {
    this.take({ currentChatId: BROADCAST_CHAT_ID }, sendIdent);
    return this.orRelease(sendIdent, { folderId: BROADCAST_CHAT_ID });
  }

  /** Uploads the files of a club's next post. Posts to another club pass its code as `goesTo`. */
  newsFeedAttachmentChecker(
    { club }: { club: string },
    sendIdent = Date.now(),
    goesTo?: string,
  ): Promise<Attachment[]> {
    this.take({ currentClubName: club }, sendIdent, goesTo);
    return this.orRelease(sendIdent, { isPost: true });
  }

  /**
   * Uploads all waiting files of a folder, including those that failed before. Files that fail again stay in the list
   * with an `error`.
   */
  async clubFolderAttachmentChecker(sessionFolderId: number, sendIdent = Date.now()): Promise<void> {
    const waiting = this.pendingFiles.value.filter(
      ({ ids, sendIdent }) => ids.sessionFolderId === sessionFolderId && !sendIdent,
    );
    for (const { id } of waiting) {
      this.change(id, { sendIdent, error: undefined, isFolderUpload: true });
    }
    const arrived = await Promise.all(waiting.map(({ id }) => this.upload(id, sessionFolderId)));
    if (arrived.some(Boolean)) {
      this.filled.next(sessionFolderId);
    }
  }

  private filesFor(ids: TargetIds): Observable<PendingFile[]> {
    return this.pendingFiles.pipe(
      map((files) => files.filter((file) => isFor(file, ids))),
      distinctUntilChanged((one, other) => !one.length && !other.length),
    );
  }

  /** Uploads the files. If this fails, it removes them from the upload, so that the next one includes them. */
  private async orRelease(
    sendIdent: number,
    target: { folderId?: number; isPost?: boolean },
  ): Promise<Attachment[]> {
    try {
      return await this.uploadAttachments(sendIdent, target);
    } catch (error) {
      for (const { id } of this.taken(sendIdent)) {
        this.change(id, { sendIdent: undefined });
      }
      throw error;
    }
  }

  /** Waits until the work is done for all files. Then it throws the first error, if there is one. */
  private async each(ids: string[], work: (id: string) => Promise<void>): Promise<void> {
    const attempts = ids.map(async (id) => {
      try {
        await work(id);
      } catch (error) {
        // Ignore the error if the person has removed the file.
        if (!this.find(id)) return;
        if (error instanceof Error) {
          this.showFailure(id, error);
        }
        throw error;
      }
    });
    const failed = (await Promise.allSettled(attempts)).find(({ status }) => status === 'rejected');
    if (failed?.status === 'rejected') throw failed.reason;
  }

  private showFailure(id: string, { message: error }: Error): void {
    const bytesTotal = this.find(id)?.data.size ?? 0;
    this.change(id, { error, progress: { bytesUploaded: 0, bytesTotal } });
  }

  private async upload(id: string, folderId?: number): Promise<boolean> {
    try {
      await this.setUp(id, folderId);
      await this.send(id);
      await this.process(id);
    } catch (error) {
      if (!(error instanceof UploadError || error instanceof RequestError)) throw error;
      this.showFailure(id, error);
      this.change(id, { sendIdent: undefined });
      return false;
    }
    const arrived = !!this.find(id);
    this.removeFile(id);
    return arrived;
  }

  /** Compresses photos of people who have chosen fast uploads. The club's documents are never changed. */
  private async makeSmaller({ id, ids, name, type, data, brivelAttachment }: PendingFile): Promise<void> {
    const wants = this.account.getCurrentUser().brivelSettings?.quickUpload && !ids.sessionFolderId;
    if (!wants || type !== small.type || data.size <= small.target) return;

    const picture = await this.images.compress({ picture: data, ...small });
    if (!picture || picture.size >= data.size) return;

    const lighter = new File([picture], data.name ?? name, { type });
    this.change(id, {
      data: lighter,
      brivelAttachment: { ...brivelAttachment, fileSize: lighter.size },
    });
  }

  /**
   * Asks the server to create a record for the file and to choose its path. Does nothing if an earlier attempt has done
   * it.
   */
  private async setUp(id: string, folderId?: number): Promise<void> {
    const picked = this.find(id);
    if (!picked || picked.setUpResult) return;

    await this.makeSmaller(picked);
    const file = this.find(id);
    // The person has removed the file in the meantime.
    if (!file) return;

    const setUpResult = await this.uploader.setupAWSObj(
      file.brivelAttachment,
      undefined,
      folderId,
      file.club,
    );
    const directory = setUpResult.awsDirectoryKey.replace(/\/?$/, '/');
    const name = directory + addTimeStampEscape(file.name);
    const { contentData, ...attachment } = this.uploader.prepUploadToS3(setUpResult, file.brivelAttachment);
    this.change(id, {
      name,
      setUpResult: withPath(setUpResult, name),
      brivelAttachment: {
        ...attachment,
        fileName: name,
        contentData: { ...contentData, externalFilePath: name },
      },
    });
  }

  private async send(id: string): Promise<void> {
    const file = this.find(id);
    if (!file || file.stored) return;

    const { name: fileName, type, data } = file;
    const { userHash } = this.account.getCurrentUser();
    const signing = this.http.post<{ address: string }>(Environment.companion, { fileName, type }, userHash);
    const { address } = await firstValueFrom(signing).catch(() => {
      throw this.background.errorForReason('interrupted');
    });
    const poster = type.includes('video') ? await this.firstPicture(data) : undefined;
    const transfer = this.background.send(data, address, { poster });
    this.transfers.set(id, transfer);
    transfer.progress.subscribe((share) =>
      this.change(id, { progress: { bytesUploaded: share * data.size, bytesTotal: data.size } }),
    );
    await transfer.done;
    this.change(id, { stored: true });
  }

  /** Returns the first picture of a video, or undefined if this device can't play it. */
  private firstPicture(video: Blob): Promise<Blob | undefined> {
    return this.videos.makeThumbnail(video, 400).catch(() => undefined);
  }

  /** Adds an uploaded document to its folder. Photos and videos are saved and converted. */
  private async process(id: string): Promise<void> {
    const file = this.find(id);
    if (!file?.setUpResult) return;
    if (file.setUpResult.session)
      return file.isFolderUpload ? this.uploader.finalizeSession(file) : undefined;

    const { sketch } = await this.uploader.saveAndProcessSketch(file);
    const result = { ...file.setUpResult, sketch };
    try {
      const ready = file.type.includes('video')
        ? await this.uploader.transcodeVideo(file.type, result, file.club)
        : await this.uploader.resizeImages(file.type, result, file.club);
      this.saved.next(ready.sketch);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn('Error processing the attachment resizing..', error.message);
      throw new RequestError(this.language.text('attachments.resizeFailed'), error.reason);
    }
  }

  private pendingFile(ids: TargetIds, data: File): PendingFile {
    const { club } = this.clubs.getCurrentClub();
    const file = { id: crypto.randomUUID(), name: data.name, type: data.type, data, club };
    const isPicture = ['image', 'video'].includes(uploadKind(data.type) ?? '');
    return {
      ...file,
      ids,
      progress: { bytesUploaded: 0, bytesTotal: data.size },
      brivelAttachment: this.uploader.widgetFileToAttachment(file),
      ...(isPicture ? { brivelPreview: URL.createObjectURL(data) } : { brivelIconName: 'document-outline' }),
    };
  }

  private async tellRefused(
    files: File[],
    faultOf: (file: File) => UploadProblem | undefined,
  ): Promise<void> {
    const lines = files.map((file) => {
      const reason = this.language.text(uploadProblemKey(faultOf(file) ?? 'type', file.type));
      return markup`<p><strong>${file.name}</strong> ${reason}</p>`;
    });
    const message = lines.reduce((all, line) => markup`${all}${line}`);
    void this.alerts.showMessage('attachments.notAllowed', message);
  }

  private find(id: string): PendingFile | undefined {
    return this.pendingFiles.value.find((file) => file.id === id);
  }

  private change(id: string, change: Partial<PendingFile>): void {
    const files = this.pendingFiles.value;
    this.pendingFiles.next(files.map((file) => (file.id === id ? { ...file, ...change } : file)));
  }
}

/**
 * Whether the upload would be lost if the page is closed. Files of a chat's messages are uploaded even after a restart.
 */
const isOnlyHere = ({ sendIdent, ids: { currentChatId } }: PendingFile) =>
  !!sendIdent && (!currentChatId || currentChatId === BROADCAST_CHAT_ID);

/**
 * Whether a file is meant for this target. Files for a chat or a folder also contain the club's name, but never belong
 * to a post.
 */
function isFor(
  { ids }: PendingFile,
  { currentChatId, sessionFolderId, currentClubName }: TargetIds,
): boolean {
  if (currentChatId) return ids.currentChatId === currentChatId;
  if (sessionFolderId) return ids.sessionFolderId === sessionFolderId;
  return ids.currentClubName === currentClubName && !ids.currentChatId && !ids.sessionFolderId;
}

function withPath<Result extends PickedFile['setUpResult'] & object>(
  result: Result,
  externalFilePath: string,
): Result {
  const { session, sketch } = result;
  return {
    ...result,
    ...(session && { session: { ...session, externalFilePath } }),
    ...(sketch && { sketch: { ...sketch, externalFilePath } }),
  };
}

/** Creates a safe and unique file name for the media storage. */
export function addTimeStampEscape(name: string): string {
  const [last = ''] = name.split(/[/\\]/).slice(-1);
  const [, base = last, extension = ''] = /^(.*?)(\.\w{1,10})?$/.exec(last) ?? [];
  const safe = base
    .normalize('NFKD')
    .replace(/[^\w-]+/g, '-')
    .slice(0, 80);
  return `${safe || 'file'}-${Date.now()}${extension}`;
}
