import { Directive, ElementRef, inject, type OnDestroy } from '@angular/core';

/** An open menu lies outside the part that holds it, and would stay when that goes: over a comment that is gone. */
@Directive({ selector: 'ion-popover' })
export class CloseWithOwnerDirective implements OnDestroy {
  private readonly popover = inject<ElementRef<HTMLIonPopoverElement>>(ElementRef).nativeElement;

  ngOnDestroy(): void {
    this.popover.animated = false;
    void this.popover.dismiss?.();
  }
}
