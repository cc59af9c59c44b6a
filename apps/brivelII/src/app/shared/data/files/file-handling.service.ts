import { inject, Injectable } from '@angular/core';
import { DeviceFilesService, toBase64, type Folder } from '@app/platform/data/device-files.service';

/** Single files of the device, by default in the folder that it may empty when it runs out of room. */
@Injectable({ providedIn: 'root' })
export class FileHandlingService {
  private readonly files = inject(DeviceFilesService);

  convertBase64ToBlob(text: string, mimeType: string): Blob {
    return toBlob(text, mimeType);
  }

  /** What lies at a local address, or else the file of that name. */
  async getLocalFile(address: string, mimeType: string, folder: Folder = 'cache'): Promise<Blob> {
    try {
      const response = await fetch(address);
      if (response.ok) return await response.blob();
    } catch {
      // The address may be one of an earlier start.
    }
    const file = await this.files.read(folder, nameOf(address, 'getLocalFile'));
    if (!file) throw new Error(`There is no file ${address}`);
    return file.slice(0, file.size, mimeType);
  }

  /** The file as base64. */
  async readFile(path: string, folder: Folder = 'cache'): Promise<{ data: string }> {
    const file = await this.files.read(folder, nameOf(path, 'readFile'));
    if (!file) throw new Error(`There is no file ${path}`);
    return { data: await toBase64(file) };
  }

  async rmLocalFile(address: string, folder: Folder = 'cache'): Promise<void> {
    await this.files.remove(folder, nameOf(address, 'rmLocalFile')).catch(() => undefined);
  }

  /** Takes base64, and gives the file's address. */
  writeLocalFile(data: string, path: string, folder: Folder = 'cache'): Promise<string> {
    return this.writeLocalBlobFile(toBlob(data, ''), path, folder);
  }

  writeLocalNativeFile(data: string, name: string): Promise<string> {
    return this.writeLocalFile(data, name);
  }

  async writeLocalBlobFile(content: Blob, path: string, folder: Folder = 'cache'): Promise<string> {
    await this.files.write(folder, path, content);
    return (await this.files.address(folder, path)) ?? '';
  }
}

function nameOf(address: string, asked: string): string {
  const name = address.split('/').pop();
  if (!name) throw new Error(`${asked} failed to find name from ${address}`);
  return name;
}

/** A picture given as a data address, as a file whose name ends as its type asks. */
export function dataUrlToFile(dataUrl: string, name = 'picture'): File {
  const picture = toBlob(dataUrl, 'image/png');
  const ending = picture.type.replace(/^image\/|\+.*$/g, '');
  return new File([picture], `${name}.${ending}`, { type: picture.type });
}

/** Decodes base64, also that of a data address, whose type then counts. */
export function toBlob(text: string, mimeType: string): Blob {
  const [, type = mimeType, data = text] = /^data:([^;,]*)[^,]*,(.*)$/s.exec(text) ?? [];
  return new Blob([Uint8Array.from(atob(data.replace(/\s+/g, '')), (letter) => letter.charCodeAt(0))], {
    type,
  });
}
