import { signal } from '@angular/core';

/** In pixels. */
const STEP = 300;

/** Which columns of a wide table are worth drawing: those in sight, and some on both sides. */
export class VisibleColumns {
  /** What is in sight from left to right, in steps. */
  private readonly sight = signal({ from: 0, to: 2 * innerWidth });

  /** After the table was scrolled, or has another size. */
  look(scroller: HTMLElement | undefined): void {
    if (!scroller) return;
    const from = Math.floor(scroller.scrollLeft / STEP) * STEP - STEP;
    const to = from + scroller.clientWidth + 3 * STEP;
    const before = this.sight();
    if (before.from !== from || before.to !== to) {
      this.sight.set({ from, to });
    }
  }

  has(start: number, width: number): boolean {
    const { from, to } = this.sight();
    return start < to && start + width > from;
  }
}
