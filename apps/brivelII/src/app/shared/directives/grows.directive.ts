import { afterRenderEffect, Directive, ElementRef, inject, input } from '@angular/core';

/** Makes a text field as high as its text, for browsers that don't support `field-sizing: content`. */
@Directive({ selector: 'textarea[appGrows]' })
export class GrowsDirective {
  /** The current text of the field. The height has to change with it, also when the text is cleared after sending. */
  readonly appGrows = input.required<string>();

  constructor() {
    if (CSS.supports('field-sizing', 'content')) return;
    const field = inject<ElementRef<HTMLTextAreaElement>>(ElementRef).nativeElement;
    afterRenderEffect(() => {
      this.appGrows();
      field.style.blockSize = 'auto';
      // On a hidden page, the height is 0.
      if (field.scrollHeight) {
        field.style.blockSize = `${field.scrollHeight}px`;
      }
    });
  }
}
