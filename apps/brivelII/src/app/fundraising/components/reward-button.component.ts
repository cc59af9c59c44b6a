import { Component, input, output } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';

/** The one thing to do next about the rewards. */
@Component({
  selector: 'brivel-reward-button',
  imports: [IonButton],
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
  readonly label = input.required<string>();
  readonly disabled = input(false);
  readonly brivelClick = output();
}
