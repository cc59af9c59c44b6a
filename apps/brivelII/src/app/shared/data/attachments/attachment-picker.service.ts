import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import {
  BackgroundUploader,
  type Transfer,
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

/** What a photo needs to fill the screen of a phone. */
const small = { type: 'image/jpeg', quality: 0.8, longest: 1600, target: 400_000 } as const;

/** What a file is meant for. */
export interface TargetIds {
  currentChatId?: number;
  currentClubName?: string;
  /** A folder of the club's documents. */
  sessionFolderId?: number;
}

/** A file from when it was picked until the server has all of it. */
export interface PendingFile extends PickedFile, PendingAttachment {
  name: string;
  type: string;
  ids: TargetIds;
  /** The upload that took it; none while it waits, also to be tried again. */
  sendIdent?: number;
  /** The media storage has it, though the server may not have saved it yet. */
  stored?: boolean;
  /** Why it didn't arrive, in words for the person. */
  error?: string;
}

/** The files that people attach, wherever they do it: what waits, what is on its way, and what went wrong. */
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

  /** Somebody is choosing files of their cloud drive. */
  googleDOpen = false;
  readonly pendingFiles = new BehaviorSubject<readonly PendingFile[]>([]);
  /** Pictures and videos that are saved in a post, a broadcast or a folder. */
  readonly saved = new Subject<CustomPractice>();
  /** Ids of folders into which something was uploaded. */
  readonly filled = new Subject<number>();
  private readonly transfers = new Map<string, Transfer>();

  constructor() {
    this.account.currentUser
      .pipe(
        map(({ userAccountId }) => userAccountId),
        filter((id) => id > 0),
        distinctUntilChanged(),
        skip(1),
      )
      .subscribe(() => {
        // They are of who was signed in before.
        for (const { id } of this.pendingFiles.value) {
          this.removeFile(id);
        }
      });
    guardUnsavedChanges(() => this.pendingFiles.value.some(isOnlyHere));
  }

  /** Adds the files of a file input, or those that were dropped. What isn't taken is named in an alert. */
  fileSelected(ids: TargetIds, picked: Event | Iterable<File>): PendingFile[] {
    const input = picked instanceof Event ? (picked.target as HTMLInputElement) : undefined;
    const files = [...(input?.files ?? (picked as Iterable<File>))];
    // The same file may be picked again.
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

  /** Stops it when it is on its way. */
  removeFile(id: string): void {
    const file = this.find(id);
    if (file?.brivelPreview) {
      URL.revokeObjectURL(file.brivelPreview);
    }
    this.transfers.get(id)?.cancel();
    this.transfers.delete(id);
    this.pendingFiles.next(this.pendingFiles.value.filter((other) => other.id !== id));
  }

  /** The files that wait for a folder or are on their way there. */
  getClubFolderFiles(sessionFolderId: number): Observable<PendingFile[]> {
    return this.filesFor({ sessionFolderId });
  }

  getChatFiles(currentChatId: number): Observable<PendingFile[]> {
    return this.filesFor({ currentChatId });
  }

  getPostFiles(currentClubName: string): Observable<PendingFile[]> {
    return this.filesFor({ currentClubName });
  }

  /** Whoever closes a screen without sending takes its files along. */
  removeFilesFor(ids: TargetIds): void {
    for (const file of this.pendingFiles.value) {
      if (isFor(file, ids)) {
        this.removeFile(file.id);
      }
    }
  }

  /**
   * Puts what waits for a target into one upload. What an earlier one couldn't send stays with that one. The files go to
   * the club in which they were picked, or to the given one.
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
   * Sends the files of one upload, all or none, and answers with them once they have arrived, without those that the
   * person took out meanwhile. It fails with an `UploadError` or a `RequestError`; the files stay then, and the same
   * call tries them again.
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
    // The server makes the files of a chat ready when their message comes.
    if (isPost || folderId) {
      await this.each(ids, (id) => this.process(id));
    }
    const arrived = ids.flatMap((id) => this.find(id)?.brivelAttachment ?? []);
    for (const id of ids) {
      this.removeFile(id);
    }
    return arrived as Attachment[];
  }

  /** Uploads the files of a message to many. */
  broadcastMessageAttachmentChecker(sendIdent = Date.now()): Promise<Attachment[]> {
    this.take({ currentChatId: BROADCAST_CHAT_ID }, sendIdent);
    return this.orRelease(sendIdent, { folderId: BROADCAST_CHAT_ID });
  }

  /** Uploads the files of a club's next post, or those that wait under another name. */
  newsFeedAttachmentChecker(
    { club }: { club: string },
    sendIdent = Date.now(),
    goesTo?: string,
  ): Promise<Attachment[]> {
    this.take({ currentClubName: club }, sendIdent, goesTo);
    return this.orRelease(sendIdent, { isPost: true });
  }

  /**
   * Uploads what waits for a folder, with what failed before. Answers once nothing of it is under way; what didn't
   * arrive stays, with its `error`.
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

  /** After a failure the next try takes the files anew. */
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

  /** Lets all come to an end before it tells of the first that failed. */
  private async each(ids: string[], work: (id: string) => Promise<void>): Promise<void> {
    const attempts = ids.map(async (id) => {
      try {
        await work(id);
      } catch (error) {
        // The person took it out.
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

  /** For who chose fast uploads. The club's documents stay as they are. */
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

  /** The server makes a record of the file and says where it goes. What was set up before goes on from there. */
  private async setUp(id: string, folderId?: number): Promise<void> {
    const picked = this.find(id);
    if (!picked || picked.setUpResult) return;

    await this.makeSmaller(picked);
    const file = this.find(id);
    // The person took it out meanwhile.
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
      throw this.background.error('interrupted');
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

  /** None when this device can't play the video. */
  private firstPicture(video: Blob): Promise<Blob | undefined> {
    return this.videos.makeThumbnail(video, 400).catch(() => undefined);
  }

  /** A document goes into its folder; a picture or video is saved and made ready to show. */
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
    void this.alerts.tell('attachments.notAllowed', message);
  }

  private find(id: string): PendingFile | undefined {
    return this.pendingFiles.value.find((file) => file.id === id);
  }

  private change(id: string, change: Partial<PendingFile>): void {
    const files = this.pendingFiles.value;
    this.pendingFiles.next(files.map((file) => (file.id === id ? { ...file, ...change } : file)));
  }
}

/** On its way, and gone with the page. Those of a chat's messages go on after a restart. */
const isOnlyHere = ({ sendIdent, ids: { currentChatId } }: PendingFile) =>
  !!sendIdent && (!currentChatId || currentChatId === BROADCAST_CHAT_ID);

/** A file of a chat or a folder belongs to no post, even when it names the club. */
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

/** A name for the storage: it tells nothing but the file itself, and no two files share it. */
export function addTimeStampEscape(name: string): string {
  const [last = ''] = name.split(/[/\\]/).slice(-1);
  const [, base = last, extension = ''] = /^(.*?)(\.\w{1,10})?$/.exec(last) ?? [];
  const safe = base
    .normalize('NFKD')
    .replace(/[^\w-]+/g, '-')
    .slice(0, 80);
  return `${safe || 'file'}-${Date.now()}${extension}`;
}
