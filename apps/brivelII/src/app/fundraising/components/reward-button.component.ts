/*
 * Wraps an Ionic button that fills its container, but grows to at most 335px inside an element
 * with the class `wide`.
 */
import { Component, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';

/** The main button on the pages for rewards. */
@Component({
  selector: 'brivel-reward-button',
  imports: [ionic],
  template: `
    <ion-button expand="block" shape="round" [disabled]="disabled()" (click)="brivelClick.emit()">{{
      label()
    }}</ion-button>
  `,
  styles: `
    :host {
      display: block;
      inline-size: 100%;
    }
    :host-context(.wide) {
      max-inline-size: 335px;
    }
  `,
})
export class RewardButtonComponent {
  /**
   * Shown as it is, so the parent must translate it.
   */
  readonly label = input.required<string>();
  readonly disabled = input(false);
  /**
   * Stays silent while the button is disabled.
   */
  readonly brivelClick = output();
}
