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

/** The frame in which scripts are being downloaded. */
let downloadFrame: HTMLIFrameElement | undefined;

/**
 * Downloads a script in a temporary frame, because a page never tries again to load a script that has failed once.
 * `fetch()` would be simpler, but then the browser would have to compile the script again.
 */
function downloadInFrame(href: string, fetchPriority: 'auto' | 'low'): Promise<boolean> {
  // Creating a frame takes long on a slow phone, so downloads at the same time share it.
  downloadFrame ??= appendHiddenFrame();
  const frame = downloadFrame;
  const { head } = frame.contentDocument!;
  const link = frame.contentDocument!.createElement('link');
  Object.assign(link, { rel: 'preload', as: 'script', crossOrigin: 'anonymous', fetchPriority, href });
  return new Promise((resolve) => {
    const finish = (hasSucceeded: boolean) => {
      link.remove();
      const isLast = !head.childElementCount;
      if (isLast) {
        frame.remove();
      }
      const canBeUsedAgain = hasSucceeded && !isLast;
      if (downloadFrame === frame && !canBeUsedAgain) {
        downloadFrame = undefined;
      }
      resolve(hasSucceeded);
    };
    link.onload = () => finish(true);
    link.onerror = () => finish(false);
    head.append(link);
  });
}

function appendHiddenFrame(): HTMLIFrameElement {
  const frame = document.createElement('iframe');
  frame.hidden = true;
  document.documentElement.append(frame);
  return frame;
}
