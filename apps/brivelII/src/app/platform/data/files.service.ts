import { inject, Service } from '@angular/core';
import { MINUTE_MS } from '@common/time';
import { toBase64 } from './device-files.service';
import { PlatformService } from './platform.service';

/** Saves files that the app creates for the person, such as lists and posters. */
@Service()
export class FilesService {
  private readonly isNative = inject(PlatformService).isNative;

  /** Downloads the file in a browser. A phone opens its share sheet, where the person can save or send it. */
  async save(name: string, content: Blob | string, type = 'text/csv;charset=utf-8'): Promise<void> {
    const file = content instanceof Blob ? content : new Blob([content], { type });
    const safeName = toSafeFileName(name);
    if (this.isNative) {
      await openShareSheet(safeName, file);
    } else {
      downloadInBrowser(safeName, file);
    }
  }

  /** Deletes the temporary copy that a phone needed to share the file. */
  async deleteTemporaryCopy(name: string): Promise<void> {
    if (!this.isNative) return;

    const { Directory, Filesystem } = await import('@capacitor/filesystem');
    const file = { path: toSafeFileName(name), directory: Directory.Cache };
    await Filesystem.deleteFile(file).catch(() => undefined);
  }
}

/** Replaces characters that some devices don't allow in the name of a file. */
const toSafeFileName = (name: string) => name.replace(/[/\\:*?"<>|\p{Cc}]+/gu, '-');

function downloadInBrowser(name: string, file: Blob): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = name;
  link.click();
  // The browser still reads the file after the click.
  setTimeout(() => URL.revokeObjectURL(link.href), MINUTE_MS);
}

async function openShareSheet(name: string, file: Blob): Promise<void> {
  const { Directory, Filesystem } = await import('@capacitor/filesystem');
  const { Share } = await import('@capacitor/share');
  const data = await toBase64(file);
  const { uri } = await Filesystem.writeFile({ path: name, data, directory: Directory.Cache });
  await Share.share({ title: name, files: [uri] }).catch(() => undefined);
}
