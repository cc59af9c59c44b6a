import { inject, Injectable, signal } from '@angular/core';
import { BehaviorSubject, distinctUntilChanged, filter, skip } from 'rxjs';
import { PlatformService } from './platform.service';

/** Whether the device is connected to a network. This doesn't mean that the server can be reached. */
@Injectable({ providedIn: 'root' })
export class NetworkService {
  private readonly isOnline = new BehaviorSubject(navigator.onLine);
  readonly connected = this.isOnline.pipe(distinctUntilChanged());
  /** How often the network has returned. Components read it to retry what failed without a network. */
  readonly reconnectCount = signal(0);

  constructor() {
    const isBack = this.connected.pipe(skip(1), filter(Boolean));
    isBack.subscribe(() => this.reconnectCount.update((count) => count + 1));
    if (inject(PlatformService).isNative) {
      void import('@capacitor/network').then(async ({ Network }) => {
        await Network.addListener('networkStatusChange', ({ connected }) => this.isOnline.next(connected));
        this.isOnline.next((await Network.getStatus()).connected);
      });
    } else {
      addEventListener('online', () => this.isOnline.next(true));
      addEventListener('offline', () => this.isOnline.next(false));
    }
  }

  get isConnected(): boolean {
    return this.isOnline.value;
  }
}
