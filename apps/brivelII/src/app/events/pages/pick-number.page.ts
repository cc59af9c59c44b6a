/*
 * Offers the whole numbers 0 to 499 on a wheel in a modal. The number passed in sets the wheel's
 * start, and turning the wheel changes a local copy, which the confirm button hands to `close`.
 * Cancel closes without a result.
 */
import { Component, input, linkedSignal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** A wheel to choose a whole number on a phone. */
@Component({
  selector: 'app-pick-number',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-toolbar>
      <ion-buttons slot="start">
        <ion-button fill="clear" (click)="close()">{{ 'Cancel' | translate }}</ion-button>
      </ion-buttons>
      <ion-buttons slot="end">
        <ion-button fill="clear" (click)="close(chosen())">{{
          'events.editEvent.confirm' | translate
        }}</ion-button>
      </ion-buttons>
    </ion-toolbar>
    <ion-picker>
      <ion-picker-column [value]="chosen()" (ionChange)="chosen.set(+($event.detail.value ?? 0))">
        @for (number of numbers; track number) {
          <ion-picker-column-option [value]="number">{{ number }}</ion-picker-column-option>
        }
      </ion-picker-column>
    </ion-picker>
  `,
})
export class PickNumberPage extends ModalScreen<number> {
  readonly value = input.required<number>();

  /**
   * The callback returns the index, so the list starts at 0 and ends at 499.
   */
  protected readonly numbers = Array.from({ length: 500 }, (_, number) => number);
  /**
   * Can be written like a signal, but starts again from `value` if that input changes.
   */
  protected readonly chosen = linkedSignal(() => this.value());
}
