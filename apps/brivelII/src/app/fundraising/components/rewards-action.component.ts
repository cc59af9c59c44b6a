import { Component, computed, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** The next step with the rewards: begin, add them to this computer, or see what they brought. */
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
  /** The ways to begin are shown already: it leads to the shops. */
  readonly isLast = input(false);
  readonly chosen = output();

  protected readonly step = computed(() => {
    if (!this.userHasKindred()) return this.isLast() ? 'shop' : 'begin';
    return this.isDesktop() && !this.userHasKindredDesktop() ? 'desktop' : 'open';
  });
}
