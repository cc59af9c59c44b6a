import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';

/** Stands beside a list until something in it is chosen. A route names the icon in its data. */
@Component({
  selector: 'app-nothing-selected',
  imports: [ionic],
  template: `
    <ion-content [scrollY]="false">
      <div><ion-icon [name]="icon()" aria-hidden="true" /></div>
    </ion-content>
  `,
  styles: `
    div {
      display: grid;
      place-items: center;
      block-size: 100%;
    }
    ion-icon {
      font-size: 160px;
      color: var(--line);
    }
  `,
})
export class NothingSelectedComponent {
  readonly icon = input<string>('people');
}
