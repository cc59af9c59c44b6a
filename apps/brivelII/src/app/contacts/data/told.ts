import type { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';

/** The answer, or false after a refusal, which the person is told in the server's words. */
export async function told<T>(toasts: ToastService, answer: Promise<T>): Promise<T | false> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    void toasts.presentToast(error.message);
    return false;
  }
}
