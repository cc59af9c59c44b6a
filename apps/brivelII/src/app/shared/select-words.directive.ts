import { Directive, effect, ElementRef, inject } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';

/** A list of choices that opens in the middle ends with two English buttons in every language. */
@Directive({ selector: 'ion-select' })
export class SelectWordsDirective {
  constructor() {
    const host = inject<ElementRef<HTMLIonSelectElement>>(ElementRef).nativeElement;
    const language = inject(LanguageService);
    effect(() => Object.assign(host, { cancelText: language.text('Cancel'), okText: language.text('Ok') }));
  }
}
