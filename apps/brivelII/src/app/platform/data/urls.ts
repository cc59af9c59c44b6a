import { isStockImage } from '@common/branding';
import { Environment } from '@common/environment';
import { externalHosts } from '@common/external-hosts';
import { parseUrl } from '@common/parse-url';

/** Returns an address that may be opened outside the app, or undefined for scripts, files and unknown protocols. */
export function toExternalUrl(text: string): string | undefined {
  const address = parseUrl(text, location.href);
  const known = ['http:', 'https:', 'mailto:', 'tel:', 'sms:'];
  return address && known.includes(address.protocol) ? address.href : undefined;
}

/** Completes the address of a website that somebody typed. Returns undefined if it isn't one. */
export function toWebUrl(typed: string): string | undefined {
  const text = typed.trim();
  const address = /^[a-z][a-z\d+.-]*:/i.test(text) && !/^[\w.-]+:\d/.test(text) ? text : `https://${text}`;
  const url = text && !/\s/.test(text) ? parseUrl(address) : undefined;
  return url && /^https?:$/.test(url.protocol) && url.hostname.includes('.') ? url.href : undefined;
}

/** Like `toWebUrl()`, but it also allows email addresses, phone numbers and links to a heading. */
export function toLinkUrl(typed: string): string | undefined {
  const text = typed.trim();
  if (/^(mailto:|tel:|#)\S+$/i.test(text)) return text;
  return /^[^\s@:/]+@[^\s@/]+\.[^\s@/]+$/.test(text) ? `mailto:${text}` : toWebUrl(text);
}

/**
 * The URL of a picture or a file. Paths without a host belong to the media server, or to the web server for the app's
 * own pictures.
 */
export function toMediaUrl(path: string): string {
  if (/^(https?|data|blob|capacitor):/i.test(path)) return path;
  const host = isStockImage(path) ? Environment.webHost : Environment.mediaHost;
  return `${host}/${path.replace(/^\/+/, '')}`;
}

/**
 * The URL of a person's photo for an email. Without a photo it is a placeholder, because emails can't show initials.
 */
export function emailPortraitUrl(person: { hasProfileImage?: boolean; portraitSource?: string }): string {
  const { hasProfileImage, portraitSource } = person;
  const nobody = `${Environment.webHost}/drills/img/2010/noProfile0.gif`;
  return hasProfileImage && portraitSource ? toMediaUrl(portraitSource) : nobody;
}

/** The longer side of a photo in pixels: for a portrait, for a card or a phone's screen, and for a wide screen. */
export type PictureSize = 240 | 720 | 1440;

/** Like `toMediaUrl()`, but uploaded photos are reduced to the given size. */
export function toResizedImageUrl(path: string, size: PictureSize): string {
  const address = toMediaUrl(path);
  const isPhoto = address.startsWith(`${Environment.mediaStorage}/`) && /\.(png|jpe?g|webp)$/i.test(address);
  return isPhoto ? `${address}?size=${size}` : address;
}

/**
 * Removes the secret from the route of a sign-in link, so that the route can be logged or stored. Anybody who has the
 * secret could sign in.
 */
export function withoutCredentials(route: string): string {
  const [path = ''] = route.split(/[?#]/);
  return path.replace(/(\/(doQR|logAdminIn|otc|otc-register|login-register|one-time|reg))\/.*/i, '$1');
}

/**
 * Returns an address from a link or a query if it leads to a page of the app, and undefined otherwise. Open it with the
 * router.
 */
export function inAppPath(address: string | null | undefined): string | undefined {
  const [path = ''] = (address ?? '').split(/[?#]/);
  // Browsers read a backslash as a slash, and ignore tabs and line breaks.
  return /^\/(?![/\\])[^\\\p{Cc}]*$/u.test(path) && !/^\/+[a-z][a-z0-9+.-]*:/i.test(path)
    ? (address as string)
    : undefined;
}

/** The app's page to which a link with the app's domain leads. */
export function inAppPathOfLink(link: string): string | undefined {
  const { webDomain } = Environment;
  const start = link.lastIndexOf(webDomain);
  return start < 0 ? undefined : inAppPath(link.slice(start + webDomain.length));
}

/**
 * The URL with which the app's pages can show a picture. They can't load pictures directly from unknown sites, so these
 * go through the server.
 */
export function toSafeImageUrl(path: string): string {
  const address = toMediaUrl(path);
  if (!/^https?:/i.test(address)) return address;
  const { origin = '' } = parseUrl(address) ?? {};
  const known = [Environment.webHost, ...externalHosts('images')];
  // A host may contain a wildcard, such as "https://*.service.example".
  return known.some((host) => origin.endsWith(host.replace('https://*', ''))) ? address : toProxyUrl(address);
}

/** Whether a text has pictures from unknown sites. Only its readers will see them, for example in an email. */
export function hasBlockedImages(pictures: Iterable<HTMLImageElement>): boolean {
  return Array.from(pictures).some(({ src }) => /^https?:/i.test(src) && toSafeImageUrl(src) !== src);
}

/** The URL that loads a picture through the server, so that the app may draw it on a canvas. */
export function toProxyUrl(address: string): string {
  const escaped = address.replace(/[&#+]/g, encodeURIComponent);
  return `${Environment.webHost}/brivel/proxy/imgProxy.jsp?imgURL=${escaped}`;
}
