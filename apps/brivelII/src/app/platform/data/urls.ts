import { isStockImage } from '@common/branding';
import { Environment } from '@common/environment';
import { externalHosts } from '@common/external-hosts';
import { parseUrl } from '@common/parse-url';

/** Returns an address that may be opened outside the app, or undefined for scripts, files and unknown protocols. */
export function toExternalUrl(text: string): string | undefined {
  const url = parseUrl(text, location.href);
  const allowedProtocols = ['http:', 'https:', 'mailto:', 'tel:', 'sms:'];
  return url && allowedProtocols.includes(url.protocol) ? url.href : undefined;
}

/** Completes the address of a website that somebody typed, such as "club.example". Returns undefined if it isn't one. */
export function toWebUrl(typedText: string): string | undefined {
  const text = typedText.trim();
  if (!text || /\s/.test(text)) return undefined;

  // "club.example:8080" begins like a protocol, but is a host with a port.
  const hasProtocol = /^[a-z][a-z\d+.-]*:/i.test(text) && !/^[\w.-]+:\d/.test(text);
  const url = parseUrl(hasProtocol ? text : `https://${text}`);
  const isWebsite = !!url && /^https?:$/.test(url.protocol) && url.hostname.includes('.');
  return isWebsite ? url.href : undefined;
}

/** Like `toWebUrl()`, but it also allows email addresses, phone numbers and links to a heading. */
export function toLinkUrl(typedText: string): string | undefined {
  const text = typedText.trim();
  const isCompleteLink = /^(mailto:|tel:|#)\S+$/i.test(text);
  if (isCompleteLink) return text;

  const isEmailAddress = /^[^\s@:/]+@[^\s@/]+\.[^\s@/]+$/.test(text);
  return isEmailAddress ? `mailto:${text}` : toWebUrl(text);
}

/**
 * The URL of a picture or a file. Paths without a host belong to the media server, or to the web server for the app's
 * own pictures.
 */
export function toMediaUrl(path: string): string {
  const isCompleteUrl = /^(https?|data|blob|capacitor):/i.test(path);
  if (isCompleteUrl) return path;

  const host = isStockImage(path) ? Environment.webHost : Environment.mediaHost;
  const pathWithoutSlash = path.replace(/^\/+/, '');
  return `${host}/${pathWithoutSlash}`;
}

/**
 * The URL of a person's photo for an email. Without a photo it is a placeholder, because emails can't show initials.
 */
export function emailPortraitUrl(person: { hasProfileImage?: boolean; portraitSource?: string }): string {
  const { hasProfileImage, portraitSource } = person;
  if (hasProfileImage && portraitSource) return toMediaUrl(portraitSource);
  return `${Environment.webHost}/drills/img/2010/noProfile0.gif`;
}

/**
 * The longer side of a photo in pixels. 240 is for a portrait, 720 for a card or a phone's screen, and 1440 for a wide
 * screen.
 */
export type PictureSize = 240 | 720 | 1440;

/** Like `toMediaUrl()`, but uploaded photos are reduced to the given size. */
export function toResizedImageUrl(path: string, size: PictureSize): string {
  const url = toMediaUrl(path);
  const isUploaded = url.startsWith(`${Environment.mediaStorage}/`);
  const isPhoto = /\.(png|jpe?g|webp)$/i.test(url);
  return isUploaded && isPhoto ? `${url}?size=${size}` : url;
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
  if (!address) return undefined;

  const [path = ''] = address.split(/[?#]/);
  // "//other.example" leads to another website. Browsers read a backslash as a slash, and ignore tabs and line breaks.
  const staysOnThisSite = /^\/(?![/\\])[^\\\p{Cc}]*$/u.test(path);
  const containsProtocol = /^\/+[a-z][a-z0-9+.-]*:/i.test(path);
  return staysOnThisSite && !containsProtocol ? address : undefined;
}

/** The path of the app's page to which a link with the app's domain leads, or undefined for other links. */
export function inAppPathOfLink(link: string): string | undefined {
  const { webDomain } = Environment;
  const domainStart = link.lastIndexOf(webDomain);
  if (domainStart < 0) return undefined;

  return inAppPath(link.slice(domainStart + webDomain.length));
}

/**
 * The URL with which the app's pages can show a picture. Browsers may load pictures only from the app's own server and a
 * few known sites, so all others go through the server.
 */
export function toSafeImageUrl(path: string): string {
  const url = toMediaUrl(path);
  const isWebUrl = /^https?:/i.test(url);
  if (!isWebUrl) return url;

  const { origin = '' } = parseUrl(url) ?? {};
  const allowedHosts = [Environment.webHost, ...externalHosts('images')];
  // A host may contain a wildcard, such as "https://*.service.example".
  const isAllowed = allowedHosts.some((host) => origin.endsWith(host.replace('https://*', '')));
  return isAllowed ? url : toProxyUrl(url);
}

/**
 * Whether the app isn't allowed to load some of these pictures. Other programs may still show them, for example in an
 * email.
 */
export function hasBlockedImages(images: Iterable<HTMLImageElement>): boolean {
  return Array.from(images).some(({ src }) => {
    const isWebUrl = /^https?:/i.test(src);
    return isWebUrl && toSafeImageUrl(src) !== src;
  });
}

/** The URL that loads a picture through the server, so that the app may draw it on a canvas. */
export function toProxyUrl(imageUrl: string): string {
  const escapedUrl = imageUrl.replace(/[&#+]/g, encodeURIComponent);
  return `${Environment.webHost}/brivel/proxy/imgProxy.jsp?imgURL=${escapedUrl}`;
}
