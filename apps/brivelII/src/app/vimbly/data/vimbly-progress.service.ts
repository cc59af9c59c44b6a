import { Injectable } from '@angular/core';
import type { Push } from '@common/wire/wire';
import { BehaviorSubject, map, type Observable, Subject } from 'rxjs';

/** Tracks which posts the server is currently generating for the person. */
@Injectable({ providedIn: 'root' })
export class VimblyProgressService {
  /** Posts that are open in the builder. If they fail, the error is shown there. */
  readonly watched = new Set<number>();
  private readonly making = new BehaviorSubject<readonly number[]>([]);
  readonly vimblyProgress: Observable<number> = this.making.pipe(map(({ length }) => length));
  /** Emits results whose push was lost, because there was no connection. */
  readonly missed = new Subject<Push<'vimblyGenerate'>>();

  incrementProgress(vimblyPostId: number): void {
    if (!this.isMaking(vimblyPostId)) {
      this.making.next([...this.making.value, vimblyPostId]);
    }
  }

  /** Removes a post that is finished. It may have been started on another device. */
  decreaseProgress(vimblyPostId?: number): void {
    this.making.next(this.making.value.filter((id) => id !== vimblyPostId));
  }

  isMaking(vimblyPostId: number): boolean {
    return this.making.value.includes(vimblyPostId);
  }
}
