import { Component, input, type Type } from '@angular/core';
import { ionic } from '@app/shared/ionic';

/** A modal with a stack of pages. `ModalService` opens it for screens with the look `stack`. */
@Component({
  selector: 'app-modal-base',
  imports: [ionic],
  template: '<ion-nav class="modalBase" [root]="rootPage()" [rootParams]="rootParams()" />',
})
export class ModalBaseComponent {
  readonly rootPage = input.required<Type<unknown>>();
  readonly rootParams = input<object>({});
}
