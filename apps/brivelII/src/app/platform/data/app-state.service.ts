import { inject, Injectable } from '@angular/core';
import { BehaviorSubject, distinctUntilChanged, filter, type Observable, pairwise } from 'rxjs';
import { PlatformService } from './platform.service';

/** Whether the person looks at the app, or has it in the background. */
@Injectable({ providedIn: 'root' })
export class AppStateService {
  private readonly state = new BehaviorSubject(document.visibilityState === 'hidden');
  readonly paused = this.state.pipe(distinctUntilChanged());
  /** The person comes back to the app. */
  readonly resumed: Observable<unknown> = this.paused.pipe(
    pairwise(),
    filter(([, isPaused]) => !isPaused),
  );

  constructor() {
    if (inject(PlatformService).isNative) {
      void import('@capacitor/app').then(({ App }) =>
        App.addListener('appStateChange', ({ isActive }) => this.state.next(!isActive)),
      );
    } else {
      document.addEventListener('visibilitychange', () =>
        this.state.next(document.visibilityState === 'hidden'),
      );
    }
  }

  get isPaused(): boolean {
    return this.state.value;
  }
}
