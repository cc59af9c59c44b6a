/** An error whose message can be shown to the person. */
export class UserFacingError extends Error {}

/** Whether the person has cancelled something. Browsers report this as an error, for example when a link is shared. */
export const isCancellation = (error: unknown): boolean =>
  error instanceof DOMException && error.name === 'AbortError';
