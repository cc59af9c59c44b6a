import { Component, input } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonIcon } from '@ionic/angular/ion-icon';
import { addIcons } from 'ionicons';
import { helpBuoy, people } from 'ionicons/icons';

/** Stands beside a list until something in it is chosen. A route names the icon in its data. */
@Component({
  selector: 'app-nothing-selected',
  imports: [IonContent, IonIcon],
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

  constructor() {
    addIcons({ helpBuoy, people });
  }
}
