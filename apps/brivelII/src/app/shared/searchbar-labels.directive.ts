import { afterRenderEffect, Directive, ElementRef, inject } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';

/** The names that a search field has for screen readers are English in every language. */
@Directive({ selector: 'ion-searchbar' })
export class SearchbarLabelsDirective {
  constructor() {
    const host = inject<ElementRef<HTMLIonSearchbarElement>>(ElementRef).nativeElement;
    const language = inject(LanguageService);
    // What stands in the empty field is in the new language by then.
    afterRenderEffect(() => {
      const [search, clear] = ['Search', 'ClearSearch'].map((key) => language.text(key)) as [string, string];
      void host.getInputElement().then((field) => {
        field?.setAttribute('aria-label', host.getAttribute('aria-label') || host.placeholder || search);
        host.querySelector('.searchbar-clear-button')?.setAttribute('aria-label', clear);
      });
    });
  }
}
