import type { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';

/** The id of the message that says why the server refused to save something. */
export const refused = 'not-written';

/**
 * Waits for an answer. If the request fails, it shows a message and returns false. If the connection was lost, nobody
 * knows whether the server did it. That message stays until the user closes it, or until `what` is dismissed. With
 * `what`, the reason for a refusal stays as well.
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
    // No message for "club": the user has changed to another club, but the server still does what they asked for. An
    // error might make them pay twice.
    if (error.reason === 'lost') {
      void toasts.presentError(what ?? 'lost', error.message);
    } else if (what && error.reason === 'refused') {
      void toasts.presentError(refused, words(error.message));
    } else if (!['signedOut', 'club'].includes(error.reason)) {
      void toasts.presentToast(words(error.message));
    }
    return false;
  }
}
