import { inject, Service, type Signal } from '@angular/core';
import { DataDirectoryService } from '@app/platform/data/data-directory.service';
import { DeviceFilesService, RESOURCE_FOLDER } from '@app/platform/data/device-files.service';
import { FilesService } from '@app/platform/data/files.service';
import { toMediaUrl } from '@app/platform/data/urls';
import {
  type Collection,
  collections,
  type Key,
  StoreCollection,
  type StoreRows,
} from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { Environment } from '@common/environment';
import type { Attachment, Conversation } from '@common/wire/chats';
import { BehaviorSubject, debounceTime, filter, firstValueFrom, Subject } from 'rxjs';
import { base64ToBlob } from './file-handling.service';
import type { ImageReply, ImageRequest } from './image-messages';
import type { ImageRowRef } from './image-row-ref';
import { largerThumbnail } from './thumbnails';

/** How long to wait for more pictures before the download begins, because a new list requests many of them. */
const DOWNLOAD_DELAY_MS = 1000;

const pictureCollections: string[] = [
  StoreCollection.CONTACTS,
  StoreCollection.USER,
  StoreCollection.CLUBS,
  StoreCollection.CONVERSATIONS,
];

interface QueueEntry {
  url: string;
  rowRef?: ImageRowRef;
}

interface Download {
  relativePath: string;
  rowRefRet?: ImageRowRef;
}

/**
 * Stores copies of the pictures in the app, so that they appear immediately the next time, even without a network. It
 * also stores files that people can open.
 */
@Service()
export class FileStoreService {
  private readonly directory = inject(DataDirectoryService);
  private readonly files = inject(DeviceFilesService);
  private readonly fileSaver = inject(FilesService);
  private readonly store = inject(StoreWorkerAdapterService);

  private readonly downloadQueue: QueueEntry[] = [];
  /** The addresses of all pictures that were downloaded since the app was started. */
  private readonly downloadDone = new Set<string>();
  private readonly downloadQueueRunning = new BehaviorSubject(false);
  private readonly goDebounceQueue = new Subject<void>();
  private readonly worker = this.startWorker();
  private readonly replies = new Subject<ImageReply>();

  constructor() {
    this.goDebounceQueue.pipe(debounceTime(DOWNLOAD_DELAY_MS)).subscribe(() => void this.shiftDlQueue());
  }

  get dataDirectory(): string {
    return this.directory.dataDirectory;
  }

  /**
   * Downloads a picture later and stores a copy on the device. The path of this copy is then saved in the record that
   * `rowRef` names.
   */
  storeImageQueue(url: string, rowRef?: ImageRowRef): void {
    const canStore = /^https?:/.test(url) && this.files.isPermanent && this.worker;
    const isKnown = this.downloadDone.has(url) || this.downloadQueue.some((entry) => entry.url === url);
    if (!canStore || isKnown) return;

    this.downloadQueue.push({ url, rowRef });
    this.goDebounceQueue.next();
  }

  /**
   * The local address of a picture's copy. It is undefined while the app looks for the copy, and empty if there is
   * none.
   */
  localPictureUrl(url: string): Signal<string | undefined> {
    return this.files.getUrlSignal('data', localPathOf(url));
  }

  /**
   * The local address of a stored file. It is undefined while the app looks for the file, and empty if there is none.
   */
  localFileUrl(path: string): Signal<string | undefined> {
    return this.files.getUrlSignal('data', path);
  }

  /** Returns the local address of a picture's copy, or undefined if there is none. */
  async fileURLExists(url: string): Promise<string | undefined> {
    return url ? this.files.getUrl('data', localPathOf(url)) : undefined;
  }

  getFulGenericPath(url: string): Promise<string | undefined> {
    return this.fileURLExists(url);
  }

  /** Saves a file in the folder for pictures, even if its path names another one. Returns its address. */
  async saveBlobToData(content: Blob, targetPath: string): Promise<string | undefined> {
    const isInFolder = targetPath.startsWith(RESOURCE_FOLDER);
    const path = isInFolder ? targetPath : `${RESOURCE_FOLDER}/${fileNameOf(targetPath)}`;
    await this.files.write('data', path, content);
    return this.files.getUrl('data', path);
  }

