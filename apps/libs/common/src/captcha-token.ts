/** Replaces the token of a captcha service if none is set up. Only the local server accepts it. */
export function localCaptchaToken(action: string): string {
  return `person:${action}`;
}
