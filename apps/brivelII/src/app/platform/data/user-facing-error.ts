/** An error whose message can be shown to the person. */
export class UserFacingError extends Error {}
