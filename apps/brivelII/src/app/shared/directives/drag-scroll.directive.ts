import { Directive, ElementRef, inject } from '@angular/core';

/** A shorter movement counts as a click. */
const DRAG_THRESHOLD_PX = 4;

/** Lets people scroll a row by dragging it with the mouse, because the row has no scroll bar. */
@Directive({
  selector: '[appDragScroll]',
  host: {
    '(pointerdown)': 'startDragging($event)',
    '(pointermove)': 'dragRow($event)',
    '(pointerup)': 'stopDragging()',
    '(pointerleave)': 'stopDragging()',
    '(dragstart)': '$event.preventDefault()',
  },
})
export class DragScrollDirective {
  private readonly row = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private dragStart?: { x: number; scrollLeft: number };
  private hasDragged = false;

  constructor() {
    // Use the capture phase, to stop the click before it reaches the elements in the row.
    this.row.addEventListener('click', (event) => this.ignoreClickAfterDragging(event), { capture: true });
  }

  protected startDragging({ pointerType, button, clientX }: PointerEvent): void {
    this.hasDragged = false;
    const isLeftMouseButton = pointerType === 'mouse' && button === 0;
    if (isLeftMouseButton) {
      this.dragStart = { x: clientX, scrollLeft: this.row.scrollLeft };
    }
  }

  protected dragRow(event: PointerEvent): void {
    if (!this.dragStart) return;

    const draggedPx = event.clientX - this.dragStart.x;
    const isStillClick = !this.hasDragged && Math.abs(draggedPx) < DRAG_THRESHOLD_PX;
    if (isStillClick) return;

    this.hasDragged = true;
    event.preventDefault();
    // Scroll snapping would prevent dragging.
    this.row.style.scrollSnapType = 'none';
    // Continue to receive movements when the mouse leaves the row.
    this.row.setPointerCapture(event.pointerId);
    this.row.scrollLeft = this.dragStart.scrollLeft - draggedPx;
  }

  protected stopDragging(): void {
    this.dragStart = undefined;
    this.row.style.scrollSnapType = '';
  }

  /** The browser also reports a click when people release the mouse after dragging. Ignore this click. */
  private ignoreClickAfterDragging(event: Event): void {
    if (!this.hasDragged) return;
    this.hasDragged = false;
    event.stopPropagation();
    event.preventDefault();
  }
}
