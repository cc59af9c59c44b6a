import { inject, Injector, Service } from '@angular/core';
import { AREA_SLOTS, type Job } from '@app/area-slots';
import { combineLatest, map, type Observable, of, startWith } from 'rxjs';
import { FirstViewService } from './first-view.service';
import { lazyStream } from './lazy-stream';

/** Counts new items, such as unread messages. The app shows these numbers on its tabs and on the person's own photo. */
@Service()
export class BadgesService {
  private readonly firstView = inject(FirstViewService);
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS);

  newItemCount(tabName: string): Observable<number> {
    const counts = this.slots
      .flatMap(({ badges }) => badges?.[tabName] ?? [])
      .map((loadCount) => this.countAfterFirstPage(loadCount));
    if (!counts.length) return of(0);
    return combineLatest(counts).pipe(
      map((numbers) => numbers.reduce((sum, number) => sum + (number || 0), 0)),
    );
  }

  private countAfterFirstPage(loadCount: Job<Observable<number>>): Observable<number> {
    const delayedJob = this.firstView.delayUntilFirstPageVisible(loadCount);
    return lazyStream(delayedJob, this.injector).pipe(startWith(0));
  }
}
