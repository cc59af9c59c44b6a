import { Directive, input } from '@angular/core';

/**
 * Shows the `errorText` of an Ionic field without a form control, for example with `[appInvalid]="isTried() &&
 * !isSound()"`. It sets the same classes as Angular's forms, because Ionic reads these after each event.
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
