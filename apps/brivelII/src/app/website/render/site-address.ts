import { type PictureSize, toResizedImageUrl, toWebUrl } from '@app/platform/data/urls';
import { parseUrl } from '@common/parse-url';
import { withoutLeadingSlash } from '../data/site-links';
import { dirRoute } from './template-tags';

/** Returns the address of a page of the website, for links in a template. */
export function pageAddress(page: string): string {
  return `${dirRoute}/${page === '/' ? '' : encodeURI(withoutLeadingSlash(page))}`;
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
const parseAccount = (account: string) => {
  const text = account.trim().replace(/\/$/, '');
  return text.includes('/') ? { address: toWebUrl(text) } : { name: text.replace(/^@/, '') };
};

/** Returns the address of a social media account. `networkUrl` is what all addresses of this network start with. */
export function accountAddress(networkUrl: string, account: string): string | null {
  const { address, name } = parseAccount(account);
  return name ? networkUrl + encodeURIComponent(name) : (address ?? null);
}

/** Returns the name of a social media account, also if it was entered as an address. */
export function accountName(account: string): string {
  const { address, name } = parseAccount(account);
  const [first = ''] = (name ?? parseUrl(address ?? '')?.pathname.slice(1) ?? '').split(/[/?#]/);
  return first.replace(/^@/, '');
}

/**
 * Returns the address if it is a complete web address, an email link or a phone link. Returns null for anything else.
 */
export function safeExternalUrl(text: string): string | null {
  const known = ['http:', 'https:', 'mailto:', 'tel:'];
  const address = parseUrl(text.trim());
  return address && known.includes(address.protocol) ? address.href : null;
}

/**
 * Returns a background picture: `[style.background-image]="cssPictureUrl(page.bannerImageUrl)"`. For wide pictures,
 * also set a larger one for wide screens: `[style.--wide]="cssPictureUrl(page.bannerImageUrl, 1440)"`.
 */
export function cssPictureUrl(address: string | undefined, size: PictureSize = 720): string | null {
  if (!address || address === 'null') return null;
  const picture = toResizedImageUrl(address, size);
  return `url("${picture.replace(/["\\\n\r]/g, encodeURIComponent)}")`;
}

/** The addresses of a picture in several sizes, for `[attr.srcset]`. */
export const pictureSrcset = (address: string): string =>
  ([720, 1440] as const)
    .map((size) => `${toResizedImageUrl(address, size).replace(/[\s,]/g, encodeURIComponent)} ${size}w`)
    .join(', ');
