import { afterNextRender, Directive, ElementRef, inject } from '@angular/core';

/** Cuts off a long text with an ellipsis, and shows the full text as a tooltip. */
@Directive({
  selector: '[appEllipsifyMe]',
  host: {
    '[style.text-overflow]': "'ellipsis'",
    '[style.overflow]': "'hidden'",
    '[style.white-space]': "'nowrap'",
    '(mouseenter)': 'updateTooltip()',
  },
})
export class EllipsifyMeDirective {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    // Wait for the font, which can change the width of the text.
    afterNextRender(() => setTimeout(() => this.updateTooltip(), 300));
  }

  protected updateTooltip(): void {
    const isTextCutOff = this.host.clientWidth < this.host.scrollWidth;
    if (isTextCutOff) {
      this.host.title = this.host.textContent?.trim() ?? '';
    } else {
      this.host.removeAttribute('title');
    }
  }
}
