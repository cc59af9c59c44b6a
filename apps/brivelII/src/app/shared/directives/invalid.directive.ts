import { Directive, input } from '@angular/core';

/**
 * Shows the `errorText` of an Ionic field that has no form control, for example with `[appInvalid]="!email()"`. Ionic looks
 * for the CSS classes that Angular's forms set, so this directive sets the same classes.
 */
@Directive({
  selector: '[appInvalid]',
  host: {
    '[class.ng-invalid]': 'appInvalid()',
    '[class.ng-touched]': 'appInvalid()',
    '[class.ion-invalid]': 'appInvalid()',
    '[class.ion-touched]': 'appInvalid()',
  },
})
export class InvalidDirective {
  readonly appInvalid = input.required<boolean>();
}
