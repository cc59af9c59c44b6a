import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import {
  type BackgroundUpload,
  BackgroundUploader,
  UploadError,
} from '@app/platform/data/background-uploader.service';
import { HttpService } from '@app/platform/data/http.service';
import { LanguageService } from '@app/platform/data/language.service';
import { type Markup, markup } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { VideoService } from '@app/platform/data/video.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import { uploadKind, uploadProblem, uploadProblemKey } from '@common/uploads';
import type { SetUpResult } from '@common/wire/attachments';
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

/** How photos are compressed for fast uploads. They can still fill a phone's screen. */
const QUICK_UPLOAD_OPTIONS = { type: 'image/jpeg', quality: 0.8, maxSide: 1600, maxBytes: 400_000 } as const;

const THUMBNAIL_HEIGHT = 400;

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
  /** The id of the upload that includes this file, or undefined while the file waits for an upload. */
  sendIdent?: number;
  /** True if the file is in the media storage. The server may not have saved its record yet. */
  isInMediaStorage?: boolean;
  /** The error message if the upload failed. */
  error?: string;
}

/** Manages all files that people attach to messages, posts and folders, and uploads them. */
@Service()
export class AttachmentPickerService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly backgroundUploader = inject(BackgroundUploader);
  private readonly clubs = inject(ClubService);
  private readonly http = inject(HttpService);
  private readonly images = inject(ImageCompressionService);
  private readonly language = inject(LanguageService);
  private readonly platform = inject(PlatformService);
  private readonly uploader = inject(UploaderService);
  private readonly videos = inject(VideoService);

  /** True while somebody chooses files from their cloud drive. */
  googleDOpen = false;
  readonly pendingFiles = new BehaviorSubject<readonly PendingFile[]>([]);
  /** Emits each photo and video that was saved in a post, a broadcast message or a folder. */
  readonly savedMedia = new Subject<CustomPractice>();
  /** Emits the id of a folder after files were uploaded to it. */
  readonly updatedFolderIds = new Subject<number>();
  private readonly transfersById = new Map<string, BackgroundUpload>();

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
    guardUnsavedChanges(() => this.pendingFiles.value.some(isLostOnPageClose));
  }

  /** Adds files that were selected in a file input or dropped on the page. An alert lists those that aren't allowed. */
  fileSelected(ids: TargetIds, selection: Event | Iterable<File>): PendingFile[] {
    const pickedFiles =
      selection instanceof Event ? takeFiles(selection.target as HTMLInputElement) : [...selection];
    const files = pickedFiles.map(withCsvType);
    const refusals: Markup[] = [];
    const allowedFiles = files.filter((file) => {
      const problem = this.findProblem(file, !!ids.sessionFolderId);
      if (problem) {
        refusals.push(markup`<p><strong>${file.name}</strong> ${this.language.text(problem)}</p>`);
      }
      return !problem;
    });
    if (refusals.length) {
      const message = refusals.reduce((previousLines, line) => markup`${previousLines}${line}`);
      void this.alerts.showMessage('attachments.notAllowed', message);
    }
    const newFiles = allowedFiles.map((file) => this.createPendingFile(ids, file));
    this.pendingFiles.next([...this.pendingFiles.value, ...newFiles]);
    return newFiles;
  }

  /** The translation key of the reason why a file can't be uploaded, or undefined if it can. */
  private findProblem({ name, type, size }: File, inFolder: boolean): string | undefined {
    // Only Safari shows these photos of iPhones. Many computers don't know their type.
    const isHeic = /^image\/hei[cf]/.test(type) || (!type && /\.hei[cf]$/i.test(name));
    if (isHeic && !this.platform.isSafari) return 'crop.unreadable';

    const problem = uploadProblem(type, size, inFolder);
    return problem && uploadProblemKey(problem, type);
  }

  private createPendingFile(ids: TargetIds, data: File): PendingFile {
    const { club } = this.clubs.getCurrentClub();
    const file = { id: crypto.randomUUID(), name: data.name, type: data.type, data, club };
    const hasPreview = ['image', 'video'].includes(uploadKind(data.type) ?? '');
    const previewOrIcon = hasPreview
      ? { brivelPreview: URL.createObjectURL(data) }
      : { brivelIconName: 'document-outline' };
    return {
      ...file,
      ...previewOrIcon,
      ids,
      progress: { bytesUploaded: 0, bytesTotal: data.size },
      brivelAttachment: this.uploader.widgetFileToAttachment(file),
    };
  }

  /** Removes a file and stops its upload. */
  removeFile(id: string): void {
    const file = this.findFile(id);
    if (file?.brivelPreview) {
      URL.revokeObjectURL(file.brivelPreview);
    }
    this.transfersById.get(id)?.cancel();
    this.transfersById.delete(id);
    const otherFiles = this.pendingFiles.value.filter((otherFile) => otherFile.id !== id);
    this.pendingFiles.next(otherFiles);
  }

  getClubFolderFiles(sessionFolderId: number): Observable<PendingFile[]> {
    return this.filesForTarget({ sessionFolderId });
  }

  getChatFiles(currentChatId: number): Observable<PendingFile[]> {
    return this.filesForTarget({ currentChatId });
  }

  getPostFiles(currentClubName: string): Observable<PendingFile[]> {
    return this.filesForTarget({ currentClubName });
  }

  /** Removes all files for this target, for example when somebody closes the page without sending them. */
  removeFilesFor(ids: TargetIds): void {
    for (const file of this.pendingFiles.value) {
      if (belongsToTarget(file, ids)) {
        this.removeFile(file.id);
      }
    }
  }

  /**
   * Adds all files that wait for this target to one upload, except for those that already belong to another one.
   * Without `club`, each file goes to the club in which it was selected.
   */
  assignFilesToUpload(ids: TargetIds, sendIdent: number, club?: string): PendingFile[] {
    for (const file of this.pendingFiles.value) {
      if (belongsToTarget(file, ids) && !file.sendIdent) {
        this.updateFile(file.id, { sendIdent, club: club ?? file.club });
      }
    }
    return this.filesOfUpload(sendIdent);
  }

  filesOfUpload(sendIdent: number): PendingFile[] {
    return this.pendingFiles.value.filter((file) => file.sendIdent === sendIdent);
  }

  /**
   * Uploads the files of one upload and returns their attachments. If a file fails, this throws an error and keeps all
   * files, so that the same call can try again.
   */
  async uploadAttachments(
    sendIdent: number,
    { folderId, isPost }: { folderId?: number; isPost?: boolean } = {},
  ): Promise<Attachment[]> {
    const ids = this.filesOfUpload(sendIdent).map(({ id }) => id);
    for (const id of ids) {
      this.updateFile(id, { error: undefined, isPost });
    }
    await this.runForEachFile(ids, (id) => this.createServerRecord(id, folderId));
    await this.runForEachFile(ids, (id) => this.sendToMediaStorage(id));
    // The server processes the files of a chat when it receives their message.
    if (isPost || folderId) {
      await this.runForEachFile(ids, (id) => this.processUploadedFile(id));
    }
    const attachments = ids.flatMap((id) => this.findFile(id)?.brivelAttachment ?? []);
    for (const id of ids) {
      this.removeFile(id);
    }
    return attachments as Attachment[];
  }

  /** Uploads the files of a broadcast message. */
  broadcastMessageAttachmentChecker(sendIdent = Date.now()): Promise<Attachment[]> {
    this.assignFilesToUpload({ currentChatId: BROADCAST_CHAT_ID }, sendIdent);
    return this.uploadOrRelease(sendIdent, { folderId: BROADCAST_CHAT_ID });
  }

  /** Uploads the files of a club's next post. `receivingClub` is the code of the club if the post goes to another one. */
  newsFeedAttachmentChecker(
    { club }: { club: string },
    sendIdent = Date.now(),
    receivingClub?: string,
  ): Promise<Attachment[]> {
    this.assignFilesToUpload({ currentClubName: club }, sendIdent, receivingClub);
    return this.uploadOrRelease(sendIdent, { isPost: true });
  }

  /**
   * Uploads all waiting files of a folder, including those that failed before. Files that fail again stay in the list
   * with an `error`.
   */
  async clubFolderAttachmentChecker(sessionFolderId: number, sendIdent = Date.now()): Promise<void> {
    const waitingFiles = this.pendingFiles.value.filter(
      (file) => file.ids.sessionFolderId === sessionFolderId && !file.sendIdent,
    );
    for (const { id } of waitingFiles) {
      this.updateFile(id, { sendIdent, error: undefined, isFolderUpload: true });
    }
    const uploads = waitingFiles.map(({ id }) => this.uploadFolderFile(id, sessionFolderId));
    const isUploaded = await Promise.all(uploads);
    if (isUploaded.includes(true)) {
      this.updatedFolderIds.next(sessionFolderId);
    }
  }

  private filesForTarget(ids: TargetIds): Observable<PendingFile[]> {
    return this.pendingFiles.pipe(
      map((files) => files.filter((file) => belongsToTarget(file, ids))),
      distinctUntilChanged((previous, current) => previous.length === 0 && current.length === 0),
    );
  }

  /** Uploads the files. If this fails, it removes them from the upload, so that the next one includes them. */
  private async uploadOrRelease(
    sendIdent: number,
    target: { folderId?: number; isPost?: boolean },
  ): Promise<Attachment[]> {
    try {
      return await this.uploadAttachments(sendIdent, target);
    } catch (error) {
      for (const { id } of this.filesOfUpload(sendIdent)) {
        this.updateFile(id, { sendIdent: undefined });
      }
      throw error;
    }
  }

  /** Waits until the work is done for all files. Then it throws the first error, if there is one. */
  private async runForEachFile(ids: string[], work: (id: string) => Promise<void>): Promise<void> {
    const results = await Promise.allSettled(ids.map((id) => this.runForFile(id, work)));
    for (const result of results) {
      if (result.status === 'rejected') throw result.reason;
    }
  }

  /** Shows an error at the file and throws it again, unless the person has removed the file in the meantime. */
  private async runForFile(id: string, work: (id: string) => Promise<void>): Promise<void> {
    try {
      await work(id);
    } catch (error) {
      const isRemoved = !this.findFile(id);
      if (isRemoved) return;

      if (error instanceof Error) {
        this.showFailure(id, error);
      }
      throw error;
    }
  }

  private showFailure(id: string, { message }: Error): void {
    const bytesTotal = this.findFile(id)?.data.size ?? 0;
    this.updateFile(id, { error: message, progress: { bytesUploaded: 0, bytesTotal } });
  }

  /** Returns false if the upload fails or the person has removed the file. */
  private async uploadFolderFile(id: string, folderId?: number): Promise<boolean> {
    try {
      await this.createServerRecord(id, folderId);
      await this.sendToMediaStorage(id);
      await this.processUploadedFile(id);
    } catch (error) {
      const isExpected = error instanceof UploadError || error instanceof RequestError;
      if (!isExpected) throw error;

      this.showFailure(id, error);
      this.updateFile(id, { sendIdent: undefined });
      return false;
    }
    const isUploaded = !!this.findFile(id);
    this.removeFile(id);
    return isUploaded;
  }

  /** Compresses a photo if the person has chosen fast uploads. Photos in the club's documents keep their quality. */
  private async compressPhotoIfWanted(file: PendingFile): Promise<void> {
    const { data, type } = file;
    const hasFastUploads = this.account.getCurrentUser().brivelSettings?.quickUpload;
    const isInClubDocuments = !!file.ids.sessionFolderId;
    const isLargePhoto = type === QUICK_UPLOAD_OPTIONS.type && data.size > QUICK_UPLOAD_OPTIONS.maxBytes;
    if (!hasFastUploads || isInClubDocuments || !isLargePhoto) return;

    const picture = await this.images.compress({ picture: data, ...QUICK_UPLOAD_OPTIONS });
    if (!picture || picture.size >= data.size) return;

    const compressedFile = new File([picture], data.name ?? file.name, { type });
    this.updateFile(file.id, {
      data: compressedFile,
      brivelAttachment: { ...file.brivelAttachment, fileSize: compressedFile.size },
    });
  }

  /**
   * Asks the server to create a record for the file and to choose its path, unless an earlier attempt has done this.
   */
  private async createServerRecord(id: string, folderId?: number): Promise<void> {
    const selectedFile = this.findFile(id);
    if (!selectedFile || selectedFile.setUpResult) return;

    await this.compressPhotoIfWanted(selectedFile);
    const file = this.findFile(id);
    // The person has removed the file in the meantime.
    if (!file) return;

    const setUpResult = await this.uploader.setupAWSObj(
      file.brivelAttachment,
      undefined,
      folderId,
      file.club,
    );
    const directory = setUpResult.awsDirectoryKey.replace(/\/?$/, '/');
    const path = directory + addTimeStampEscape(file.name);
    const { contentData, ...attachment } = this.uploader.prepUploadToS3(setUpResult, file.brivelAttachment);
    this.updateFile(id, {
      name: path,
      setUpResult: withExternalFilePath(setUpResult, path),
      brivelAttachment: {
        ...attachment,
        fileName: path,
        contentData: { ...contentData, externalFilePath: path },
      },
    });
  }

  private async sendToMediaStorage(id: string): Promise<void> {
    const file = this.findFile(id);
    if (!file || file.isInMediaStorage) return;

    const { data } = file;
    const address = await this.requestUploadAddress(file);
    const isVideo = file.type.includes('video');
    const poster = isVideo ? await this.createVideoThumbnail(data) : undefined;
    const transfer = this.backgroundUploader.send(data, address, { poster });
    this.transfersById.set(id, transfer);
    transfer.progress.subscribe((fraction) => {
      const progress = { bytesUploaded: fraction * data.size, bytesTotal: data.size };
      this.updateFile(id, { progress });
    });
    await transfer.done;
    this.updateFile(id, { isInMediaStorage: true });
  }

  private async requestUploadAddress({ name, type }: PendingFile): Promise<string> {
    const { userHash } = this.account.getCurrentUser();
    const fields = { fileName: name, type };
    const request = this.http.post<{ address: string }>(Environment.companion, fields, userHash);
    const { address } = await firstValueFrom(request).catch(() => {
      throw this.backgroundUploader.errorForReason('interrupted');
    });
    return address;
  }

  /** Returns the first picture of a video, or undefined if this device can't play it. */
  private createVideoThumbnail(video: Blob): Promise<Blob | undefined> {
    return this.videos.makeThumbnail(video, THUMBNAIL_HEIGHT).catch(() => undefined);
  }

  /** Adds an uploaded document to its folder. Photos and videos are saved and converted. */
  private async processUploadedFile(id: string): Promise<void> {
    const file = this.findFile(id);
    if (!file?.setUpResult) return;

    const isDocument = !!file.setUpResult.session;
    if (isDocument) {
      if (file.isFolderUpload) {
        await this.uploader.finalizeSession(file);
      }
      return;
    }
    const { sketch } = await this.uploader.saveAndProcessSketch(file);
    await this.convertPhotoOrVideo(file, { ...file.setUpResult, sketch });
  }

  private async convertPhotoOrVideo({ type, club }: PendingFile, setUpResult: SetUpResult): Promise<void> {
    try {
      const { sketch } = type.includes('video')
        ? await this.uploader.transcodeVideo(type, setUpResult, club)
        : await this.uploader.resizeImages(type, setUpResult, club);
      this.savedMedia.next(sketch);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn('Error processing the attachment resizing..', error.message);
      throw new RequestError(this.language.text('attachments.resizeFailed'), error.reason);
    }
  }

  private findFile(id: string): PendingFile | undefined {
    return this.pendingFiles.value.find((file) => file.id === id);
  }

  private updateFile(id: string, changes: Partial<PendingFile>): void {
    const files = this.pendingFiles.value;
    this.pendingFiles.next(files.map((file) => (file.id === id ? { ...file, ...changes } : file)));
  }
}

