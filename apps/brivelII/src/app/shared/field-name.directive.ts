import { DestroyRef, Directive, ElementRef, inject } from '@angular/core';

type Field = HTMLIonInputElement | HTMLIonTextareaElement;

/** Ionic hands a field's name on to the browser's own only once: a later one, such as its new number, goes the same way. */
@Directive({ selector: 'ion-input, ion-textarea' })
export class FieldNameDirective {
  constructor() {
    const host = inject<ElementRef<Field>>(ElementRef).nativeElement;
    const names = new MutationObserver(async () => {
      const name = host.getAttribute('aria-label');
      if (name) (await host.getInputElement()).setAttribute('aria-label', name);
    });
    names.observe(host, { attributeFilter: ['aria-label'] });
    inject(DestroyRef).onDestroy(() => names.disconnect());
  }
}
