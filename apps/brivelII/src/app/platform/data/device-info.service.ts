import { inject, Service } from '@angular/core';
import type { AppInfo } from '@capacitor/app';
import type { DeviceId, DeviceInfo } from '@capacitor/device';
import { PlatformService } from './platform.service';

const BYTES_PER_MEGABYTE = 1_048_576;

/** Information about the app, the device and its identifier. In a browser, there is none about the app. */
type DeviceDetails = [AppInfo | undefined, DeviceInfo, DeviceId];

@Service()
export class DeviceInfoService {
  private readonly platform = inject(PlatformService);
  private info?: Promise<DeviceDetails>;

  getInfo(): Promise<DeviceDetails> {
    this.info ??= this.read();
    return this.info;
  }

  /** The used memory and the free storage in megabytes, or 0 if the device doesn't report them. */
  async measureMemory(): Promise<{ memoryUsed: number; realDiskFree: number }> {
    const storageManager = navigator.storage as Partial<StorageManager> | undefined;
    const { quota = 0, usage = 0 } = (await storageManager?.estimate?.()) ?? {};
    const { memory } = performance as { memory?: { usedJSHeapSize: number } };
    const usedBytes = memory?.usedJSHeapSize ?? 0;
    return {
      memoryUsed: Math.round(usedBytes / BYTES_PER_MEGABYTE),
      realDiskFree: Math.round((quota - usage) / BYTES_PER_MEGABYTE),
    };
  }

  private async read(): Promise<DeviceDetails> {
    const { Device } = await import('@capacitor/device');
    return Promise.all([this.readAppInfo(), Device.getInfo(), Device.getId()]);
  }

  private async readAppInfo(): Promise<AppInfo | undefined> {
    if (!this.platform.isNative) return undefined;

    const { App } = await import('@capacitor/app');
    return App.getInfo();
  }
}
