import { Directive, ElementRef, inject, OnDestroy, TemplateRef, ViewContainerRef } from '@angular/core';

/** Content is drawn when it is this close to the visible part, in pixels. */
const SIDE_BUFFER = 60;

/**
 * Draws its content only while the parent element is visible, or nearly visible. Use it in a row that scrolls sideways.
 */
@Directive({ selector: '[appShowOnScrollH]' })
export class ShowOnScrollHDirective implements OnDestroy {
  private readonly content = inject(TemplateRef);
  private readonly container = inject(ViewContainerRef);
  private readonly visibilityObserver = new IntersectionObserver(
    (entries) => {
      const latestEntry = entries.at(-1);
      this.updateContent(!!latestEntry?.isIntersecting);
    },
    { rootMargin: `0px ${SIDE_BUFFER}px` },
  );

  constructor() {
    const anchor: Node = inject(ElementRef).nativeElement;
    // Wait until the element is in the page.
    queueMicrotask(() => {
      if (anchor.parentElement) {
        this.visibilityObserver.observe(anchor.parentElement);
      }
    });
  }

  ngOnDestroy(): void {
    this.visibilityObserver.disconnect();
  }

  private updateContent(isNearlyVisible: boolean): void {
    const isDrawn = this.container.length > 0;
    if (!isNearlyVisible) {
      this.container.clear();
    } else if (!isDrawn) {
      this.container.createEmbeddedView(this.content).markForCheck();
    }
  }
}
