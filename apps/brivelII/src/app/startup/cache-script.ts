declare global {
  /**
   * The scripts that were downloaded since the page was opened. The list is global, because `load-home-early.ts` has
   * its own copy of this file.
   */
  var brought: Set<string> | undefined;
}

const brought = (globalThis.brought ??= new Set());

/**
 * Downloads a script of the build into the browser's cache, unless it is there already. Returns false if this fails.
 * With `fetch()`, the browser would discard the compiled code of the script. And a page never tries again to load a
 * script that has failed once, so this happens in a temporary frame.
 */
export function preloadScript(file: string, fetchPriority: 'auto' | 'low' = 'auto'): Promise<boolean> {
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
