import { ErrorHandler, Injectable } from '@angular/core';
import { RequestError } from './request-error';

/** Takes the errors that nothing caught. */
@Injectable()
export class AppErrorHandler extends ErrorHandler {
  override handleError(error: unknown): void {
    // Without a connection, or after a change of the club, much ends that nobody waits for any more.
    if (error instanceof RequestError && error.reason !== 'refused') console.info(error.message);
    else super.handleError(error);
  }
}
