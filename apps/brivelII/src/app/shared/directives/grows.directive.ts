import { afterRenderEffect, Directive, ElementRef, inject, input } from '@angular/core';

/** Makes a text field as high as its text. It is only needed in browsers without `field-sizing: content`. */
@Directive({ selector: 'textarea[appGrows]' })
export class GrowsDirective {
  /** The text of the field. It is an input so that the height also changes when the text is cleared after sending. */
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
