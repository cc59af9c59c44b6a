import { inject, Injectable } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { stickyToastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import {
  AttachmentPickerService,
  type PendingFile,
} from '@app/shared/data/attachments/attachment-picker.service';
import type {
  CustomPractice,
  FolderContents,
  FolderFileKey,
  SessionEntity,
  SessionFolder,
} from '@common/wire/club-folders';
import type { Method, Reply, Request } from '@common/wire/wire';
import { distinctUntilChanged, filter, map, merge, type Observable } from 'rxjs';

export type FolderFile = SessionEntity | CustomPractice;

export interface FileDate {
  /** The start of the day on which the file was created, in milliseconds. */
  madeTimeStamp?: number;
  /** The day on which the file was created, for example "5 Mar 21". */
  madeDateDisplay?: string;
}

/**
 * Loads and changes the folders of the club's documents. The content of all folders that were opened stays in memory.
 */
@Injectable({ providedIn: 'root' })
export class FolderService {
  private readonly wss = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);

  private readonly picker = inject(AttachmentPickerService);

  /** The content of each folder that was opened, by the folder's id. */
  readonly folderData = inject(ClubService).createClubState<ReadonlyMap<number, FolderContents>>();
  private readonly topFolder = inject(ClubService).createClubState<SessionFolder>();

  constructor() {
    // The server sends a photo or video a second time when it has finished processing it.
    const ready = this.wss.pushes('transcodeComplete').pipe(map(({ sketch }) => sketch));
    merge(this.picker.savedMedia, ready).subscribe((media) => this.updateMedia(media));
    this.picker.updatedFolderIds
      .pipe(filter((folderId) => !!this.folderData.value?.has(folderId)))
      .subscribe((folderId) => void this.getFoldersGetFresh(folderId));
  }

  /** Emits the content of a folder, or undefined until it is loaded. */
  contents(folderId: number): Observable<FolderContents | undefined> {
    return this.folderData.pipe(
      map((known) => known?.get(folderId)),
      distinctUntilChanged(),
    );
  }

  /** Finds a folder among those that were already loaded. 0 stands for the club's top folder. */
  findLoadedFolder(folderId: number): SessionFolder | undefined {
    if (!folderId) return this.topFolder.value;
    const known = [...(this.folderData.value?.values() ?? [])].flatMap(({ folders }) => folders);
    return known.find(({ sessionFolderId }) => sessionFolderId === folderId);
  }

  /**
   * Loads the content of a folder, or of the club's top folder if the id is 0. Throws if the server refuses, for
   * example because the folder is locked.
   */
  async getFoldersGetFresh(folderId: number): Promise<Reply<'getFolder'>> {
    try {
      const answer = await this.wss.request('getFolder', { sessionFolderId: folderId });
      this.storeContents(answer.sessionFolderId, answer.docs);
      return answer;
    } catch (error) {
      if (error instanceof RequestError && error.reason === 'refused') {
        this.removeContents(folderId);
      }
      throw error;
    }
  }

  /** Loads the name and locks of a folder, but not its content. 0 stands for the club's top folder. */
  async findFolder(folderId: number): Promise<Reply<'findFolder'>> {
    const found = await this.wss.request('findFolder', { sessionFolderId: folderId });
    if (!folderId) {
      this.topFolder.next(found.folder);
    }
    return found;
  }

  // If one of the following methods fails, it shows an error message and returns false.

  /**
   * Returns the locked ones among a folder and its parent folders. Members can only open the folder if they may open all
   * of these.
   */
  async findLocksOnPath(folderId: number): Promise<SessionFolder[] | false> {
    const locks: SessionFolder[] = [];
    for (let id = folderId; id > 0;) {
      const found = await stickyToastOnError(this.toasts, 'folder-refused', this.findFolder(id));
      if (!found) return false;
      if (found.folder?.contactLabelIds.length) {
        locks.push(found.folder);
      }
      id = found.folder?.parentSessionFolderId ?? 0;
    }
    return locks;
  }

  async addNewFolder(parentSessionFolderId: number, folderName: string): Promise<SessionFolder | false> {
    const answer = await this.sendRequest('addFolder', { parentSessionFolderId, folderName });
    if (answer) {
      this.updateFolderInList(answer.folder);
    }
    return answer && answer.folder;
  }

  async updateFolder(sessionFolderId: number, folderName: string): Promise<boolean> {
    const answer = await this.sendRequest('updateFolder', { sessionFolderId, folderName });
    if (answer) {
      this.updateFolderInList(answer.folder);
    }
    return !!answer;
  }

  async moveFolder(folder: SessionFolder, parentSessionFolderId: number): Promise<boolean> {
    const { sessionFolderId } = folder;
    const answer = await this.sendRequest('updateFolder', { sessionFolderId, parentSessionFolderId });
    if (!answer) return false;

    this.pluckFolder(folder);
    this.updateFolderInList(answer.folder);
    return true;
  }

  /**
   * Locks a folder, so that only these teams can open it. An empty list opens it to all members. `before` are the teams
   * that the person saw before the change.
   */
  async setFolderIds(
    sessionFolderId: number,
    contactLabelIds: number[],
    before: number[] = [],
  ): Promise<boolean> {
    const fields = { sessionFolderId, contactLabelIds, before: { contactLabelIds: before } };
    const answer = await this.sendRequest('updateFolder', fields);
    if (answer) {
      this.updateFolderInList(answer.folder);
    }
    return !!answer;
  }

  /** Deletes a folder. A folder that isn't empty is kept, and the result says what it contains. */
  async deleteFolder(folder: SessionFolder): Promise<Reply<'deleteFolder'> | false> {
    const answer = await this.sendRequest('deleteFolder', { sessionFolderId: folder.sessionFolderId });
    if (answer && answer.success) {
      this.pluckFolder(folder);
    }
    return answer;
  }

  async moveFile(file: FolderFile, sessionFolderId: number): Promise<boolean> {
    const moved = await this.sendRequest('moveFolderFile', { ...fileKey(file), sessionFolderId });
    if (!moved) return false;
    this.pluckFile(file);
    this.updateFile({ ...file, sessionFolderId });
    return true;
  }

  async deleteFile(file: FolderFile): Promise<boolean> {
    const deleted = await this.sendRequest('deleteFolderFile', fileKey(file));
    if (deleted) {
      this.pluckFile(file);
    }
    return !!deleted;
  }

  /** Adds files from a file input or from the desktop to the list of pending files. Call `upload` to upload them. */
  fileSelected(sessionFolderId: number, picked: Event | Iterable<File>): PendingFile[] {
    return this.picker.fileSelected({ sessionFolderId }, picked);
  }

  /** Uploads all pending files of a folder. Resolves when all uploads have ended. */
  upload(folderId: number): Promise<void> {
    return this.picker.clubFolderAttachmentChecker(folderId);
  }

  // The following methods update the content of folders in memory. They ignore folders that were never opened.

  updateFolderInList(folder: SessionFolder): void {
    const id = folder.sessionFolderId;
    this.updateContents(folder.parentSessionFolderId, ({ folders, ...files }) => ({
      ...files,
      folders: addOrReplace(folders, folder, (other) => other.sessionFolderId === id),
    }));
  }

  pluckFolder({ sessionFolderId, parentSessionFolderId }: SessionFolder): void {
    this.updateContents(parentSessionFolderId, ({ folders, ...files }) => ({
      ...files,
      folders: folders.filter((other) => other.sessionFolderId !== sessionFolderId),
    }));
  }

  updateSession(session: SessionEntity): void {
    const id = String(session.sessionEntityId);
    this.updateContents(session.sessionFolderId, ({ sessions, ...others }) => ({
      ...others,
      sessions: addOrReplace(sessions, session, (other) => String(other.sessionEntityId) === id),
    }));
  }

  pluckSession({ sessionEntityId, sessionFolderId }: SessionEntity): void {
    this.updateContents(sessionFolderId, ({ sessions, ...others }) => ({
      ...others,
      sessions: sessions.filter((other) => other.sessionEntityId !== sessionEntityId),
    }));
  }

  updateMedia(media: CustomPractice): void {
    const id = media.customPracticeId;
    this.updateContents(media.sessionFolderId, ({ media: known, ...others }) => ({
      ...others,
      media: addOrReplace(known, media, (other) => other.customPracticeId === id),
    }));
  }

  pluckMedia({ customPracticeId, sessionFolderId }: CustomPractice): void {
    this.updateContents(sessionFolderId, ({ media, ...others }) => ({
      ...others,
      media: media.filter((other) => other.customPracticeId !== customPracticeId),
    }));
  }

  /** Adds a date to each file, if it is known. */
  sortDates<File extends Pick<FolderFile, 'madeDate' | 'created'>>(files: File[]): (File & FileDate)[] {
    return files.map((file) => {
      const made = this.dates.fromFormat(file.madeDate || file.created?.slice(0, 10) || '', 'd/M/yyyy');
      if (!made.isValid) return file;
      const madeDateDisplay = made.setLocale(this.language.current()).toFormat('d LLL yy');
      return { ...file, madeTimeStamp: made.toMillis(), madeDateDisplay };
    });
  }

  private pluckFile(file: FolderFile): void {
    if (isDocument(file)) {
      this.pluckSession(file);
    } else {
      this.pluckMedia(file);
    }
  }

  private updateFile(file: FolderFile): void {
    if (isDocument(file)) {
      this.updateSession(file);
    } else {
      this.updateMedia(file);
    }
  }

  private sendRequest<M extends Method>(method: M, fields: Request<M>): Promise<Reply<M> | false> {
    return stickyToastOnError(this.toasts, 'folder-refused', this.wss.request(method, fields));
  }

  private storeContents(folderId: number, contents: FolderContents): void {
    this.folderData.next(new Map(this.folderData.value).set(folderId, contents));
  }

  /** Removes the content of a locked or deleted folder from memory. */
  private removeContents(folderId: number): void {
    const known = new Map(this.folderData.value);
    if (known.delete(folderId)) {
      this.folderData.next(known);
    }
  }

  private updateContents(
    folderId: number | string,
    change: (contents: FolderContents) => FolderContents,
  ): void {
    const known = this.folderData.value?.get(Number(folderId));
    if (known) {
      this.storeContents(Number(folderId), change(known));
    }
  }
}

export function isDocument(file: FolderFile | SessionFolder): file is SessionEntity {
  return 'sessionEntityId' in file;
}

export function isFolder(item: FolderFile | SessionFolder): item is SessionFolder {
  return 'parentSessionFolderId' in item;
}

/** Returns the list with the item in place of its previous version. A new item is added at the end. */
function addOrReplace<Item>(items: Item[], item: Item, isSame: (other: Item) => boolean): Item[] {
  return items.some(isSame) ? items.map((other) => (isSame(other) ? item : other)) : [...items, item];
}

export function fileKey(file: FolderFile): FolderFileKey {
  return isDocument(file)
    ? { sessionEntityId: file.sessionEntityId }
    : { customPracticeId: file.customPracticeId };
}
