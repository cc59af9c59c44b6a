import { Directive, inject } from '@angular/core';
import { IonInput } from '@ionic/angular/ion-input';

/** Selects the content of a number field on focus, so that typing replaces it. */
@Directive({
  selector: 'ion-input[inputmode=decimal], ion-input[inputmode=numeric]',
  host: { '(ionFocus)': 'select()' },
})
export class SelectTextDirective {
  private readonly field = inject(IonInput);

  protected async select(): Promise<void> {
    const inputElement = await this.field.getInputElement();
    inputElement.select();
  }
}
