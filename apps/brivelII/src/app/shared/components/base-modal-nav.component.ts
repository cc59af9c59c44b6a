import { Component, input, type Type } from '@angular/core';
import { ionic } from '@app/shared/ionic';

/** A stack of pages with an id, so that other code can find it. */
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
