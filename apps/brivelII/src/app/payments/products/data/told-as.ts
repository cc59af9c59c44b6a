import type { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';

/** Why the last thing wasn't written. */
export const refused = 'not-written';

/**
 * The answer, or false after a failure, which the person is told of: in the server's words, or in others. That it is not
 * known stays until it was read, or until `what` is dismissed. So does why something wasn't written: that a colleague has
 * taken the money already, say.
 */
export async function toldAs<T>(
  toasts: ToastService,
  answer: Promise<T>,
  words = (message: string) => message,
  what?: string,
): Promise<T | false> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    // What was asked in a club that was left is done there all the same.
    // Who misses it might pay twice. Nobody can say that it went wrong.
    if (error.reason === 'lost') {
      void toasts.presentRefusal(what ?? 'lost', error.message);
    } else if (what && error.reason === 'refused') {
      void toasts.presentRefusal(refused, words(error.message));
    } else if (!['signedOut', 'club'].includes(error.reason)) {
      void toasts.presentToast(words(error.message));
    }
    return false;
  }
}
