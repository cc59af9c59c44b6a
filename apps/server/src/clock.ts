import { HOUR_MS } from '@common/time';
import { areas } from './areas';
import { runInBackground } from './background';
import { areaState, type World } from './world';

/** Lets the areas do what falls due by itself, such as to remind people of an event. */
class Clock {
  private last = Date.now();

  constructor(private readonly world: World) {}

  /** Hour by hour, as it would have been with a server that runs all the time. */
  advanceTo(time: number): void {
    while (this.last < time) {
      const since = this.last;
      this.last = Math.min(time, since + HOUR_MS);
      for (const { due } of areas) {
        runInBackground(() => due?.(this.world, since, this.last));
      }
    }
  }

  /** For who wants to see what people will get: as if so much more time had passed. */
  advanceBy(time: number): void {
    this.advanceTo(Math.max(this.last, Date.now()) + time);
  }
}

export const clockOf = areaState((world) => new Clock(world));
