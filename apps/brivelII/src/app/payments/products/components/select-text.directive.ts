import { Directive, inject } from '@angular/core';
import { IonInput } from '@ionic/angular/ion-input';

/** Who enters a field with a number writes over it, not behind it. */
@Directive({
  selector: 'ion-input[inputmode=decimal], ion-input[inputmode=numeric]',
  host: { '(ionFocus)': 'select()' },
})
export class SelectTextDirective {
  private readonly field = inject(IonInput);

  protected async select(): Promise<void> {
    (await this.field.getInputElement()).select();
  }
}
