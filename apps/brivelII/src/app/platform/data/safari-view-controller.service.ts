import { inject, Injectable } from '@angular/core';
import { AlertsService } from './alerts.service';
import { FilesService } from './files.service';
import { PlatformService } from './platform.service';
import { toExternalUrl } from './urls';

/** Opens addresses outside the app. What isn't a web, mail or telephone address stays shut. */
@Injectable({ providedIn: 'root' })
export class SafariViewControllerService {
  private readonly alerts = inject(AlertsService);
  private readonly files = inject(FilesService);
  private readonly platform = inject(PlatformService);

  /** In the view that iOS lays over the app, elsewhere in a new window. On Android named documents need the latter. */
  async openUrl(address: string, name?: string): Promise<void> {
    const inApp = this.platform.name === 'ios' || (this.platform.name === 'android' && !name);
    if (inApp && /^https?:/.test(toExternalUrl(address) ?? '')) {
      await this.browserOpenUrl(address);
    } else {
      this.sysOpenUrl(address);
    }
  }

  /** In a new window, which learns nothing of this one. */
  sysOpenUrl(address: string): void {
    this.open(address, '_blank');
  }

  /** With the device's own browser, to leave the app for a payment provider's page. */
  sysAppOpenUrl(address: string): void {
    this.open(address, this.platform.isNative ? '_system' : '_blank');
  }

  async browserOpenUrl(address: string): Promise<void> {
    const url = toExternalUrl(address);
    if (!url) return this.refuse(address);
    // Browsers open a window only right after the tap, and to load something takes too long.
    if (!this.platform.isNative) return this.sysOpenUrl(url);
    try {
      const { Browser } = await import('@capacitor/browser');
      await Browser.open({ url });
    } catch (error) {
      console.error(`Can't open ${url}`, error);
    }
  }

  /** Android can't show a PDF by its address, so the file itself is handed to an app that can. */
  async openUrlDroid(address: string, fileName: string): Promise<void> {
    const url = toExternalUrl(address);
    if (!url) return this.refuse(address);
    const answer = await fetch(url);
    if (!answer.ok) throw new Error(`${url} answers ${answer.status}`);
    await this.files.save(fileName, await answer.blob());
  }

  private open(address: string, target: string): void {
    const url = toExternalUrl(address);
    if (!url) return this.refuse(address);

    const work = async () => void window.open(url, target, 'noopener,location=yes');
    // The browser would open nothing, without a word, for who had to wait for the address.
    const isLate = !this.platform.isNative && navigator.userActivation?.isActive === false;
    const { host, pathname } = new URL(url);
    if (isLate) {
      void this.alerts.runAfterTap('platform.open', host || pathname, 'platform.openNow', work);
    } else {
      void work();
    }
  }

  private refuse(address: string): void {
    console.warn('This address is not opened', address);
  }
}
