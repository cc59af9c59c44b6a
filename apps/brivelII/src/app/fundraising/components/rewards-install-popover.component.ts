import { Component } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Asks members whether they have already activated the rewards. Closes with true to activate them now. */
@Component({
  selector: 'app-rewards-install-popover',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="close(false)">
      <ion-icon slot="icon-only" name="close" />
    </ion-button>
    <p>{{ 'rewards.already' | translate }}</p>
    <ion-button expand="block" (click)="close(true)">{{ 'rewards.noActivate' | translate }}</ion-button>
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
      padding: var(--space-3) var(--space-4) var(--space-4);
    }
    ion-button:first-child {
      justify-self: end;
      margin-block-end: calc(-1 * var(--space-5));
    }
    p {
      padding-inline-end: var(--touch);
    }
  `,
})
export class RewardsInstallPopoverComponent extends ModalScreen<boolean> {}
