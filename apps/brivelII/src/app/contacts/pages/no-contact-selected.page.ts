/*
 * Fills the empty detail area with one large, centred icon that is hidden from screen readers, and
 * holds no state or logic.
 */
import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonIcon } from '@ionic/angular/ion-icon';
import { addIcons } from 'ionicons';
import { people } from 'ionicons/icons';

/** Stands beside the list of members until one is chosen. */
@Component({
  selector: 'app-no-contact-selected',
  imports: [IonContent, IonIcon],
  template: `
    <ion-content [scrollY]="false">
      <div><ion-icon name="people" aria-hidden="true" /></div>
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
export class NoContactSelectedPage {
  constructor() {
    // The template refers to the icon only by name, so it must be registered under "people" before
    // it is drawn.
    addIcons({ people });
  }
}
