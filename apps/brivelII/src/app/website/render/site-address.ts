import { type PictureSize, toResizedImageUrl, toWebUrl } from '@app/platform/data/urls';
import { parseUrl } from '@common/parse-url';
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

/** Of a social network: people type the name, "@name" or the address, with or without "https://". A name has no "/". */
const typedAccount = (account: string) => {
  const text = account.trim().replace(/\/$/, '');
  return text.includes('/') ? { address: toWebUrl(text) } : { name: text.replace(/^@/, '') };
};

/** Where an account is. `root` is where its network has them. */
export function accountAddress(root: string, account: string): string | null {
  const { address, name } = typedAccount(account);
  return name ? root + encodeURIComponent(name) : (address ?? null);
}

/** The name of an account alone. */
export function accountName(account: string): string {
  const { address, name } = typedAccount(account);
  const [first = ''] = (name ?? parseUrl(address ?? '')?.pathname.slice(1) ?? '').split(/[/?#]/);
  return first.replace(/^@/, '');
}

/** A whole address on the web, or one to write or call to. */
export function outside(text: string): string | null {
  const known = ['http:', 'https:', 'mailto:', 'tel:'];
  const address = parseUrl(text.trim());
  return address && known.includes(address.protocol) ? address.href : null;
}

/**
 * A picture as a background: `[style.background-image]="cssPicture(page.bannerImageUrl)"`. What is as wide as the page
 * also has a large one, `[style.--wide]="cssPicture(page.bannerImageUrl, 1440)"`, which wide screens take.
 */
export function cssPicture(address: string | undefined, size: PictureSize = 720): string | null {
  if (!address || address === 'null') return null;
  const picture = toResizedImageUrl(address, size);
  return `url("${picture.replace(/["\\\n\r]/g, encodeURIComponent)}")`;
}

/** For `[attr.srcset]`: a photo in the sizes from which a browser takes what its screen needs. */
export const pictureSizes = (address: string): string =>
  ([720, 1440] as const)
    .map((size) => `${toResizedImageUrl(address, size).replace(/[\s,]/g, encodeURIComponent)} ${size}w`)
    .join(', ');
