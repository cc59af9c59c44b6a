import { HOUR_MS } from '@common/time';
import { areaState } from './area-state';
import { areas } from './areas';
import { runInBackground } from './background';
import type { World } from './world';

/** Starts the regular work of all areas when it is due, such as reminding members of an event. */
class Clock {
  private lastRunAt = Date.now();

  constructor(private readonly world: World) {}

  /**
   * Does everything that is due until this time. It goes forward hour by hour, as if the server had run all the time.
   */
  advanceTo(time: number): void {
    while (this.lastRunAt < time) {
      const since = this.lastRunAt;
      this.lastRunAt = Math.min(time, since + HOUR_MS);
      for (const { due: doWhatIsDue } of areas) {
        runInBackground(() => doWhatIsDue?.(this.world, since, this.lastRunAt));
      }
    }
  }

  /**
   * Moves the clock forward, and does everything that is due by the new time. Developers use this to see which messages
   * members will get.
   */
  advanceBy(durationMs: number): void {
    this.advanceTo(Math.max(this.lastRunAt, Date.now()) + durationMs);
  }
}

export const clockOf = areaState((world) => new Clock(world));
