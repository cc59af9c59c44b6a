/*
 * Displays the member's own total and, if there is one, the amount for this month. Everything
 * comes in through inputs, and the only action, a tap on the help button, goes back to the parent.
 * That button appears for a member who has raised nothing so far.
 */
import { Component, input, output } from '@angular/core';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { formatPounds } from '../data/pounds';
import type { RewardAmount } from '../data/reward-amount';

/** Shows how much the member has raised. */
@Component({
  selector: 'brivel-reward-card',
  imports: [ionic, TranslatePipe, UserImageComponent],
  template: `
    <ion-card [class.phone]="!isDesktop()">
      <header>
        <img src="assets/gfx/brivel-rewards.svg" alt="Brivel Rewards" height="28" />
        <app-user-image [width]="29" [contact]="currentUser()" />
      </header>
      <p class="sum">
        <strong [class.active]="activateRewards()">{{
          formatPounds(rewardAmount()?.total ?? 0)
        }}</strong><br />{{ 'rewards.contributed' | translate }}
      </p>
      @if (rewardAmount()?.total === 0) {
        <ion-button fill="clear" [attr.aria-label]="'rewards.help' | translate" (click)="installNow($event)">
          <ion-icon slot="icon-only" name="help-circle-outline" />
        </ion-button>
      }
      @if (rewardAmount()?.thisMonth; as thisMonth) {
        <p class="month">
          <span>{{ 'rewards.thisMonth' | translate }}</span>
          <strong>{{ formatPounds(thisMonth) }}</strong>
        </p>
      }
    </ion-card>
  `,
  styles: `
    header,
    .month {
      display: flex;
      align-items: center;
      justify-content: space-between;
      gap: var(--space-3);
    }
    .sum {
      margin-block: var(--space-4) var(--space-2);
      text-align: center;
    }
    .sum strong {
      font: var(--kit-score);
      color: var(--ink-soft);
    }
    .sum .active {
      color: var(--first-text);
    }
    ion-button {
      display: block;
      inline-size: fit-content;
      margin-inline: auto;
    }
    .month {
      padding-block-start: var(--space-3);
      border-block-start: 1px solid var(--line);
    }
  `,
})
export class RewardCardComponent {
  /**
   * Missing data and a total of 0 both show as zero, but the help button needs a real 0, so it
   * doesn't flash up during loading. The row for this month is left out if its amount is missing
   * or 0.
   */
  readonly rewardAmount = input<RewardAmount>();
  /**
   * Changes only the colour of the total, from a soft grey tone to the club's text colour. It
   * doesn't affect the amount or the button.
   */
  readonly activateRewards = input(false);
  /**
   * Without this, the card gets the class `phone`.
   */
  readonly isDesktop = input(false);
  readonly currentUser = input.required<CurrentUser>();
  /**
   * Hands over the original click event, so that the parent can tell where the tap happened.
   */
  readonly installer = output<Event>();

  protected readonly formatPounds = formatPounds;

  protected installNow(event: Event): void {
    this.installer.emit(event);
  }
}
