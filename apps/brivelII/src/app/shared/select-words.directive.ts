import { afterRenderEffect, Directive, ElementRef, inject } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';

/** A list of choices that opens in the middle ends with two English buttons in every language. */
@Directive({ selector: 'ion-select' })
export class SelectWordsDirective {
  constructor() {
    const host = inject<ElementRef<HTMLIonSelectElement>>(ElementRef).nativeElement;
    const language = inject(LanguageService);
    afterRenderEffect(() => {
      const words = { cancelText: language.text('Cancel'), okText: language.text('Ok') };
      // Ionic takes its name for screen readers only once, away from here: what stands here now is in another language.
      const name = host.getAttribute('aria-label');
      Object.assign(host, words, name && { inheritedAttributes: { 'aria-label': name } });
    });
  }
}
