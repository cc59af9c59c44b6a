import { inject, Service } from '@angular/core';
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
@Service()
export class FolderService {
  private readonly socket = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);

  private readonly picker = inject(AttachmentPickerService);

  /** The content of each folder that was opened, by the folder's id. */
  readonly folderData = inject(ClubService).createClubState<ReadonlyMap<number, FolderContents>>();
  private readonly topFolder = inject(ClubService).createClubState<SessionFolder>();

  constructor() {
    // The server sends a photo or video a second time when it has finished processing it.
    const ready = this.socket.pushes('transcodeComplete').pipe(map(({ sketch }) => sketch));
    merge(this.picker.savedMedia, ready).subscribe((media) => this.updateMedia(media));
    this.picker.updatedFolderIds
      .pipe(filter((folderId) => !!this.folderData.value?.has(folderId)))
      .subscribe((folderId) => void this.getFoldersGetFresh(folderId));
  }

  /** Emits the content of a folder, or undefined until it is loaded. */
  contents(folderId: number): Observable<FolderContents | undefined> {
    return this.folderData.pipe(
      map((contentsById) => contentsById?.get(folderId)),
      distinctUntilChanged(),
    );
  }

  /** Finds a folder among those that were already loaded. 0 stands for the club's top folder. */
  findLoadedFolder(folderId: number): SessionFolder | undefined {
    if (folderId === 0) return this.topFolder.value;

    const openedFolders = [...(this.folderData.value?.values() ?? [])];
    const loadedFolders = openedFolders.flatMap((contents) => contents.folders);
    return loadedFolders.find(({ sessionFolderId }) => sessionFolderId === folderId);
  }

  /**
   * Loads the content of a folder, or of the club's top folder if the id is 0. Throws if the server refuses, for
   * example because the folder is locked.
   */
  async getFoldersGetFresh(folderId: number): Promise<Reply<'getFolder'>> {
    try {
      const reply = await this.socket.request('getFolder', { sessionFolderId: folderId });
      this.storeContents(reply.sessionFolderId, reply.docs);
      return reply;
    } catch (error) {
      if (error instanceof RequestError && error.reason === 'refused') {
        this.removeContents(folderId);
      }
      throw error;
    }
  }

  /** Removes the content of a locked or deleted folder from memory. */
  private removeContents(folderId: number): void {
    const contentsById = new Map(this.folderData.value);
    const wasInMemory = contentsById.delete(folderId);
    if (wasInMemory) {
      this.folderData.next(contentsById);
    }
  }

  /** Loads the name and locks of a folder, but not its content. 0 stands for the club's top folder. */
  async findFolder(folderId: number): Promise<Reply<'findFolder'>> {
    const reply = await this.socket.request('findFolder', { sessionFolderId: folderId });
    const isTopFolder = !folderId;
    if (isTopFolder) {
      this.topFolder.next(reply.folder);
    }
    return reply;
  }

  // If one of the following methods fails, it shows an error message and returns false.

  /**
   * Returns the locked ones among a folder and its parent folders. Members can only open the folder if they may open all
   * of these.
   */
  async findLocksOnPath(folderId: number): Promise<SessionFolder[] | false> {
    const lockedFolders: SessionFolder[] = [];
    let nextFolderId = folderId;
    while (nextFolderId > 0) {
      const request = this.findFolder(nextFolderId);
      const reply = await stickyToastOnError(this.toasts, 'folder-not-found', request);
      if (!reply) return false;

      const { folder } = reply;
      if (folder?.contactLabelIds.length) {
        lockedFolders.push(folder);
      }
      nextFolderId = folder?.parentSessionFolderId ?? 0;
    }
    return lockedFolders;
  }

  async addNewFolder(parentSessionFolderId: number, folderName: string): Promise<SessionFolder | false> {
    const reply = await this.sendRequest('addFolder', { parentSessionFolderId, folderName });
    if (!reply) return false;

    this.updateFolderInList(reply.folder);
    return reply.folder;
  }

  async updateFolder(sessionFolderId: number, folderName: string): Promise<boolean> {
    const reply = await this.sendRequest('updateFolder', { sessionFolderId, folderName });
    if (!reply) return false;

    this.updateFolderInList(reply.folder);
    return true;
  }

  async moveFolder(folder: SessionFolder, newParentId: number): Promise<boolean> {
    const reply = await this.sendRequest('updateFolder', {
      sessionFolderId: folder.sessionFolderId,
      parentSessionFolderId: newParentId,
    });
    if (!reply) return false;

    this.pluckFolder(folder);
    this.updateFolderInList(reply.folder);
    return true;
  }

  /**
   * Locks a folder, so that only these teams can open it. An empty list opens it to all members. `previousTeamIds` are
   * the teams that the person saw before the change.
   */
  async setFolderIds(
    sessionFolderId: number,
    teamIds: number[],
    previousTeamIds: number[] = [],
  ): Promise<boolean> {
    const reply = await this.sendRequest('updateFolder', {
      sessionFolderId,
      contactLabelIds: teamIds,
      before: { contactLabelIds: previousTeamIds },
    });
    if (!reply) return false;

    this.updateFolderInList(reply.folder);
    return true;
  }

  /** Deletes a folder. A folder that isn't empty is kept, and the result says what it contains. */
  async deleteFolder(folder: SessionFolder): Promise<Reply<'deleteFolder'> | false> {
    const reply = await this.sendRequest('deleteFolder', { sessionFolderId: folder.sessionFolderId });
    if (reply && reply.success) {
      this.pluckFolder(folder);
    }
    return reply;
  }

  async moveFile(file: FolderFile, newFolderId: number): Promise<boolean> {
    const isMoved = await this.sendRequest('moveFolderFile', {
      ...fileKey(file),
      sessionFolderId: newFolderId,
    });
    if (!isMoved) return false;

    this.pluckFile(file);
    this.updateFile({ ...file, sessionFolderId: newFolderId });
    return true;
  }

  async deleteFile(file: FolderFile): Promise<boolean> {
    const isDeleted = await this.sendRequest('deleteFolderFile', fileKey(file));
    if (!isDeleted) return false;

    this.pluckFile(file);
    return true;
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
    const isSameFolder = (other: SessionFolder) => other.sessionFolderId === folder.sessionFolderId;
    this.updateContents(folder.parentSessionFolderId, (contents) => ({
      ...contents,
      folders: addOrReplace(contents.folders, folder, isSameFolder),
    }));
  }

  pluckFolder({ sessionFolderId, parentSessionFolderId }: SessionFolder): void {
    this.updateContents(parentSessionFolderId, (contents) => ({
      ...contents,
      folders: contents.folders.filter((folder) => folder.sessionFolderId !== sessionFolderId),
    }));
  }

  updateSession(session: SessionEntity): void {
    const id = String(session.sessionEntityId);
    const isSameDocument = (other: SessionEntity) => String(other.sessionEntityId) === id;
    this.updateContents(session.sessionFolderId, (contents) => ({
      ...contents,
      sessions: addOrReplace(contents.sessions, session, isSameDocument),
    }));
  }

  pluckSession({ sessionEntityId, sessionFolderId }: SessionEntity): void {
    this.updateContents(sessionFolderId, (contents) => ({
      ...contents,
      sessions: contents.sessions.filter((session) => session.sessionEntityId !== sessionEntityId),
    }));
  }

  updateMedia(media: CustomPractice): void {
    const isSameFile = (other: CustomPractice) => other.customPracticeId === media.customPracticeId;
    this.updateContents(media.sessionFolderId, (contents) => ({
      ...contents,
      media: addOrReplace(contents.media, media, isSameFile),
    }));
  }

  pluckMedia({ customPracticeId, sessionFolderId }: CustomPractice): void {
    this.updateContents(sessionFolderId, (contents) => ({
      ...contents,
      media: contents.media.filter((file) => file.customPracticeId !== customPracticeId),
    }));
  }

  /** Adds a date to each file, if it is known. */
  sortDates<File extends Pick<FolderFile, 'madeDate' | 'created'>>(files: File[]): (File & FileDate)[] {
    return files.map((file) => {
      const createdOn = file.madeDate || file.created?.slice(0, 'dd/MM/yyyy'.length) || '';
      const date = this.dates.fromFormat(createdOn, 'd/M/yyyy');
      if (!date.isValid) return file;

      const madeDateDisplay = date.setLocale(this.language.current()).toFormat('d LLL yy');
      return { ...file, madeTimeStamp: date.toMillis(), madeDateDisplay };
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
    return stickyToastOnError(this.toasts, 'folder-refused', this.socket.request(method, fields));
  }

  private storeContents(folderId: number, contents: FolderContents): void {
    const contentsById = new Map(this.folderData.value);
    contentsById.set(folderId, contents);
    this.folderData.next(contentsById);
  }

  private updateContents(
    folderId: number | string,
    change: (contents: FolderContents) => FolderContents,
  ): void {
    const id = Number(folderId);
    const previousContents = this.folderData.value?.get(id);
    if (previousContents) {
      this.storeContents(id, change(previousContents));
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
function addOrReplace<Item>(items: Item[], item: Item, isSameItem: (other: Item) => boolean): Item[] {
  const isNew = !items.some(isSameItem);
  if (isNew) return [...items, item];
  return items.map((other) => (isSameItem(other) ? item : other));
}

export function fileKey(file: FolderFile): FolderFileKey {
  return isDocument(file)
    ? { sessionEntityId: file.sessionEntityId }
    : { customPracticeId: file.customPracticeId };
}
