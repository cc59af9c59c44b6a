import { inject, Injectable } from '@angular/core';
import { AlertsService } from './alerts.service';
import { FilesService } from './files.service';
import { PlatformService } from './platform.service';
import { toExternalUrl } from './urls';

/**
 * Opens links outside the app. It ignores addresses that aren't for the web, an email, a text message or a phone call.
 */
@Injectable({ providedIn: 'root' })
export class SafariViewControllerService {
  private readonly alerts = inject(AlertsService);
  private readonly files = inject(FilesService);
  private readonly platform = inject(PlatformService);

  /**
   * Opens an address in the phone's browser view over the app, or in a new window in a browser. On Android, documents
   * with a name also open in a new window.
   */
  async openUrl(address: string, name?: string): Promise<void> {
    const inApp = this.platform.name === 'ios' || (this.platform.name === 'android' && !name);
    if (inApp && /^https?:/.test(toExternalUrl(address) ?? '')) {
      await this.browserOpenUrl(address);
    } else {
      this.sysOpenUrl(address);
    }
  }

  /** Opens an address in a new window, which has no access to this one. */
  sysOpenUrl(address: string): void {
    this.openWindow(address, '_blank');
  }

  /** Opens an address in the device's browser, for example the page of a payment provider. */
  sysAppOpenUrl(address: string): void {
    this.openWindow(address, this.platform.isNative ? '_system' : '_blank');
  }

  async browserOpenUrl(address: string): Promise<void> {
    const url = toExternalUrl(address);
    if (!url) return this.logRefusedAddress(address);
    // Browsers open a window only right after a tap, so the plugin can't be loaded first.
    if (!this.platform.isNative) return this.sysOpenUrl(url);
    try {
      const { Browser } = await import('@capacitor/browser');
      await Browser.open({ url });
    } catch (error) {
      console.error(`Can't open ${url}`, error);
    }
  }

  /** Downloads a PDF and passes it to another app, because Android can't show a PDF by its address. */
  async openUrlDroid(address: string, fileName: string): Promise<void> {
    const url = toExternalUrl(address);
    if (!url) return this.logRefusedAddress(address);
    const answer = await fetch(url);
    if (!answer.ok) throw new Error(`${url} answers ${answer.status}`);
    await this.files.save(fileName, await answer.blob());
  }

  private openWindow(address: string, target: string): void {
    const url = toExternalUrl(address);
    if (!url) return this.logRefusedAddress(address);

    const work = async () => void window.open(url, target, 'noopener,location=yes');
    // If the last tap was too long ago, the browser would silently block the window. So the person is asked for another
    // tap.
    const isLate = !this.platform.isNative && navigator.userActivation?.isActive === false;
    const { host, pathname } = new URL(url);
    if (isLate) {
      void this.alerts.runAfterTap('platform.open', host || pathname, 'platform.openNow', work);
    } else {
      void work();
    }
  }

  private logRefusedAddress(address: string): void {
    console.warn('This address is not opened', address);
  }
}
