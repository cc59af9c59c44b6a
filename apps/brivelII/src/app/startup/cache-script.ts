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

/** How long new downloads use the same frame. Browsers warn about unused scripts after three seconds. */
const FRAME_USE_MS = 1000;
let downloadFrame: HTMLIFrameElement | undefined;
/** The frame for the next downloads. */
let spareFrame: HTMLIFrameElement | undefined;

/**
 * Downloads a script in a temporary frame, because a page never tries again to load a script that has failed once.
 * `fetch()` would be simpler, but then the browser would have to compile the script again.
 */
function downloadInFrame(href: string, fetchPriority: 'auto' | 'low'): Promise<boolean> {
  downloadFrame ??= takeFrame();
  const frame = downloadFrame;
  const link = frame.contentDocument!.createElement('link');
  Object.assign(link, { rel: 'preload', as: 'script', crossOrigin: 'anonymous', fetchPriority, href });
  return new Promise((resolve) => {
    const finish = (hasSucceeded: boolean) => {
      link.remove();
      if (hasSucceeded) {
        removeUnusedFrame(frame);
      } else {
        retireFrame(frame);
      }
      resolve(hasSucceeded);
    };
    link.onload = () => finish(true);
    link.onerror = () => finish(false);
    frame.contentDocument!.head.append(link);
  });
}

/**
 * Returns a frame for all downloads of the next moment. Creating a frame takes long, so another one is prepared while the
 * browser has nothing else to do.
 */
function takeFrame(): HTMLIFrameElement {
  const frame = spareFrame ?? appendHiddenFrame();
  spareFrame = undefined;
  setTimeout(() => {
    retireFrame(frame);
    // Safari doesn't tell when it is idle.
    const whenIdle = globalThis.requestIdleCallback ?? setTimeout;
    whenIdle(() => (spareFrame ??= appendHiddenFrame()));
  }, FRAME_USE_MS);
  return frame;
}

function appendHiddenFrame(): HTMLIFrameElement {
  const frame = document.createElement('iframe');
  frame.hidden = true;
  document.documentElement.append(frame);
  return frame;
}

/** The next download takes another frame. */
function retireFrame(frame: HTMLIFrameElement): void {
  if (downloadFrame === frame) {
    downloadFrame = undefined;
  }
  removeUnusedFrame(frame);
}

function removeUnusedFrame(frame: HTMLIFrameElement): void {
  const isDownloading = !!frame.contentDocument?.head.childElementCount;
  if (frame !== downloadFrame && !isDownloading) {
    frame.remove();
  }
}
