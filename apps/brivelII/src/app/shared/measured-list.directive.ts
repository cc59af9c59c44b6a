import { CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { DestroyRef, Directive, inject } from '@angular/core';

/**
 * Measures a virtual list again when its size changes. In a dialog, the list is first measured during the opening
 * animation, when it is too small. Without this, it would show too few rows.
 */
@Directive({ selector: 'cdk-virtual-scroll-viewport' })
export class MeasuredListDirective {
  constructor() {
    const list = inject(CdkVirtualScrollViewport);
    const sized = new ResizeObserver(([entry]) => {
      // While another page covers the list, its height is 0. Ignore this.
      if (entry?.contentRect.height) {
        list.checkViewportSize();
      }
    });
    sized.observe(list.elementRef.nativeElement);
    inject(DestroyRef).onDestroy(() => sized.disconnect());
  }
}
