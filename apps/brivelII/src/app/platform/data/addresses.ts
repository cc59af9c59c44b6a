import { isStockImage } from '@common/branding';
import { Environment } from '@common/environment';

/** An address that may be opened outside the app; nothing for scripts, files and unknown schemes. */
export function outsideAddress(text: string): string | undefined {
  const address = URL.canParse(text, location.href) ? new URL(text, location.href) : undefined;
  const known = ['http:', 'https:', 'mailto:', 'tel:', 'sms:'];
  return address && known.includes(address.protocol) ? address.href : undefined;
}

/** Where a picture or a file lies: paths without a host are the media host's, stock images the web host's. */
export function mediaAddress(path: string): string {
  if (/^(https?|data|blob|capacitor):/i.test(path)) return path;
  const host = isStockImage(path) ? Environment.webHost : Environment.mediaHost;
  return `${host}/${path.replace(/^\/+/, '')}`;
}

/** A route as it may be logged, sent or kept: what follows in a sign-in link signs its reader in. */
export function safeRoute(route: string): string {
  const [path = ''] = route.split(/[?#]/);
  return path.replace(/(\/(doQR|otc|otc-register|login-register|one-time|reg))\/.*/i, '$1');
}
