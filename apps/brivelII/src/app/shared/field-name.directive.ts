import { DestroyRef, Directive, ElementRef, inject } from '@angular/core';

type LabelledElement = HTMLIonInputElement | HTMLIonTextareaElement | HTMLIonSegmentButtonElement;

/**
 * Updates the name for screen readers when an element's `aria-label` changes, for example with the language. Ionic only
 * copies the first one to the field or button inside.
 */
@Directive({ selector: 'ion-input, ion-textarea, ion-fab-button, ion-menu-button, ion-segment-button' })
export class FieldNameDirective {
  constructor() {
    const host = inject<ElementRef<LabelledElement>>(ElementRef).nativeElement;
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
