import { Service } from '@angular/core';
import type { Push } from '@common/wire/wire';
import { BehaviorSubject, map, type Observable, Subject } from 'rxjs';

/** Tracks which posts the server is currently generating for the user. */
@Service()
export class VimblyProgressService {
  /** The ids of posts that are open in the builder. The builder shows their errors itself. */
  readonly postsInBuilder = new Set<number>();
  private readonly generatingIds = new BehaviorSubject<readonly number[]>([]);
  readonly vimblyProgress: Observable<number> = this.generatingIds.pipe(map(({ length }) => length));
  /** Emits results whose push was lost, because there was no connection. */
  readonly missedResults = new Subject<Push<'vimblyGenerate'>>();

  incrementProgress(vimblyPostId: number): void {
    if (!this.isGenerating(vimblyPostId)) {
      this.generatingIds.next([...this.generatingIds.value, vimblyPostId]);
    }
  }

  /** Removes a post that is finished. Posts that were started on another device aren't in the list. */
  decreaseProgress(vimblyPostId?: number): void {
    this.generatingIds.next(this.generatingIds.value.filter((id) => id !== vimblyPostId));
  }

  isGenerating(vimblyPostId: number): boolean {
    return this.generatingIds.value.includes(vimblyPostId);
  }
}
