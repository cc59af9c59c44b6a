import { inject, Service } from '@angular/core';
import { BehaviorSubject, distinctUntilChanged, filter, type Observable, pairwise } from 'rxjs';
import { PlatformService } from './platform.service';

/** Knows whether the app is in the foreground or in the background. */
@Service()
export class AppStateService {
  private readonly isInBackground = new BehaviorSubject(document.visibilityState === 'hidden');
  readonly paused = this.isInBackground.pipe(distinctUntilChanged());
  /** Emits when the person returns to the app. */
  readonly resumed: Observable<unknown> = this.paused.pipe(
    pairwise(),
    filter(([, isPaused]) => !isPaused),
  );

  constructor() {
    if (inject(PlatformService).isNative) {
      void import('@capacitor/app').then(({ App }) =>
        App.addListener('appStateChange', ({ isActive }) => this.isInBackground.next(!isActive)),
      );
    } else {
      document.addEventListener('visibilitychange', () =>
        this.isInBackground.next(document.visibilityState === 'hidden'),
      );
    }
  }

  get isPaused(): boolean {
    return this.isInBackground.value;
  }
}
