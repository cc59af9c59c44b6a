import { inject, Injectable, type Signal, signal } from '@angular/core';
import { Capacitor } from '@capacitor/core';
import { PlatformService } from './platform.service';

/** "data" is permanent. The device may delete files in "cache" when it needs space. */
export type Folder = 'data' | 'cache';

export interface FileEntry {
  name: string;
  isFolder: boolean;
}

const URL_RELEASE_DELAY_MS = 10_000;

/** A place to store files. Each path begins with the folder: "data/resources/portrait.png". */
interface FileStorage {
  write(path: string, content: Blob): Promise<void>;
  /** Returns undefined if the file doesn't exist. */
  read(path: string): Promise<Blob | undefined>;
  remove(path: string): Promise<void>;
  list(path: string): Promise<FileEntry[]>;
}

/**
 * Stores the app's own files on the device: in its file system on a phone, and in the private file system of a browser.
 * If there is neither, or the person didn't choose to be remembered, the files are lost when the app closes.
 */
@Injectable({ providedIn: 'root' })
export class DeviceFilesService {
  private readonly isNative = inject(PlatformService).isNative;
  private readonly temporaryStorage = new MemoryFileStorage();
  private readonly permanentStorage: FileStorage = this.isNative
    ? new NativeFileStorage()
    : supportsPrivateFiles()
      ? new BrowserFileStorage()
      : this.temporaryStorage;
  private currentStorage: FileStorage = this.temporaryStorage;
  private readonly fileUrls = new Map<string, FileUrl>();

  /** Sets whether files are stored permanently. They are only if the signed-in person chose to be remembered. */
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

  /** The URL at which an image or a video element can load a file, or undefined if it doesn't exist. */
  async getUrl(folder: Folder, path: string): Promise<string | undefined> {
    return (await this.findFileUrl(`${folder}/${path}`).loadingUrl) || undefined;
  }

  /**
   * Like `address()`, but for templates. The signal is undefined while the file is being looked up, and empty if it
   * doesn't exist.
   */
  getUrlSignal(folder: Folder, path: string): Signal<string | undefined> {
    return this.findFileUrl(`${folder}/${path}`).url;
  }

  /** Deletes all files, for example after sign-out. Only the entry `needed` of the folder "data" stays. */
  async deleteAll(entryToKeep?: string): Promise<void> {
    // Pictures that are still being downloaded must not be stored permanently any more.
    this.storePermanently(false);
    for (const disk of [this.permanentStorage, this.temporaryStorage]) {
      for (const folder of ['data', 'cache']) {
        for (const { name } of await disk.list(folder).catch(() => [])) {
          const isNeeded = folder === 'data' && name === entryToKeep;
          if (!isNeeded) {
            await disk.remove(`${folder}/${name}`).catch(() => undefined);
          }
        }
      }
    }
  }

  private findFileUrl(path: string): FileUrl {
    let found = this.fileUrls.get(path);
    if (!found) {
      const address = signal<string | undefined>(undefined);
      const loading = this.createUrl(path).catch(() => '');
      this.fileUrls.set(path, (found = { url: address, loadingUrl: loading }));
      void loading.then((text) => address.set(text));
    }
    return found;
  }

  private async createUrl(path: string): Promise<string> {
    if (this.isNative && this.isPermanent) return (await NativeFileStorage.getUrl(path)) ?? '';
    const file = await this.currentStorage.read(path);
    if (!file) return '';
    // A copy in memory can still be shown after the file is deleted or overwritten. Large files would need too much
    // memory.
    const small = file.size < 1_000_000;
    return URL.createObjectURL(small ? new Blob([await file.arrayBuffer()], { type: file.type }) : file);
  }

  private releaseAllUrls(): void {
    for (const path of this.fileUrls.keys()) {
      this.releaseUrl(path);
    }
  }

  private releaseUrl(path: string): void {
    const found = this.fileUrls.get(path);
    this.fileUrls.delete(path);
    void found?.loadingUrl.then((address) => {
      // A page that is about to close may still be loading the file.
      if (address.startsWith('blob:')) {
        setTimeout(() => URL.revokeObjectURL(address), URL_RELEASE_DELAY_MS);
      }
    });
  }
}

/** The URL of a file, once it has been looked up. */
interface FileUrl {
  url: Signal<string | undefined>;
  loadingUrl: Promise<string>;
}

const supportsPrivateFiles = () =>
  'FileSystemFileHandle' in globalThis && 'createWritable' in FileSystemFileHandle.prototype;

class BrowserFileStorage implements FileStorage {
  async write(path: string, content: Blob): Promise<void> {
    const [folder, name] = await this.openParentFolder(path, true);
    const file = await folder.getFileHandle(name, { create: true });
    // The new content replaces the file only when it is complete.
    const writing = await file.createWritable();
    try {
      await writing.write(content);
      await writing.close();
    } catch (error) {
      await writing.abort().catch(() => undefined);
      throw error;
    }
  }

