import { Component, computed, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** A button for the member's next step: join the rewards, install them on this computer, or open them. */
@Component({
  selector: 'app-rewards-action',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-button expand="block" shape="round" (click)="clicked.emit()">{{
      'leaderboard.action.' + nextStep() | translate
    }}</ion-button>
  `,
})
export class RewardsActionComponent {
  readonly isDesktop = input.required<boolean>();
  readonly userHasKindred = input.required<boolean>();
  readonly userHasKindredDesktop = input.required<boolean>();
  /** True if the page already explains how to join, so that the button can open the shops. */
  readonly isJoiningExplained = input(false);
  readonly clicked = output();

  protected readonly nextStep = computed(() => {
    if (!this.userHasKindred()) return this.isJoiningExplained() ? 'shop' : 'begin';
    return this.isDesktop() && !this.userHasKindredDesktop() ? 'desktop' : 'open';
  });
}
