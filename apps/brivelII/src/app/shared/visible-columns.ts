import { signal } from '@angular/core';

/** The drawn area is updated each time people scroll by this number of pixels. */
const UPDATE_STEP = 300;

/** Finds out which columns of a wide table should be drawn: the visible ones and some on both sides. */
export class VisibleColumns {
  /** The left and right end of the area that is drawn. */
  private readonly drawnArea = signal({ from: 0, to: 2 * innerWidth });

  /** Updates the area after the table was scrolled or resized. */
  updateArea(scroller: HTMLElement | undefined): void {
    if (!scroller) return;

    const roundedScrollLeft = Math.floor(scroller.scrollLeft / UPDATE_STEP) * UPDATE_STEP;
    const from = roundedScrollLeft - UPDATE_STEP;
    const to = from + scroller.clientWidth + 3 * UPDATE_STEP;
    const previousArea = this.drawnArea();
    const isChanged = previousArea.from !== from || previousArea.to !== to;
    if (isChanged) {
      this.drawnArea.set({ from, to });
    }
  }

  isDrawn(columnStart: number, columnWidth: number): boolean {
    const { from, to } = this.drawnArea();
    const columnEnd = columnStart + columnWidth;
    return columnStart < to && columnEnd > from;
  }
}