  async read(path: string): Promise<Blob | undefined> {
    try {
      const [folder, name] = await this.openParentFolder(path);
      const file = await (await folder.getFileHandle(name)).getFile();
      // An interrupted write leaves an empty file.
      if (!file.size) return undefined;
      // Some browsers don't derive the type from the name, and an SVG isn't shown without its type.
      return name.endsWith('.svg') ? file.slice(0, file.size, 'image/svg+xml') : file;
    } catch (error) {
      return ignoreMissingFile(error);
    }
  }

  async remove(path: string): Promise<void> {
    try {
      const [folder, name] = await this.openParentFolder(path);
      await folder.removeEntry(name, { recursive: true });
    } catch (error) {
      ignoreMissingFile(error);
    }
  }

  async list(path: string): Promise<FileEntry[]> {
    const entries: FileEntry[] = [];
    try {
      const [parent, name] = await this.openParentFolder(path);
      const folder = (await parent.getDirectoryHandle(name)) as unknown as {
        values(): AsyncIterable<FileSystemHandle>;
      };
      for await (const { name, kind } of folder.values()) {
        entries.push({ name, isFolder: kind === 'directory' });
      }
    } catch (error) {
      ignoreMissingFile(error);
    }
    return entries;
  }

  /** The parent folder of a path, and the last name in it. */
  private async openParentFolder(path: string, create = false): Promise<[FileSystemDirectoryHandle, string]> {
    const names = path.split('/').filter(Boolean);
    const name = names.pop() ?? '';
    let folder = await navigator.storage.getDirectory();
    for (const inner of names) {
      folder = await folder.getDirectoryHandle(inner, { create });
    }
    return [folder, name];
  }
}

function ignoreMissingFile(error: unknown): undefined {
  if ((error as DOMException | null)?.name !== 'NotFoundError') throw error;
}

/** The native file system takes text, so files are converted in parts of this many bytes. */
const WRITE_CHUNK_BYTES = 3_000_000;

class NativeFileStorage implements FileStorage {
  static async getUrl(path: string): Promise<string | undefined> {
    const { Filesystem } = await import('@capacitor/filesystem');
    const place = await toNativePath(path);
    const isThere = await Filesystem.stat(place).catch(() => undefined);
    return isThere && Capacitor.convertFileSrc((await Filesystem.getUri(place)).uri);
  }

  async write(path: string, content: Blob): Promise<void> {
    const { Filesystem } = await import('@capacitor/filesystem');
    const place = await toNativePath(path);
    for (let start = 0; start === 0 || start < content.size; start += WRITE_CHUNK_BYTES) {
      const data = await toBase64(content.slice(start, start + WRITE_CHUNK_BYTES));
      if (start) {
        await Filesystem.appendFile({ ...place, data });
      } else {
        await Filesystem.writeFile({ ...place, data, recursive: true });
      }
    }
  }

  async read(path: string): Promise<Blob | undefined> {
    const address = await NativeFileStorage.getUrl(path);
    return address ? (await fetch(address)).blob() : undefined;
  }

  async remove(path: string): Promise<void> {
    const { Filesystem } = await import('@capacitor/filesystem');
    const place = await toNativePath(path);
    const { type } = await Filesystem.stat(place).catch(() => ({ type: undefined }));
    if (type === 'directory') {
      for (const { name } of await this.list(path)) {
        await this.remove(`${path}/${name}`);
      }
    } else if (type) {
      await Filesystem.deleteFile(place);
    }
  }

  async list(path: string): Promise<FileEntry[]> {
    const { Filesystem } = await import('@capacitor/filesystem');
    const { files } = await Filesystem.readdir(await toNativePath(path)).catch(() => ({ files: [] }));
    return files.map(({ name, type }) => ({ name, isFolder: type === 'directory' }));
  }
}

async function toNativePath(path: string) {
  const { Directory } = await import('@capacitor/filesystem');
  const [, folder, rest = ''] = /^(\w+)\/?(.*)$/s.exec(path) ?? [];
  return { path: rest, directory: folder === 'cache' ? Directory.Cache : Directory.Data };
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
    for (const known of this.files.keys()) {
      if (!path || known === path || known.startsWith(`${path}/`)) {
        this.files.delete(known);
      }
    }
  }

  async list(path: string): Promise<FileEntry[]> {
    const inside = [...this.files.keys()].filter((known) => known.startsWith(`${path}/`));
    const names = inside.map((known) => known.slice(path.length + 1).split('/'));
    const entries = new Map(names.map(([name = '', ...rest]) => [name, rest.length > 0]));
    return [...entries].map(([name, isFolder]) => ({ name, isFolder }));
  }
}

/** Encodes a file as Base64, without the "data:" prefix. */
export function toBase64(content: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).split(',')[1] ?? '');
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(content);
  });
}
