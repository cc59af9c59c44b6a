import { Directive, ElementRef, inject, input } from '@angular/core';

/** Keeps a tooltip away while the text that it repeats can be read whole. */
@Directive({
  selector: '[tooltip][showIfTruncated]',
  host: { '(mouseenter)': 'check()', '(focusin)': 'check()' },
})
export class ShowIfTruncatedDirective {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** Finds the text within the element. */
  readonly showIfTruncated = input.required<string>();

  protected check(): void {
    const text = this.host.querySelector(this.showIfTruncated());
    if (text) {
      this.host.classList.toggle('noToolTip', text.scrollWidth <= text.clientWidth);
    }
  }
}
