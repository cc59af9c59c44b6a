/** Says in words for the person why something failed. */
export class UserFacingError extends Error {}
