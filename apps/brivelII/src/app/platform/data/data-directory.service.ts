import { inject, Injectable, signal } from '@angular/core';
import { Capacitor } from '@capacitor/core';
import { DeviceFilesService } from './device-files.service';
import { PlatformService } from './platform.service';

/** The folder in which the device keeps the app's own files. Rows name them by their path within it. */
@Injectable({ providedIn: 'root' })
export class DataDirectoryService {
  private readonly files = inject(DeviceFilesService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly address = signal('');

  constructor() {
    if (this.isNative) {
      void this.find();
    }
  }

  /** Ends with one "/"; empty in a browser and until the device has told it. */
  get dataDirectory(): string {
    return this.address();
  }

  /** What an image or a video can load. Empty at first: a template that reads it is drawn again. */
  addressOf(path: string): string {
    if (!path) return '';
    if (this.isNative) return this.address() && Capacitor.convertFileSrc(this.address() + path);
    return this.files.lookUp('data', path)() ?? '';
  }

  private async find(): Promise<void> {
    const { Directory, Filesystem } = await import('@capacitor/filesystem');
    const { uri } = await Filesystem.getUri({ directory: Directory.Data, path: '' });
    this.address.set(uri.replace(/\/*$/, '/'));
  }
}
