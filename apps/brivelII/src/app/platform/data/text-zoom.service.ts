import { inject, Injectable } from '@angular/core';
import { PlatformService } from './platform.service';

/** The size of text that a person set on the device. The web view stays at 100 %, and the app scales its own text. */
@Injectable({ providedIn: 'root' })
export class TextZoomService {
  private readonly root = document.documentElement.style;

  /** In percent. */
  textZoom = 100;

  constructor() {
    if (inject(PlatformService).isNative) {
      void this.getPreferredTextZoom();
    } else {
      this.root.setProperty('--text-zoom', '100');
    }
  }

  /** Text of 17 px at that size; nothing when the device tells no size. */
  getFont17(): string | undefined {
    return this.textZoom ? `${(17 * this.textZoom) / 100}px` : undefined;
  }

  async getPreferredTextZoom(): Promise<number> {
    const { TextZoom } = await import('@capacitor/text-zoom');
    const percent = Math.round((await TextZoom.getPreferred()).value * 100);
    // Devices count a little more than the app's own sizes need.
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
