declare global {
  /** The scripts that came since the page was loaded. What runs ahead of the app has this file as well. */
  var brought: Set<string> | undefined;
}

const brought = (globalThis.brought ??= new Set());

/**
 * Brings a script of the build into the browser's cache, or finds it there; false when it can't be had. After a fetch(),
 * the browser would throw away the compiled code of the script. And a page remembers for as long as it is open what it
 * couldn't preload or import, so a frame does it that is gone afterwards.
 */
export function bring(file: string, fetchPriority: 'auto' | 'low' = 'auto'): Promise<boolean> {
  const { href } = new URL(file, document.baseURI);
  if (brought.has(href)) return Promise.resolve(true);

  const frame = document.createElement('iframe');
  frame.hidden = true;
  document.documentElement.append(frame);
  const inside = frame.contentDocument!;
  const link = inside.createElement('link');
  Object.assign(link, { rel: 'preload', as: 'script', crossOrigin: 'anonymous', fetchPriority, href });
  return new Promise((done) => {
    const end = (isThere: boolean) => {
      frame.remove();
      if (isThere) {
        brought.add(href);
      }
      done(isThere);
    };
    link.onload = () => end(true);
    link.onerror = () => end(false);
    inside.head.append(link);
  });
}
