/*
 * Presents the rewards text with one button and reports the person's choice to whoever opened the
 * modal. The button only closes the modal with a result, so opening the rewards themselves is up
 * to the opener.
 */
import { Component, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

@Component({
  selector: 'app-brivel-rewards-modal',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head>
      <h1><img src="./assets/gfx/brivel-rewards.svg" alt="Brivel Rewards" height="28" /></h1>
    </app-modal-head>
    <ion-content>
      <section>
        <h1>{{ 'brivelRewards.title' | translate }}</h1>
        <p>
          <strong>{{ 'brivelRewards.message1' | translate }}.</strong>
        </p>
        <p>{{ 'brivelRewards.message2' | translate }}</p>
        <img class="sign" src="/assets/gfx/sponsored-brand.svg" alt="" />
        <p class="centre">
          <strong>{{ 'brivelRewards.message3' | translate }}</strong>
        </p>
      </section>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="brivelRewards()">
          <ion-icon slot="start" [name]="isDroid() ? 'logo-chrome' : 'compass-outline'" />
          {{ 'brivelRewards.go' | translate }}
        </ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    h1 {
      font: var(--kit-page);
    }
    .sign {
      inline-size: 180px;
      margin: var(--space-4) auto;
      rotate: 7deg;
    }
    .centre {
      text-align: center;
    }
    ion-toolbar {
      padding-inline: var(--space-4);
    }
  `,
})
export class BrivelRewardsModalComponent extends ModalScreen<{ toRewards: true }> {
  /**
   * This only selects the button's icon: the Chrome logo if true, a compass if false. It has no
   * effect on the result.
   */
  readonly isDroid = input(false);

  /**
   * The result type allows only `toRewards: true`, so there is no value for a refusal. An opener
   * should continue to the rewards only if it receives this object.
   */
  protected async brivelRewards(): Promise<void> {
    await this.close({ toRewards: true });
  }
}
