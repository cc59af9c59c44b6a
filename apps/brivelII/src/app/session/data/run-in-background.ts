import { RequestError } from './request-error';

/** Handles the errors of work that nobody waits for. */
export function runInBackground(work: Promise<unknown>, name: string): void {
  work.catch((error) => logUnexpectedError(error, name));
}

/** Logs an error, unless it is only a request that has failed. */
export function logUnexpectedError(error: unknown, name: string): void {
  if (!(error instanceof RequestError)) {
    console.error(`${name} failed`, error);
  }
}
