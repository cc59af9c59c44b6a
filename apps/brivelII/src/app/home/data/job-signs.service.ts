import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS, type Job, type ProgressSlots } from '@app/area-slots';
import { lazyStream } from '@app/shared/data/lazy-stream';
import {
  combineLatest,
  distinctUntilChanged,
  map,
  type Observable,
  of,
  scan,
  startWith,
  switchMap,
  timer,
} from 'rxjs';

/**
 * The minimum time in milliseconds for which an icon is shown, and the delay before it appears. Otherwise it would only
 * flash.
 */
const longEnough = 1000;
const notAtOnce = 300;

/** Tells the icons for long tasks when to appear. Each observable is true while its icon is visible. */
@Injectable({ providedIn: 'root' })
export class JobSignsService {
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS).flatMap(({ progress }) => progress ?? []);

  /** Whether health data is being read. The fitness league shows this itself. */
  readonly health = this.follow((slots) => slots.fitnessLoading, false).pipe(
    scan(
      (shown, loading) => {
        if (loading) return document.querySelector('.strivoBase') ? shown : { on: true, since: Date.now() };
        return { ...shown, on: false };
      },
      { on: false, since: 0 },
    ),
    switchMap(({ on, since }) => {
      const left = since + longEnough - Date.now();
      return on || left <= 0 ? of(on) : timer(left).pipe(map(() => false));
    }),
    distinctUntilChanged(),
  );

  readonly uploads = this.follow((slots) => slots.uploadsPending, []).pipe(
    map((pending) => !!pending?.length),
    distinctUntilChanged(),
  );

  readonly media = this.follow((slots) => slots.mediaUpload, '').pipe(
    switchMap((state) => (state === 'show-banner' ? timer(notAtOnce).pipe(map(() => true)) : of(false))),
  );

  readonly renders = this.follow((slots) => slots.renders, 0).pipe(
    map((count) => count > 0),
    distinctUntilChanged(),
  );

  async openUploads(): Promise<void> {
    for (const { openUploads } of this.slots) {
      await openUploads?.(this.injector);
    }
  }

  private follow<T>(
    choose: (slots: ProgressSlots) => Job<Observable<T>> | undefined,
    none: T,
  ): Observable<T> {
    const jobs = this.slots.flatMap((slots) => choose(slots) ?? []);
    if (!jobs.length) return of(none);
    return combineLatest(jobs.map((job) => lazyStream(job, this.injector))).pipe(
      map(([first]) => first as T),
      startWith(none),
    );
  }
}
