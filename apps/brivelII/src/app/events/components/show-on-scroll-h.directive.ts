import { Directive, ElementRef, inject, OnDestroy, TemplateRef, ViewContainerRef } from '@angular/core';

/** Content is drawn when it is this close to the visible part, in pixels. */
const SIDE_BUFFER = 60;

/** Draws its content only while the element around it is visible or nearly so. For a row that is scrolled sideways. */
@Directive({ selector: '[appShowOnScrollH]' })
export class ShowOnScrollHDirective implements OnDestroy {
  private readonly content = inject(TemplateRef);
  private readonly place = inject(ViewContainerRef);
  private readonly seen = new IntersectionObserver((entries) => this.draw(!!entries.at(-1)?.isIntersecting), {
    rootMargin: `0px ${SIDE_BUFFER}px`,
  });

  constructor() {
    const anchor: Node = inject(ElementRef).nativeElement;
    // The element isn't in the page yet when this runs.
    queueMicrotask(() => anchor.parentElement && this.seen.observe(anchor.parentElement));
  }

  ngOnDestroy(): void {
    this.seen.disconnect();
  }

  private draw(isNear: boolean): void {
    if (!isNear) {
      this.place.clear();
    } else if (!this.place.length) {
      this.place.createEmbeddedView(this.content).markForCheck();
    }
  }
}
