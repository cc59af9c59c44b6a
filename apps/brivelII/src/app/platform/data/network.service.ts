import { inject, Service, signal } from '@angular/core';
import { BehaviorSubject, distinctUntilChanged, filter, skip } from 'rxjs';
import { PlatformService } from './platform.service';

/** Whether the device is connected to a network. This doesn't mean that the server can be reached. */
@Service()
export class NetworkService {
  private readonly isOnline = new BehaviorSubject(navigator.onLine);
  readonly connected = this.isOnline.pipe(distinctUntilChanged());
  /** Counts how often the network has returned. Components that read this signal then retry what has failed. */
  readonly reconnectCount = signal(0);

  constructor() {
    const reconnects = this.connected.pipe(skip(1), filter(Boolean));
    reconnects.subscribe(() => this.reconnectCount.update((count) => count + 1));
    if (inject(PlatformService).isNative) {
      void this.listenToDevice();
    } else {
      addEventListener('online', () => this.isOnline.next(true));
      addEventListener('offline', () => this.isOnline.next(false));
    }
  }

  private async listenToDevice(): Promise<void> {
    const { Network } = await import('@capacitor/network');
    await Network.addListener('networkStatusChange', ({ connected }) => this.isOnline.next(connected));
    const { connected } = await Network.getStatus();
    this.isOnline.next(connected);
  }

  get isConnected(): boolean {
    return this.isOnline.value;
  }
}
