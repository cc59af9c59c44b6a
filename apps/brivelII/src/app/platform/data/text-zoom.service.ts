import { inject, Service } from '@angular/core';
import { PlatformService } from './platform.service';

/**
 * Applies the text size that the person set on the phone. The web view itself stays at 100 %, because the stylesheets
 * scale the text.
 */
@Service()
export class TextZoomService {
  private readonly rootStyle = document.documentElement.style;

  /** The text size in percent, or 0 if the device doesn't report it. */
  textZoom = 100;

  constructor() {
    if (inject(PlatformService).isNative) {
      void this.getPreferredTextZoom();
    } else {
      this.rootStyle.setProperty('--text-zoom', '100');
    }
  }

  /** The size of 17-pixel text after scaling, or undefined if the device doesn't report its text size. */
  getFont17(): string | undefined {
    return this.textZoom ? `${(17 * this.textZoom) / 100}px` : undefined;
  }

  /** Reads and applies the text size that the person set on the phone. */
  async getPreferredTextZoom(): Promise<number> {
    const { TextZoom } = await import('@capacitor/text-zoom');
    const { value } = await TextZoom.getPreferred();
    const preferredPercent = Math.round(value * 100);
    if (preferredPercent) {
      // The size that devices report is slightly too large for the app's layout.
      this.textZoom = preferredPercent - 6;
      this.rootStyle.setProperty('--text-zoom', String(this.textZoom));
    } else {
      this.textZoom = 0;
    }
    await this.getTextZoomCallback(100);
    return this.textZoom;
  }

  /** Sets the text size of the web view itself. */
  async getTextZoomCallback(percent: number): Promise<void> {
    const { TextZoom } = await import('@capacitor/text-zoom');
    await TextZoom.set({ value: percent / 100 });
  }
}
