import type { CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { afterNextRender, DestroyRef, ElementRef, inject } from '@angular/core';

/** Lists in a dialog are measured while it still grows, and would go on with so few rows. Call it in the constructor. */
export function measuredAgain(lists: () => readonly (CdkVirtualScrollViewport | undefined)[]): void {
  const { nativeElement } = inject<ElementRef<HTMLElement>>(ElementRef);
  const destroyed = inject(DestroyRef);
  afterNextRender(() => {
    const grown = new ResizeObserver(() => lists().forEach((list) => list?.checkViewportSize()));
    grown.observe(nativeElement);
    destroyed.onDestroy(() => grown.disconnect());
  });
}
