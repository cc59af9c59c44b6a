import type { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from './request-error';
import { RequestError } from './websocket.service';

/**
 * Returns the answer to a request. If the request fails, the person sees why, and the result is false. `report` is
 * called if the server has refused the request.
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

    if (isWorthReporting(error)) {
      void toasts.presentToast(error.message);
    }
    if (error.reason === 'refused') {
      report?.(error);
    }
    return false;
  }
}

/**
 * Like `toastOnError()`, but the message stays until the person closes it. It also closes when they try again, which is
 * recognised by the same `toastId`.
 */
export async function stickyToastOnError<T>(
  toasts: Pick<ToastService, 'dismiss' | 'presentError'>,
  toastId: string,
  answer: Promise<T>,
): Promise<T | false> {
  void toasts.dismiss(toastId);
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;

    if (isWorthReporting(error)) {
      void toasts.presentError(toastId, error.message);
    }
    return false;
  }
}
