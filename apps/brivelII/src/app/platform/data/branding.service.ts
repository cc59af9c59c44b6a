import { Injectable } from '@angular/core';
import { isStockImage } from '@common/branding';
import { lightOrDark, parseColour, readableTextColour, toHexColour } from '@common/colours';
import type { Branding } from '@common/wire/club';

/** Applies a club's colours to the app or to a part of it. The stylesheets derive all other colours from these. */
@Injectable({ providedIn: 'root' })
export class BrandingService {
  readonly lightOrDark = lightOrDark;
  readonly rgbToHex = toHexColour;

  /** Applies a branding to the whole app. An empty branding restores the app's own colours. */
  setBrandingDirectly(branding: Branding | undefined, coverImage: string): void {
    this.updateTheme({ ...branding, coverImage }, document.documentElement);
  }

  /**
   * Applies a branding to one element. Unless it is the root element, it needs the class `club`, so that the derived
   * colours are calculated again.
   */
  updateTheme(branding: Branding & { coverImage?: string }, { style }: HTMLElement): void {
    const { bgColor, textColor, highlight, highlightContrast, coverImage, bannerImageVisible } = branding;
    const set = (name: string, value: string | undefined) =>
      value ? style.setProperty(name, value) : style.removeProperty(name);

    set('--club-first', toValidHexColour(bgColor));
    set('--club-second', toValidHexColour(highlight));
    set('--on-first', readableTextColour(textColor, bgColor));
    set('--on-second', readableTextColour(highlightContrast, highlight));
    const cover = bannerImageVisible !== false && coverImage && !isStockImage(coverImage) && coverImage;
    set('--club-cover', cover ? `url(${JSON.stringify(cover)})` : undefined);
  }
}

function toValidHexColour(text: string | undefined): string | undefined {
  return parseColour(text) && toHexColour(text ?? '');
}
