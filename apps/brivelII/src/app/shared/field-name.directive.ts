import { DestroyRef, Directive, ElementRef, inject } from '@angular/core';

type Named = HTMLIonInputElement | HTMLIonTextareaElement | HTMLIonSegmentButtonElement;

/**
 * Ionic hands a name on to the field or button within only once: a later one, such as its new number or that of another
 * language, goes the same way.
 */
@Directive({ selector: 'ion-input, ion-textarea, ion-fab-button, ion-menu-button, ion-segment-button' })
export class FieldNameDirective {
  constructor() {
    const host = inject<ElementRef<Named>>(ElementRef).nativeElement;
    const names = new MutationObserver(async () => {
      const name = host.getAttribute('aria-label');
      if (!name) return;
      const within =
        'getInputElement' in host ? await host.getInputElement() : host.shadowRoot?.querySelector('button');
      within?.setAttribute('aria-label', name);
    });
    names.observe(host, { attributeFilter: ['aria-label'] });
    inject(DestroyRef).onDestroy(() => names.disconnect());
  }
}
