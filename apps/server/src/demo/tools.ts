/** Returns a time of day, a number of days from today. */
export function daysFromToday(days: number, hours = 0, minutes = 0): number {
  const date = new Date();
  date.setDate(date.getDate() + days);
  return date.setHours(hours, minutes, 0, 0);
}

/** Random numbers that are the same at every start. */
export class Dice {
  constructor(private seed: number) {}

  /** Returns a number from 0 up to 1. */
  roll(): number {
    this.seed = (this.seed + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.seed ^ (this.seed >>> 15), 1 | this.seed);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }

  /** Returns a whole number from `from` to `to`, both included. */
  between(from: number, to: number): number {
    return from + Math.floor(this.roll() * (to - from + 1));
  }

  pick<T>(choices: readonly [T, ...T[]] | readonly T[]): T {
    return choices[Math.floor(this.roll() * choices.length)] as T;
  }

  /** Returns true with this probability, where 1 means always. */
  chance(share: number): boolean {
    return this.roll() < share;
  }
}
