import { inject, Injector, Service } from '@angular/core';
import { AREA_SLOTS, type Job, type ProgressSlots } from '@app/area-slots';
import { lazyStream } from '@app/shared/data/lazy-stream';
import { distinctUntilChanged, map, type Observable, of, scan, startWith, switchMap, timer } from 'rxjs';

/** How long an icon is visible at least. Otherwise it would only flash. */
const MIN_ICON_MS = 1000;
/** How long an upload must take before its banner appears. */
const BANNER_DELAY_MS = 300;

interface IconState {
  isVisible: boolean;
  shownAt: number;
}

/** Tells the icons for long tasks when to appear. Each observable is true while its icon is visible. */
@Service()
export class JobSignsService {
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS).flatMap(({ progress }) => progress ?? []);

  /** Whether health data is being read. The fitness league shows this itself. */
  readonly isReadingHealthData = this.watchProgress((slots) => slots.fitnessLoading, false).pipe(
    scan(updateIconState, { isVisible: false, shownAt: 0 }),
    switchMap((icon) => hideAfterMinimumTime(icon)),
    distinctUntilChanged(),
  );

  readonly hasPendingUploads = this.watchProgress((slots) => slots.uploadsPending, []).pipe(
    map((pending) => !!pending?.length),
    distinctUntilChanged(),
  );

  readonly isUploadingMedia = this.watchProgress((slots) => slots.mediaUpload, '').pipe(
    switchMap((state) =>
      state === 'show-banner' ? timer(BANNER_DELAY_MS).pipe(map(() => true)) : of(false),
    ),
  );

  readonly isCreatingGraphics = this.watchProgress((slots) => slots.renders, 0).pipe(
    map((count) => count > 0),
    distinctUntilChanged(),
  );

  async openUploads(): Promise<void> {
    for (const { openUploads } of this.slots) {
      await openUploads?.(this.injector);
    }
  }

  /** Watches the work that an area reports in one of its slots. Starts with `initialValue`. */
  private watchProgress<T>(
    chooseSlot: (slots: ProgressSlots) => Job<Observable<T>> | undefined,
    initialValue: T,
  ): Observable<T> {
    const loadProgress = this.slots.map(chooseSlot).find((slot) => !!slot);
    if (!loadProgress) return of(initialValue);

    return lazyStream(loadProgress, this.injector).pipe(startWith(initialValue));
  }
}

/** Shows the icon while health data is being read, but not in the fitness league. */
function updateIconState(icon: IconState, isReadingHealthData: boolean): IconState {
  if (!isReadingHealthData) return { ...icon, isVisible: false };

  const isInFitnessLeague = document.querySelector('.strivoBase') !== null;
  return isInFitnessLeague ? icon : { isVisible: true, shownAt: Date.now() };
}

/** Emits whether the icon is visible. If it has only just appeared, it stays for a moment. */
function hideAfterMinimumTime({ isVisible, shownAt }: IconState): Observable<boolean> {
  const remainingMs = shownAt + MIN_ICON_MS - Date.now();
  if (isVisible || remainingMs <= 0) return of(isVisible);

  return timer(remainingMs).pipe(map(() => false));
}
