import { inject, Service } from '@angular/core';
import type { Branding } from '@common/wire/club';
import { BrandingService } from './branding.service';
import { PlatformService } from './platform.service';

/** Sets the text colour of the phone's status bar, so that it is readable on the app's background. */
@Service()
export class StatusBarService {
  private readonly isNative = inject(PlatformService).isNative;
  private readonly brandingService = inject(BrandingService);
  private branding?: Branding;

  /** Sets dark text, for light backgrounds. */
  async setLight(branding?: Branding): Promise<void> {
    await this.setTextStyle('Light', branding);
  }

  /** Sets light text, for dark backgrounds. */
  async setDark(branding?: Branding): Promise<void> {
    await this.setTextStyle('Dark', branding);
  }

  /**
   * Sets the text colour that suits the club's colour. Pages with a light background call `setLight()` when they open,
   * and this method when they close.
   */
  async setBrandContrast(branding = this.branding): Promise<void> {
    if (!branding) return;

    // Without a colour of the club, the background has the app's own colour, which is dark.
    const isBackgroundLight =
      !!branding.bgColor && this.brandingService.lightOrDark(branding.bgColor) === 'light';
    await this.setTextStyle(isBackgroundLight ? 'Light' : 'Dark', branding);
  }

  /** "Light" and "Dark" describe the background. So "Light" gives dark text. */
  private async setTextStyle(style: 'Light' | 'Dark', branding = this.branding): Promise<void> {
    if (!this.isNative) return;

    this.branding = branding;
    const { StatusBar, Style } = await import('@capacitor/status-bar');
    await StatusBar.setStyle({ style: Style[style] });
  }
}
