import { RequestError } from './request-error';

/** Lets `work` go on in the background. Failed requests are ignored, and other errors are logged with the name `what`. */
export function runInBackground(work: Promise<unknown>, what: string): void {
  work.catch((error) => {
    if (!(error instanceof RequestError)) {
      console.error(`${what} failed`, error);
    }
  });
}
