import { Directive, ElementRef, inject } from '@angular/core';
import { MAX_ADDRESS_LENGTH, MAX_LINE_LENGTH, MAX_TEXT_LENGTH } from '@common/text-lengths';

/** Ends each field where the server would refuse what is typed into it, unless it has a length of its own. */
@Directive({ selector: 'ion-input:not([maxlength]), ion-textarea:not([maxlength])' })
export class LongestTextDirective {
  constructor() {
    const field = inject<ElementRef<HTMLIonInputElement | HTMLIonTextareaElement>>(ElementRef).nativeElement;
    const line = field.getAttribute('type') === 'url' ? MAX_ADDRESS_LENGTH : MAX_LINE_LENGTH;
    field.setAttribute('maxlength', String(field.localName === 'ion-input' ? line : MAX_TEXT_LENGTH));
  }
}
