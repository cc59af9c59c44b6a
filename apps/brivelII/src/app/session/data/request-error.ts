import { UserFacingError } from '@app/platform/data/user-facing-error';

/**
 * Why it failed:
 * - `refused`: the server said no, and did nothing
 * - `club`: the club was changed before the answer came
 * - `lost`: it had left, never got its answer and may not be sent twice, so it may be done or not
 * - `late`: the server didn't answer in time
 * - `signedOut`: the session ended, or there is none
 */
export type FailureReason = 'refused' | 'club' | 'lost' | 'late' | 'signedOut';

/** Why a request brought nothing, in words for the person who waits for it. */
export class RequestError extends UserFacingError {
  override readonly name = 'RequestError';

  constructor(
    message?: string,
    readonly reason: FailureReason = 'refused',
    /** What the server sent along with its refusal. */
    readonly data?: unknown,
    /** The server's own words: the person reads them in their language, but only these tell which refusal it is. */
    readonly serverMessage = message ?? '',
  ) {
    super(message);
  }
}

/** False where nobody is left to miss the answer: the person went to another club, or logged out. */
export const isWorthReporting = (error: unknown): boolean =>
  error instanceof RequestError && !['club', 'signedOut'].includes(error.reason);
