/** Returns the time of a day before or after today. For example, `daysFromToday(-7, 14)` is two o’clock, a week ago. */
export function daysFromToday(days: number, hours = 0, minutes = 0): number {
  const date = new Date();
  date.setDate(date.getDate() + days);
  return date.setHours(hours, minutes, 0, 0);
}

const SEED_STEP = 0x6d2b79f5;

/** Mixes the bits of a number. Similar numbers then have very different results, which are from 0 up to 2 ** 32. */
function mixBits(seed: number): number {
  let mixed = Math.imul(seed ^ (seed >>> 15), 1 | seed);
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
  return (mixed ^ (mixed >>> 14)) >>> 0;
}

/** Creates random numbers. The same seed always gives the same numbers, so the demo data doesn’t change. */
export class Dice {
  constructor(private seed: number) {}

  /** Returns a number from 0 up to 1. */
  roll(): number {
    this.seed = (this.seed + SEED_STEP) | 0;
    return mixBits(this.seed) / 2 ** 32;
  }

  /** Returns a whole number from `from` to `to`, both included. */
  between(from: number, to: number): number {
    return from + Math.floor(this.roll() * (to - from + 1));
  }

  pick<T>(choices: readonly [T, ...T[]] | readonly T[]): T {
    return choices[Math.floor(this.roll() * choices.length)] as T;
  }

  /** Returns true with this probability, from 0 to 1. */
  chance(probability: number): boolean {
    return this.roll() < probability;
  }
}
