import { Directive, ElementRef, inject } from '@angular/core';

/** The number of pixels from which a movement counts as dragging instead of a click. */
const CLICK = 4;

/** Lets people scroll a row by dragging it with the mouse. It has no scroll bar. */
@Directive({
  selector: '[appDragScroll]',
  host: {
    '(pointerdown)': 'start($event)',
    '(pointermove)': 'move($event)',
    '(pointerup)': 'stop()',
    '(pointerleave)': 'stop()',
    '(dragstart)': '$event.preventDefault()',
  },
})
export class DragScrollDirective {
  private readonly strip = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private from?: { x: number; left: number };
  private hasMoved = false;

  constructor() {
    // Use the capture phase, to stop the click before it reaches the elements in the row.
    this.strip.addEventListener('click', (event) => this.swallow(event), { capture: true });
  }

  protected start({ pointerType, button, clientX: x }: PointerEvent): void {
    this.hasMoved = false;
    if (pointerType === 'mouse' && !button) {
      this.from = { x, left: this.strip.scrollLeft };
    }
  }

  protected move(event: PointerEvent): void {
    if (!this.from) return;

    const moved = event.clientX - this.from.x;
    if (Math.abs(moved) < CLICK && !this.hasMoved) return;

    this.hasMoved = true;
    event.preventDefault();
    // Scroll snapping would prevent dragging.
    this.strip.style.scrollSnapType = 'none';
    // Continue to receive movements when the mouse leaves the row.
    this.strip.setPointerCapture(event.pointerId);
    this.strip.scrollLeft = this.from.left - moved;
  }

  protected stop(): void {
    this.from = undefined;
    this.strip.style.scrollSnapType = '';
  }

  /** Ignores the click at the end of dragging. */
  private swallow(event: Event): void {
    if (!this.hasMoved) return;
    this.hasMoved = false;
    event.stopPropagation();
    event.preventDefault();
  }
}
