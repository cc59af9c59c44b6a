import { Service } from '@angular/core';
import { isStockImage } from '@common/branding';
import { lightOrDark, parseColour, readableTextColour, toHexColour } from '@common/colours';
import type { Branding } from '@common/wire/club';

/** Applies a club's colours to the app or to a part of it. The stylesheets derive all other colours from these. */
@Service()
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
    const setVariable = (name: string, value: string | undefined) => {
      if (value) {
        style.setProperty(name, value);
      } else {
        style.removeProperty(name);
      }
    };
    setVariable('--club-first', toValidHexColour(bgColor));
    setVariable('--club-second', toValidHexColour(highlight));
    setVariable('--on-first', readableTextColour(textColor, bgColor));
    setVariable('--on-second', readableTextColour(highlightContrast, highlight));

    const showsCover = bannerImageVisible !== false && coverImage && !isStockImage(coverImage);
    setVariable('--club-cover', showsCover ? `url(${JSON.stringify(coverImage)})` : undefined);
  }
}

/** Returns undefined if the text isn't a colour. */
function toValidHexColour(text: string | undefined): string | undefined {
  const isColour = !!parseColour(text);
  return text && isColour ? toHexColour(text) : undefined;
}
