import { Injectable } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

/** How many graphics and videos the server is making for the person. */
@Injectable({ providedIn: 'root' })
export class VimblyProgressService {
  /** Posts that are open where they are made, which is told there when they fail. */
  readonly watched = new Set<number>();
  private readonly vimblyProgressSubject = new BehaviorSubject(0);
  readonly vimblyProgress: Observable<number> = this.vimblyProgressSubject;

  incrementProgress(): void {
    this.vimblyProgressSubject.next(this.vimblyProgressSubject.value + 1);
  }

  /** One that was started elsewhere may end here. */
  decreaseProgress(): void {
    this.vimblyProgressSubject.next(Math.max(0, this.vimblyProgressSubject.value - 1));
  }
}
