import { inject, Injectable } from '@angular/core';
import { PlatformService } from './platform.service';

/**
 * Applies the text size that the person set on the phone. The web view itself stays at 100 %, because the stylesheets
 * scale the text.
 */
@Injectable({ providedIn: 'root' })
export class TextZoomService {
  private readonly root = document.documentElement.style;

  /** The text size in percent, or 0 if the device doesn't report it. */
  textZoom = 100;

  constructor() {
    if (inject(PlatformService).isNative) {
      void this.getPreferredTextZoom();
    } else {
      this.root.setProperty('--text-zoom', '100');
    }
  }

  /** The size of 17-pixel text after scaling, or undefined if the device doesn't report its text size. */
  getFont17(): string | undefined {
    return this.textZoom ? `${(17 * this.textZoom) / 100}px` : undefined;
  }

  async getPreferredTextZoom(): Promise<number> {
    const { TextZoom } = await import('@capacitor/text-zoom');
    const percent = Math.round((await TextZoom.getPreferred()).value * 100);
    // The size that devices report is slightly too large for the app's layout.
    this.textZoom = percent && percent - 6;
    if (percent) {
      this.root.setProperty('--text-zoom', String(this.textZoom));
    }
    await this.getTextZoomCallback(100);
    return this.textZoom;
  }

  async getTextZoomCallback(percent: number): Promise<void> {
    const { TextZoom } = await import('@capacitor/text-zoom');
    await TextZoom.set({ value: percent / 100 });
  }
}
