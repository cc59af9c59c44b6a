/*
 * Lays a half-transparent button with a number over the nearest positioned ancestor, and emits
 * when it is tapped. The text scales with the width of the tile: at 100px it is 28px high, and
 * from 150px on it stays at 42px.
 */
import { Component, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';

/** A button on the last visible picture that says how many more there are. */
@Component({
  selector: 'app-view-more-button',
  imports: [ionic],
  template: `
    <button type="button" (click)="showAllMedia.emit()">
      <ion-icon name="images-outline" /> {{ mediaCount() }}
    </button>
  `,
  styles: `
    :host {
      position: absolute;
      inset: 0;
      container-type: inline-size;
    }
    button {
      display: flex;
      align-items: center;
      justify-content: center;
      gap: min(var(--space-2), 4cqi);
      inline-size: 100%;
      block-size: 100%;
      background: rgb(0 0 0 / 0.5);
      color: white;
      /* Small enough for a number with three digits on a small tile. */
      font-size: min(42px, 28cqi);
      font-weight: 700;
    }
    ion-icon {
      flex: none;
      font-size: 0.85em;
    }
  `,
})
export class ViewMoreButtonComponent {
  /**
   * Shown as it is, even 0, so the parent decides when the button appears.
   */
  readonly mediaCount = input(0);
  readonly showAllMedia = output<void>();
}
