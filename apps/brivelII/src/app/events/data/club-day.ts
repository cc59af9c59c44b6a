import { computed, DestroyRef, inject, Injectable, signal, type Signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';

const MINUTE = 60_000;

/** Now, to the minute, for screens that stay open. Call it while they are made. */
export function everyMinute(): Signal<number> {
  const now = signal(Date.now());
  const timer = setInterval(() => now.set(Date.now()), MINUTE);
  // Timers of a phone that sleeps come late.
  const wake = () => now.set(Date.now());
  document.addEventListener('visibilitychange', wake);
  inject(DestroyRef).onDestroy(() => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', wake);
  });
  return now;
}

/** One clock for all that are on the screen. */
@Injectable({ providedIn: 'root' })
class ClubDay {
  private readonly dates = inject(DateTimeService);
  private readonly now = everyMinute();
  readonly start = computed(() => this.dates.fromMillis(this.now()).startOf('day').toMillis());
}

/** Midnight of today where the club is, also after the next midnight. */
export const startOfToday = (): Signal<number> => inject(ClubDay).start;
