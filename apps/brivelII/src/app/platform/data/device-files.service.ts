import { inject, Service, type Signal, signal } from '@angular/core';
import { Capacitor } from '@capacitor/core';
import { PlatformService } from './platform.service';

/** "data" is permanent. The device may delete files in "cache" when it needs space. */
export type Folder = 'data' | 'cache';

export interface FileEntry {
  name: string;
  isFolder: boolean;
}

/** The folder with the device's copies of pictures. */
export const RESOURCE_FOLDER = 'resources';

/** How long the URL of a deleted file still works, because a page that is closing may be loading it. */
const URL_RELEASE_DELAY_MS = 10_000;
/** Larger files are not copied into the memory. */
const MAX_BYTES_IN_MEMORY = 1_000_000;

/** A place to store files. Each path begins with the folder: "data/resources/portrait.png". */
interface FileStorage {
  write(path: string, content: Blob): Promise<void>;
  /** Returns undefined if the file doesn't exist. */
  read(path: string): Promise<Blob | undefined>;
  remove(path: string): Promise<void>;
  list(path: string): Promise<FileEntry[]>;
}

/**
 * Stores the app's own files on the device: in the file system of a phone, or in the caches of a browser. If there is
 * neither, or the person didn't choose to be remembered, the files are lost when the app closes.
 */
@Service()
export class DeviceFilesService {
  private readonly isNative = inject(PlatformService).isNative;
  private readonly temporaryStorage = new MemoryFileStorage();
  private readonly permanentStorage = this.createPermanentStorage();
  private currentStorage: FileStorage = this.temporaryStorage;
  private readonly fileUrls = new Map<string, FileUrl>();

  /** Sets whether files are stored permanently. This is only allowed if the signed-in person chose to be remembered. */
  storePermanently(isRemembered: boolean): void {
    this.currentStorage = isRemembered ? this.permanentStorage : this.temporaryStorage;
    this.releaseAllUrls();
  }

  /** Whether files still exist after a restart. */
  get isPermanent(): boolean {
    return this.currentStorage !== this.temporaryStorage;
  }

  async write(folder: Folder, path: string, content: Blob): Promise<void> {
    this.releaseUrl(`${folder}/${path}`);
    await this.currentStorage.write(`${folder}/${path}`, content);
  }

  read(folder: Folder, path: string): Promise<Blob | undefined> {
    return this.currentStorage.read(`${folder}/${path}`);
  }

  async remove(folder: Folder, path: string): Promise<void> {
    this.releaseUrl(`${folder}/${path}`);
    await this.currentStorage.remove(`${folder}/${path}`);
  }

  list(folder: Folder, path: string): Promise<FileEntry[]> {
    return this.currentStorage.list(`${folder}/${path}`);
  }

  /** The URL at which an image or a video element can load a file, or undefined if the file doesn't exist. */
  async getUrl(folder: Folder, path: string): Promise<string | undefined> {
    const { loadingUrl } = this.findFileUrl(`${folder}/${path}`);
    return (await loadingUrl) || undefined;
  }

  /**
   * Like `getUrl()`, but for templates. The signal is undefined while the URL is being created, and empty if the file
   * doesn't exist.
   */
  getUrlSignal(folder: Folder, path: string): Signal<string | undefined> {
    return this.findFileUrl(`${folder}/${path}`).url;
  }

  /** Deletes all files, for example after sign-out. The folder "data" may keep one entry. */
  async deleteAll(entryToKeep?: string): Promise<void> {
    // Pictures that are still being downloaded must not be stored permanently any more.
    this.storePermanently(false);
    for (const storage of [this.permanentStorage, this.temporaryStorage]) {
      await deleteEntries(storage, 'data', entryToKeep);
      await deleteEntries(storage, 'cache');
    }
  }

  private createPermanentStorage(): FileStorage {
    if (this.isNative) return new NativeFileStorage();
    if ('caches' in globalThis) return new BrowserFileStorage();
    return this.temporaryStorage;
  }

  /** Finds or creates the URL of a file. */
  private findFileUrl(path: string): FileUrl {
    const existing = this.fileUrls.get(path);
    if (existing) return existing;

    const url = signal<string | undefined>(undefined);
    const loadingUrl = this.createUrl(path).catch(() => '');
    const fileUrl = { url, loadingUrl };
    this.fileUrls.set(path, fileUrl);
    void loadingUrl.then((loadedUrl) => url.set(loadedUrl));
    return fileUrl;
  }

  private async createUrl(path: string): Promise<string> {
    if (this.isNative && this.isPermanent) {
      const url = await NativeFileStorage.getUrl(path);
      return url ?? '';
    }

    const file = await this.currentStorage.read(path);
    if (!file) return '';
    if (file.size >= MAX_BYTES_IN_MEMORY) return URL.createObjectURL(file);

    // A copy in memory can still be shown after the file is deleted or overwritten.
    const copy = new Blob([await file.arrayBuffer()], { type: file.type });
    return URL.createObjectURL(copy);
  }

