import { Injectable } from '@angular/core';
import { isStockImage } from '@common/branding';
import { lightOrDark, parseColour, readableTextColour, toHexColour } from '@common/colours';
import type { Branding } from '@common/wire/club';

/** Dresses the app, or a part of it, in a club's colours. The look works all else out from these. */
@Injectable({ providedIn: 'root' })
export class BrandingService {
  readonly lightOrDark = lightOrDark;
  readonly rgbToHex = toHexColour;

  /** An empty branding brings the app's own colours back. */
  setBrandingDirectly(branding: Branding | undefined, coverImage: string): void {
    this.updateTheme({ ...branding, coverImage }, document.documentElement);
  }

  /** Another element than the page's root needs the class `club`, so that its colours are worked out anew. */
  updateTheme(branding: Branding & { coverImage?: string }, { style }: HTMLElement): void {
    const { bgColor, textColor, highlight, highlightContrast, coverImage, bannerImageVisible } = branding;
    const set = (name: string, value: string | undefined) =>
      value ? style.setProperty(name, value) : style.removeProperty(name);

    set('--club-first', colour(bgColor));
    set('--club-second', colour(highlight));
    set('--on-first', readableTextColour(textColor, bgColor));
    set('--on-second', readableTextColour(highlightContrast, highlight));
    const cover = bannerImageVisible !== false && coverImage && !isStockImage(coverImage) && coverImage;
    set('--club-cover', cover ? `url(${JSON.stringify(cover)})` : undefined);
  }
}

function colour(text: string | undefined): string | undefined {
  return parseColour(text) && toHexColour(text ?? '');
}
