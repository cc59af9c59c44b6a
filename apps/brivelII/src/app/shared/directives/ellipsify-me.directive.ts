import { afterNextRender, Directive, ElementRef, inject } from '@angular/core';

/** Cuts a long text and gives it whole as a title. */
@Directive({
  selector: '[appEllipsifyMe]',
  host: {
    '[style.text-overflow]': "'ellipsis'",
    '[style.overflow]': "'hidden'",
    '[style.white-space]': "'nowrap'",
    '(mouseenter)': 'update()',
  },
})
export class EllipsifyMeDirective {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    // The font may come after the text, and changes its width.
    afterNextRender(() => setTimeout(() => this.update(), 300));
  }

  protected update(): void {
    if (this.host.clientWidth < this.host.scrollWidth) {
      this.host.title = this.host.textContent?.trim() ?? '';
    } else {
      this.host.removeAttribute('title');
    }
  }
}
