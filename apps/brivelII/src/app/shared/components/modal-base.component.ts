import { Component, input, type Type } from '@angular/core';
import { ionic } from '@app/shared/ionic';

/**
 * A modal in which pages open on top of each other. `ModalService` uses it for modals with the style `hasPageStack:
 * true`.
 */
@Component({
  selector: 'app-modal-base',
  imports: [ionic],
  template: '<ion-nav class="modalBase" [root]="rootPage()" [rootParams]="rootParams()" />',
})
export class ModalBaseComponent {
  readonly rootPage = input.required<Type<unknown>>();
  readonly rootParams = input<object>({});
}
