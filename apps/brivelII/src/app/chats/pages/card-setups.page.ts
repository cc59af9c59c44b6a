/*
 * Prints a value of unknown shape as JSON in a modal. The opener passes it through the required
 * `result` input, and the template shows it in a block that scrolls sideways and lets its text be
 * selected.
 */
import { JsonPipe } from '@angular/common';
import { Component, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** For support staff: shows what the payment provider reports about attempts to save a card. */
@Component({
  selector: 'app-stripe-card-setup-intent-response',
  imports: [ionic, ModalHeadComponent, JsonPipe, TranslatePipe],
  template: `
    <app-modal-head [title]="'supportTools.cardData' | translate" />
    <ion-content>
      <pre>{{ result() | json }}</pre>
    </ion-content>
  `,
  styles: `
    pre {
      margin: 0;
      overflow-x: auto;
      font-size: 0.8125rem;
      user-select: text;
    }
  `,
})
export class StripeCardSetupIntentResponseComponent extends ModalScreen<void> {
  /**
   * Typed `unknown` because no field is read here, so the value's shape can change freely. It must
   * not contain circular references, which JSON can't express.
   */
  readonly result = input.required<unknown>();
}
