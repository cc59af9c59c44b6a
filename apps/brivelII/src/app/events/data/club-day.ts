import { computed, DestroyRef, inject, signal, type Signal } from '@angular/core';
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

/** Midnight of today where the club is, also after the next midnight. */
export function startOfToday(now = everyMinute()): Signal<number> {
  const dates = inject(DateTimeService);
  return computed(() => dates.fromMillis(now()).startOf('day').toMillis());
}
