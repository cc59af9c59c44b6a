/** The time of day, so many days from today. */
export function at(days: number, hours = 0, minutes = 0): number {
  const date = new Date();
  date.setDate(date.getDate() + days);
  return date.setHours(hours, minutes, 0, 0);
}

/** Chance that falls the same way at every start. */
export class Dice {
  constructor(private seed: number) {}

  /** From 0 up to 1. */
  roll(): number {
    this.seed = (this.seed + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.seed ^ (this.seed >>> 15), 1 | this.seed);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }

  /** A whole number, both ends included. */
  between(from: number, to: number): number {
    return from + Math.floor(this.roll() * (to - from + 1));
  }

  pick<T>(choices: readonly [T, ...T[]] | readonly T[]): T {
    return choices[Math.floor(this.roll() * choices.length)] as T;
  }

  /** True so many times out of 1. */
  chance(share: number): boolean {
    return this.roll() < share;
  }
}
