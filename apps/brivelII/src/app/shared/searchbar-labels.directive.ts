import { afterRenderEffect, Directive, ElementRef, inject } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';

/** Translates the labels of a search field for screen readers, because Ionic's are always English. */
@Directive({ selector: 'ion-searchbar' })
export class SearchbarLabelsDirective {
  constructor() {
    const host = inject<ElementRef<HTMLIonSearchbarElement>>(ElementRef).nativeElement;
    const language = inject(LanguageService);
    // Run after rendering, when the placeholder is already translated.
    afterRenderEffect(() => {
      const [search, clear] = ['Search', 'ClearSearch'].map((key) => language.text(key)) as [string, string];
      void host.getInputElement().then((field) => {
        field?.setAttribute('aria-label', host.getAttribute('aria-label') || host.placeholder || search);
        host.querySelector('.searchbar-clear-button')?.setAttribute('aria-label', clear);
      });
    });
  }
}
