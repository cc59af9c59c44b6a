import { inject, Service } from '@angular/core';
import { AlertsService } from './alerts.service';
import { FilesService } from './files.service';
import { PlatformService } from './platform.service';
import { toExternalUrl } from './urls';

/**
 * Opens links outside the app. It ignores addresses that aren't for the web, an email, a text message or a phone call.
 */
@Service()
export class SafariViewControllerService {
  private readonly alerts = inject(AlertsService);
  private readonly files = inject(FilesService);
  private readonly platform = inject(PlatformService);

  /**
   * On a phone, opens a website in the browser view over the app. In a browser, and for documents with a name on
   * Android, it opens a new window.
   */
  async openUrl(address: string, name?: string): Promise<void> {
    const isOnIphone = this.platform.name === 'ios';
    const isUnnamedOnAndroid = this.platform.name === 'android' && !name;
    const isWebAddress = /^https?:/.test(toExternalUrl(address) ?? '');
    if (isWebAddress && (isOnIphone || isUnnamedOnAndroid)) {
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

  /** Opens an address in the phone's browser view over the app, or in a new window in a browser. */
  async browserOpenUrl(address: string): Promise<void> {
    const url = toExternalUrl(address);
    if (!url) {
      this.logRefusedAddress(address);
      return;
    }
    // Browsers open a window only right after a tap, so the plugin can't be loaded first.
    if (!this.platform.isNative) {
      this.sysOpenUrl(url);
      return;
    }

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
    if (!url) {
      this.logRefusedAddress(address);
      return;
    }

    const response = await fetch(url);
    if (!response.ok) throw new Error(`${url} answers ${response.status}`);

    const file = await response.blob();
    await this.files.save(fileName, file);
  }

  /** Opens the address of a calendar in Apple's calendar, which subscribes to it and so follows later changes. */
  subscribeToCalendar(address: string): void {
    const url = toExternalUrl(address);
    if (url) {
      this.openAllowedUrl(url.replace(/^https?:/, 'webcal:'), '_blank');
    } else {
      this.logRefusedAddress(address);
    }
  }

  private openWindow(address: string, target: string): void {
    const url = toExternalUrl(address);
    if (url) {
      this.openAllowedUrl(url, target);
    } else {
      this.logRefusedAddress(address);
    }
  }

  private openAllowedUrl(url: string, target: string): void {
    const openUrl = async () => {
      window.open(url, target, 'noopener,location=yes');
    };
    // If the last tap was too long ago, the browser would silently block the window. So the person is asked for another
    // tap.
    const needsAnotherTap = !this.platform.isNative && navigator.userActivation?.isActive === false;
    if (needsAnotherTap) {
      const { host, pathname } = new URL(url);
      void this.alerts.runAfterTap('platform.open', host || pathname, 'platform.openNow', openUrl);
    } else {
      void openUrl();
    }
  }

  private logRefusedAddress(address: string): void {
    console.warn('This address is not opened', address);
  }
}
