import { inject, Service } from '@angular/core';
import { registerPlugin } from '@capacitor/core';
import { PlatformService } from './platform.service';

interface AppGroupStoragePlugin {
  get(options: { suite: string; key: string }): Promise<{ value: string | null }>;
  set(options: { suite: string; key: string; value: string }): Promise<void>;
}

const APP_GROUP = 'group.com.corvane.brivel.suite';

/** Storage that the native iOS app shares with its extensions. On other devices it is always empty. */
@Service()
export class AppGroupStorage {
  private readonly plugin =
    inject(PlatformService).name === 'ios'
      ? registerPlugin<AppGroupStoragePlugin>('AppGroupStorage')
      : undefined;

  async get(key: string): Promise<string> {
    const stored = await this.plugin?.get({ suite: APP_GROUP, key });
    return stored?.value ?? '';
  }

  async set(key: string, value: string): Promise<void> {
    await this.plugin?.set({ suite: APP_GROUP, key, value });
  }
}
