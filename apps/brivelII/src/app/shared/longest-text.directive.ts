import { Directive, ElementRef, inject } from '@angular/core';
import { longestAddress, longestLine, MAX_TEXT_LENGTH } from '@common/text-lengths';

/** Ends each field where the server would refuse what is typed into it, unless it has a length of its own. */
@Directive({ selector: 'ion-input:not([maxlength]), ion-textarea:not([maxlength])' })
export class LongestTextDirective {
  constructor() {
    const field = inject<ElementRef<HTMLIonInputElement | HTMLIonTextareaElement>>(ElementRef).nativeElement;
    const line = field.getAttribute('type') === 'url' ? longestAddress : longestLine;
    field.setAttribute('maxlength', String(field.localName === 'ion-input' ? line : MAX_TEXT_LENGTH));
  }
}
