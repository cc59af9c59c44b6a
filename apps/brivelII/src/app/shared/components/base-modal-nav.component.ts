import { Component, input, type Type } from '@angular/core';
import { ionic } from '@app/shared/ionic';

/** Contains pages that open on top of each other. Other code can find this component by its id. */
@Component({
  selector: 'app-base-modal-nav',
  imports: [ionic],
  template: '<ion-nav [id]="rootId()" [root]="root()" [rootParams]="rootParams()" />',
})
export class BaseModalNavComponent {
  readonly root = input.required<Type<unknown>>();
  readonly rootParams = input<object>({});
  readonly rootId = input.required<string>();
}
