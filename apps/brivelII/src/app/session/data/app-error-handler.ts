import { ErrorHandler, inject, Injectable, Injector } from '@angular/core';
import type { NavigationError } from '@angular/router';
import { LibToastService } from '@app/platform/data/lib-toast.service';
import { TimeOutError } from '@app/platform/data/loader.service';
import { wait } from '@common/wait';
import { RequestError } from './request-error';

/** So long a short message stands: the same trouble isn't told over it. */
const TOLD = 2000;

/** Without a connection, a file that nobody has asked for is tried again after so long. */
const AGAIN = 5000;

/** Whether a file of the app did not come. Each browser says so in its own words. */
export function isChunkLoadError(error: unknown): error is TypeError {
  return (
    error instanceof TypeError &&
    /dynamically imported module|Importing a module script failed/.test(error.message)
  );
}

/** Ends when a file that did not come may be had: never for one of an older version, until the window is loaded anew. */
export async function waitForRetry(error: unknown): Promise<void> {
  await wait(AGAIN);
  if (await isUpdated(String(error)).catch(() => false)) {
    await new Promise(() => undefined);
  }
}

/** The page that somebody wanted to open when its file was missing, and where they were. */
let wanted = { from: '', url: '' };

export function keepWanted({ error, url }: NavigationError): void {
  if (isChunkLoadError(error)) {
    wanted = { from: location.href, url };
  }
}

/** Takes the errors that nothing caught. */
@Injectable()
export class AppErrorHandler extends ErrorHandler {
  private readonly injector = inject(Injector);
  private telling = false;
  private hasActed = false;

  constructor() {
    super();
    for (const act of ['pointerdown', 'keydown']) {
      addEventListener(act, () => (this.hasActed = true), { capture: true, once: true });
    }
  }

  override handleError(error: unknown): void {
    // Without a connection, or after a change of the club, much ends that nobody waits for any more.
    if (error instanceof RequestError && error.reason !== 'refused') {
      console.info(error.message);
    } else if (isChunkLoadError(error)) {
      void this.tellMissing(error);
    }
    // The person has looked at a loader.
    else if (error instanceof TimeOutError) {
      void this.injector.get(LibToastService).presentToast(error.message);
    } else {
      super.handleError(error);
    }
  }

  /** The person tapped on something whose files aren't here: there is no connection, or the app was updated meanwhile. */
  private async tellMissing({ message }: TypeError): Promise<void> {
    console.warn(message);
    const updated = await isUpdated(message).catch(() => false);
    // In the first seconds the app loads much that nobody has asked for. What wasn't told keeps nothing else untold.
    if (this.telling || !(updated || this.hasActed || wanted.from === location.href)) return;

    this.telling = true;
    const toasts = this.injector.get(LibToastService);
    if (updated) {
      const { role } = await toasts.presentToastWithOptions('session.updated.help', 'session.updated.title');
      if (role === 'cancel') {
        if (wanted.from === location.href) {
          history.pushState({}, '', wanted.url);
        }
        // Only over a reload does the tab keep who has just joined, and what was typed.
        location.reload();
      }
      this.telling = false;
    } else {
      setTimeout(() => (this.telling = false), TOLD);
      await toasts.presentToast(
        'socketErrors.unavailablePleaseReconnect',
        'socketErrors.defaultOfflineToastHeader',
      );
    }
  }
}

/** The server no longer has the file, or begins with another one. A short loss of the network is neither. */
async function isUpdated(message: string): Promise<boolean> {
  const [file] = /https?:\S+/.exec(message) ?? [];
  if (file) return (await fetch(file, { method: 'HEAD', cache: 'no-store' })).status === 404;
  const page = await (await fetch('index.html', { cache: 'no-store' })).text();
  const first = document.querySelector('script[type=module][src]')?.getAttribute('src');
  return !!first && !page.includes(first);
}
