import { inAppPath } from '@app/platform/data/urls';

/** One deployment serves the app below "mkII". */
const pathOf = (address: string) => new URL(address, location.origin).pathname.split('mkII').pop() as string;

/** Keeps an address that led nowhere for the next start, unless that has just tried it in vain: then it answers false. */
export function rememberAttempt(address: string): boolean {
  try {
    // One deployment serves the app below this path.
    const path = address.split('mkII').pop() ?? '';
    const last = localStorage.getItem('lastAttemptedUrl');
    if (last && path.includes(last)) {
      localStorage.removeItem('attemptedUrl');
      localStorage.removeItem('lastAttemptedUrl');
      return false;
    }
    localStorage.setItem('attemptedUrl', path);
  } catch {
    // A browser that keeps nothing has nothing to try again.
  }
  return true;
}

/** The page that a link with "?logMeIn" names after one more sign, or the address that led nowhere before. */
export function pendingPath(address: string): { path?: string; logMeIn: boolean } {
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
    // Who comes by another link wants that page.
    if (!/^\/?(app(\/dashboard)?\/?)?$/.test(pathOf(address))) return { logMeIn: false };
    localStorage.setItem('lastAttemptedUrl', attempted);
    return { path: inAppPath(attempted), logMeIn: false };
  } catch {
    return { logMeIn: linked !== undefined };
  }
}
