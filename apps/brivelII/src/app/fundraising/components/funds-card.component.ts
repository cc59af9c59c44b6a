/*
 * Puts the club's total, its progress bar and the start date of the fundraising on one card. The
 * amounts and the percentage come from the parent, and nothing is loaded here. A timer that starts
 * with the component decides when the spinner gives way to the total, independently of when the
 * data arrives. Club administrators also see the target, if it's above zero.
 */
import { Component, DestroyRef, inject, input, signal } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ionic } from '@app/shared/ionic';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { formatPounds, formatTarget } from '../data/pounds';
import type { RewardAmount } from '../data/reward-amount';

/** How long a spinner replaces the amount, because the rewards partner may still be updating it. */
const AMOUNT_DELAY_MS = 5000;

/** Shows how much the whole club has raised. */
@Component({
  selector: 'brivel-funds-card',
  imports: [ionic, ClubCrestComponent, DateTimePipe, TranslatePipe],
  template: `
    <ion-card>
      <header>
        <h2>{{ 'rewards.clubFunds' | translate }}</h2>
        <app-club-crest [club]="currentClub()" />
      </header>
      <p class="sum">
        @if (loading()) {
          <ion-spinner name="dots" />
        } @else {
          <strong>{{ formatPounds(rewardAmount()?.clubAmount ?? 0) }}</strong>
        }
        @if (rights().clubAdmin && (rewardAmount()?.clubTarget ?? 0) > 0) {
          <span class="soft"
            >{{ 'rewards.target' | translate }} {{ formatTarget(rewardAmount()?.clubTarget) }}</span
          >
        }
      </p>
      <div class="way"><span [style.inline-size.%]="rewardPercentage()"></span></div>
      @if (rewardAmount(); as amount) {
        @if (amount.fundraisingDate > 0) {
          <p class="soft">
            {{ 'rewards.since' | translate }}
            <strong>{{ amount.fundraisingDate | dateTime: 'toFormat' : 'd MMM, yy' }}</strong>
          </p>
        }
      }
    </ion-card>
  `,
  styles: `
    header,
    .sum {
      display: flex;
      align-items: center;
      justify-content: space-between;
      gap: var(--space-3);
    }
    h2 {
      font: var(--kit-small);
    }
    app-club-crest {
      inline-size: 32px;
      block-size: 36px;
    }
    .sum {
      align-items: baseline;
      flex-wrap: wrap;
      min-block-size: 44px;
    }
    .sum strong {
      font: var(--kit-page);
    }
    .way {
      block-size: 10px;
      margin-block: var(--space-2) var(--space-3);
      border-radius: var(--radius-round);
      background: var(--sunk);
      overflow: hidden;
    }
    .way span {
      display: block;
      block-size: 100%;
      border-radius: inherit;
      background: var(--club-first);
      box-shadow: inset 0 0 0 1.5px var(--first-edge);
    }
  `,
})
export class FundsCardComponent {
  protected readonly rights = inject(RightsService).rights;
  /**
   * May be undefined while the parent has no data. The card then shows a total of zero and leaves
   * out the target and the date.
   */
  readonly rewardAmount = input<RewardAmount>();
  /**
   * Used directly as the width of the bar in percent, so 40 fills two fifths of it. The track
   * hides its overflow, so a value above 100 looks like a full bar.
   */
  readonly rewardPercentage = input(0);
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();

  /**
   * Hides only the total. The bar, the target and the date don't wait for it.
   */
  protected readonly loading = signal(true);
  /**
   * Templates can reach only members of the class, so the imported functions are repeated here as
   * fields.
   */
  protected readonly formatPounds = formatPounds;
  protected readonly formatTarget = formatTarget;

  constructor() {
    // Runs once for each card. An amount that changes after the delay is shown at once, without
    // another spinner.
    const counted = setTimeout(() => this.loading.set(false), AMOUNT_DELAY_MS);
    // Stops the timer if the card is removed within the delay, so that it doesn't fire for a
    // destroyed component.
    inject(DestroyRef).onDestroy(() => clearTimeout(counted));
  }
}
