import { inject, Injectable } from '@angular/core';
import type { Branding } from '@common/wire/club';
import { BrandingService } from './branding.service';
import { PlatformService } from './platform.service';

/** The device's own bar over the app: its text must read on what lies beneath. */
@Injectable({ providedIn: 'root' })
export class StatusBarService {
  private readonly isNative = inject(PlatformService).isNative;
  private readonly brandingService = inject(BrandingService);
  private branding?: Branding;

  /** Dark text, for light backgrounds. */
  async setLight(branding?: Branding): Promise<void> {
    await this.set('Light', branding);
  }

  /** Light text, for dark backgrounds. */
  async setDark(branding?: Branding): Promise<void> {
    await this.set('Dark', branding);
  }

  /** For the club's band. Pages with another background call `setLight` when entered, and this when left. */
  async setBrandContrast(branding = this.branding): Promise<void> {
    if (!branding) return;
    // Without a colour of the club the band has the app's own, which is dark.
    const isLight = branding.bgColor && this.brandingService.lightOrDark(branding.bgColor) === 'light';
    await this.set(isLight ? 'Light' : 'Dark', branding);
  }

  private async set(style: 'Light' | 'Dark', branding = this.branding): Promise<void> {
    if (!this.isNative) return;
    this.branding = branding;
    const { StatusBar, Style } = await import('@capacitor/status-bar');
    await StatusBar.setStyle({ style: Style[style] });
  }
}
