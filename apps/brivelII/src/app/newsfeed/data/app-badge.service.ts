import { inject, Service } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { PlatformService } from '@app/platform/data/platform.service';
import { registerPlugin } from '@capacitor/core';
import { filter, skip } from 'rxjs';

type Permission = Promise<{ display: string }>;

const Badge = registerPlugin<{
  checkPermissions(): Permission;
  requestPermissions(): Permission;
  set(options: { count: number }): Promise<void>;
  clear(): Promise<void>;
}>('Badge');

/** The number on the app's icon on an iPhone. It is cleared when the person returns to the app. */
@Service()
export class AppBadgeService {
  private readonly state = inject(AppStateService);
  private readonly storage = inject(KeyValueStorage);
  private readonly isIos = inject(PlatformService).name === 'ios';

  constructor() {
    void this.clearOnBoot();
    this.clearOnResume();
  }

  async updateBadgeCount(count: number): Promise<void> {
    const isPermitted = await this.requestPermission();
    if (isPermitted) {
      await Badge.set({ count });
    }
  }

  /** Shows the number of unread items on the icon whenever the app goes into the background. */
  showCountOnPause(countUnread: () => number): void {
    if (!this.isIos) return;

    this.state.paused.pipe(filter(Boolean)).subscribe(async () => {
      const wasAsked = await this.wasAskedForPermission();
      if (wasAsked) {
        await this.updateBadgeCount(countUnread());
      }
    });
  }

  async resetBadgeCount(): Promise<void> {
    const isPermitted = await this.requestPermission();
    if (isPermitted) {
      await Badge.clear();
    }
  }

  /**
   * Clears the badge only if the person was asked about notifications before, because the badge needs the same
   * permission.
   */
  async clearOnBoot(): Promise<void> {
    if (this.isIos && (await this.wasAskedForPermission())) {
      await this.resetBadgeCount();
    }
  }

  clearOnResume(): void {
    if (!this.isIos) return;

    const resumes = this.state.paused.pipe(
      skip(1),
      filter((isPaused) => !isPaused),
    );
    resumes.subscribe(() => void this.resetBadgeCount());
  }

  private async wasAskedForPermission(): Promise<boolean> {
    const askedAt = await this.storage.get('lastAskForPermission');
    return !!askedAt;
  }

  /** Returns true if the app may show a badge. Asks the person if they haven't decided yet. */
  private async requestPermission(): Promise<boolean> {
    if (!this.isIos) return false;

    const currentPermission = await Badge.checkPermissions();
    if (currentPermission.display === 'granted') return true;

    const newPermission = await Badge.requestPermissions();
    return newPermission.display === 'granted';
  }
}
