import { signal } from '@angular/core';

/** The number of pixels after which the visible area is updated. */
const STEP = 300;

/** Finds out which columns of a wide table should be drawn: the visible ones and some on both sides. */
export class VisibleColumns {
  /** The left and right end of the area that is drawn. */
  private readonly sight = signal({ from: 0, to: 2 * innerWidth });

  /** Updates the area after the table was scrolled or resized. */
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
