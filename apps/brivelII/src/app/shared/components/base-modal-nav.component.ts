import { Component, input, type Type } from '@angular/core';
import { IonNav } from '@ionic/angular/ion-nav';

/** A stack of pages with an id, by which pages elsewhere find it. */
@Component({
  selector: 'app-base-modal-nav',
  imports: [IonNav],
  template: '<ion-nav [id]="rootId()" [root]="root()" [rootParams]="rootParams()" />',
})
export class BaseModalNavComponent {
  readonly root = input.required<Type<unknown>>();
  readonly rootParams = input<object>({});
  readonly rootId = input.required<string>();
}
