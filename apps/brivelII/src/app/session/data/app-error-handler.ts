import { ErrorHandler, inject, Injectable, Injector } from '@angular/core';
import { LibToastService } from '@app/platform/data/lib-toast.service';
import { RequestError } from './request-error';

/** How browsers say that a file of the app did not come. */
const missingFile = /dynamically imported module|Importing a module script failed/;

/** Takes the errors that nothing caught. */
@Injectable()
export class AppErrorHandler extends ErrorHandler {
  private readonly injector = inject(Injector);
  private telling = false;

  override handleError(error: unknown): void {
    // Without a connection, or after a change of the club, much ends that nobody waits for any more.
    if (error instanceof RequestError && error.reason !== 'refused') console.info(error.message);
    else if (error instanceof TypeError && missingFile.test(error.message)) void this.tellMissing(error);
    else super.handleError(error);
  }

  /** The person tapped on something whose files aren't here: there is no connection, or the app was updated meanwhile. */
  private async tellMissing({ message }: TypeError): Promise<void> {
    console.warn(message);
    if (this.telling) return;
    this.telling = true;
    const toasts = this.injector.get(LibToastService);
    const server = await fetch('index.html', { method: 'HEAD', cache: 'no-store' }).catch(() => undefined);
    if (server?.ok) {
      const { role } = await toasts.presentToastWithOptions('session.updated.help', 'session.updated.title');
      if (role === 'cancel') location.reload();
    } else {
      await toasts.presentToast(
        'socketErrors.unavailablePleaseReconnect',
        'socketErrors.defaultOfflineToastHeader',
      );
    }
    this.telling = false;
  }
}
