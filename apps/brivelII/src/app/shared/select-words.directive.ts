import { afterRenderEffect, Directive, ElementRef, inject } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';

/** Translates the buttons in the dialog of an `ion-select`, because Ionic's are always English. */
@Directive({ selector: 'ion-select' })
export class SelectWordsDirective {
  constructor() {
    const host = inject<ElementRef<HTMLIonSelectElement>>(ElementRef).nativeElement;
    const language = inject(LanguageService);
    afterRenderEffect(() => {
      const words = { cancelText: language.text('Cancel'), okText: language.text('Ok') };
      // Ionic reads the `aria-label` only once and then removes it. If there is one now, the language has changed.
      const name = host.getAttribute('aria-label');
      Object.assign(host, words, name && { inheritedAttributes: { 'aria-label': name } });
    });
  }
}
