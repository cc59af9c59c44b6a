import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { combineLatest, map, type Observable, of, startWith } from 'rxjs';
import { FirstViewService } from './first-view.service';
import { lazyStream } from './lazy-stream';

/** Counts the new items for each tab. The count "profile" belongs to the person's own photo in the header. */
@Injectable({ providedIn: 'root' })
export class BadgesService {
  private readonly firstView = inject(FirstViewService);
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS);

  count(name: string): Observable<number> {
    const counts = this.slots
      .flatMap(({ badges }) => badges?.[name] ?? [])
      .map((count) => lazyStream(this.firstView.after(count), this.injector).pipe(startWith(0)));
    return counts.length
      ? combineLatest(counts).pipe(map((all) => all.reduce((sum, count) => sum + (count || 0), 0)))
      : of(0);
  }
}
