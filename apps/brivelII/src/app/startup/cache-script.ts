declare global {
  /**
   * The scripts that have been requested since the page was opened, by their URL. Each promise tells whether the download
   * succeeded. The list is global, because `load-home-early.ts` has its own copy of this file.
   */
  var scriptDownloads: Map<string, Promise<boolean>> | undefined;
}

globalThis.scriptDownloads ??= new Map();
const { scriptDownloads } = globalThis;

/**
 * Downloads a script of the build into the browser's cache, unless this has already begun. Returns false if it fails. The
 * next call then tries again.
 */
export function preloadScript(file: string, fetchPriority: 'auto' | 'low' = 'auto'): Promise<boolean> {
  const { href } = new URL(file, document.baseURI);
  return scriptDownloads.get(href) ?? rememberDownload(href, downloadInFrame(href, fetchPriority));
}

/** Remembers a download until it fails, so that nobody starts a second one. */
export function rememberDownload(href: string, download: Promise<boolean>): Promise<boolean> {
  scriptDownloads.set(href, download);
  void download.then((hasSucceeded) => hasSucceeded || scriptDownloads.delete(href));
  return download;
}

/**
 * Downloads a script in a temporary frame, because a page never tries again to load a script that has failed once.
 * `fetch()` would be simpler, but then the browser would have to compile the script again.
 */
function downloadInFrame(href: string, fetchPriority: 'auto' | 'low'): Promise<boolean> {
  const frame = document.createElement('iframe');
  frame.hidden = true;
  document.documentElement.append(frame);
  const frameDocument = frame.contentDocument!;
  const link = frameDocument.createElement('link');
  Object.assign(link, { rel: 'preload', as: 'script', crossOrigin: 'anonymous', fetchPriority, href });
  return new Promise((resolve) => {
    const finish = (hasSucceeded: boolean) => {
      frame.remove();
      resolve(hasSucceeded);
    };
    link.onload = () => finish(true);
    link.onerror = () => finish(false);
    frameDocument.head.append(link);
  });
}
