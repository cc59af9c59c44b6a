import type { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';

/**
 * The answer, or false after a failure, which the person is told of: in the server's words, or in others. That it is not
 * known stays until it was read, or until `what` is dismissed.
 */
export async function toldAs<T>(
  toasts: ToastService,
  answer: Promise<T>,
  words = (message: string) => message,
  what = 'lost',
): Promise<T | false> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    // What was asked in a club that was left is done there all the same.
    // Who misses it might pay twice. Nobody can say that it went wrong.
    if (error.reason === 'lost') void toasts.presentRefusal(what, error.message);
    else if (!['signedOut', 'club'].includes(error.reason)) void toasts.presentToast(words(error.message));
    return false;
  }
}
