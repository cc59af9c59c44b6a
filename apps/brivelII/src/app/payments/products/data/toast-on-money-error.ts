import type { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';

/** The id of the message that says why the server refused to save something. */
export const REFUSAL_TOAST_ID = 'not-written';

/**
 * Waits for an answer. If the request fails, it shows a message and returns false. With a `toastId`, the message about a
 * refused request stays until the user closes it.
 */
export async function toastOnMoneyError<T>(
  toasts: ToastService,
  answer: Promise<T>,
  formatError = (message: string) => message,
  toastId?: string,
): Promise<T | false> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    showRequestError(toasts, error, formatError, toastId);
    return false;
  }
}

function showRequestError(
  toasts: ToastService,
  { reason, message }: RequestError,
  formatError: (message: string) => string,
  toastId?: string,
): void {
  if (reason === 'lost') {
    // The server may or may not have done what was asked, so this message stays until the user closes it.
    void toasts.presentError(toastId ?? 'lost', message);
  } else if (toastId && reason === 'refused') {
    void toasts.presentError(REFUSAL_TOAST_ID, formatError(message));
  } else if (reason !== 'signedOut' && reason !== 'club') {
    // There is no message for the reason "club": the user has switched to another club, but the server still does what
    // they asked for. An error might make them pay twice.
    void toasts.presentToast(formatError(message));
  }
}
