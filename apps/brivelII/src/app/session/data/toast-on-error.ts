import type { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from './request-error';
import { RequestError } from './websocket.service';

/** The answer, or false after a failure, which the person is told of. What the server refused can be reported, too. */
export async function toastOnError<T>(
  toasts: Pick<ToastService, 'presentToast'>,
  answer: Promise<T>,
  report?: (error: RequestError) => void,
): Promise<T | false> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    // What was asked in a club that was left is done there all the same.
    if (!['signedOut', 'club'].includes(error.reason)) {
      void toasts.presentToast(error.message);
    }
    if (error.reason === 'refused') {
      report?.(error);
    }
    return false;
  }
}

/** The same, but the message stays until it was read, or until somebody tries `what` again. */
export async function stickyToastOnError<T>(
  toasts: Pick<ToastService, 'dismiss' | 'presentRefusal'>,
  what: string,
  answer: Promise<T>,
): Promise<T | false> {
  void toasts.dismiss(what);
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    if (isWorthReporting(error)) {
      void toasts.presentRefusal(what, error.message);
    }
    return false;
  }
}
