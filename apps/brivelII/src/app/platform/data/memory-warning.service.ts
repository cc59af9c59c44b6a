import { inject, Injectable } from '@angular/core';
import { registerPlugin } from '@capacitor/core';
import { AlertsService } from './alerts.service';
import { PlatformService } from './platform.service';

const MemoryWarning = registerPlugin<{ listenForWarning(options: object): Promise<void> }>('MemoryWarning');

/** A device that runs out of memory says so before it ends the app. */
@Injectable({ providedIn: 'root' })
export class MemoryWarningService {
  private readonly alerts = inject(AlertsService);
  private readonly here = inject(PlatformService).isNative && window === window.top;

  /** A listener that was given once stays the one for later calls. */
  private listener: () => void = () => void this.warn();

  async listenForWarning(listener?: () => void): Promise<void> {
    this.stopListenForWarning();
    if (!this.here) return;
    if (listener) this.listener = listener;
    await MemoryWarning.listenForWarning({});
    console.log('added memoryWarning');
    document.addEventListener('memoryWarning', this.listener);
  }

  stopListenForWarning(): void {
    if (this.here) document.removeEventListener('memoryWarning', this.listener);
  }

  private async warn(): Promise<void> {
    const alert = await this.alerts.create({
      header: 'platform.warning',
      message: 'platform.lowMemory',
      buttons: ['OK'],
    });
    await alert.present();
  }
}
