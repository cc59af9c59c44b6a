import { mediaAddress, smallPicture } from '@app/platform/data/addresses';
import { plainAddress } from '../data/site-links';
import { dirRoute } from './template-tags';

/** Where a page of the site lies, as a link in a template. */
export function pageAddress(page: string): string {
  return `${dirRoute}/${page === '/' ? '' : encodeURI(plainAddress(page))}`;
}

/** For `[attr.href]`. Outside addresses that are none, or would run something, give no link. */
export function linkAddress(
  link: { page?: string; externalDestination?: boolean } | undefined,
): string | null {
  if (!link?.page) return null;
  return link.externalDestination ? outside(link.page) : pageAddress(link.page);
}

/** A whole address on the web, or one to write or call to. */
export function outside(text: string): string | null {
  const known = ['http:', 'https:', 'mailto:', 'tel:'];
  const address = text.trim();
  return URL.canParse(address) && known.includes(new URL(address).protocol) ? new URL(address).href : null;
}

/** A picture as a background: `[style.background-image]="cssPicture(page.bannerImageUrl)"`. Cards need it small. */
export function cssPicture(address: string | undefined, isSmall = false): string | null {
  if (!address || address === 'null') return null;
  const picture = isSmall ? smallPicture(address, 720) : mediaAddress(address);
  return `url("${picture.replace(/["\\\n\r]/g, encodeURIComponent)}")`;
}

/** A colour that may stand in a style. */
export const safeColour = (text: string | undefined): string | undefined =>
  /^#[0-9a-f]{3,8}$|^rgba?\([\d., %/]+\)$|^[a-z]+$/i.test(text?.trim() ?? '') ? text?.trim() : undefined;
