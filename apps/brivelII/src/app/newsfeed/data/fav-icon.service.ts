import { inject, Injectable } from '@angular/core';
import { Platform } from '@ionic/angular/platform';
import { debounceTime, Subject } from 'rxjs';
import { TabIcon } from './tab-icon';

const PAUSE = 1500;

/** Shows the number of unread chats and notifications on the browser tab's icon. */
@Injectable({ providedIn: 'root' })
export class FavIconService {
  private readonly platform = inject(Platform);
  private readonly requests = new Subject<number>();
  private icon?: TabIcon;
  private lastChatCount = 0;
  private lastNotification = 0;
  private lastBadge = 0;

  constructor() {
    this.requests.pipe(debounceTime(PAUSE)).subscribe((count) => void this.draw(count));
    void this.isSupported().then((isSupported) => {
      if (isSupported) {
        this.icon = new TabIcon();
      }
    });
  }

  chatUpdateBadge(count: number): void {
    this.lastChatCount = count;
    this.requests.next(this.lastChatCount + this.lastNotification);
  }

  notificationBadge(count: number): void {
    this.lastNotification = count;
    this.requests.next(this.lastChatCount + this.lastNotification);
  }

  /** Shows the number from a push until the app has counted again. Without arguments, shows the app's own number. */
  updateBadge(first = 0, second = 0): void {
    this.requests.next(first + second);
  }

  incrementBadge(): void {
    this.requests.next(this.lastBadge + 1);
  }

  clearBadgeNumber(): void {
    void this.icon?.reset();
  }

  createIconFromImage(image: HTMLImageElement): void {
    void this.icon?.image(image);
  }

  createIconFromVideo(video: HTMLVideoElement): void {
    this.icon?.video(video);
  }

  createIconFromWebcam(): void {
    void this.icon?.webcam();
  }

  async isSupported(): Promise<boolean> {
    await this.platform.ready();
    return this.platform.is('desktop');
  }

  private async draw(asked: number): Promise<void> {
    const count = asked || this.lastNotification + this.lastChatCount;
    if (!this.icon) {
      if (this.platform.is('desktop')) {
        console.log('Not fav icon but desktop..');
      }
      return;
    }
    this.lastBadge = count;
    try {
      await this.icon.badge(count);
    } catch (error) {
      console.warn('updateBadge error', error);
    }
  }
}
