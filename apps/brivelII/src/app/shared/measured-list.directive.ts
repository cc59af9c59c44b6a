import { CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { DestroyRef, Directive, inject } from '@angular/core';

/**
 * A list in a dialog is measured while the dialog still grows. It would go on with so few rows, and who goes through them
 * with the keyboard would come to an end that is none.
 */
@Directive({ selector: 'cdk-virtual-scroll-viewport' })
export class MeasuredListDirective {
  constructor() {
    const list = inject(CdkVirtualScrollViewport);
    const sized = new ResizeObserver(([entry]) => {
      // A page under another one has no size, and keeps its rows.
      if (entry?.contentRect.height) {
        list.checkViewportSize();
      }
    });
    sized.observe(list.elementRef.nativeElement);
    inject(DestroyRef).onDestroy(() => sized.disconnect());
  }
}
