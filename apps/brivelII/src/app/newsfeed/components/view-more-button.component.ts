import { Component, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';

/** Lies over the last picture of several and says how many more there are. */
@Component({
  selector: 'app-view-more-button',
  imports: [ionic],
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
}
