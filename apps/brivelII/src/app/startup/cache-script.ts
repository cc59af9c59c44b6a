declare global {
  /**
   * The scripts that were downloaded since the page was opened. The list is global, because `load-home-early.ts` has
   * its own copy of this file.
   */
  var downloadedScripts: Set<string> | undefined;
}

globalThis.downloadedScripts ??= new Set();
const { downloadedScripts } = globalThis;

/**
 * Downloads a script of the build into the browser's cache, unless it is there already. Returns false if this fails.
 *
 * This happens in a temporary frame, because a page never tries again to load a script that has failed once. `fetch()`
 * would be simpler, but then the browser would have to compile the script again.
 */
export function preloadScript(file: string, fetchPriority: 'auto' | 'low' = 'auto'): Promise<boolean> {
  const { href } = new URL(file, document.baseURI);
  if (downloadedScripts.has(href)) return Promise.resolve(true);

  const frame = document.createElement('iframe');
  frame.hidden = true;
  document.documentElement.append(frame);
  const frameDocument = frame.contentDocument!;
  const link = frameDocument.createElement('link');
  Object.assign(link, { rel: 'preload', as: 'script', crossOrigin: 'anonymous', fetchPriority, href });
  return new Promise((resolve) => {
    link.onload = () => {
      frame.remove();
      downloadedScripts.add(href);
      resolve(true);
    };
    link.onerror = () => {
      frame.remove();
      resolve(false);
    };
    frameDocument.head.append(link);
  });
}
