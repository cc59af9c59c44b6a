import { Injectable } from '@angular/core';
import type { Push } from '@common/wire/wire';
import { BehaviorSubject, map, type Observable, Subject } from 'rxjs';

/** How many graphics and videos the server is making for the person. */
@Injectable({ providedIn: 'root' })
export class VimblyProgressService {
  /** Posts that are open where they are made, which is told there when they fail. */
  readonly watched = new Set<number>();
  private readonly making = new BehaviorSubject<readonly number[]>([]);
  readonly vimblyProgress: Observable<number> = this.making.pipe(map(({ length }) => length));
  /** What the server made while there was no connection, which would have brought the word of it. */
  readonly missed = new Subject<Push<'vimblyGenerate'>>();

  incrementProgress(vimblyPostId: number): void {
    if (!this.isMaking(vimblyPostId)) {
      this.making.next([...this.making.value, vimblyPostId]);
    }
  }

  /** One that was started elsewhere may end here. */
  decreaseProgress(vimblyPostId?: number): void {
    this.making.next(this.making.value.filter((id) => id !== vimblyPostId));
  }

  isMaking(vimblyPostId: number): boolean {
    return this.making.value.includes(vimblyPostId);
  }
}
