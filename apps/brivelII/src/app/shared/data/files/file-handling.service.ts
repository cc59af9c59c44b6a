import { inject, Service } from '@angular/core';
import { DeviceFilesService, toBase64, type Folder } from '@app/platform/data/device-files.service';

/** Reads and writes single files on the device. By default, they are in the cache, which the device may empty. */
@Service()
export class FileHandlingService {
  private readonly files = inject(DeviceFilesService);

  convertBase64ToBlob(text: string, mimeType: string): Blob {
    return base64ToBlob(text, mimeType);
  }

  /** Returns the file at a local address. If this fails, it looks for a file with the same name. */
  async getLocalFile(address: string, mimeType: string, folder: Folder = 'cache'): Promise<Blob> {
    try {
      const response = await fetch(address);
      if (response.ok) return await response.blob();
    } catch {
      // The address may be from an earlier start of the app, and no longer valid.
    }
    const file = await this.files.read(folder, fileNameOf(address, 'getLocalFile'));
    if (!file) throw new Error(`There is no file ${address}`);
    return file.slice(0, file.size, mimeType);
  }

  /** Returns the file as Base64. */
  async readFile(path: string, folder: Folder = 'cache'): Promise<{ data: string }> {
    const file = await this.files.read(folder, fileNameOf(path, 'readFile'));
    if (!file) throw new Error(`There is no file ${path}`);
    return { data: await toBase64(file) };
  }

  async rmLocalFile(address: string, folder: Folder = 'cache'): Promise<void> {
    await this.files.remove(folder, fileNameOf(address, 'rmLocalFile')).catch(() => undefined);
  }

  /** Writes a file from Base64 and returns its address. */
  writeLocalFile(data: string, path: string, folder: Folder = 'cache'): Promise<string> {
    return this.writeLocalBlobFile(base64ToBlob(data, ''), path, folder);
  }

  writeLocalNativeFile(data: string, name: string): Promise<string> {
    return this.writeLocalFile(data, name);
  }

  async writeLocalBlobFile(content: Blob, path: string, folder: Folder = 'cache'): Promise<string> {
    await this.files.write(folder, path, content);
    return (await this.files.getUrl(folder, path)) ?? '';
  }
}

function fileNameOf(address: string, callerName: string): string {
  const fileName = address.split('/').pop();
  if (!fileName) throw new Error(`${callerName} failed to find name from ${address}`);
  return fileName;
}

/** Converts a picture from a data URL to a file. The file extension matches its type. */
export function dataUrlToFile(dataUrl: string, name = 'picture'): File {
  const picture = base64ToBlob(dataUrl, 'image/png');
  const extension = picture.type.replace(/^image\/|\+.*$/g, '');
  return new File([picture], `${name}.${extension}`, { type: picture.type });
}

/** Decodes Base64 or a data URL. The type in a data URL replaces `mimeType`. */
export function base64ToBlob(text: string, mimeType: string): Blob {
  const [, type = mimeType, base64 = text] = /^data:([^;,]*)[^,]*,(.*)$/s.exec(text) ?? [];
  const characters = atob(base64.replace(/\s+/g, ''));
  const bytes = Uint8Array.from(characters, (character) => character.charCodeAt(0));
  return new Blob([bytes], { type });
}
