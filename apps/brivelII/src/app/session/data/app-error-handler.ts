import { ErrorHandler, inject, Injectable, Injector } from '@angular/core';
import type { NavigationError } from '@angular/router';
import { LibToastService } from '@app/platform/data/lib-toast.service';
import { TimeOutError } from '@app/platform/data/loader.service';
import { wait } from '@common/wait';
import { RequestError } from './request-error';

/** While a short toast is open, for this many milliseconds, the same error isn't shown again. */
const TOAST_DURATION_MS = 2000;

/** The delay in milliseconds before a missing file is loaded again. */
const RETRY_DELAY_MS = 5000;

/** Whether a file of the app couldn't be loaded. Each browser has its own message for this error. */
export function isChunkLoadError(error: unknown): error is TypeError {
  return (
    error instanceof TypeError &&
    /dynamically imported module|Importing a module script failed/.test(error.message)
  );
}

/**
 * Waits until a missing file can be loaded again. If the app has been updated since, it waits forever, because only a
 * reload helps.
 */
export async function waitForRetry(error: unknown): Promise<void> {
  await wait(RETRY_DELAY_MS);
  if (await isAppUpdated(String(error)).catch(() => false)) {
    await new Promise(() => undefined);
  }
}

/** The page that the person tried to open when its file was missing, and the page where they were. */
let pageWithMissingFile = { from: '', url: '' };

export function rememberPageWithMissingFile({ error, url }: NavigationError): void {
  if (isChunkLoadError(error)) {
    pageWithMissingFile = { from: location.href, url };
  }
}

/** Handles all errors that nothing else has caught. */
@Injectable()
export class AppErrorHandler extends ErrorHandler {
  private readonly injector = inject(Injector);
  private isShowingToast = false;
  private hasInteracted = false;

  constructor() {
    super();
    for (const act of ['pointerdown', 'keydown']) {
      addEventListener(act, () => (this.hasInteracted = true), { capture: true, once: true });
    }
  }

  override handleError(error: unknown): void {
    // When the connection is lost or the club changes, many requests fail whose answers nobody needs any more.
    if (error instanceof RequestError && error.reason !== 'refused') {
      console.info(error.message);
    } else if (isChunkLoadError(error)) {
      void this.reportMissingFile(error);
    }
    // The person has waited at a spinner, so they have to know that it took too long.
    else if (error instanceof TimeOutError) {
      void this.injector.get(LibToastService).presentToast(error.message);
    } else {
      super.handleError(error);
    }
  }

  /** Tells the person that a file couldn't be loaded, because there is no connection or the app has been updated. */
  private async reportMissingFile({ message }: TypeError): Promise<void> {
    console.warn(message);
    const updated = await isAppUpdated(message).catch(() => false);
    // At the start, the app loads many files that the person hasn't asked for. If one of them is missing, no message
    // appears, and later messages aren't delayed.
    if (this.isShowingToast || !(updated || this.hasInteracted || pageWithMissingFile.from === location.href))
      return;

    this.isShowingToast = true;
    const toasts = this.injector.get(LibToastService);
    if (updated) {
      const { role } = await toasts.presentToastWithOptions('session.updated.help', 'session.updated.title');
      if (role === 'cancel') {
        if (pageWithMissingFile.from === location.href) {
          history.pushState({}, '', pageWithMissingFile.url);
        }
        // This has to be a reload. If the page were opened anew, somebody who has just joined a club would be signed
        // out, and typed text would be lost.
        location.reload();
      }
      this.isShowingToast = false;
    } else {
      setTimeout(() => (this.isShowingToast = false), TOAST_DURATION_MS);
      await toasts.presentToast(
        'socketErrors.unavailablePleaseReconnect',
        'socketErrors.defaultOfflineToastHeader',
      );
    }
  }
}

/**
 * Whether the app has been updated: the server no longer has the file, or `index.html` names another first script.
 * Without a network, the request fails.
 */
async function isAppUpdated(message: string): Promise<boolean> {
  const [file] = /https?:\S+/.exec(message) ?? [];
  if (file) return (await fetch(file, { method: 'HEAD', cache: 'no-store' })).status === 404;
  const page = await (await fetch('index.html', { cache: 'no-store' })).text();
  const first = document.querySelector('script[type=module][src]')?.getAttribute('src');
  return !!first && !page.includes(first);
}
