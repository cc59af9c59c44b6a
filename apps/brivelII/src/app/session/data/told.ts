import type { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from './websocket.service';

/** The answer, or false after a failure, which the person is told of. What the server refused can be reported, too. */
export async function told<T>(
  toasts: Pick<ToastService, 'presentToast'>,
  answer: Promise<T>,
  report?: (error: RequestError) => void,
): Promise<T | false> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    // What was asked in a club that was left is done there all the same.
    if (!['signedOut', 'club'].includes(error.reason)) void toasts.presentToast(error.message);
    if (error.reason === 'refused') report?.(error);
    return false;
  }
}
