import { type PictureSize, toResizedImageUrl, toWebUrl } from '@app/platform/data/urls';
import { parseUrl } from '@common/parse-url';
import { withoutLeadingSlash } from '../data/site-links';
import { dirRoute } from './template-tags';

/** Returns the address of a page of the website, for links in a template. */
export function pageAddress(page: string): string {
  const path = page === '/' ? '' : encodeURI(withoutLeadingSlash(page));
  return `${dirRoute}/${path}`;
}

/** The address of a link, for `[attr.href]`. Returns null if it is invalid or could run code. */
export function linkAddress(
  link: { page?: string; externalDestination?: boolean } | undefined,
): string | null {
  if (!link?.page) return null;
  return link.externalDestination ? safeExternalUrl(link.page) : pageAddress(link.page);
}

/**
 * Reads a social media account as somebody typed it: as a name, "@name" or an address. Only an address contains a "/".
 */
function parseAccount(account: string): { address?: string; name?: string } {
  const text = account.trim().replace(/\/$/, '');
  const isAddress = text.includes('/');
  return isAddress ? { address: toWebUrl(text) } : { name: text.replace(/^@/, '') };
}

/** Returns the address of a social media account. `networkUrl` is what all addresses of this network start with. */
export function accountAddress(networkUrl: string, account: string): string | null {
  const { address, name } = parseAccount(account);
  return name ? networkUrl + encodeURIComponent(name) : (address ?? null);
}

/** Returns the name of a social media account, also if it was entered as an address. */
export function accountName(account: string): string {
  const { address, name } = parseAccount(account);
  const path = name ?? parseUrl(address ?? '')?.pathname.slice(1) ?? '';
  const [firstPart = ''] = path.split(/[/?#]/);
  return firstPart.replace(/^@/, '');
}

/**
 * Returns the address if it is a complete web address, an email link or a phone link. Returns null for anything else.
 */
export function safeExternalUrl(text: string): string | null {
  const url = parseUrl(text.trim());
  const isSafe = !!url && ['http:', 'https:', 'mailto:', 'tel:'].includes(url.protocol);
  return isSafe ? url.href : null;
}

/**
 * Returns a background picture: `[style.background-image]="cssPictureUrl(page.bannerImageUrl)"`. For wide pictures,
 * also set a larger one for wide screens: `[style.--wide]="cssPictureUrl(page.bannerImageUrl, 1440)"`.
 */
export function cssPictureUrl(address: string | undefined, size: PictureSize = 720): string | null {
  if (!address || address === 'null') return null;

  const url = toResizedImageUrl(address, size).replace(/["\\\n\r]/g, encodeURIComponent);
  return `url("${url}")`;
}

/** The addresses of a picture in several sizes, for `[attr.srcset]`. */
export function pictureSrcset(address: string): string {
  const widths = [720, 1440] as const;
  const entries = widths.map((width) => {
    const url = toResizedImageUrl(address, width).replace(/[\s,]/g, encodeURIComponent);
    return `${url} ${width}w`;
  });
  return entries.join(', ');
}
