import { inAppPath } from '@app/platform/data/urls';

/** The key of an unknown address. The next start of the app tries it again. */
const unknownPathKey = 'attemptedUrl';
/** The key of an unknown address that the app has tried again. */
const retriedPathKey = 'lastAttemptedUrl';

/** On one server, the app isn't at the root, but behind a path that ends with "mkII". */
const withoutDeploymentPath = (path: string) => path.split('mkII').pop() ?? '';

/**
 * If the person opens an unknown address, it is stored, so that the next start of the app tries it again. Returns false
 * if this was already the second try.
 */
export function storeUnknownAddress(address: string): boolean {
  try {
    const path = withoutDeploymentPath(address);
    const retriedPath = localStorage.getItem(retriedPathKey);
    const isSecondTry = !!retriedPath && path.includes(retriedPath);
    if (isSecondTry) {
      localStorage.removeItem(unknownPathKey);
      localStorage.removeItem(retriedPathKey);
      return false;
    }
    localStorage.setItem(unknownPathKey, path);
  } catch {
    // If the browser blocks storage, the address can't be tried again.
  }
  return true;
}

/**
 * Returns the page that opens after the start: the one that the link names behind "?logMeIn=", or an unknown address
 * that the person tried to open last time.
 */
export function takePendingPath(address: string): { path?: string; logMeIn: boolean } {
  const [, linkedPage] = address.split(/\?logMeIn.?(.*)/s);
  const logMeIn = linkedPage !== undefined;
  try {
    const path = logMeIn ? storeLinkedPage(linkedPage) : takeUnknownAddress(address);
    return { path, logMeIn };
  } catch {
    return { logMeIn };
  }
}

function storeLinkedPage(page: string): string | undefined {
  const path = inAppPath(page.startsWith('/') ? page : `/${page}`);
  if (path) {
    localStorage.setItem('newPath', path);
  }
  return path;
}

/** Returns the unknown address that the person tried to open before, unless they have opened another link since. */
function takeUnknownAddress(currentAddress: string): string | undefined {
  const unknownPath = localStorage.getItem(unknownPathKey);
  if (!unknownPath) return undefined;

  localStorage.removeItem(unknownPathKey);
  const currentPath = withoutDeploymentPath(new URL(currentAddress, location.origin).pathname);
  const isHome = /^\/?(app(\/dashboard)?\/?)?$/.test(currentPath);
  if (!isHome) return undefined;

  localStorage.setItem(retriedPathKey, unknownPath);
  return inAppPath(unknownPath);
}
