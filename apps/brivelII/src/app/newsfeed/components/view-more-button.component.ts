import { Component, input, output } from '@angular/core';
import { IonIcon } from '@ionic/angular/ion-icon';
import { addIcons } from 'ionicons';
import { imagesOutline } from 'ionicons/icons';

/** Lies over the last picture of several and says how many more there are. */
@Component({
  selector: 'app-view-more-button',
  imports: [IonIcon],
  template: `
    <button type="button" (click)="showAllMedia.emit()">
      <ion-icon name="images-outline" /> {{ mediaCount() }}
    </button>
  `,
  styles: `
    button {
      position: absolute;
      inset: 0;
      display: flex;
      align-items: center;
      justify-content: center;
      gap: var(--space-2);
      inline-size: 100%;
      background: rgb(0 0 0 / 0.5);
      color: white;
      font-size: 42px;
      font-weight: 700;
    }
    ion-icon {
      font-size: 35px;
    }
  `,
})
export class ViewMoreButtonComponent {
  readonly mediaCount = input(0);
  readonly showAllMedia = output<void>();

  constructor() {
    addIcons({ imagesOutline });
  }
}
