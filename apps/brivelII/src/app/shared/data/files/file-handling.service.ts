import { inject, Injectable } from '@angular/core';
import { DeviceFilesService, toBase64, type Folder } from '@app/platform/data/device-files.service';

/** Reads and writes single files on the device. By default, they are in the cache, which the device may empty. */
@Injectable({ providedIn: 'root' })
export class FileHandlingService {
  private readonly files = inject(DeviceFilesService);

  convertBase64ToBlob(text: string, mimeType: string): Blob {
    return toBlob(text, mimeType);
  }

  /** Returns the file at a local address. If this fails, it looks for a file with the same name. */
  async getLocalFile(address: string, mimeType: string, folder: Folder = 'cache'): Promise<Blob> {
    try {
      const response = await fetch(address);
      if (response.ok) return await response.blob();
    } catch {
      // The address may be from an earlier start of the app, and no longer valid.
    }
    const file = await this.files.read(folder, nameOf(address, 'getLocalFile'));
    if (!file) throw new Error(`There is no file ${address}`);
    return file.slice(0, file.size, mimeType);
  }

  /** Returns the file as Base64. */
  async readFile(path: string, folder: Folder = 'cache'): Promise<{ data: string }> {
    const file = await this.files.read(folder, nameOf(path, 'readFile'));
    if (!file) throw new Error(`There is no file ${path}`);
    return { data: await toBase64(file) };
  }

  async rmLocalFile(address: string, folder: Folder = 'cache'): Promise<void> {
    await this.files.remove(folder, nameOf(address, 'rmLocalFile')).catch(() => undefined);
  }

  /** Writes a file from Base64 and returns its address. */
  writeLocalFile(data: string, path: string, folder: Folder = 'cache'): Promise<string> {
    return this.writeLocalBlobFile(toBlob(data, ''), path, folder);
  }

  writeLocalNativeFile(data: string, name: string): Promise<string> {
    return this.writeLocalFile(data, name);
  }

  async writeLocalBlobFile(content: Blob, path: string, folder: Folder = 'cache'): Promise<string> {
    await this.files.write(folder, path, content);
    return (await this.files.getUrl(folder, path)) ?? '';
  }
}

function nameOf(address: string, asked: string): string {
  const name = address.split('/').pop();
  if (!name) throw new Error(`${asked} failed to find name from ${address}`);
  return name;
}

/** Converts a picture from a data URL to a file. The file extension matches its type. */
export function dataUrlToFile(dataUrl: string, name = 'picture'): File {
  const picture = toBlob(dataUrl, 'image/png');
  const ending = picture.type.replace(/^image\/|\+.*$/g, '');
  return new File([picture], `${name}.${ending}`, { type: picture.type });
}

/** Decodes Base64 or a data URL. The type in a data URL replaces `mimeType`. */
export function toBlob(text: string, mimeType: string): Blob {
  const [, type = mimeType, data = text] = /^data:([^;,]*)[^,]*,(.*)$/s.exec(text) ?? [];
  return new Blob([Uint8Array.from(atob(data.replace(/\s+/g, '')), (letter) => letter.charCodeAt(0))], {
    type,
  });
}
