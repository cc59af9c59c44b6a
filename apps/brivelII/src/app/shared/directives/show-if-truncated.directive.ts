import { Directive, ElementRef, inject, input } from '@angular/core';

/** Hides a tooltip if its text is already fully visible in the element. */
@Directive({
  selector: '[tooltip][showIfTruncated]',
  host: { '(mouseenter)': 'updateTooltip()', '(focusin)': 'updateTooltip()' },
})
export class ShowIfTruncatedDirective {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** The CSS selector of the child element with the text. */
  readonly showIfTruncated = input.required<string>();

  protected updateTooltip(): void {
    const textElement = this.host.querySelector(this.showIfTruncated());
    if (!textElement) return;

    const isFullyVisible = textElement.scrollWidth <= textElement.clientWidth;
    this.host.classList.toggle('noToolTip', isFullyVisible);
  }
}
