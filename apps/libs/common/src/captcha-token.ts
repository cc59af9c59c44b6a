/** Stands for the proof that a person acts, where no service for it is set up. The local server takes it. */
export function localCaptchaToken(action: string): string {
  return `person:${action}`;
}
