/*
 * Signals 'shouldHide' before a piece of async work and 'shouldShow' after it, and passes the
 * work's result through.
 */
import { Service } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

/** Hides the builder's preview while another page covers it. */
@Service()
export class VimblyPlayerVisService {
  readonly playerSubject = new BehaviorSubject<'' | 'shouldHide' | 'shouldShow'>('');
  readonly playerSubjectOb: Observable<string> = this.playerSubject;

  async whileHidden<Result>(work: () => Promise<Result>): Promise<Result> {
    this.playerSubject.next('shouldHide');
    try {
      return await work();
    } finally {
      // Also runs if the work rejects, so 'shouldHide' isn't left as the last value.
      this.playerSubject.next('shouldShow');
    }
  }
}