  /** Creates a temporary file, such as a video for another app. Delete it with `deleteURLsFile`. */
  async copyToTemp(data: string, { extension }: { extension: string }): Promise<string> {
    const path = `tempVideo--${Date.now()}.${extension}`;
    const video = base64ToBlob(data, `video/${extension}`);
    await this.files.write('cache', path, video).catch((error: unknown) => {
      console.error('File write error', error);
      throw new Error('File write error');
    });
    const address = await this.files.getUrl('cache', path);
    if (!address) throw new Error('Blah 3');

    this.temporaryPaths.set(address, path);
    return address;
  }
  private readonly temporaryPaths = new Map<string, string>();

  /**
   * Deletes the copies of pictures that have changed on the server, and returns their new addresses. `fields` are the
   * fields with the addresses, and `key` is the one with the record's id.
   */
  async rmOldFiles<Row extends object>(
    incoming: readonly Row[],
    stored: readonly Row[],
    fields: readonly (keyof Row)[],
    key: keyof Row,
  ): Promise<string[]> {
    const storedRows = new Map(stored.map((row) => [row[key], row]));
    const newAddresses: string[] = [];
    for (const row of incoming) {
      const storedRow = row[key] ? storedRows.get(row[key]) : undefined;
      for (const field of fields) {
        const oldAddress = storedRow?.[field];
        const newAddress = row[field];
        if (!oldAddress || !newAddress || oldAddress === newAddress) continue;

        await this.deleteURLsFile(String(oldAddress));
        newAddresses.push(String(newAddress));
      }
    }
    return newAddresses;
  }

  /** Deletes the device's copy of a picture, or the temporary file with this address. */
  async deleteURLsFile(address: string): Promise<void> {
    const temporaryPath = this.temporaryPaths.get(address);
    this.temporaryPaths.delete(address);
    if (temporaryPath) {
      await this.files.remove('cache', temporaryPath);
      return;
    }
    const pictureUrls = new Set([address, largerThumbnail(address)].map(toMediaUrl));
    for (const url of pictureUrls) {
      this.downloadDone.delete(url);
      await this.files.remove('data', localPathOf(url));
    }
  }

  /** Returns the file names of all copies. With `remove`, it also deletes them. */
  async list(remove = false, subfolder = ''): Promise<string[]> {
    const folder = subfolder ? `${RESOURCE_FOLDER}/${subfolder}` : RESOURCE_FOLDER;
    const fileNames: string[] = [];
    for (const { name, isFolder } of await this.files.list('data', folder)) {
      if (isFolder) {
        fileNames.push(...(await this.list(remove, name)));
        continue;
      }
      fileNames.push(name);
      if (remove) {
        await this.files.remove('data', `${folder}/${name}`);
      }
    }
    if (remove) {
      this.downloadDone.clear();
    }
    return fileNames;
  }

  /** Saves a file for `openFile`. The content is Base64 or a data URL. */
  async saveToCache(content: string, name: string): Promise<string> {
    await this.files.write('cache', name, base64ToBlob(content, ''));
    return name;
  }

  /** Opens a saved file in another app on the device. Browsers download it. */
  async openFile(path: string, mimeType: string): Promise<void> {
    const content = await this.files.read('cache', path);
    if (!content) throw new Error(`There is no file ${path}`);
    await this.fileSaver.save(fileNameOf(path), content.slice(0, content.size, mimeType));
  }

  private async shiftDlQueue(): Promise<void> {
    if (this.downloadQueueRunning.value) return;

    this.downloadQueueRunning.next(true);
    try {
      let entry = this.downloadQueue[0];
      while (entry) {
        const { url } = entry;
        await this.downloadImage(entry).catch((error: unknown) => console.warn('No copy of', url, error));
        this.downloadQueue.shift();
        entry = this.downloadQueue[0];
      }
    } finally {
      this.downloadQueueRunning.next(false);
    }
  }

  private async downloadImage({ url, rowRef }: QueueEntry): Promise<void> {
    await firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
    const download = await this.downloadWithFt(url, rowRef);
    if (!download) return;
    this.downloadDone.add(url);
    await this.updateRowOnDownload(download);
  }

