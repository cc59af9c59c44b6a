import { Component, computed, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** A button for the member's next step: join the rewards, install them on this computer, or open them. */
@Component({
  selector: 'app-rewards-action',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-button expand="block" shape="round" (click)="chosen.emit()">{{
      'leaderboard.action.' + step() | translate
    }}</ion-button>
  `,
})
export class RewardsActionComponent {
  readonly isDesktop = input.required<boolean>();
  readonly userHasKindred = input.required<boolean>();
  readonly userHasKindredDesktop = input.required<boolean>();
  /** True if the page already explains how to join, so that the button can open the shops. */
  readonly isLast = input(false);
  readonly chosen = output();

  protected readonly step = computed(() => {
    if (!this.userHasKindred()) return this.isLast() ? 'shop' : 'begin';
    return this.isDesktop() && !this.userHasKindredDesktop() ? 'desktop' : 'open';
  });
}