/**
 * Whether the upload would be lost if the page is closed. Files of a chat's messages are uploaded even after a restart.
 */
const isLostOnPageClose = ({ sendIdent, ids }: PendingFile) => {
  const isUploading = !!sendIdent;
  const isInChat = !!ids.currentChatId && ids.currentChatId !== BROADCAST_CHAT_ID;
  return isUploading && !isInChat;
};

/** Returns the selected files and empties the input, so that people can select the same file again. */
function takeFiles(input: HTMLInputElement): File[] {
  const files = [...(input.files ?? [])];
  input.value = '';
  return files;
}

/** Corrects the type of a CSV file. Some devices take it for an Excel file, and others don't know it. */
function withCsvType(file: File): File {
  return /\.csv$/i.test(file.name) ? new File([file], file.name, { type: 'text/csv' }) : file;
}

/**
 * Whether a file is meant for this target. Files for a chat or a folder also contain the club's name, but never belong
 * to a post.
 */
function belongsToTarget({ ids }: PendingFile, target: TargetIds): boolean {
  if (target.currentChatId) return ids.currentChatId === target.currentChatId;
  if (target.sessionFolderId) return ids.sessionFolderId === target.sessionFolderId;

  const isForPost = !ids.currentChatId && !ids.sessionFolderId;
  return isForPost && ids.currentClubName === target.currentClubName;
}

function withExternalFilePath(setUpResult: SetUpResult, externalFilePath: string): SetUpResult {
  const result = { ...setUpResult };
  if (result.session) {
    result.session = { ...result.session, externalFilePath };
  }
  if (result.sketch) {
    result.sketch = { ...result.sketch, externalFilePath };
  }
  return result;
}

/** Creates a safe and unique file name for the media storage. */
export function addTimeStampEscape(path: string): string {
  const fileName = path.split(/[/\\]/).at(-1) ?? '';
  const [, baseName = fileName, extension = ''] = /^(.*?)(\.\w{1,10})?$/.exec(fileName) ?? [];
  const safeBaseName = baseName
    .normalize('NFKD')
    .replace(/[^\w-]+/g, '-')
    .slice(0, 80);
  return `${safeBaseName || 'file'}-${Date.now()}${extension}`;
}
