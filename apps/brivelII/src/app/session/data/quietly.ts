import { RequestError } from './request-error';

/** Handles the errors of work that nobody waits for. Failed requests are ignored, and other errors are logged. */
export function runInBackground(work: Promise<unknown>, name: string): void {
  work.catch((error) => {
    if (!(error instanceof RequestError)) {
      console.error(`${name} failed`, error);
    }
  });
}