  private releaseAllUrls(): void {
    for (const path of this.fileUrls.keys()) {
      this.releaseUrl(path);
    }
  }

  private releaseUrl(path: string): void {
    const fileUrl = this.fileUrls.get(path);
    this.fileUrls.delete(path);
    void fileUrl?.loadingUrl.then((url) => {
      if (url.startsWith('blob:')) {
        setTimeout(() => URL.revokeObjectURL(url), URL_RELEASE_DELAY_MS);
      }
    });
  }
}

/** Deletes everything in a folder except `entryToKeep`. It goes on if an entry can't be deleted. */
async function deleteEntries(storage: FileStorage, folder: Folder, entryToKeep?: string): Promise<void> {
  const entries = await storage.list(folder).catch(() => []);
  for (const { name } of entries) {
    if (name !== entryToKeep) {
      await storage.remove(`${folder}/${name}`).catch(() => undefined);
    }
  }
}

/** The URL of a file, for templates and for code that can wait. */
interface FileUrl {
  /** Undefined while the URL is being created, and empty if the file doesn't exist. */
  url: Signal<string | undefined>;
  loadingUrl: Promise<string>;
}

/** Stores files in the caches of the browser. Each folder is a cache of its own, such as "data/resources". */
class BrowserFileStorage implements FileStorage {
  private readonly oldStorage = new OldBrowserFileStorage();

  async write(path: string, content: Blob): Promise<void> {
    const { folder, url } = toCacheEntry(path);
    const cache = await caches.open(folder);
    await cache.put(url, new Response(content));
  }

  async read(path: string): Promise<Blob | undefined> {
    const { folder, url } = toCacheEntry(path);
    const response = await caches.match(url, { cacheName: folder });
    return response ? response.blob() : this.oldStorage.read(path);
  }

  async remove(path: string): Promise<void> {
    const { folder, url } = toCacheEntry(path);
    for (const cacheName of await caches.keys()) {
      if (cacheName === folder) {
        const cache = await caches.open(folder);
        await cache.delete(url);
      } else if (cacheName === path || cacheName.startsWith(`${path}/`)) {
        await caches.delete(cacheName);
      }
    }
    await this.oldStorage.remove(path);
  }

  async list(path: string): Promise<FileEntry[]> {
    const entries = new Map<string, FileEntry>();
    for (const cacheName of await caches.keys()) {
      if (cacheName === path) {
        const cache = await caches.open(path);
        for (const { url } of await cache.keys()) {
          const name = decodeURIComponent(new URL(url).pathname.slice(1));
          entries.set(name, { name, isFolder: false });
        }
      } else if (cacheName.startsWith(`${path}/`)) {
        const [name = ''] = cacheName.slice(path.length + 1).split('/');
        entries.set(name, { name, isFolder: true });
      }
    }
    for (const entry of await this.oldStorage.list(path)) {
      entries.set(entry.name, entry);
    }
    return [...entries.values()];
  }
}

/** Returns the name of the cache for a file, and the URL of the file in it. */
function toCacheEntry(path: string): { folder: string; url: string } {
  const nameStart = path.lastIndexOf('/') + 1;
  return { folder: path.slice(0, nameStart - 1), url: `/${encodeURIComponent(path.slice(nameStart))}` };
}

/** TypeScript doesn't know this method of a folder yet. */
type IterableFolder = FileSystemDirectoryHandle & { values(): AsyncIterable<FileSystemHandle> };

/**
 * Finds files that earlier versions of the app have stored in the private file system of the browser. Some of them may
 * still have to be sent. If the browser has no such file system, there are no files.
 */
class OldBrowserFileStorage implements Omit<FileStorage, 'write'> {
  async read(path: string): Promise<Blob | undefined> {
    try {
      const [folder, name] = await this.openParentFolder(path);
      const fileHandle = await folder.getFileHandle(name);
      const file = await fileHandle.getFile();
      // An interrupted write leaves an empty file.
      if (!file.size) return undefined;
      // Some browsers don't derive the type from the name, and an SVG isn't shown without its type.
      const isUntypedSvg = !file.type && name.endsWith('.svg');
      return isUntypedSvg ? file.slice(0, file.size, 'image/svg+xml') : file;
    } catch {
      return undefined;
    }
  }

  async remove(path: string): Promise<void> {
    try {
      const [folder, name] = await this.openParentFolder(path);
      await folder.removeEntry(name, { recursive: true });
    } catch {
      // The file doesn't exist.
    }
  }

