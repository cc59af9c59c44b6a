import { inAppPath } from '@app/platform/data/urls';

/** In one deployment, the app's path begins after "mkII". */
const pathOf = (address: string) => new URL(address, location.origin).pathname.split('mkII').pop() as string;

/** Stores an unknown address, so that the next start tries it again. Returns false if it has just been tried again. */
export function storeUnknownAddress(address: string): boolean {
  try {
    // In one deployment, the app's path begins after "mkII".
    const path = address.split('mkII').pop() ?? '';
    const last = localStorage.getItem('lastAttemptedUrl');
    if (last && path.includes(last)) {
      localStorage.removeItem('attemptedUrl');
      localStorage.removeItem('lastAttemptedUrl');
      return false;
    }
    localStorage.setItem('attemptedUrl', path);
  } catch {
    // If the browser blocks storage, the address can't be tried again.
  }
  return true;
}

/**
 * The page to open after the start: the one that a link names behind "?logMeIn=", or an unknown address that is tried
 * again.
 */
export function takePendingPath(address: string): { path?: string; logMeIn: boolean } {
  const [, linked] = address.split(/\?logMeIn.?(.*)/s);
  try {
    if (linked !== undefined) {
      const path = inAppPath(linked.startsWith('/') ? linked : `/${linked}`);
      if (path) {
        localStorage.setItem('newPath', path);
      }
      return { path, logMeIn: true };
    }
    const attempted = localStorage.getItem('attemptedUrl');
    if (!attempted) return { logMeIn: false };
    localStorage.removeItem('attemptedUrl');
    // If the person has opened another link, they want that page.
    if (!/^\/?(app(\/dashboard)?\/?)?$/.test(pathOf(address))) return { logMeIn: false };
    localStorage.setItem('lastAttemptedUrl', attempted);
    return { path: inAppPath(attempted), logMeIn: false };
  } catch {
    return { logMeIn: linked !== undefined };
  }
}
