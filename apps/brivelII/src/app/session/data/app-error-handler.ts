import { ErrorHandler, inject, Injector, Service } from '@angular/core';
import { type NavigationError, Router } from '@angular/router';
import { LibToastService } from '@app/platform/data/lib-toast.service';
import { TimeOutError } from '@app/platform/data/loader.service';
import { isCancellation } from '@app/platform/data/user-facing-error';
import { wait } from '@common/wait';
import { RequestError } from './request-error';

/** The message about a missing file is open for this long. In this time, it isn't shown again. */
const TOAST_DURATION_MS = 2000;

/** The delay before a missing file is loaded again. */
const RETRY_DELAY_MS = 5000;

/** Whether a file of the app couldn't be loaded. Each browser has its own message for this error. */
export function isChunkLoadError(error: unknown): error is TypeError {
  const chunkLoadMessages = /dynamically imported module|Importing a module script failed/;
  return error instanceof TypeError && chunkLoadMessages.test(error.message);
}

/**
 * Waits until a missing file can be loaded again. If the app has been updated in the meantime, this never resolves,
 * because the old file is gone and only a reload helps.
 */
export async function waitForRetry(error: unknown): Promise<void> {
  await wait(RETRY_DELAY_MS);
  const needsReload = await isAppUpdated(String(error)).catch(() => false);
  if (needsReload) {
    await pageReload;
  }
}

/** Never resolves, because a reload ends all code of the page. */
const pageReload = new Promise<never>(() => undefined);

/** The page that the person tried to open when its file was missing, and the page where they were. */
let pageWithMissingFile = { from: '', url: '' };

export function rememberPageWithMissingFile({ error, url }: NavigationError): void {
  if (!isChunkLoadError(error)) return;

  const isFirstPage = !inject(Router).navigated;
  if (isFirstPage) {
    keepAddress();
  } else {
    pageWithMissingFile = { from: location.href, url };
  }
}

/**
 * The router now changes the address to "/", because no page is open yet. This puts it back, so that the right page opens
 * after a reload. Firefox also gets here if the person leaves the page while it is still loading, and then returns to it.
 */
function keepAddress(): void {
  const { href } = location;
  queueMicrotask(() => history.replaceState(history.state, '', href));
}

/** Whether the person is still on the page where they tried to open another one, whose file was missing. */
const isWaitingForPage = () => pageWithMissingFile.from === location.href;

/** Handles all errors that nothing else has caught. */
@Service({ autoProvided: false })
export class AppErrorHandler extends ErrorHandler {
  private readonly injector = inject(Injector);
  private isShowingToast = false;
  /** True as soon as the person has tapped something or pressed a key. */
  private hasInteracted = false;

  constructor() {
    super();
    const rememberInteraction = () => {
      this.hasInteracted = true;
    };
    for (const eventName of ['pointerdown', 'keydown']) {
      addEventListener(eventName, rememberInteraction, { capture: true, once: true });
    }
  }

  override handleError(error: unknown): void {
    if (isCancellation(error)) return;

    // When the connection is lost or the club changes, many requests fail, and nobody needs their answers any more.
    const isUnneededRequest = error instanceof RequestError && error.reason !== 'refused';
    if (isUnneededRequest) {
      console.info(error.message);
    } else if (isChunkLoadError(error)) {
      void this.reportMissingFile(error);
    } else if (error instanceof TimeOutError) {
      // The person has waited at a spinner, so they have to know that it took too long.
      void this.injector.get(LibToastService).presentToast(error.message);
    } else {
      super.handleError(error);
    }
  }

  /** Tells the person that a file couldn't be loaded, because there is no connection or the app has been updated. */
  private async reportMissingFile({ message }: TypeError): Promise<void> {
    console.warn(message);
    const isUpdated = await isAppUpdated(message).catch(() => false);
    // At the start, the app loads many files that the person hasn't asked for. If one of them is missing, no message
    // appears, and later messages aren't delayed.
    const concernsPerson = isUpdated || this.hasInteracted || isWaitingForPage();
    if (this.isShowingToast || !concernsPerson) return;

    this.isShowingToast = true;
    if (isUpdated) {
      await this.offerReload();
      this.isShowingToast = false;
    } else {
      await this.showConnectionError();
    }
  }

  private async showConnectionError(): Promise<void> {
    const allowNextToast = () => {
      this.isShowingToast = false;
    };
    setTimeout(allowNextToast, TOAST_DURATION_MS);
    await this.injector
      .get(LibToastService)
      .presentToast('socketErrors.unavailablePleaseReconnect', 'socketErrors.defaultOfflineToastHeader');
  }

  /** Explains that the app has been updated, and reloads it when the person has closed the message. */
  private async offerReload(): Promise<void> {
    const toasts = this.injector.get(LibToastService);
    const ending = await toasts.presentToastWithOptions('session.updated.help', 'session.updated.title');
    const isClosedByPerson = ending?.role === 'cancel';
    if (!isClosedByPerson) return;

    if (isWaitingForPage()) {
      history.pushState({}, '', pageWithMissingFile.url);
    }
    // Reload the page instead of opening its address again. That would sign out somebody who has just joined a club,
    // and delete typed text.
    location.reload();
  }
}

/**
 * Whether the app has been updated: the server no longer has the file, or `index.html` names another first script.
 * Without a network, the request fails.
 */
async function isAppUpdated(errorMessage: string): Promise<boolean> {
  const [missingFile] = /https?:\S+/.exec(errorMessage) ?? [];
  if (missingFile) {
    const response = await fetch(missingFile, { method: 'HEAD', cache: 'no-store' });
    return response.status === 404;
  }

  const response = await fetch('index.html', { cache: 'no-store' });
  const currentPage = await response.text();
  const firstScript = document.querySelector('script[type=module][src]')?.getAttribute('src');
  return !!firstScript && !currentPage.includes(firstScript);
}
