import { inject, Service, signal } from '@angular/core';
import { Capacitor } from '@capacitor/core';
import { DeviceFilesService } from './device-files.service';
import { PlatformService } from './platform.service';

/** The folder for the app's own files on the device. Stored records contain paths relative to it. */
@Service()
export class DataDirectoryService {
  private readonly files = inject(DeviceFilesService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly directoryUrl = signal('');

  constructor() {
    if (this.isNative) {
      void this.loadDirectoryUrl();
    }
  }

  /** The folder's address, which ends with "/". It is empty in a browser, and until the device has returned it. */
  get dataDirectory(): string {
    return this.directoryUrl();
  }

  /**
   * The URL at which an image or a video element can load a file. It is empty until the device has returned the folder.
   * Templates are updated then.
   */
  fileUrl(path: string): string {
    if (!path) return '';

    if (this.isNative) {
      const directoryUrl = this.directoryUrl();
      return directoryUrl && Capacitor.convertFileSrc(directoryUrl + path);
    }
    const url = this.files.getUrlSignal('data', path);
    return url() ?? '';
  }

  private async loadDirectoryUrl(): Promise<void> {
    const { Directory, Filesystem } = await import('@capacitor/filesystem');
    const { uri } = await Filesystem.getUri({ directory: Directory.Data, path: '' });
    const withOneSlashAtEnd = uri.replace(/\/*$/, '/');
    this.directoryUrl.set(withOneSlashAtEnd);
  }
}
