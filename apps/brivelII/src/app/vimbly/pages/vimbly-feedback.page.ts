import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Invites people to send ideas, with a button to contact support. */
@Component({
  selector: 'app-vimbly-feedback',
  imports: [ionic, TranslatePipe],
  template: `
    <p><strong>#Vimbly</strong> {{ 'Vimbly.feedback.text' | translate }}</p>
    <ion-button expand="block" (click)="close('contact')">
      {{ 'Vimbly.feedback.contact' | translate }}
    </ion-button>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-4);
      padding: var(--space-4);
    }
  `,
})
export class VimblyFeedbackComponent extends ModalScreen<'contact'> {}
