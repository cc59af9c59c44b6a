import { inject, Service } from '@angular/core';
import { Platform } from '@ionic/angular/platform';
import { debounceTime, Subject } from 'rxjs';
import { TabIcon } from './tab-icon';

const REDRAW_DELAY_MS = 1500;

/** Shows the number of unread chats and notifications on the browser tab's icon. */
@Service()
export class FavIconService {
  private readonly platform = inject(Platform);
  private readonly requestedCounts = new Subject<number>();
  private icon?: TabIcon;
  private lastChatCount = 0;
  private lastNotification = 0;
  private lastBadge = 0;

  constructor() {
    this.requestedCounts.pipe(debounceTime(REDRAW_DELAY_MS)).subscribe((count) => void this.showCount(count));
    void this.isSupported().then((isSupported) => {
      if (isSupported) {
        this.icon = new TabIcon();
      }
    });
  }

  chatUpdateBadge(count: number): void {
    this.lastChatCount = count;
    this.requestedCounts.next(this.lastChatCount + this.lastNotification);
  }

  notificationBadge(count: number): void {
    this.lastNotification = count;
    this.requestedCounts.next(this.lastChatCount + this.lastNotification);
  }

  /**
   * Shows the number of unread items from a push, until the app has counted again. Without arguments, it shows the app's
   * own number.
   */
  updateBadge(chatCount = 0, notificationCount = 0): void {
    this.requestedCounts.next(chatCount + notificationCount);
  }

  incrementBadge(): void {
    this.requestedCounts.next(this.lastBadge + 1);
  }

  clearBadgeNumber(): void {
    void this.icon?.reset();
  }

  createIconFromImage(image: HTMLImageElement): void {
    void this.icon?.showImage(image);
  }

  createIconFromVideo(video: HTMLVideoElement): void {
    this.icon?.showVideo(video);
  }

  createIconFromWebcam(): void {
    void this.icon?.showWebcam();
  }

  async isSupported(): Promise<boolean> {
    await this.platform.ready();
    return this.platform.is('desktop');
  }

  /** Draws a number on the icon. 0 stands for the app's own number. */
  private async showCount(requestedCount: number): Promise<void> {
    const count = requestedCount || this.lastNotification + this.lastChatCount;
    if (!this.icon) {
      if (this.platform.is('desktop')) {
        console.log('Not fav icon but desktop..');
      }
      return;
    }
    this.lastBadge = count;
    try {
      await this.icon.showCount(count);
    } catch (error) {
      console.warn('updateBadge error', error);
    }
  }
}
