import { Directive, ElementRef, inject } from '@angular/core';

/** So far a press moves before it is no click any more. */
const CLICK = 4;

/** A strip without a scroll bar, which a mouse moves by dragging it. */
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
    // Before it reaches what stands in the strip.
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
    // It would hold the strip where it is.
    this.strip.style.scrollSnapType = 'none';
    // Also past the end of the strip.
    this.strip.setPointerCapture(event.pointerId);
    this.strip.scrollLeft = this.from.left - moved;
  }

  protected stop(): void {
    this.from = undefined;
    this.strip.style.scrollSnapType = '';
  }

  /** Where the drag ends, nothing was meant to be chosen. */
  private swallow(event: Event): void {
    if (!this.hasMoved) return;
    this.hasMoved = false;
    event.stopPropagation();
    event.preventDefault();
  }
}
