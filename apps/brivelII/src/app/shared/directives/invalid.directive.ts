import { Directive, input } from '@angular/core';

/**
 * Shows the `errorText` of an Ionic field that belongs to no form control: `[appInvalid]="isTried() && !isSound()"`.
 * After each event Ionic works out its classes anew, from those that Angular's forms set.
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
