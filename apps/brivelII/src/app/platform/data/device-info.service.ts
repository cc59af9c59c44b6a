import { inject, Injectable } from '@angular/core';
import type { AppInfo } from '@capacitor/app';
import type { DeviceId, DeviceInfo } from '@capacitor/device';
import { PlatformService } from './platform.service';

const BYTES_PER_MEGABYTE = 1_048_576;

@Injectable({ providedIn: 'root' })
export class DeviceInfoService {
  private readonly platform = inject(PlatformService);
  private info?: Promise<[AppInfo | undefined, DeviceInfo, DeviceId]>;

  /** Information about the app, the device and its identifier. In a browser, the first is undefined. */
  getInfo(): Promise<[AppInfo | undefined, DeviceInfo, DeviceId]> {
    return (this.info ??= this.read());
  }

  /** The used memory and the free storage in megabytes, or 0 if the device doesn't report them. */
  async measureMemory(): Promise<{ memoryUsed: number; realDiskFree: number }> {
    const { quota = 0, usage = 0 } = (await navigator.storage?.estimate()) ?? {};
    const { memory } = performance as { memory?: { usedJSHeapSize: number } };
    return {
      memoryUsed: Math.round((memory?.usedJSHeapSize ?? 0) / BYTES_PER_MEGABYTE),
      realDiskFree: Math.round((quota - usage) / BYTES_PER_MEGABYTE),
    };
  }

  private async read(): Promise<[AppInfo | undefined, DeviceInfo, DeviceId]> {
    const { Device } = await import('@capacitor/device');
    const app = this.platform.isNative ? (await import('@capacitor/app')).App.getInfo() : undefined;
    return Promise.all([app, Device.getInfo(), Device.getId()]);
  }
}
