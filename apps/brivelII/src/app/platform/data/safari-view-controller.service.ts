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
      await this.sysOpenUrl(address);
    }
  }

  /** Opens an address in a new window, which has no access to this one. */
  async sysOpenUrl(address: string): Promise<void> {
    await this.openAddress(address, '_blank');
  }

  /** Opens an address in the device's browser, for example the page of a payment provider. */
  async sysAppOpenUrl(address: string): Promise<void> {
    await this.openAddress(address, this.platform.isNative ? '_system' : '_blank');
  }

  /** Opens a page of Brivel in a small window beside the app. Opening it again with the same name replaces the page. */
  async openPopup(url: string, name: string, windowFeatures: string): Promise<void> {
    await this.openWindowInTap(url, () => openWindow(url, name, windowFeatures));
  }

  /** Opens an address in the phone's browser view over the app, or in a new window in a browser. */
  async browserOpenUrl(address: string): Promise<void> {
    const url = toExternalUrl(address);
    if (!url) {
      this.logRefusedAddress(address);
      return;
    }
    // Browsers open a window only during a tap, so the plugin can't be loaded first.
    if (!this.platform.isNative) {
      await this.sysOpenUrl(url);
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
  async subscribeToCalendar(address: string): Promise<void> {
    const url = toExternalUrl(address);
    if (url) {
      await this.openAllowedUrl(url.replace(/^https?:/, 'webcal:'), '_blank');
    } else {
      this.logRefusedAddress(address);
    }
  }

  private async openAddress(address: string, target: string): Promise<void> {
    const url = toExternalUrl(address);
    if (url) {
      await this.openAllowedUrl(url, target);
    } else {
      this.logRefusedAddress(address);
    }
  }

  private async openAllowedUrl(url: string, target: string): Promise<void> {
    if (this.platform.isNative) {
      window.open(url, target, 'noopener,location=yes');
    } else {
      await this.openWindowInTap(url, () => openSeparateWindow(url));
    }
  }

  private async openWindowInTap(url: string, open: () => void): Promise<void> {
    const { host, pathname } = new URL(url, location.href);
    await this.alerts.runInTap('platform.open', host || pathname, 'platform.openNow', async () => open());
  }

  private logRefusedAddress(address: string): void {
    console.warn('This address is not opened', address);
  }
}

/**
 * Opens a window that has no access to this one. The feature `noopener` would do the same, but with it the app wouldn't
 * notice that the browser has blocked the window.
 */
function openSeparateWindow(url: string): void {
  const newWindow = openWindow(url, '_blank', 'location=yes');
  // If the app runs within another app, such as a messenger, the page may have replaced it.
  if (newWindow === window) return;

  newWindow.opener = null;
  try {
    // The browser has copied what belongs to this tab only, such as drafts.
    newWindow.sessionStorage.clear();
  } catch {
    // The browser blocks storage, so it has copied nothing.
  }
}

/** Opens a window. Throws a `NotAllowedError` if the browser blocks it. */
function openWindow(url: string, target: string, windowFeatures: string): Window {
  const newWindow = window.open(url, target, windowFeatures);
  if (!newWindow) throw new DOMException('The window was blocked', 'NotAllowedError');
  return newWindow;
}
