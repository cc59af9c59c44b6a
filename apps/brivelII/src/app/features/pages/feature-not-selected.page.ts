/*
 * Shows a large, faint help icon in the middle of an area that doesn't scroll.
 */
import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonIcon } from '@ionic/angular/ion-icon';
import { addIcons } from 'ionicons';
import { helpBuoy } from 'ionicons/icons';

/** Stands beside the subjects until a help page is chosen. */
@Component({
  selector: 'app-feature-not-selected',
  imports: [IonContent, IonIcon],
  template: `
    <ion-content [scrollY]="false">
      <div><ion-icon name="help-buoy" aria-hidden="true" /></div>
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
export class FeatureNotSelectedComponent {
  constructor() {
    // Ionicons registers `helpBuoy` under the name `help-buoy` as well, which the template uses.
    // It must be registered before the icon is rendered.
    addIcons({ helpBuoy });
  }
}
