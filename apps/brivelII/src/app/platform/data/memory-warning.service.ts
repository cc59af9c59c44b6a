import { inject, Service } from '@angular/core';
import { registerPlugin } from '@capacitor/core';
import { AlertsService } from './alerts.service';
import { PlatformService } from './platform.service';

const MemoryWarning = registerPlugin<{ listenForWarning(options: object): Promise<void> }>('MemoryWarning');

/** Asks the person to close other apps when a phone runs out of memory. */
@Service()
export class MemoryWarningService {
  private readonly alerts = inject(AlertsService);
  private readonly isNative = inject(PlatformService).isNative;

  /** Called at each warning. `listenForWarning()` can replace this function. */
  private listener = () => {
    void this.askToCloseApps();
  };

  inIframe(): boolean {
    try {
      return window.self !== window.top;
    } catch {
      return true;
    }
  }

  /** Starts to listen. If a listener is given, it replaces the default one, which asks the person to close other apps. */
  async listenForWarning(listener?: () => void): Promise<void> {
    this.stopListenForWarning();
    if (!this.isNative || this.inIframe()) return;
    if (listener) {
      this.listener = listener;
    }
    try {
      await MemoryWarning.listenForWarning({});
      console.log('added memoryWarning');
      document.addEventListener('memoryWarning', this.listener);
    } catch (error) {
      console.warn('No warnings of low memory', error);
    }
  }

  stopListenForWarning(): void {
    document.removeEventListener('memoryWarning', this.listener);
  }

  private async askToCloseApps(): Promise<void> {
    await this.alerts.showMessage('memoryWarning.header', 'memoryWarning.message', 'OK');
  }
}
