import { inject, Injectable, signal } from '@angular/core';
import { Capacitor } from '@capacitor/core';
import { PlatformService } from './platform.service';

/** The folder in which a phone keeps the app's own files. Rows name them by their path within it. */
@Injectable({ providedIn: 'root' })
export class DataDirectoryService {
  private readonly address = signal('');

  constructor() {
    if (inject(PlatformService).isNative) void this.find();
  }

  /** Ends with one "/"; empty in a browser and until the device has told it. */
  get dataDirectory(): string {
    return this.address();
  }

  /** What an image or a video can load. */
  addressOf(path: string): string {
    return path && this.address() ? Capacitor.convertFileSrc(this.address() + path) : '';
  }

  private async find(): Promise<void> {
    const { Directory, Filesystem } = await import('@capacitor/filesystem');
    const { uri } = await Filesystem.getUri({ directory: Directory.Data, path: '' });
    this.address.set(uri.replace(/\/*$/, '/'));
  }
}
