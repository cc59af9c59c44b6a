import { inject, Injectable, type Signal } from '@angular/core';
import { DataDirectoryService } from '@app/platform/data/data-directory.service';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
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
import { toBlob } from './file-handling.service';
import type { ImageReply, ImageRequest } from './image-messages';
import type { ImageRowRef } from './image-row-ref';
import { largerThumbnail } from './thumbnails';

/** The folder with the device's copies of pictures. */
export const RESOURCE_FOLDER = 'resources';
/** The time in milliseconds to wait for more pictures, because a new list requests many of them. */
const collectFor = 1000;

const withPictures: string[] = [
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
@Injectable({ providedIn: 'root' })
export class FileStoreService {
  private readonly directory = inject(DataDirectoryService);
  private readonly files = inject(DeviceFilesService);
  private readonly forPerson = inject(FilesService);
  private readonly store = inject(StoreWorkerAdapterService);

  private readonly downloadQueue: QueueEntry[] = [];
  /** The addresses of all pictures that were downloaded since the app was started. */
  private readonly downloadDone = new Set<string>();
  private readonly downloadQueueRunning = new BehaviorSubject(false);
  private readonly goDebounceQueue = new Subject<void>();
  private readonly worker = this.startWorker();
  private readonly replies = new Subject<ImageReply>();

  constructor() {
    this.goDebounceQueue.pipe(debounceTime(collectFor)).subscribe(() => void this.shiftDlQueue());
  }

  get dataDirectory(): string {
    return this.directory.dataDirectory;
  }

  /** Adds a picture to the download queue. Afterwards, the path of the copy is saved in its record. */
  storeImageQueue(url: string, rowRef?: ImageRowRef): void {
    if (!/^https?:/.test(url) || !this.files.isPermanent || !this.worker) return;
    if (this.downloadDone.has(url) || this.downloadQueue.some((entry) => entry.url === url)) return;
    this.downloadQueue.push({ url, rowRef });
    this.goDebounceQueue.next();
  }

  /**
   * Like `fileURLExists`, but as a signal. It is undefined while the app looks for a copy, and empty if there is none.
   */
  copyOf(url: string): Signal<string | undefined> {
    return this.files.getUrlSignal('data', pathOf(url));
  }

  /** Like `copyOf`, but for a path that is stored in a record. */
  fileOf(path: string): Signal<string | undefined> {
    return this.files.getUrlSignal('data', path);
  }

  /** Returns the local address of a picture's copy, or undefined if there is none. */
  async fileURLExists(url: string): Promise<string | undefined> {
    return url ? this.files.getUrl('data', pathOf(url)) : undefined;
  }

  getFulGenericPath(url: string): Promise<string | undefined> {
    return this.fileURLExists(url);
  }

  /** Saves a file in the folder for pictures, even if its path names another one. Returns its address. */
  async saveBlobToData(content: Blob, targetPath: string): Promise<string | undefined> {
    const path = targetPath.startsWith(RESOURCE_FOLDER)
      ? targetPath
      : `${RESOURCE_FOLDER}/${lastPart(targetPath)}`;
    await this.files.write('data', path, content);
    return this.files.getUrl('data', path);
  }

  /** Creates a temporary file, such as a video for another app. Delete it with `deleteURLsFile`. */
  async copyToTemp(data: string, { extension }: { extension: string }): Promise<string> {
    const path = `tempVideo--${Date.now()}.${extension}`;
    await this.files.write('cache', path, toBlob(data, `video/${extension}`)).catch((error: unknown) => {
      console.error('File write error', error);
      throw new Error('File write error');
    });
    const address = await this.files.getUrl('cache', path);
    if (!address) throw new Error('Blah 3');

    this.temporary.set(address, path);
    return address;
  }
  private readonly temporary = new Map<string, string>();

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
    const known = new Map(stored.map((row) => [row[key], row]));
    const changed: string[] = [];
    for (const row of incoming) {
      const before = row[key] ? known.get(row[key]) : undefined;
      for (const field of fields) {
        const [old, fresh] = [before?.[field], row[field]];
        if (!old || !fresh || old === fresh) continue;
        await this.deleteURLsFile(String(old));
        changed.push(String(fresh));
      }
    }
    return changed;
  }

  /** Deletes the copy of a picture on the server, or the temporary file with this address. */
  async deleteURLsFile(address: string): Promise<void> {
    const temporary = this.temporary.get(address);
    this.temporary.delete(address);
    if (temporary) return this.files.remove('cache', temporary);
    for (const remote of new Set([address, largerThumbnail(address)].map(toMediaUrl))) {
      this.downloadDone.delete(remote);
      await this.files.remove('data', pathOf(remote));
    }
  }

  /** Returns the file names of all copies. With `remove`, it also deletes them. */
  async list(remove = false, folder = ''): Promise<string[]> {
    const place = folder ? `${RESOURCE_FOLDER}/${folder}` : RESOURCE_FOLDER;
    const names: string[] = [];
    for (const { name, isFolder } of await this.files.list('data', place)) {
      if (isFolder) {
        names.push(...(await this.list(remove, name)));
      } else {
        names.push(name);
      }
      if (remove && !isFolder) {
        await this.files.remove('data', `${place}/${name}`);
      }
    }
    if (remove) {
      this.downloadDone.clear();
    }
    return names;
  }

  /** Saves a file for `openFile`. The content is Base64 or a data URL. */
  async saveToCache(content: string, name: string): Promise<string> {
    await this.files.write('cache', name, toBlob(content, ''));
    return name;
  }

  /** Opens a saved file in another app on the device. Browsers download it. */
  async openFile(path: string, mimeType: string): Promise<void> {
    const content = await this.files.read('cache', path);
    if (!content) throw new Error(`There is no file ${path}`);
    await this.forPerson.save(lastPart(path), content.slice(0, content.size, mimeType));
  }

  private async shiftDlQueue(): Promise<void> {
    if (this.downloadQueueRunning.value) return;
    this.downloadQueueRunning.next(true);
    try {
      for (let next = this.downloadQueue[0]; next; next = this.downloadQueue[0]) {
        await this.downloadImage(next).catch((error: unknown) =>
          console.warn('No copy of', next?.url, error),
        );
        this.downloadQueue.shift();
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
    const targetPath = pathOf(url);
    const reply = firstValueFrom(this.replies.pipe(filter((one) => one.url === url)));
    const { mediaHost, mediaStorage } = Environment;
    const direct = { from: `${mediaHost}/thumbnail/`, to: `${mediaStorage}/thumbnail/` };
    this.worker?.postMessage({ url, targetPath, rowRef, direct } satisfies ImageRequest);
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
    if (!withPictures.includes(collectionName)) {
      throw new Error(`Nasty switch error, need case for ${collectionName}`);
    }

    const key = (row as Record<string, Key>)[collections[collectionName].key];
    if (!key) return;
    if (!subRow) return void (await this.store.setField(collectionName, key, updateField, relativePath));

    const stored = await this.store.getCollectionRowPk(collectionName, key);
    const changed =
      stored && withAttachment(stored as unknown as Conversation, subRow, updateField, relativePath);
    if (!changed) return;
    await this.store.updateStore<Collection>({
      collectionName,
      row: changed as unknown as StoreRows[Collection],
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
function withAttachment(
  conversation: Conversation,
  { attachmentId, conversationMessageId }: Attachment,
  updateField: string,
  path: string,
): Conversation | undefined {
  const message = conversation.messages.find((one) => one.conversationMessageId === conversationMessageId);
  if (!attachmentId || !message?.attachments.some((one) => one.attachmentId === attachmentId))
    return undefined;
  const attachments = message.attachments.map((one) =>
    one.attachmentId === attachmentId ? { ...one, [updateField]: path } : one,
  );
  const messages = conversation.messages.map((one) => (one === message ? { ...message, attachments } : one));
  return { ...conversation, messages };
}

const lastPart = (path: string) => path.split('/').pop() ?? '';

const pathOf = (url: string) => `${RESOURCE_FOLDER}/${getEscapedFileName(toMediaUrl(url))}`;

/** Creates a file name that is always the same for the same address, and different for any other one. */
export function getEscapedFileName(url: string): string {
  let [one, two] = [0xdeadbeef, 0x41c6ce57];
  for (let at = 0; at < url.length; at++) {
    const letter = url.charCodeAt(at);
    one = Math.imul(one ^ letter, 2654435761);
    two = Math.imul(two ^ letter, 1597334677);
  }
  const mark = [one, two].map((half) => (half >>> 0).toString(36)).join('');
  const [path = ''] = url.split(/[?#]/);
  return `${mark}-${lastPart(path)
    .replace(/[^\w.-]+/g, '_')
    .slice(-60)}`;
}
