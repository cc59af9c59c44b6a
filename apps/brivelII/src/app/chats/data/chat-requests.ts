import { runInBackground as runNamedWork } from '@app/session/data/run-in-background';
import { RequestError } from '@app/session/data/websocket.service';
import type { Conversation, OtherAdultNeeded } from '@common/wire/chats';

/** The value of `deleted` for something that isn't deleted. */
export const NOT_DELETED = -1;

/** The fields with which a request names a conversation. */
export const conversationKey = ({ conversationId, conversationHash }: Conversation) => ({
  conversationId,
  conversationHash,
});

/** Whether the server has refused something because an adult would be alone with a child. */
export function needsOtherAdult({ data }: RequestError): boolean {
  return !!(data as Partial<OtherAdultNeeded> | undefined)?.needsOtherAdult;
}

/** Does work for which nobody waits. Its errors are logged. */
export function runInBackground(work: Promise<unknown>): void {
  runNamedWork(work, 'The chats');
}

/** Logs an error, unless it is a `RequestError`. These are common, for example without a connection. */
export function logUnexpectedError(error: unknown): undefined {
  if (!(error instanceof RequestError)) {
    console.error('The chats failed', error);
  }
}
