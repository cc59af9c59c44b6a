import { HOUR_MS } from '@common/time';
import { areas } from './areas';
import { runInBackground } from './background';
import { areaState, type World } from './world';

/** Runs what areas do at certain times, such as reminders of events. */
class Clock {
  private lastRunAt = Date.now();

  constructor(private readonly world: World) {}

  /** Advances hour by hour, as on a server that runs all the time. */
  advanceTo(time: number): void {
    while (this.lastRunAt < time) {
      const since = this.lastRunAt;
      this.lastRunAt = Math.min(time, since + HOUR_MS);
      for (const { due } of areas) {
        runInBackground(() => due?.(this.world, since, this.lastRunAt));
      }
    }
  }

  /** Advances the clock as if this many milliseconds had passed, to see what people will receive. */
  advanceBy(durationMs: number): void {
    this.advanceTo(Math.max(this.lastRunAt, Date.now()) + durationMs);
  }
}

export const clockOf = areaState((world) => new Clock(world));