  async list(path: string): Promise<FileEntry[]> {
    const entries: FileEntry[] = [];
    try {
      const [parentFolder, folderName] = await this.openParentFolder(path);
      const folder = (await parentFolder.getDirectoryHandle(folderName)) as IterableFolder;
      for await (const { name, kind } of folder.values()) {
        entries.push({ name, isFolder: kind === 'directory' });
      }
    } catch {
      // The folder doesn't exist.
    }
    return entries;
  }

  /** Returns the folder that contains a file or a folder with this path, and the last name in the path. */
  private async openParentFolder(path: string): Promise<[FileSystemDirectoryHandle, string]> {
    const folderNames = path.split('/');
    const lastName = folderNames.pop() ?? '';
    let folder = await navigator.storage.getDirectory();
    for (const folderName of folderNames) {
      folder = await folder.getDirectoryHandle(folderName);
    }
    return [folder, lastName];
  }
}

/** The native file system takes text, so files are converted in parts of this many bytes. */
const WRITE_CHUNK_BYTES = 3_000_000;

class NativeFileStorage implements FileStorage {
  static async getUrl(path: string): Promise<string | undefined> {
    const { Filesystem } = await import('@capacitor/filesystem');
    const nativePath = await toNativePath(path);
    const fileInfo = await Filesystem.stat(nativePath).catch(() => undefined);
    if (!fileInfo) return undefined;

    const { uri } = await Filesystem.getUri(nativePath);
    return Capacitor.convertFileSrc(uri);
  }

  async write(path: string, content: Blob): Promise<void> {
    const { Filesystem } = await import('@capacitor/filesystem');
    const nativePath = await toNativePath(path);
    const firstChunk = await toBase64(content.slice(0, WRITE_CHUNK_BYTES));
    await Filesystem.writeFile({ ...nativePath, data: firstChunk, recursive: true });
    for (let start = WRITE_CHUNK_BYTES; start < content.size; start += WRITE_CHUNK_BYTES) {
      const chunk = await toBase64(content.slice(start, start + WRITE_CHUNK_BYTES));
      await Filesystem.appendFile({ ...nativePath, data: chunk });
    }
  }

  async read(path: string): Promise<Blob | undefined> {
    const url = await NativeFileStorage.getUrl(path);
    if (!url) return undefined;

    const response = await fetch(url);
    return response.blob();
  }

  async remove(path: string): Promise<void> {
    const { Filesystem } = await import('@capacitor/filesystem');
    const nativePath = await toNativePath(path);
    const fileInfo = await Filesystem.stat(nativePath).catch(() => undefined);
    if (!fileInfo) return;

    if (fileInfo.type === 'directory') {
      const entries = await this.list(path);
      for (const { name } of entries) {
        await this.remove(`${path}/${name}`);
      }
    } else {
      await Filesystem.deleteFile(nativePath);
    }
  }

  async list(path: string): Promise<FileEntry[]> {
    const { Filesystem } = await import('@capacitor/filesystem');
    const nativePath = await toNativePath(path);
    const { files } = await Filesystem.readdir(nativePath).catch(() => ({ files: [] }));
    return files.map(({ name, type }) => ({ name, isFolder: type === 'directory' }));
  }
}

/** Converts a path such as "cache/posters/a.png" for the phone's file system, which names the folder separately. */
async function toNativePath(path: string) {
  const { Directory } = await import('@capacitor/filesystem');
  const [, folder, pathInFolder = ''] = /^(\w+)\/?(.*)$/s.exec(path) ?? [];
  const directory = folder === 'cache' ? Directory.Cache : Directory.Data;
  return { path: pathInFolder, directory };
}

class MemoryFileStorage implements FileStorage {
  private readonly files = new Map<string, Blob>();

  async write(path: string, content: Blob): Promise<void> {
    this.files.set(path, content);
  }

  async read(path: string): Promise<Blob | undefined> {
    return this.files.get(path);
  }

  async remove(path: string): Promise<void> {
    for (const storedPath of this.files.keys()) {
      if (!path || storedPath === path || storedPath.startsWith(`${path}/`)) {
        this.files.delete(storedPath);
      }
    }
  }

  async list(path: string): Promise<FileEntry[]> {
    const entries = new Map<string, FileEntry>();
    for (const storedPath of this.files.keys()) {
      if (storedPath.startsWith(`${path}/`)) {
        const [name = '', ...namesBelow] = storedPath.slice(path.length + 1).split('/');
        entries.set(name, { name, isFolder: namesBelow.length > 0 });
      }
    }
    return [...entries.values()];
  }
}

/** Encodes a file as Base64, without the "data:" prefix. */
export function toBase64(content: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => {
      const [, base64 = ''] = String(reader.result).split(',');
      resolve(base64);
    };
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(content);
  });
}
