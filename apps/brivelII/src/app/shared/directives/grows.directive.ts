import { afterRenderEffect, Directive, ElementRef, inject, input } from '@angular/core';

/** For a field with `field-sizing: content`, in browsers that don't know it: as high as the text in it. */
@Directive({ selector: 'textarea[appGrows]' })
export class GrowsDirective {
  /** What is written there, also when it was emptied by sending. */
  readonly appGrows = input.required<string>();

  constructor() {
    if (CSS.supports('field-sizing', 'content')) return;
    const field = inject<ElementRef<HTMLTextAreaElement>>(ElementRef).nativeElement;
    afterRenderEffect(() => {
      this.appGrows();
      field.style.blockSize = 'auto';
      // On a page that is hidden it has none.
      if (field.scrollHeight) {
        field.style.blockSize = `${field.scrollHeight}px`;
      }
    });
  }
}
