import type { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from './request-error';
import { RequestError } from './websocket.service';

/**
 * Returns the answer to a request. If it fails, the person sees why, and the result is false. `report` is called if the
 * server has refused the request.
 */
export async function toastOnError<T>(
  toasts: Pick<ToastService, 'presentToast'>,
  answer: Promise<T>,
  report?: (error: RequestError) => void,
): Promise<T | false> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    // If the person has changed to another club, the request is still carried out, so there is no error to show.
    if (!['signedOut', 'club'].includes(error.reason)) {
      void toasts.presentToast(error.message);
    }
    if (error.reason === 'refused') {
      report?.(error);
    }
    return false;
  }
}

/** Like `toastOnError()`, but the message stays until the person closes it or tries `what` again. */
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
