import { isStockImage } from '@common/branding';
import { Environment } from '@common/environment';
import { externalHosts } from '@common/external-hosts';
import { parseUrl } from '@common/parse-url';

/** An address that may be opened outside the app; nothing for scripts, files and unknown schemes. */
export function toExternalUrl(text: string): string | undefined {
  const address = parseUrl(text, location.href);
  const known = ['http:', 'https:', 'mailto:', 'tel:', 'sms:'];
  return address && known.includes(address.protocol) ? address.href : undefined;
}

/** An address that members may open, as a person types it; nothing for what is none. */
export function toWebUrl(typed: string): string | undefined {
  const text = typed.trim();
  const address = /^[a-z][a-z\d+.-]*:/i.test(text) && !/^[\w.-]+:\d/.test(text) ? text : `https://${text}`;
  const url = text && !/\s/.test(text) ? parseUrl(address) : undefined;
  return url && /^https?:$/.test(url.protocol) && url.hostname.includes('.') ? url.href : undefined;
}

/** The same for a link within a text, which may also write to somebody, call them, or lead to a heading. */
export function toLinkUrl(typed: string): string | undefined {
  const text = typed.trim();
  if (/^(mailto:|tel:|#)\S+$/i.test(text)) return text;
  return /^[^\s@:/]+@[^\s@/]+\.[^\s@/]+$/.test(text) ? `mailto:${text}` : toWebUrl(text);
}

/** Where a picture or a file lies: paths without a host are the media host's, stock images the web host's. */
export function toMediaUrl(path: string): string {
  if (/^(https?|data|blob|capacitor):/i.test(path)) return path;
  const host = isStockImage(path) ? Environment.webHost : Environment.mediaHost;
  return `${host}/${path.replace(/^\/+/, '')}`;
}

/** A person's picture in a mail, where initials can't be drawn. */
export function mailPortrait(person: { hasProfileImage?: boolean; portraitSource?: string }): string {
  const { hasProfileImage, portraitSource } = person;
  const nobody = `${Environment.webHost}/drills/img/2010/noProfile0.gif`;
  return hasProfileImage && portraitSource ? toMediaUrl(portraitSource) : nobody;
}

/** The longer side of a photo in pixels: for a face, a card or a phone's width, and a wide screen. */
export type PictureSize = 240 | 720 | 1440;

/** The same for a stored photo, no larger than it is shown. */
export function toResizedImageUrl(path: string, size: PictureSize): string {
  const address = toMediaUrl(path);
  const isPhoto = address.startsWith(`${Environment.mediaStorage}/`) && /\.(png|jpe?g|webp)$/i.test(address);
  return isPhoto ? `${address}?size=${size}` : address;
}

/** A route as it may be logged, sent or kept: what follows in a sign-in link signs its reader in. */
export function withoutCredentials(route: string): string {
  const [path = ''] = route.split(/[?#]/);
  return path.replace(/(\/(doQR|logAdminIn|otc|otc-register|login-register|one-time|reg))\/.*/i, '$1');
}

/**
 * An address from outside, such as a link or a query, as long as it leads to a page of the app, else undefined.
 * Open it through the router.
 */
export function inAppPath(address: string | null | undefined): string | undefined {
  const [path = ''] = (address ?? '').split(/[?#]/);
  // Browsers read a backslash as a slash, and drop tabs and line breaks.
  return /^\/(?![/\\])[^\\\p{Cc}]*$/u.test(path) && !/^\/+[a-z][a-z0-9+.-]*:/i.test(path)
    ? (address as string)
    : undefined;
}

/** The page of the app that a link to the product's domain names. */
export function linkedPath(link: string): string | undefined {
  const { webDomain } = Environment;
  const start = link.lastIndexOf(webDomain);
  return start < 0 ? undefined : inAppPath(link.slice(start + webDomain.length));
}

/** A picture as the app's own pages may show it: by themselves they load none of sites that the app doesn't use. */
export function toSafeImageUrl(path: string): string {
  const address = toMediaUrl(path);
  if (!/^https?:/i.test(address)) return address;
  const { origin = '' } = parseUrl(address) ?? {};
  const known = [Environment.webHost, ...externalHosts('images')];
  // One may stand for several: "https://*.service.example"
  return known.some((host) => origin.endsWith(host.replace('https://*', ''))) ? address : toProxyUrl(address);
}

/** Whether a text has pictures that only its readers will see, as in a mail: the app's own pages don't load them. */
export function hasBlockedImages(pictures: Iterable<HTMLImageElement>): boolean {
  return Array.from(pictures).some(({ src }) => /^https?:/i.test(src) && toSafeImageUrl(src) !== src);
}

/** A picture from elsewhere by way of the product's server, so that the app may draw it on a canvas. */
export function toProxyUrl(address: string): string {
  const escaped = address.replace(/[&#+]/g, encodeURIComponent);
  return `${Environment.webHost}/brivel/proxy/imgProxy.jsp?imgURL=${escaped}`;
}