  private async downloadWithFt(url: string, rowRef?: ImageRowRef): Promise<Download | undefined> {
    const targetPath = localPathOf(url);
    const reply = firstValueFrom(this.replies.pipe(filter((imageReply) => imageReply.url === url)));
    const { mediaHost, mediaStorage } = Environment;
    const redirect = { from: `${mediaHost}/thumbnail/`, to: `${mediaStorage}/thumbnail/` };
    this.worker?.postMessage({ url, targetPath, rowRef, redirect } satisfies ImageRequest);
    const { blob, rowRefRet } = await reply;
    if (!blob) return undefined;

    await this.saveBlobToData(blob, targetPath);
    return { relativePath: targetPath, rowRefRet };
  }

  /**
   * Saves the path in the record. It changes no other field, because the record may have changed during the download.
   */
  private async updateRowOnDownload({ relativePath, rowRefRet }: Download): Promise<void> {
    if (!rowRefRet?.updateField) return;

    const { collectionName, row, subRow, updateField } = rowRefRet;
    if (!pictureCollections.includes(collectionName)) {
      throw new Error(`Nasty switch error, need case for ${collectionName}`);
    }

    const key = (row as Record<string, Key>)[collections[collectionName].key];
    if (!key) return;

    if (subRow) {
      await this.updateAttachment(rowRefRet, key, subRow, relativePath);
    } else {
      await this.store.setField(collectionName, key, updateField, relativePath);
    }
  }

  /** Saves the path of a picture in a chat. */
  private async updateAttachment(
    { collectionName, updateField }: ImageRowRef,
    key: Key,
    attachment: Attachment,
    path: string,
  ): Promise<void> {
    const conversation = await this.store.getCollectionRowPk(collectionName, key);
    if (!conversation) return;

    const changedConversation = withAttachmentPath(
      conversation as unknown as Conversation,
      attachment,
      updateField,
      path,
    );
    if (!changedConversation) return;

    await this.store.updateStore<Collection>({
      collectionName,
      row: changedConversation as unknown as StoreRows[Collection],
      updateField,
    });
  }

  private startWorker(): Worker | undefined {
    try {
      const worker = new Worker(new URL('./image.worker', import.meta.url), {
        type: 'module',
        name: 'image-worker',
      });
      worker.onmessage = ({ data }: MessageEvent<ImageReply>) => this.replies.next(data);
      return worker;
    } catch {
      return undefined;
    }
  }
}

/** Adds the path to an attachment in a chat. Returns undefined if the message or the attachment no longer exists. */
function withAttachmentPath(
  conversation: Conversation,
  { attachmentId, conversationMessageId }: Attachment,
  updateField: string,
  path: string,
): Conversation | undefined {
  const isAttachment = (attachment: Attachment) => attachment.attachmentId === attachmentId;
  const message = conversation.messages.find(
    (candidate) => candidate.conversationMessageId === conversationMessageId,
  );
  if (!attachmentId || !message?.attachments.some(isAttachment)) return undefined;

  const attachments = message.attachments.map((attachment) =>
    isAttachment(attachment) ? { ...attachment, [updateField]: path } : attachment,
  );
  const messages = conversation.messages.map((candidate) =>
    candidate === message ? { ...message, attachments } : candidate,
  );
  return { ...conversation, messages };
}

const fileNameOf = (path: string) => path.split('/').pop() ?? '';

const localPathOf = (url: string) => `${RESOURCE_FOLDER}/${getEscapedFileName(toMediaUrl(url))}`;

/** Creates a file name from an address. Each address has its own name, which is always the same. */
export function getEscapedFileName(url: string): string {
  const [path = ''] = url.split(/[?#]/);
  const safeName = fileNameOf(path)
    .replace(/[^\w.-]+/g, '_')
    .slice(-60);
  return `${hashOf(url)}-${safeName}`;
}

function hashOf(text: string): string {
  let firstHalf = 0xdeadbeef;
  let secondHalf = 0x41c6ce57;
  for (let index = 0; index < text.length; index++) {
    const characterCode = text.charCodeAt(index);
    firstHalf = Math.imul(firstHalf ^ characterCode, 2654435761);
    secondHalf = Math.imul(secondHalf ^ characterCode, 1597334677);
  }
  return [firstHalf, secondHalf].map((half) => (half >>> 0).toString(36)).join('');
}
