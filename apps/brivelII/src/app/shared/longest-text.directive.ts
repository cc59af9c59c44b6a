import { Directive, ElementRef, inject } from '@angular/core';
import { MAX_ADDRESS_LENGTH, MAX_LINE_LENGTH, MAX_TEXT_LENGTH } from '@common/text-lengths';

/** Limits the length of each field to what the server accepts, unless the field has its own `maxlength`. */
@Directive({ selector: 'ion-input:not([maxlength]), ion-textarea:not([maxlength])' })
export class LongestTextDirective {
  constructor() {
    const field = inject<ElementRef<HTMLIonInputElement | HTMLIonTextareaElement>>(ElementRef).nativeElement;
    const line = field.getAttribute('type') === 'url' ? MAX_ADDRESS_LENGTH : MAX_LINE_LENGTH;
    field.setAttribute('maxlength', String(field.localName === 'ion-input' ? line : MAX_TEXT_LENGTH));
  }
}
