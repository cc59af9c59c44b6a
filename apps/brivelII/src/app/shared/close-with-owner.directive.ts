import { Directive, ElementRef, inject, type OnDestroy } from '@angular/core';

/**
 * Closes an open popover when the component that contains it is destroyed. Ionic moves popovers elsewhere in the page,
 * so they would stay open.
 */
@Directive({ selector: 'ion-popover' })
export class CloseWithOwnerDirective implements OnDestroy {
  private readonly popover = inject<ElementRef<HTMLIonPopoverElement>>(ElementRef).nativeElement;

  ngOnDestroy(): void {
    this.popover.animated = false;
    void this.popover.dismiss?.();
  }
}
