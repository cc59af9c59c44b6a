import { UserFacingError } from '@app/platform/data/user-facing-error';

/**
 * Why a request failed:
 * - `refused`: the server refused it and did nothing
 * - `club`: the person changed to another club before the answer came
 * - `lost`: the answer got lost, and the request may not be sent twice. The server may have carried it out or not
 * - `late`: the server didn't answer in time
 * - `signedOut`: nobody is signed in, or the session has ended
 */
export type FailureReason = 'refused' | 'club' | 'lost' | 'late' | 'signedOut';

/** A failed request. Its message can be shown to the person. */
export class RequestError extends UserFacingError {
  override readonly name = 'RequestError';

  constructor(
    message?: string,
    readonly reason: FailureReason = 'refused',
    /** Data that the server sent with its refusal. */
    readonly data?: unknown,
    /** The server's message before translation. Use it to recognise a certain refusal. */
    readonly serverMessage = message ?? '',
  ) {
    super(message);
  }
}

/**
 * Whether the person should see why a request failed. If they have changed the club or signed out, they don't wait for
 * the answer any more.
 */
export function isWorthReporting(error: unknown): boolean {
  return error instanceof RequestError && !['club', 'signedOut'].includes(error.reason);
}
